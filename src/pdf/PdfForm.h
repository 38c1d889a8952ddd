#pragma once

#include "pdf/PdfDocument.h"
#include "pdf/PdfLayout.h"

namespace quarvel {

// What a document's form has for signatures: their fields, and the font in which their text is written. New objects go
// to objectsToWrite.

// Adds a field to the form, which is made where there is none. The catalog is the copy that will be written. The font
// is the reference of one that has the letters of the appearance.
bool addOrUpdateAcroformForSig(_qvPdf& pdf, _qvPdfIndirectObj3& catalog, bool invisible, PdfRef field,
                               const _qvPdfN2& appearance, StringBuffer& font, LogBase& log);
// The same font for a field that the form has already. The form stays as it is, but for what follows.
bool getAcroformFontRefForSig(_qvPdf& pdf, _qvPdfIndirectObj3& catalog, const _qvPdfN2& appearance, StringBuffer& font,
                              LogBase& log);

// With /NeedAppearances, many viewers show no signature. It goes where no other field needs it; true when it went.
bool removeNeedAppearances(_qvPdf& pdf, _qvPdfDict& form, LogBase& log);

// A JPEG image without its metadata. It is not written until somebody adds it.
Ref<_qvPdfIndirectObj3> createJpgImageResource(_qvPdf& pdf, const DataBuffer& jpeg, uint32_t& width, uint32_t& height,
                                               LogBase& log);

}  // namespace quarvel
