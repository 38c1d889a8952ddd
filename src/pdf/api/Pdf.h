#pragma once

#include <optional>

#include "core/ClsBase.h"
#include "http/api/Http.h"
#include "pdf/PdfSigning.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsJsonObject;
class ClsPrivateKey;

// A PDF document, whose signatures are checked, and which is signed into a new file.
//
// A valid signature says that the document, up to where the signature covers it, is as it was signed. Whom to trust,
// his certificate tells.
class ClsPdf final : public ClsBase, public SystemCertsHolder {
public:
    size_t getHeapSize() const override { return m_heapSize + getStoreHeapSize(); }
    void keepSettings(KeptSettings& kept) const override;

    int get_NumPages();
    int get_NumSignatures() const { return m_numSignatures; }

    bool LoadFile(const XString& path);
    bool LoadBd(ClsBinData& data);

    bool VerifySignature(int index, ClsJsonObject& sigInfo, ProgressEvent* progress);
    bool GetSignerCert(int index, ClsCert& cert);

    bool GetDss(ClsJsonObject& json);

    bool SignPdf(ClsJsonObject& options, const XString& outPath, ProgressEvent* progress);
    bool AddSigningCert(ClsCert& cert);
    bool SetSigningCert(ClsCert& cert);
    bool SetSigningCert2(ClsCert& cert, ClsPrivateKey& key);
    void SetHttpObj(ClsHttp& http);
    bool SetSignatureJpeg(ClsBinData& jpeg);

private:
    bool finishLoading(bool loaded, LogBase& log);
    bool addSigningCert(ClsCert& cert, LogBase& log);
    bool sign(ClsJsonObject& options, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool findSigningPage(ClsJsonObject& options, _qvPdfPage& page, LogBase& log);
    // What authorities say of the signers: replies and lists that the signature carries
    bool collectRevocations(PdfSigners& signers, const _qvIoParams& io, LogBase& log);

    _qvPdf m_pdf;
    std::optional<PdfSignatures> m_signatures;  // of the document that is loaded
    std::atomic<int> m_numSignatures{0};
    std::atomic<size_t> m_heapSize{0};

    struct Signing {
        CertificateIndex::List certificates;
        Ref<ClsHttp> http;  // none: a new one for each signing
        DataBuffer jpeg;
    };
    Guarded<Signing> m_signing;
};

}  // namespace quarvel
