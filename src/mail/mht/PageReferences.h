#pragma once

#include <string>
#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

class MimeMessage2;

// A part that belongs to a page, the file that it becomes, and the URL by which the page shall refer to it from then
// on. Blanks may stand in the URL; everything else that could end a reference, or mean something in it, is escaped.
struct PartLink {
    const MimeMessage2* part;
    std::string filename{}, url{};
    size_t numReplaced = 0;
};

// Copies a page, and leads its references to parts elsewhere. A page calls a part by its Content-ID ("cid:…", wherever
// that stands), or by its Content-Location in the attributes src, href and background; where both are missing, by its
// name. Locations are relative to that of the page.
void rewriteReferences(std::string_view html, TextView pageLocation, std::vector<PartLink>& links, StringBuffer& out);

}  // namespace quarvel
