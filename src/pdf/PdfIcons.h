#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

// The icons that a signature may show without an image of the application's own.
struct PdfIcon {
    const char* name;
    double height;  // of its drawing, which has its origin at the upper left and y downwards
    uint32_t aspectWidth, aspectHeight;
};
// Null for a name that none has. Letter case does not matter.
const PdfIcon* findPdfIcon(TextView name);
void drawPdfIcon(const PdfIcon& icon, StringBuffer& out);

}  // namespace quarvel
