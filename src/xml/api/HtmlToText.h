#pragma once

#include "core/ClsBase.h"
#include "xml/html/HtmlTextLayout.h"

namespace quarvel {

// Makes text for reading of HTML.
class ClsHtmlToText final : public ClsBase {
public:
    bool get_DecodeHtmlEntities() const { return read(&HtmlTextLayout::decodeHtmlEntities); }
    void put_DecodeHtmlEntities(bool decode) { write(&HtmlTextLayout::decodeHtmlEntities, decode); }
    int get_RightMargin() const { return read(&HtmlTextLayout::rightMargin); }
    void put_RightMargin(int margin) { write(&HtmlTextLayout::rightMargin, margin); }
    bool get_SuppressLinks() const { return read(&HtmlTextLayout::suppressLinks); }
    void put_SuppressLinks(bool suppress) { write(&HtmlTextLayout::suppressLinks, suppress); }

    bool ReadFileToString(const XString& path, const XString& charset, XString& out);
    bool ToText(const XString& html, XString& out);
    bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

private:
    template <class Value>
    Value read(Value HtmlTextLayout::*member) const {
        CritSecExitor lock(*this);
        return m_layout.*member;
    }
    template <class Value>
    void write(Value HtmlTextLayout::*member, Value value) {
        CritSecExitor lock(*this);
        m_layout.*member = value;
    }

    HtmlTextLayout m_layout;
};

}  // namespace quarvel
