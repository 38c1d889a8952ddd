#include "mail/api/Dkim.h"

#include "api/BinData.h"
#include "core/WaitingCall.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

ClsDkim::ClsDkim() {
    constexpr const char* headers = "mime-version:date:message-id:subject:from:to:content-type";
    m_settings.change([](Settings& settings) {
        settings.of[dkim] = {.algorithm = "rsa-sha256", .canonicalization = "relaxed", .headers = headers};
        settings.of[domainKeys] = {.algorithm = "rsa-sha1", .canonicalization = "nofws", .headers = headers};
    });
}

void ClsDkim::put_DkimCanon(const XString& form) {
    XString name(form);
    name.trim2();
    put<dkim, &DkimSettings::canonicalization>(name.equalsIgnoreCaseUsAscii("simple") ? "simple" : "relaxed");
}

bool ClsDkim::setPrivateKey(const char* method, Kind kind, ClsPrivateKey& key) {
    MethodFrame frame(*this, method);
    auto copy = std::make_shared<_qvPublicKey>();
    if (!key.copyPrivateKeyTo(*copy, frame.log())) return frame.finish(false);
    m_settings.change([&](Settings& settings) { settings.of[kind].privateKey = std::move(copy); });
    return frame.finish(true);
}

// Mail servers get no other line ends. A header with others is refused. Nothing: all are whole.
static void completeLineEnds(const DataBuffer& message, DataBuffer& out) {
    const std::string_view text = message.text();
    const size_t headerSize = text.find("\r\n\r\n");
    if (headerSize == text.npos || !message.hasBareLineEnding()) return;
    StringBuffer body(text.substr(headerSize));
    body.toCRLF();
    out.appendStr(text.substr(0, headerSize));
    out.appendSb(body);
}

// The message may be large: it is signed and checked where it stands.
bool ClsDkim::sign(const char* method, Kind kind, ClsBinData& message) {
    MethodFrame frame(*this, method);
    const DkimSettings settings = m_settings.read([&](const Settings& all) { return all.of[kind]; });
    return frame.finish(message.change([&](DataBuffer& bytes) {
        DataBuffer whole, out;
        completeLineEnds(bytes, whole);
        const TextView text = whole.isEmpty() ? bytes.text() : whole.text();
        if (!(kind == dkim ? addDkimSig : addDomainKeySig)(text, settings, out, frame.log())) return false;
        bytes.takeDb(out);
        return true;
    }));
}

// The DNS may be asked: nobody waits for that.
bool ClsDkim::verify(const char* method, Kind kind, int index, ClsBinData& message) {
    MethodFrame frame(*this, method, MethodFrame::waiting);
    LogBase& log = frame.log();
    const DataBuffer bytes = message.copy();
    const int count = countDkimSignatures(bytes.text(), kind == domainKeys);
    StringBuffer report;
    bool valid = false;
    if (count == 0) {
        log.LogError(kind == dkim ? "No DKIM-Signature header fields are present."
                                  : "No DomainKey-Signature header fields are present.");
    } else if (index >= count) {
        log.LogDataLong(kind == dkim ? "NumDkimSignatures" : "NumDomainKeySignatures", count);
        log.LogDataLong("index", index);
        log.LogError("Index out of range.");
    } else {
        report.append("{");
        const auto check = kind == dkim ? verifyDkimSignedMime : verifyDomainKeySignedMime;
        valid = check(bytes.text(), index, m_publicKeys.snapshot(), report, log);
        report.append("}");
    }
    m_verifyInfo.change([&](XString& kept) { kept.setFromUtf8(report); });
    return frame.finish(valid);
}

int ClsDkim::NumDkimSigs(ClsBinData& message) {
    MethodFrame frame(*this, "NumDkimSigs", MethodFrame::brief);
    return message.read([](const DataBuffer& bytes) { return countDkimSignatures(bytes.text(), false); });
}

int ClsDkim::NumDomainKeySigs(ClsBinData& message) {
    MethodFrame frame(*this, "NumDomainKeySigs", MethodFrame::brief);
    return message.read([](const DataBuffer& bytes) { return countDkimSignatures(bytes.text(), true); });
}

// Public keys

bool ClsDkim::addPublicKey(XString selector, XString domain, const DataBuffer& bytes, LogBase& log) {
    auto key = std::make_shared<DkimKey>();
    if (!key->key.loadAnyFormat(bytes, log)) return fail(log, "Invalid public key");
    selector.trim2();
    domain.trim2();
    m_publicKeys.change([&](DkimKeys& keys) {
        keys[dkimKeyName(std::string(selector.view()), std::string(domain.view()))] = std::move(key);
    });
    return true;
}

bool ClsDkim::LoadPublicKey(const XString& selector, const XString& domain, const XString& key) {
    MethodFrame frame(*this, "LoadPublicKey");
    DataBuffer bytes;
    bytes.appendStr(key);
    return frame.finish(addPublicKey(selector, domain, bytes, frame.log()));
}

bool ClsDkim::LoadPublicKeyFile(const XString& selector, const XString& domain, const XString& path) {
    MethodFrame frame(*this, "LoadPublicKeyFile");
    DataBuffer bytes;
    return frame.finish(bytes.loadFileUtf8(path, frame.log()) && addPublicKey(selector, domain, bytes, frame.log()));
}

bool ClsDkim::PrefetchPublicKey(const XString& selector, const XString& domain, ProgressEvent* progress) {
    WaitingCall call(*this, "PrefetchPublicKey", progress);
    XString name(selector), host(domain);
    name.trim2();
    host.trim2();
    call.log().LogDataX("selector", name);
    call.log().LogDataX("domain", host);
    auto key = std::make_shared<DkimKey>();
    StringBuffer text;
    const std::string selectorText(name.view()), domainText(host.view());
    if (!fetchDkimKey(selectorText, domainText, *key, text, call.log())) return call.finish(false);
    m_publicKeys.change([&](DkimKeys& keys) { keys[dkimKeyName(selectorText, domainText)] = std::move(key); });
    return call.finish(true);
}

}  // namespace quarvel
