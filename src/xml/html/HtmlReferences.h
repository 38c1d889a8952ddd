#pragma once

#include <string>
#include <string_view>

namespace quarvel {

// How character references of HTML text are resolved: each once.
struct HtmlReferences {
    // All names of HTML 4. Else without those that code page 1252 lacks, and some that older programs don't know:
    // "hellip", "permil" and a few more.
    bool allNames = false;
    std::string_view nbsp = " ";  // what stands for "&nbsp;"

    // Appends the text. Unknown names stay; characters that XML has no place for are left out.
    void decode(std::string_view text, std::string& out) const;
};

// Text as XML can hold it: valid UTF-8 without control characters. The buffer is for one that isn't so.
std::string_view textForXml(std::string_view text, std::string& buffer);

}  // namespace quarvel
