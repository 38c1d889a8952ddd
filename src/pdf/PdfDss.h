#pragma once

#include "pdf/PdfSignatures.h"
#include "pki/cms/RevocationClient.h"

namespace quarvel {

// What a document carries so that its signatures can be checked in later years: the Document Security Store, with
// certificates and the replies of OCSP responders.

struct PdfDssUpdate {
    PdfSignatures& signatures;
    Ref<SystemCerts> store;
    // Who asks responders; none when no replies are wanted.
    Ref<RevocationClient> revocationClient;
    _qvPdfIndirectObj3& catalog;  // the copy that will be written
};
// Adds what the signatures that are there need. What is new or changed goes to the document's objectsToWrite. False
// when one of them is not valid, or a signer is not to be trusted any more: then nobody should sign on top of it.
bool addUpdateDss(_qvPdf& pdf, const PdfDssUpdate& update, const _qvIoParams& io, LogBase& log);

// Describes the store as JSON; {} when there is none.
bool getDssJson(_qvPdf& pdf, StringBuffer& out, LogBase& log);

}  // namespace quarvel
