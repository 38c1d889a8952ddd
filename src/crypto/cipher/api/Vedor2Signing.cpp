// CMS signatures: making them.

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "crypto/cipher/api/Vedor2.h"
#include "http/api/Http.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"
#include "json/ItidaJson.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/cms/CmsSigning.h"

namespace quarvel {

bool ClsVedor2::sign(bool detached, const Content& content, DataBuffer& out, ProgressEvent* progress, LogBase& log) {
    LogContextExitor context(log, detached ? "createDetachedSignature2" : "createOpaqueSignature");
    out.clear();
    const CertificateIndex::List signers = m_signingCerts.snapshot();
    if (signers.empty()) return fail(log, "No signing certificate(s) has been set.");
    int hashId;
    if (!chosenHash(hashId, log)) return false;
    _clsCades cades = setting(&Settings::cades);
    if (!cades.timestampClient && cades.signingAttributes.containsSubstringUtf8("timestampToken"))
        cades.timestampClient = ClsHttp::createNewCls()->timestampClient();
    const CmsSigning how{.detached = detached,
                         .pss = setting(&Settings::pssSignatures),
                         .hashId = hashId,
                         .embedChain = get_IncludeCertChain() && (detached || !cades.signingAttrsHaveIcpBrasil()),
                         .includeRoot = true};
    ProgressMonitor monitor(*this, progress);
    auto signSource = [&](_qvDataSource& source) {
        return createPkcs7Signature(source, signers, *getSystemCerts(), out, how, cades, &monitor, log);
    };

    if (detached && cades.getCanonicalizeItida()) {
        log.LogInfo("Canonicalizing ITIDA input...");
        DataBuffer file, canonical;
        if (content.path && !file.loadFileX(*content.path, log)) return false;
        if (!canonicalizeItida(content.path ? file : *content.bytes, canonical, log)) return false;
        log.LogData("canonicalizedJson", canonical.text());
        _qvMemoryDataSource source(canonical.bytes());
        return signSource(source);
    }
    if (content.bytes) {
        _qvMemoryDataSource source(content.bytes->bytes());
        return signSource(source);
    }
    _qvFileDataSource source;
    if (!source.openDataSourceFile(*content.path, log)) return false;
    monitor.progressReset(source.getFileSize64(&log));
    return signSource(source);
}

// Detached signatures

bool ClsVedor2::SignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "SignBytes");
    return frame.finish(sign(true, {.bytes = &data}, out, progress, frame.log()));
}

bool ClsVedor2::SignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "SignBytesENC");
    DataBuffer signature;
    return frame.finish(sign(true, {.bytes = &data}, signature, progress, frame.log()) &&
                        encode(signature, out, frame.log()));
}

bool ClsVedor2::SignString(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "SignString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && sign(true, {.bytes = &bytes}, out, progress, frame.log()));
}

bool ClsVedor2::signText(TextView method, bool detached, const XString& text, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, method);
    DataBuffer bytes, signature;
    return frame.finish(toBytes(text, bytes, frame.log()) &&
                        sign(detached, {.bytes = &bytes}, signature, progress, frame.log()) &&
                        encode(signature, out, frame.log()));
}

bool ClsVedor2::SignStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    return signText("SignStringENC", true, text, out, progress);
}

bool ClsVedor2::SignSbENC(ClsStringBuilder& text, XString& out, ProgressEvent* progress) {
    return signText("SignSbENC", true, text.copy(), out, progress);
}

bool ClsVedor2::SignBdENC(ClsBinData& data, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "SignBdENC");
    const DataBuffer bytes = data.copy();
    DataBuffer signature;
    return frame.finish(sign(true, {.bytes = &bytes}, signature, progress, frame.log()) &&
                        encode(signature, out, frame.log()));
}

// Signatures with their content

bool ClsVedor2::OpaqueSignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "OpaqueSignBytes");
    return frame.finish(sign(false, {.bytes = &data}, out, progress, frame.log()));
}

