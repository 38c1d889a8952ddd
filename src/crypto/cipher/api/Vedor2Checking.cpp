// CMS signatures: checking them, and who made them.

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "crypto/cipher/api/Vedor2.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/cms/ExpectedSigners.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/SignedAttributeList.h"

namespace quarvel {

namespace {

// The system's verifier knows none of the object's options, and tells nothing of the signers.
bool isForSystem(const LogBase& log) { return log.hasOption("MsLegacyVerify"); }

void decodeBase64(StringBuffer& text, DataBuffer& out, LogBase& log) {
    out.clear();
    _clsEncode::decodeById(_clsEncode().getEncodingId(), text, out, false, log);
    log.LogDataInt64("NumBytesAfterBase64Decoding", int64_t(out.getSize()));
}

constexpr const char* pemBegin = "-----BEGIN PKCS7-----";
constexpr const char* pemEnd = "-----END PKCS7-----";

}  // namespace

bool ClsVedor2::verifyOpaqueSignature(const DataBuffer& given, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "verifyOpaqueSignature");
    m_lastSigners.change([](auto& signers) { signers.clearLastSigningCertInfo(); });
    out.clear();
    if (given.isEmpty()) return fail(log, "No input data to verify");
    DataBuffer der;
    der.borrowData(given.bytes());
    constexpr size_t lookAt = 20000;
    if (given.is7bit(lookAt)) {
        log.LogInfo("Input file contains only 7bit bytes, perhaps this is Base64 encoded data?");
        StringBuffer text(given.text());
        text.replaceFirstOccurrence(pemBegin, "", false);
        text.replaceFirstOccurrence(pemEnd, "", false);
        decodeBase64(text, der, log);
    }
    Pkcs7 message;
    Ref<SystemCerts> store = getSystemCerts();
    if (!message.loadPkcs7Der(der, Pkcs7::signedDataType, store.get(), log))
        return fail(log, "Failed to create PKCS7 from DER.");
    const _clsCades cades = isForSystem(log) ? _clsCades() : setting(&Settings::cades);
    const bool good = message.verifyOpaqueSignature(out, cades, {}, log);
    if (!isForSystem(log)) m_lastSigners.change([&](auto& signers) { signers.setLastSigningCertInfo(message, log); });
    const bool accepted = good && isByExpectedSigner(message, m_verifyCerts, log);
    if (!accepted && !log.hasOption("CMS_ALWAYS_EXTRACT")) out.clear();
    return accepted;
}

bool ClsVedor2::verifyDetachedSignature2(const Content& content, const DataBuffer& signature, LogBase& log) {
    m_lastSigners.change([](auto& signers) { signers.clearLastSigningCertInfo(); });
    if (signature.isEmpty()) return fail(log, "Signature is empty");
    Pkcs7 message;
    Ref<SystemCerts> store = getSystemCerts();
    if (!message.loadPkcs7Der(signature, Pkcs7::signedDataType, store.get(), log))
        return fail(log, "Failed to create PKCS7 from DER.");
    if (message.isTimestamp() && m_verifyCerts.empty())
        return fail(log,
                    "A time stamp is no signature. To check one, give its authority's certificate to SetVerifyCert.");
    const _clsCades cades = isForSystem(log) ? _clsCades() : setting(&Settings::cades);
    bool good;
    if (content.bytes) {
        _qvMemoryDataSource source(content.bytes->bytes());
        good = message.verifyDetachedSignature(source, cades, {}, log);
    } else {
        _qvFileDataSource source;
        if (!source.openDataSourceFile(*content.path, log)) return false;
        good = message.verifyDetachedSignature(source, cades, {}, log);
    }
    if (!isForSystem(log)) m_lastSigners.change([&](auto& signers) { signers.setLastSigningCertInfo(message, log); });
    return good && isByExpectedSigner(message, m_verifyCerts, log);
}

// Detached signatures

bool ClsVedor2::VerifyBytes(const DataBuffer& data, const DataBuffer& signature) {
    MethodFrame frame(*this, "VerifyBytes");
    return frame.finish(verifyDetachedSignature2({.bytes = &data}, signature, frame.log()));
}

