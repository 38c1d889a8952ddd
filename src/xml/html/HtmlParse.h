#pragma once

#include <array>
#include <memory>

#include "core/TextView.h"
#include "xml/html/HtmlKinds.h"
#include "xml/html/HtmlReferences.h"

namespace quarvel {

class TreeInfo;

// Makes a tree of HTML text, whatever its quality. Its root is an element "root". Text becomes elements named "text",
// comments and the document type such named "comment" and "doctype". An object holds only options.
class _qvHtmlParse {
public:
    _qvHtmlParse() { dropTextFormattingTags(); }

    std::unique_ptr<TreeInfo> parseHtml(TextView utf8) const;

    // Elements of a dropped kind are left out, but not what is in them. "comment" is for comments.
    void dropTagType(TextView name) { setDropped(name, true); }
    void undropTagType(TextView name) { setDropped(name, false); }
    void dropTextFormattingTags() { setFormattingDropped(true); }
    void undropTextFormattingTags() { setFormattingDropped(false); }

    bool dropCustomTags = false;
    bool bareAnchorEnds = false;  // "<a>" is a common mistake for "</a>"
    int namesCodePage = 0;        // what this one lacks is left out of names, which can't have references
    HtmlReferences references;

private:
    friend class HtmlTreeBuilder;
    void setDropped(TextView name, bool dropped);
    void setFormattingDropped(bool dropped);

    std::array<bool, size_t(HtmlKind::count)> m_dropped{};
    bool m_dropComments = false;
};

}  // namespace quarvel
