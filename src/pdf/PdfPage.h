#pragma once

#include "pdf/PdfDictionary.h"
#include "pdf/PdfObject.h"

namespace quarvel {

// A page with what most of its users ask for.
struct _qvPdfPage {
    Ref<_qvPdfIndirectObj> object;
    // Copies of its own /Resources and of /Font in them; empty without these. What a page inherits is not here.
    _qvPdfDict resources, fonts;

    // The object must have a dictionary.
    bool setPageObject(_qvPdf& pdf, Ref<_qvPdfIndirectObj> page, LogBase& log);
    void clearPage() { *this = {}; }
};

// Tells in the log which fonts a page has of its own.
void examinePageFonts(_qvPdf& pdf, _qvPdfIndirectObj& page, LogBase& log);

}  // namespace quarvel