bool ClsVedor2::VerifyBytesENC(const DataBuffer& data, const XString& signature) {
    MethodFrame frame(*this, "VerifyBytesENC");
    DataBuffer der;
    decode(signature, der, frame.log());
    return frame.finish(verifyDetachedSignature2({.bytes = &data}, der, frame.log()));
}

bool ClsVedor2::VerifyString(const XString& text, const DataBuffer& signature) {
    MethodFrame frame(*this, "VerifyString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) &&
                        verifyDetachedSignature2({.bytes = &bytes}, signature, frame.log()));
}

bool ClsVedor2::verifyText(TextView method, const XString& text, const XString& signature) {
    MethodFrame frame(*this, method);
    DataBuffer bytes, der;
    if (!toBytes(text, bytes, frame.log())) return frame.finish(false);
    decode(signature, der, frame.log());
    return frame.finish(verifyDetachedSignature2({.bytes = &bytes}, der, frame.log()));
}

bool ClsVedor2::VerifyStringENC(const XString& text, const XString& signature) {
    return verifyText("VerifyStringENC", text, signature);
}

bool ClsVedor2::VerifySbENC(ClsStringBuilder& text, const XString& signature) {
    return verifyText("VerifySbENC", text.copy(), signature);
}

bool ClsVedor2::VerifyBdENC(ClsBinData& data, const XString& signature) {
    MethodFrame frame(*this, "VerifyBdENC");
    DataBuffer der;
    decode(signature, der, frame.log());
    return frame.finish(data.read(
        [&](const DataBuffer& bytes) { return verifyDetachedSignature2({.bytes = &bytes}, der, frame.log()); }));
}

bool ClsVedor2::VerifyDetachedSignature(const XString& inPath, const XString& signaturePath) {
    MethodFrame frame(*this, "VerifyDetachedSignature");
    DataBuffer signature;
    return frame.finish(signature.loadFileX(signaturePath, frame.log()) &&
                        verifyDetachedSignature2({.path = &inPath}, signature, frame.log()));
}

bool ClsVedor2::VerifyP7S(const XString& inPath, const XString& signaturePath) {
    MethodFrame frame(*this, "VerifyP7S");
    LogBase& log = frame.log();
    DataBuffer signature;
    if (!signature.loadFileX(signaturePath, log)) return frame.finish(false);
    if (!signature.isEmpty() && signature.is7bit()) {
        log.LogInfo("Signature file contains only 7bit bytes, perhaps this is Base64 encoded data?");
        StringBuffer text(signature.text());
        decodeBase64(text, signature, log);
    }
    return frame.finish(verifyDetachedSignature2({.path = &inPath}, signature, log));
}

// Signatures with their content

bool ClsVedor2::decodePem(const XString& text, DataBuffer& out, LogBase& log) {
    if (!text.containsSubstringUtf8(pemBegin)) return decode(text, out, log);
    XString body(text);
    body.replaceFirstOccuranceUtf8(pemBegin, "", false);
    body.chopAtSubstrUtf8(pemEnd, false);
    return decode(body, out, log);
}

bool ClsVedor2::OpaqueVerifyBytes(const DataBuffer& signature, DataBuffer& out) {
    MethodFrame frame(*this, "OpaqueVerifyBytes");
    return frame.finish(verifyOpaqueSignature(signature, out, frame.log()));
}

bool ClsVedor2::OpaqueVerifyBytesENC(const XString& signature, DataBuffer& out) {
    MethodFrame frame(*this, "OpaqueVerifyBytesENC");
    DataBuffer der;
    decodePem(signature, der, frame.log());
    return frame.finish(verifyOpaqueSignature(der, out, frame.log()));
}

bool ClsVedor2::OpaqueVerifyString(const DataBuffer& signature, XString& out) {
    MethodFrame frame(*this, "OpaqueVerifyString");
    DataBuffer content;
    const bool good = verifyOpaqueSignature(signature, content, frame.log());
    toText(content, out, frame.log());
    put_LastMethodSuccess(frame.finish(good));
    return good || frame.log().hasOption("CMS_ALWAYS_EXTRACT");
}

