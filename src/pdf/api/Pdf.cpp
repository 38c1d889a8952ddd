#include "pdf/api/Pdf.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "core/ProgressMonitor.h"
#include "io/FileSys.h"
#include "json/api/JsonObject.h"
#include "pdf/PdfDss.h"
#include "pdf/PdfOptions.h"
#include "pki/api/Cert.h"
#include "pki/x509/Ocsp.h"

namespace quarvel {

// The document

bool ClsPdf::finishLoading(bool loaded, LogBase& log) {
    m_signatures.reset();
    if (!loaded) m_pdf.clearDocument();
    m_heapSize = m_pdf.fileBytes().size();
    m_numSignatures = 0;
    if (!loaded) return false;
    m_signatures.emplace(m_pdf);
    const bool found = m_signatures->findPdfSignatures(log) && m_pdf.isWhole(log);
    m_numSignatures = int(m_signatures->signedFields().size());
    return found || fail(log, "findSignatures returned false.");
}

bool ClsPdf::LoadFile(const XString& path) {
    MethodFrame frame(*this, "LoadFile");
    LogBase& log = frame.log();
    bool loaded = m_pdf.initFromFile(path, log) || fail(log, "initFromFile returned false.");
    if (loaded) {
        const auto page = m_pdf.getPageObject(0, log);
        loaded = page || fail(log, "Failed to get 1st page object.");
        if (page) examinePageFonts(m_pdf, *page, log);
    }
    return frame.finish(finishLoading(loaded, log));
}

bool ClsPdf::LoadBd(ClsBinData& data) {
    MethodFrame frame(*this, "LoadBd");
    DataBuffer file = data.copy();
    return frame.finish(finishLoading(m_pdf.initFromMemory(file, frame.log()), frame.log()));
}

int ClsPdf::get_NumPages() {
    CritSecExitor lock(*this);
    m_pdf.beginCall();
    return int(m_pdf.getNumPages(log()));
}

// Checking

bool ClsPdf::VerifySignature(int index, ClsJsonObject& sigInfo, ProgressEvent* progress) {
    MethodFrame frame(*this, "VerifySignature");
    LogBase& log = frame.log();
    ProgressMonitor monitor(*this, progress);
    log.clearLastJsonData();
    sigInfo.clearJson();
    m_pdf.beginCall();
    StringBuffer dictionary, details;
    const bool valid = m_signatures ? m_signatures->verifySignature(index, *getSystemCerts(), dictionary, &monitor, log)
                                    : fail(log, "No PDF is loaded.");

    // The report has what the check of the message noted, behind what is said here.
    StringBuffer report(valid ? "{\"validated\":true" : "{\"validated\":false");
    report.append2(",\"signatureDictionary\":", dictionary.isEmpty() ? "null" : dictionary);
    log.getLastJsonDataClone()->emitToSb(details, log);
    if (details.getSize() > 2)
        report.append2(",", details.view().substr(1));
    else
        report.appendChar('}');
    sigInfo.loadJson(report, log);
    return frame.finish(valid);
}

bool ClsPdf::GetSignerCert(int index, ClsCert& cert) {
    MethodFrame frame(*this, "GetSignerCert");
    LogBase& log = frame.log();
    if (index < 0 || index >= m_numSignatures) {
        log.LogDataLong("signatureIndex", index);
        log.LogDataLong("numSignatures", m_numSignatures);
        return frame.finish(fail(log, "Index out of range."));
    }
    const auto* const signers = m_signatures->signerCerts(index);
    return frame.finish(signers ? signers->getSignerCert2(0, cert, log)
                                : fail(log, "No last signer certs object found."));
}

bool ClsPdf::GetDss(ClsJsonObject& json) {
    MethodFrame frame(*this, "GetDss");
    StringBuffer report;
    json.clearJson();
    m_pdf.beginCall();
    return frame.finish(getDssJson(m_pdf, report, frame.log()) && m_pdf.isWhole(frame.log()) &&
                        json.loadJson(report, frame.log()));
}

// Signing

bool ClsPdf::SignPdf(ClsJsonObject& options, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "SignPdf");
    ProgressMonitor monitor(*this, progress);
    DataBuffer out;
    return frame.finish(sign(options, out, &monitor, frame.log()) && FileSys::writeFileDb(outPath, out, frame.log()));
}

bool ClsPdf::sign(ClsJsonObject& options, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    if (!m_signatures) return fail(log, "No PDF is loaded.");
    m_pdf.beginCall();
    const Signing signing = m_signing.snapshot();
    const Ref<ClsHttp> http = signing.http ? signing.http : ClsHttp::createNewCls();
    PdfSigners signers;
    signers.certificates = signing.certificates;
    signers.store = getSystemCerts();
    signers.cades.timestampClient = http->timestampClient();
    signers.revocationClient = http->revocationClient();
    signers.jpeg.appendDb(signing.jpeg);
    _qvPdfPage page;
    return (!PdfOptions(options).flag("ltvOcsp") || collectRevocations(signers, io, log)) &&
           findSigningPage(options, page, log) && signPdf(m_pdf, *m_signatures, options, page, signers, out, io, log) &&
           m_pdf.isWhole(log);
}

