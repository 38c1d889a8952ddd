#pragma once

#include "pdf/PdfObject.h"

namespace quarvel {

// Objects as JSON, for reports.

struct PdfJsonForm {
    // A value in an array or a dictionary stands alone, another one with its kind: {"name":"/Sig"}.
    bool isInContainer = false;
    // References give way to what they refer to.
    bool followsReferences = false;
};
// Appends the object. The key is the one under which it stands, if there is one: certificates are written as base64. Of
// a stream there is only the dictionary.
bool writeObjectJson(_qvPdf& pdf, _qvPdfIndirectObj& object, TextView key, PdfJsonForm form, StringBuffer& out,
                     LogBase& log);

}  // namespace quarvel
