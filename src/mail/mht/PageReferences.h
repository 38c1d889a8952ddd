#pragma once

#include <memory>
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
    std::string siblingUrl{};  // by which other parts refer to it; nothing in it needs quotes
    size_t numReplaced = 0;
};

// Leads the references of a page, and of its frames and style sheets, to the files of its parts. A text calls a part by
// its Content-ID ("cid:…", wherever that stands), or by its Content-Location, in attributes and styles; where both are
// missing, a page does so by the part's name. Locations are relative to that of the text. The parts must not move while
// this is there.
class PageReferences {
public:
    PageReferences(TextView pageLocation, std::vector<PartLink>& links);
    ~PageReferences();

    void rewritePage(std::string_view html, StringBuffer& out);
    void rewritePart(std::string_view text, TextView location, StringBuffer& out);

private:
    struct Parts;
    class Rewriter;
    const std::string m_page;
    const std::unique_ptr<Parts> m_parts;
};

}  // namespace quarvel