bool ClsVedor2::OpaqueSignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "OpaqueSignBytesENC");
    DataBuffer signature;
    return frame.finish(sign(false, {.bytes = &data}, signature, progress, frame.log()) &&
                        encode(signature, out, frame.log()));
}

bool ClsVedor2::OpaqueSignString(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "OpaqueSignString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) &&
                        sign(false, {.bytes = &bytes}, out, progress, frame.log()));
}

bool ClsVedor2::OpaqueSignStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    return signText("OpaqueSignStringENC", false, text, out, progress);
}

bool ClsVedor2::OpaqueSignBd(ClsBinData& data, ProgressEvent* progress) {
    MethodFrame frame(*this, "OpaqueSignBd");
    const DataBuffer bytes = data.copy();
    DataBuffer signature;
    const bool done = sign(false, {.bytes = &bytes}, signature, progress, frame.log());
    if (done) data.replace(signature);
    return frame.finish(done);
}

// Files

bool ClsVedor2::CreateDetachedSignature(const XString& inPath, const XString& signaturePath) {
    MethodFrame frame(*this, "CreateDetachedSignature");
    DataBuffer signature;
    return frame.finish(sign(true, {.path = &inPath}, signature, nullptr, frame.log()) &&
                        FileSys::writeFileDb(signaturePath, signature, frame.log()));
}

bool ClsVedor2::CreateP7S(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "CreateP7S");
    frame.log().LogDataX("inFilename", inPath);
    frame.log().LogDataX("outFilename", outPath);
    DataBuffer signature;
    const bool done = sign(true, {.path = &inPath}, signature, progress, frame.log());
    frame.log().LogDataInt64("sigSize", int64_t(signature.getSize()));
    return frame.finish(done && FileSys::writeFileDb(outPath, signature, frame.log()));
}

bool ClsVedor2::CreateP7M(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "CreateP7M");
    frame.log().LogDataX("inPath", inPath);
    frame.log().LogDataX("outPath", outPath);
    DataBuffer signature;
    return frame.finish(sign(false, {.path = &inPath}, signature, progress, frame.log()) &&
                        FileSys::writeFileDb(outPath, signature, frame.log()));
}

// Who signs

bool ClsVedor2::addSigningCert(ClsCert& cert, LogBase& log) {
    Ref<Certificate> certificate = takeCert(cert, log);
    if (!certificate) return false;
    certificate->logAsSigner(log);
    m_signingCerts.change([&](auto& all) { all.push_back(certificate); });
    return true;
}

bool ClsVedor2::AddSigningCert(ClsCert& cert) {
    MethodFrame frame(*this, "AddSigningCert");
    return frame.finish(addSigningCert(cert, frame.log()));
}

bool ClsVedor2::SetSigningCert(ClsCert& cert) {
    MethodFrame frame(*this, "SetSigningCert");
    m_signingCerts.change([](auto& all) { all.clear(); });
    return frame.finish(addSigningCert(cert, frame.log()));
}

bool ClsVedor2::SetSigningCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetSigningCert2");
    m_signingCerts.change([](auto& all) { all.clear(); });
    return frame.finish(cert.setPrivateKey(key, frame.log()) && addSigningCert(cert, frame.log()));
}

void ClsVedor2::ClearSigningCerts() {
    MethodFrame frame(*this, "ClearSigningCerts", MethodFrame::brief);
    m_signingCerts.change([](auto& all) { all.clear(); });
}

void ClsVedor2::SetTsaHttpObj(ClsHttp& http) {
    MethodFrame frame(*this, "SetTsaHttpObj", MethodFrame::brief);
    m_settings.change([&](auto& settings) { settings.cades.timestampClient = http.timestampClient(); });
}

bool ClsVedor2::UseCertVault(ClsXmlCertVault& vault) {
    MethodFrame frame(*this, "UseCertVault");
    return frame.finish(useCertVault(vault, frame.log()));
}

}  // namespace quarvel
