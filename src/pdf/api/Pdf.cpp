#include "pdf/api/Pdf.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "core/ProgressMonitor.h"
#include "http/api/Http.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"

namespace quarvel {

// The document

bool ClsPdf::finishLoading(bool loaded, LogBase& log) {
    m_signatures.reset();
    if (!loaded) m_pdf.clearDocument();
    m_heapSize = m_pdf.fileBytes().size();
    m_numSignatures = 0;
    if (!loaded) return false;
    m_signatures.emplace(m_pdf);
    const bool found = m_signatures->findPdfSignatures(log);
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
    return int(m_pdf.getNumPages(log()));
}

// Checking

bool ClsPdf::VerifySignature(int index, ClsJsonObject& sigInfo, ProgressEvent* progress) {
    MethodFrame frame(*this, "VerifySignature");
    LogBase& log = frame.log();
    ProgressMonitor monitor(*this, progress);
    log.clearLastJsonData();
    sigInfo.clearJson();
    if (!m_signatures) return frame.finish(fail(log, "No PDF is loaded."));
    StringBuffer dictionary, details;
    const bool valid = m_signatures->verifySignature(index, *getSystemCerts(), dictionary, &monitor, log);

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

// Who signs

bool ClsPdf::addSigningCert(ClsCert& cert, LogBase& log) {
    mergeSysCerts(cert, log);
    Ref<Certificate> certificate = cert.getCertPtr();
    if (!certificate) return fail(log, "No certificate");
    XString subject, serial;
    certificate->getSubjectDN(subject, log);
    certificate->getSerialNumber(serial, log);
    log.LogDataX("SubjectDN", subject);
    log.LogDataX("SerialNumber", serial);
    if (!certificate->hasPrivateKey(log)) log.LogError("Certificate may not have a private key.");
    m_signingCerts.push_back(std::move(certificate));
    return true;
}

bool ClsPdf::AddSigningCert(ClsCert& cert) {
    MethodFrame frame(*this, "AddSigningCert");
    return frame.finish(addSigningCert(cert, frame.log()));
}

bool ClsPdf::SetSigningCert(ClsCert& cert) {
    MethodFrame frame(*this, "SetSigningCert");
    m_signingCerts.clear();
    return frame.finish(addSigningCert(cert, frame.log()));
}

bool ClsPdf::SetSigningCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetSigningCert2");
    m_signingCerts.clear();
    return frame.finish(cert.setPrivateKey(key, frame.log()) && addSigningCert(cert, frame.log()));
}

void ClsPdf::SetHttpObj(ClsHttp& http) {
    MethodFrame frame(*this, "SetHttpObj", MethodFrame::brief);
    m_timestampClient = http.timestampClient();
    m_revocationClient = http.revocationClient();
}

bool ClsPdf::SetSignatureJpeg(ClsBinData& jpeg) {
    MethodFrame frame(*this, "SetSignatureJpeg");
    m_jpeg = jpeg.copy();
    return frame.finish(true);
}

}  // namespace quarvel