bool ClsVedor2::OpaqueVerifyStringENC(const XString& signature, XString& out) {
    MethodFrame frame(*this, "OpaqueVerifyStringENC");
    DataBuffer der, content;
    decodePem(signature, der, frame.log());
    const bool good = verifyOpaqueSignature(der, content, frame.log());
    if (!good && !frame.log().hasOption("CMS_ALWAYS_EXTRACT"))
        frame.log().LogError("Failed to verify opaque signature.");
    toText(content, out, frame.log());
    put_LastMethodSuccess(frame.finish(good));
    return good || frame.log().hasOption("CMS_ALWAYS_EXTRACT");
}

bool ClsVedor2::OpaqueVerifyBd(ClsBinData& data) {
    MethodFrame frame(*this, "OpaqueVerifyBd");
    DataBuffer content;
    const bool good =
        data.read([&](const DataBuffer& bytes) { return verifyOpaqueSignature(bytes, content, frame.log()); });
    if (good || frame.log().hasOption("CMS_ALWAYS_EXTRACT")) data.replace(content);
    return frame.finish(good);
}

bool ClsVedor2::VerifyP7M(const XString& path, const XString& outPath) {
    MethodFrame frame(*this, "VerifyP7M");
    DataBuffer signature, content;
    if (!signature.loadFileX(path, frame.log())) return frame.finish(false);
    const bool good = verifyOpaqueSignature(signature, content, frame.log());
    const bool written =
        (good || frame.log().hasOption("CMS_ALWAYS_EXTRACT")) && FileSys::writeFileDb(outPath, content, frame.log());
    return frame.finish(good && written);
}

bool ClsVedor2::SetVerifyCert(ClsCert& cert) {
    MethodFrame frame(*this, "SetVerifyCert");
    Ref<Certificate> certificate = takeCert(cert, frame.log());
    m_verifyCerts = {certificate};  // without one nobody is believed
    return frame.finish(bool(certificate));
}

// Who signed

int ClsVedor2::get_NumSignerCerts() const {
    return m_lastSigners.read([](auto& signers) { return signers.get_NumSignerCerts(); });
}

Ref<ClsCert> ClsVedor2::GetSignerCert(int index) {
    MethodFrame frame(*this, "GetSignerCert");
    return m_lastSigners.snapshot().getSignerCert(index, frame.log());
}

Ref<ClsCert> ClsVedor2::GetLastCert() {
    MethodFrame frame(*this, "GetLastCert");
    return m_lastSigners.snapshot().getSignerCert(0, frame.log());
}

Ref<ClsCertChain> ClsVedor2::GetSignerCertChain(int index) {
    MethodFrame frame(*this, "GetSignerCertChain");
    Ref<ClsCertChain> chain = m_lastSigners.snapshot().getSignerCertChain(index, frame.log());
    return frame.finish(bool(chain)) ? chain : nullptr;
}

bool ClsVedor2::GetSignatureSigningTimeStr(int index, XString& out) {
    MethodFrame frame(*this, "GetSignatureSigningTimeStr");
    QuarvelSysTime time;
    const bool has = m_lastSigners.snapshot().getSignatureSigningTime(index, time, frame.log());
    if (has) time.getRfc822StringX(out);
    return frame.finish(has);
}

bool ClsVedor2::HasSignatureSigningTime(int index) {
    MethodFrame frame(*this, "HasSignatureSigningTime", MethodFrame::brief);
    return m_lastSigners.snapshot().hasSignatureSigningTime(index, frame.log());
}

bool ClsVedor2::GetSignedAttributes(int signerIndex, ClsBinData& signature, ClsStringBuilder& out) {
    MethodFrame frame(*this, "GetSignedAttributes");
    XString json;
    return getSignedAttributes(signerIndex, signature.copy(), json.getUtf8SbRw(), frame.log()) && out.append(json);
}

}  // namespace quarvel
