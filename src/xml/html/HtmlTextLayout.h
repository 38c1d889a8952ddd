#pragma once

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// How HTML becomes text for reading.
struct HtmlTextLayout {
    int rightMargin = 80;  // 0 or less: lines aren't broken
    bool suppressLinks = false;
    bool decodeHtmlEntities = true;  // names that older programs don't know, and those in preformatted text

    void toText(TextView html, StringBuffer& out) const;  // replaces
};

}  // namespace quarvel