bool ClsPdf::collectRevocations(PdfSigners& signers, const _qvIoParams& io, LogBase& log) {
    bool success = true;
    for (const auto& certificate : signers.certificates) {
        if (certificate->isIssuerSelf()) continue;
        const auto issuer = signers.store->sysCertsFindIssuer(*certificate, log);
        if (!issuer) log.LogInfo("Unable to find the issuer certificate for a signing certificate.");
        StringBuffer url;
        DataBuffer crl, reply;
        if (issuer && certificate->getCrlDistPointUrl(url, log) &&
            signers.revocationClient->fetchCrl(url, crl, io, log)) {
            log.LogDataInt64("crlSize", int64_t(crl.getSize()));
            // Long lists would make each signature as long.
            const bool isDer = crl.byteAt(0) == 0x30 && (crl.byteAt(1) == 0x82 || crl.byteAt(1) == 0x83);
            if (crl.getSize() > 20 && crl.getSize() <= 65536 && isDer)
                signers.cades.crls.push_back(std::move(crl));
            else if (!isDer)
                log.LogError("Unexpected CRL contents");
        }
        url.clear();
        if (!certificate->getOcspUrl(url, log) || url.isEmpty()) continue;
        LogContextExitor context(log, "OCSP_request");
        log.LogDataSb("ocspUrl", url);
        switch (issuer ? askOcspResponder(*signers.revocationClient, url, *certificate, *issuer, reply, io, log)
                       : int(ocspWorthless)) {
            case ocspGood:
                log.LogInfo("OCSP reply indicates certificate status is Good.");
                signers.cades.ocspResponses.push_back(std::move(reply));
                continue;
            case ocspRevoked:
                log.LogError("OCSP reply indicates certificate status is Revoked.");
                break;
            case ocspUnknown:
                log.LogError("OCSP reply indicates certificate status is Unknown.");
                break;
            default:
                log.LogError("Failed to do OCSP check for this certificate.");
        }
        success = false;
    }
    return success || fail(log, "OCSP check(s) failed.");
}

bool ClsPdf::findSigningPage(ClsJsonObject& options, _qvPdfPage& page, LogBase& log) {
    if (PdfOptions(options).flag("appearance.fillUnsignedSignatureField")) {
        const auto& fields = m_signatures->unsignedFields();
        if (fields.empty()) return fail(log, "Failed to find unsigned signature field.");
        return m_pdf.getPage(fields[0].page, page, log) ||
               fail(log, "Failed to get PDF page for unsigned signature field.");
    }
    const int number = std::max(PdfOptions(options).number("page"), 1);
    log.LogDataLong("page", number);
    auto object = m_pdf.getPageObject(number - 1, log);
    return (object && page.setPageObject(m_pdf, std::move(object), log)) || fail(log, "Failed to get PDF page.");
}

// Who signs

void ClsPdf::keepSettings(KeptSettings& kept) const { ClsBase::keepSettings(kept.keep(m_signing)); }

bool ClsPdf::addSigningCert(ClsCert& cert, LogBase& log) {
    mergeSysCerts(cert, log);
    Ref<Certificate> certificate = cert.getCertPtr();
    if (!certificate) return fail(log, "No certificate");
    certificate->logAsSigner(log);
    m_signing.change([&](auto& signing) { signing.certificates.push_back(certificate); });
    return true;
}

bool ClsPdf::AddSigningCert(ClsCert& cert) {
    MethodFrame frame(*this, "AddSigningCert");
    return frame.finish(addSigningCert(cert, frame.log()));
}

bool ClsPdf::SetSigningCert(ClsCert& cert) {
    MethodFrame frame(*this, "SetSigningCert");
    m_signing.change([](auto& signing) { signing.certificates.clear(); });
    return frame.finish(addSigningCert(cert, frame.log()));
}

bool ClsPdf::SetSigningCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetSigningCert2");
    m_signing.change([](auto& signing) { signing.certificates.clear(); });
    return frame.finish(cert.setPrivateKey(key, frame.log()) && addSigningCert(cert, frame.log()));
}

void ClsPdf::SetHttpObj(ClsHttp& http) {
    MethodFrame frame(*this, "SetHttpObj", MethodFrame::brief);
    m_signing.change([&](auto& signing) { signing.http = Ref(&http); });
}

bool ClsPdf::SetSignatureJpeg(ClsBinData& jpeg) {
    MethodFrame frame(*this, "SetSignatureJpeg");
    m_signing.change([&](auto& signing) { signing.jpeg = jpeg.copy(); });
    return frame.finish(true);
}

}  // namespace quarvel
