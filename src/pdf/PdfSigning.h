#pragma once

#include "pdf/PdfSignatures.h"
#include "pki/cms/Cades.h"
#include "pki/cms/RevocationClient.h"

namespace quarvel {

class ClsJsonObject;

// What a document is signed with.
struct PdfSigners {
    CertificateIndex::List certificates;  // the first one signs, the others sign as well
    Ref<SystemCerts> store;               // where their issuers are looked for
    // The way to time-stamp authorities, and what was collected of revocations
    _clsCades cades;
    Ref<RevocationClient> revocationClient;  // none: nobody is asked
    DataBuffer jpeg;                         // the application's own image, or empty
};

// Signs the document and gives the whole signed file, which replaces the output. The options are those of the
// application, which see all that is signed here; they stay as they are. The document that is loaded does, too.
bool signPdf(_qvPdf& pdf, PdfSignatures& signatures, ClsJsonObject& options, _qvPdfPage& page,
             const PdfSigners& signers, DataBuffer& out, const _qvIoParams& io, LogBase& log);

}  // namespace quarvel
