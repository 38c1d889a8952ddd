#include "xml/api/HtmlToText.h"

#include "core/MethodFrame.h"

namespace quarvel {

bool ClsHtmlToText::ToText(const XString& html, XString& out) {
    MethodFrame frame(*this, "ToText");
    frame.log().LogDataBool("decodeHtmlEntities", m_layout.decodeHtmlEntities);
    StringBuffer text;
    m_layout.toText(html, text);
    return out.takeUtf8Sb(text);
}

bool ClsHtmlToText::ReadFileToString(const XString& path, const XString& charset, XString& out) {
    MethodFrame frame(*this, "ReadFileToString");
    return frame.finish(out.loadFileCharset(path, charset, frame.log()));
}

bool ClsHtmlToText::WriteStringToFile(const XString& text, const XString& path, const XString& charset) {
    MethodFrame frame(*this, "WriteStringToFile");
    return text.writeFile(path, charset, false, &frame.log());
}

}  // namespace quarvel
