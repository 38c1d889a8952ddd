#include "pdf/PdfObject.h"

#include "core/LogBase.h"
#include "pdf/PdfDocument.h"

namespace quarvel {

bool logPdfParseError(LogBase& log, uint32_t code) {
    log.LogDataUint32("pdfParseError", code);
    return false;
}

void PdfRef::appendRefText(StringBuffer& out) const {
    out.appendUInt32(number);
    out.appendChar(' ');
    out.appendUInt32(generation);
    out.append(" R");
}

}  // namespace quarvel
