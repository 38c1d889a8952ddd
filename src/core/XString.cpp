#include "core/XString.h"

#include "core/Unicode.h"

namespace quarvel {

namespace {

TextView withoutMark(TextView text) {
    return text.view().starts_with("\xEF\xBB\xBF") ? TextView(text.data() + 3, text.size() - 3) : text;
}

}  // namespace

const std::u16string& XString::wide() const {
    if (!m_wideValid) {
        m_wide = utf8ToUtf16(m_utf8.view());
        m_wideValid = true;
    }
    return m_wide;
}

void XString::dropWide() {
    if (isSecure()) wipeMemory(m_wide.data(), m_wide.size() * sizeof(char16_t));
    m_wide.clear();
    m_wide.shrink_to_fit();
    m_wideValid = false;
}

size_t XString::getNumChars() const { return m_wideValid ? m_wide.size() : countUtf16Units(m_utf8.view()); }

bool XString::setFromUtf8(TextView text) { return getUtf8SbRw().setString(withoutMark(text)); }

bool XString::takeUtf8Sb(StringBuffer& text) {
    getUtf8SbRw().takeSb(text);
    if (m_utf8.beginsWith("\xEF\xBB\xBF")) m_utf8.removeChunk(0, 3);
    return true;
}

void XString::copyFromX(const XString& other) {
    if (this != &other) getUtf8SbRw().setStringSb(other.m_utf8);
}

void XString::takeX(XString& other) {
    if (this != &other) *this = std::move(other);
}

bool XString::appendUtf8(TextView text) { return getUtf8SbRw().append(withoutMark(text)); }

void XString::clear() { getUtf8SbRw().clear(); }

void XString::secureClear() { getUtf8SbRw().secureClear(); }

}  // namespace quarvel
