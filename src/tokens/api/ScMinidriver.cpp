#include "tokens/api/ScMinidriver.h"

#include "api/BinData.h"
#include "api/StringTable.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"
#include "tokens/api/HexText.h"

namespace quarvel {

// The frame of a method that speaks with the card.
class ClsScMinidriver::Call {
public:
    Call(ClsScMinidriver& object, TextView method, bool tellCard = true)
        : m_frame(object, method), m_card(object.card()) {
        if (tellCard) m_card->logCard(log());
    }

    CardContext* operator->() const { return m_card.get(); }
    LogBase& log() { return m_frame.log(); }
    bool finish(bool success) { return m_frame.finish(success); }
    int finishPin(int result) { return (m_frame.finish(result == 0), result); }
    bool finishNames(bool success, const std::vector<std::string>& names, ClsStringTable& out) {
        out.Clear();
        for (const std::string& name : names) out.appendStr(name);
        return finish(success);
    }
    bool finishCert(Ref<Certificate> found, ClsCert& out) {
        return finish(found && out.injectCert(std::move(found), log()));
    }

private:
    MethodFrame m_frame;
    Ref<CardContext> m_card;
};

namespace {

XString trimmed(const XString& text) {
    XString out(text);
    out.trim2();
    return out;
}

std::span<const uint8_t> bytesOf(const XString& text) {
    return {reinterpret_cast<const uint8_t*>(text.getUtf8()), text.getSizeUtf8()};
}

}  // namespace

// Each card gets a context of its own, so that certificates never meet another card than theirs.
bool ClsScMinidriver::AcquireContext(const XString& readerName) {
    put_VerboseLogging(true);
    Call call(*this, "AcquireContext", false);
    if (call->isHeld()) return call.finish(call->acquire(readerName, call.log()));  // which refuses
    auto card = makeRef<CardContext>();
    const bool success = card->acquire(readerName, call.log());
    m_card.change([&](auto& own) { own = card; });
    return call.finish(success);
}

bool ClsScMinidriver::DeleteContext() {
    Call call(*this, "DeleteContext", false);
    const bool success = call->close(call.log());
    m_card.change([](auto& own) { own = makeRef<CardContext>(); });
    return call.finish(success);
}

// Files

bool ClsScMinidriver::CardDeleteFile(const XString& dirName, const XString& fileName) {
    Call call(*this, "CardDeleteFile");
    return call.finish(call->deleteFile(trimmed(dirName), fileName, call.log()));
}

bool ClsScMinidriver::EnumFiles(const XString& dirName, ClsStringTable& files) {
    Call call(*this, "EnumFiles");
    std::vector<std::string> names;
    const bool success = call->listFiles(trimmed(dirName), names, call.log());
    return call.finishNames(success, names, files);
}

bool ClsScMinidriver::ReadFile(const XString& dirName, const XString& fileName, ClsBinData& content) {
    Call call(*this, "ReadFile");
    DataBuffer data;
    const bool success = call->readFile(trimmed(dirName), fileName, data, call.log());
    content.replace(data);
    return call.finish(success);
}

bool ClsScMinidriver::WriteFile(const XString& dirName, const XString& fileName, ClsBinData& content) {
    Call call(*this, "WriteFile", false);
    return call.finish(call->writeFile(trimmed(dirName), fileName, content.copy(), call.log()));
}

// Certificates

bool ClsScMinidriver::ListCerts(const XString& certPart, ClsStringTable& certs) {
    Call call(*this, "ListCerts");
    std::vector<std::string> texts;
    const bool success = call->listCerts(certPart, texts, call.log());
    return call.finishNames(success, texts, certs);
}

bool ClsScMinidriver::GetCert(int containerIndex, const XString& keySpec, ClsCert& cert) {
    Call call(*this, "GetCert");
    return call.finishCert(call->getCert(containerIndex, keySpec, call.log()), cert);
}

bool ClsScMinidriver::FindCert(const XString& certPart, const XString& partValue, ClsCert& cert) {
    Call call(*this, "FindCert_scm", false);
    return call.finishCert(call->findCert(certPart, partValue, call.log()), cert);
}

bool ClsScMinidriver::ImportCert(ClsCert& cert, int containerIndex, const XString& keySpec, const XString& pinId) {
    Call call(*this, "ImportCert");
    const auto certificate = cert.getCertPtr();
    if (!certificate) return call.finish(fail(call.log(), "Certificate is not loaded with a cert."));
    return call.finish(call->importCert(*certificate, containerIndex, keySpec, pinId, call.log()));
}

bool ClsScMinidriver::DeleteCert(ClsCert& cert, bool delPrivateKey) {
    Call call(*this, "DeleteCert");
    const auto certificate = cert.getCertPtr();
    if (!certificate) return call.finish(fail(call.log(), "Certificate is not loaded with a cert."));
    return call.finish(call->deleteCert(*certificate, delPrivateKey, call.log()));
}

bool ClsScMinidriver::GetCspContainerMap(ClsJsonObject& json) {
    Call call(*this, "GetCspContainerMap");
    return call.finish(call->reportContainers(json, call.log()));
}

// Keys

bool ClsScMinidriver::GenerateKey(int containerIndex, const XString& keySpec, const XString& keyType, int keySize,
                                  const XString& pinId) {
    Call call(*this, "GenerateKey");
    return call.finish(call->generateKey(containerIndex, keySpec, keyType, keySize, pinId, call.log()));
}

bool ClsScMinidriver::ImportKey(int containerIndex, const XString& keySpec, ClsPrivateKey& key, const XString& pinId) {
    Call call(*this, "ImportKey");
    _qvPublicKey copy;
    key.copyPrivateKeyTo(copy, call.log());
    return call.finish(call->importKey(containerIndex, keySpec, copy, pinId, call.log()));
}

bool ClsScMinidriver::GetContainerKeys(int containerIndex, ClsPublicKey& sigKey, ClsPublicKey& kexKey) {
    Call call(*this, "GetContainerKeys");
    _qvPublicKey signature, exchange;
    const bool success = call->getContainerKeys(containerIndex, signature, exchange, call.log());
    LogNull quiet;  // one that the container lacks empties the object
    sigKey.setPublicKey(signature, quiet);
    kexKey.setPublicKey(exchange, quiet);
    return call.finish(success);
}

bool ClsScMinidriver::DeleteKeyContainer(int containerIndex) {
    Call call(*this, "DeleteKeyContainer");
    return call.finish(call->deleteKeyContainer(containerIndex, call.log()));
}

// PINs

int ClsScMinidriver::PinAuthenticate(const XString& pinId, const XBurnAfterUsing& pin) {
    Call call(*this, "PinAuthenticate", false);
    return call.finishPin(call->authenticatePin(pinId, bytesOf(pin), call.log()));
}

int ClsScMinidriver::PinAuthenticateHex(const XString& pinId, const XBurnAfterUsing& pin) {
    Call call(*this, "PinAuthenticateHex", false);
    SecretBytes bytes;
    if (!readHex(pin, bytes, call.log())) return call.finishPin(CardContext::pinNotAsked);
    return call.finishPin(call->authenticatePin(pinId, bytes.bytes(), call.log()));
}

int ClsScMinidriver::PinChange(const XString& pinId, const XBurnAfterUsing& currentPin, const XBurnAfterUsing& newPin) {
    Call call(*this, "PinChange");
    return call.finishPin(call->changePin(pinId, bytesOf(currentPin), bytesOf(newPin), call.log()));
}

bool ClsScMinidriver::PinDeauthenticate(const XString& pinId) {
    Call call(*this, "PinDeauthenticate", false);
    return call.finish(call->deauthenticatePin(pinId, call.log()));
}

// The rest

bool ClsScMinidriver::SignData(int containerIndex, const XString& keySpec, const XString& hashAlg, ClsBinData& data,
                               ClsBinData& signature) {
    Call call(*this, "SignData", false);
    const XString scheme = m_paddingScheme.snapshot(), hash = m_paddingHash.snapshot();
    DataBuffer out;
    const bool success =
        call->scSignData(containerIndex, !keySpec.containsSubstringNoCaseUtf8("sig"), data.copy(), out,
                         {.paddingScheme = scheme, .paddingHash = hash, .dataHash = hashAlg}, call.log());
    signature.replace(out);
    return call.finish(success);
}

bool ClsScMinidriver::GetCardProperties(ClsJsonObject& json) {
    Call call(*this, "GetCardProperties");
    return call.finish(call->reportProperties(json, call.log()));
}

}  // namespace quarvel
