#pragma once

#include "pdf/PdfSignatures.h"

namespace quarvel {

class ClsJsonObject;

// A signature that a document is about to get.
struct PdfNewSignature {
    ClsJsonObject& options;       // as the application gave them
    PdfSignatures& signatures;    // those that the document has
    _qvPdfPage& page;             // where the new one is to be seen
    _qvPdfIndirectObj3& catalog;  // the copy that will be written, loaded
    PdfRef dictionary;            // the signature dictionary
    const Certificate& signer;
    const QuarvelSysTime& time;  // local
    const DataBuffer& jpeg;      // the application's own image, or empty
};

// Makes the field in which the signature stands, or takes the first one that has none, with what is to be seen of it.
// All that is new or changed goes to the document's objectsToWrite; the catalog is changed alone.
bool addVisualSignature(_qvPdf& pdf, const PdfNewSignature& signature, LogBase& log);

}  // namespace quarvel
