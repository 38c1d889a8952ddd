#include "api/StringArray.h"

#include <algorithm>

#include "core/MethodFrame.h"
#include "core/Wildcard.h"
#include "io/EnsureDir.h"
#include "text/CharsetChoice.h"
#include "text/ContentCoding.h"

namespace quarvel {

void ClsStringArray::tidy(StringBuffer& text) const {
    if (m_raw) return;
    if (m_trim) text.trim();
    if (m_crlf)
        text.toCRLF();
    else
        text.crlfToLf();
}

void ClsStringArray::tidyAll() {
    CritSecExitor lock(*this);
    for (auto& text : m_strings) tidy(*text);
    m_heldIsValid = false;
}

bool ClsStringArray::isHeld(TextView text) {
    if (!m_heldIsValid) {
        m_held.removeAll();
        for (auto& held : m_strings) m_held.add(*held);
        m_heldIsValid = true;
    }
    return m_held.has(text);
}

bool ClsStringArray::insert(TextView given, int index) {
    auto text = std::make_unique<StringBuffer>(given);
    tidy(*text);
    if (m_unique && isHeld(*text)) return true;
    if (m_heldIsValid) m_held.add(*text);
    if (index < 0)
        m_strings.appendSb(std::move(text));
    else
        m_strings.insertAt(index, std::move(text));
    return true;
}

bool ClsStringArray::appendUtf8(TextView text) {
    CritSecExitor lock(*this);
    return !text.isNone() && insert(text, -1);
}

void ClsStringArray::appendSbOwned(std::unique_ptr<StringBuffer> text) {
    CritSecExitor lock(*this);
    m_raw = true;
    m_heldIsValid = false;
    m_strings.appendSb(std::move(text));
}

// The lines of a text, empty ones too. Its last line may end or not.
bool ClsStringArray::appendLinesFromSb(TextView text) {
    CritSecExitor lock(*this);
    StringBuffer lines(text);
    lines.removeCharOccurrences('\r');
    std::string_view rest = lines.view();
    while (!rest.empty()) {
        size_t end = rest.find('\n');
        insert(rest.substr(0, end), -1);
        rest.remove_prefix(end == std::string_view::npos ? rest.size() : end + 1);
    }
    return true;
}

const char* ClsStringArray::getStringUtf8(int index) const {
    CritSecExitor lock(*this);
    return m_strings.stringAt(index);
}

StringBuffer* ClsStringArray::sbAt(int index) const {
    CritSecExitor lock(*this);
    return m_strings.sbAt(index);
}

void ClsStringArray::serializeLines(StringBuffer& out) {
    CritSecExitor lock(*this);
    for (auto& text : m_strings) out.append2(*text, lineEnd());
}

int ClsStringArray::get_Count() const {
    CritSecExitor lock(*this);
    return m_strings.getSize();
}

void ClsStringArray::put_Crlf(bool crlf) {
    if (m_crlf.exchange(crlf) != crlf) tidyAll();
}

void ClsStringArray::put_Trim(bool trim) {
    if (m_trim.exchange(trim) != trim) tidyAll();
}

bool ClsStringArray::Append(const XString& text) { return appendUtf8(text); }

bool ClsStringArray::AppendSerialized(const XString& encoded) {
    MethodFrame frame(*this, "AppendSerialized", MethodFrame::brief);
    ExtPtrArraySb parts;
    encoded.getUtf8Sb().split(parts, ',', false, false);
    for (auto& part : parts) {
        StringBuffer text;
        ContentCoding::decodeBase64ToSb(*part, text);
        insert(text, -1);
    }
    return true;
}

bool ClsStringArray::Clear() {
    CritSecExitor lock(*this);
    m_strings.removeAllObjects();
    m_held.removeAll();
    m_heldIsValid = true;
    return true;
}

bool ClsStringArray::Contains(const XString& text) {
    CritSecExitor lock(*this);
    return isHeld(text);
}

int ClsStringArray::Find(const XString& text, int firstIndex) {
    MethodFrame frame(*this, "FindStr", MethodFrame::brief);
    for (int i = std::max(firstIndex, 0); i < m_strings.getSize(); ++i)
        if (m_strings.sbAt(i)->equals(text)) return i;
    return -1;
}

int ClsStringArray::FindFirstMatch(const XString& pattern, int firstIndex) {
    MethodFrame frame(*this, "FindFirstMatch", MethodFrame::brief);
    for (bool caseSensitive : {true, false})
        for (int i = std::max(firstIndex, 0); i < m_strings.getSize(); ++i)
            if (m_strings.sbAt(i)->matchesWildcard(pattern, caseSensitive)) return i;
    return -1;
}

bool ClsStringArray::GetString(int index, XString& out) {
    CritSecExitor lock(*this);
    StringBuffer* text = m_strings.sbAt(index);
    return text && out.getUtf8SbRw().setStringSb(*text);
}

int ClsStringArray::GetStringLen(int index) {
    XString text;
    return GetString(index, text) ? int(text.getNumChars()) : 0;
}

bool ClsStringArray::InsertAt(int index, const XString& text) {
    CritSecExitor lock(*this);
    return insert(text, index);
}

bool ClsStringArray::LastString(XString& out) {
    CritSecExitor lock(*this);
    return GetString(m_strings.getSize() - 1, out);
}

bool ClsStringArray::LoadFromFile(const XString& path) {
    MethodFrame frame(*this, "LoadFromFile");
    StringBuffer text;
    if (!text.loadFromFile(path, &frame.log())) return frame.finish(false);
    text.ansiToUtf8();
    return frame.finish(appendLinesFromSb(text));
}

bool ClsStringArray::LoadFromFile2(const XString& path, const XString& charset) {
    MethodFrame frame(*this, "LoadFromFile2");
    XString text;
    return frame.finish(text.loadFileCharset(path, charset, frame.log()) && appendLinesFromSb(text));
}

bool ClsStringArray::LoadFromText(const XString& text) {
    MethodFrame frame(*this, "LoadFromText", MethodFrame::brief);
    return appendLinesFromSb(text);
}

bool ClsStringArray::Pop(XString& out) {
    CritSecExitor lock(*this);
    return LastString(out) && RemoveAt(m_strings.getSize() - 1);
}

bool ClsStringArray::Remove(const XString& text) {
    CritSecExitor lock(*this);
    if (!isHeld(text)) return true;
    m_held.drop(text);
    const bool isOne = !m_held.has(text);
    m_held.removeKey(text);
    int kept = 0;
    for (int i = 0; i < m_strings.getSize(); ++i) {
        if (!m_strings.sbAt(i)->equals(text))
            m_strings.swap(kept++, i);
        else if (isOne)
            return m_strings.removeAt(i) != nullptr;
    }
    while (m_strings.getSize() > kept) m_strings.popLast();
    return true;
}

bool ClsStringArray::RemoveAt(int index) {
    CritSecExitor lock(*this);
    auto removed = m_strings.removeAt(index);
    if (removed && m_heldIsValid) m_held.drop(*removed);
    return removed != nullptr;
}

bool ClsStringArray::ReplaceAt(int index, const XString& text) {
    CritSecExitor lock(*this);
    StringBuffer* held = m_strings.sbAt(index);
    if (!held) return insert(text, index);
    if (m_heldIsValid) m_held.drop(*held);
    held->setString(text);
    tidy(*held);
    if (m_heldIsValid) m_held.add(*held);
    return true;
}

bool ClsStringArray::SaveNthToFile(int index, const XString& path) {
    MethodFrame frame(*this, "SaveNthToFile", MethodFrame::brief);
    StringBuffer* text = m_strings.sbAt(index);
    return text && text->saveToFile(path, &frame.log());
}

bool ClsStringArray::SaveToFile(const XString& path) {
    MethodFrame frame(*this, "SaveToFile");
    StringBuffer text;
    serializeLines(text);
    if (ensureFileUtf8(path, frame.log()) && text.saveToFile(path, &frame.log())) return frame.finish(true);
    frame.log().LogError("Failed to write string entry.");
    return frame.finish(false);
}

bool ClsStringArray::SaveToFile2(const XString& path, const XString& charset) {
    MethodFrame frame(*this, "SaveToFile2");
    XString text;
    _qvCharset choice;
    choice.setByName(charset);
    const bool withBom = choice.getBomChoice() == _qvCharset::withBom;
    return frame.finish(SaveToText(text) && text.writeFile(path, charset, withBom, &frame.log()));
}

// Each string on a line. The last one has a line end only when it is empty: otherwise it would be lost.
bool ClsStringArray::SaveToText(XString& out) {
    CritSecExitor lock(*this);
    out.clear();
    StringBuffer& text = out.getUtf8SbRw();
    for (int i = 0; i < m_strings.getSize(); ++i) {
        if (i) text.append(lineEnd());
        StringBuffer line(*m_strings.sbAt(i));
        line.trimTrailingCRLFs();
        text.append(line);
        if (line.isEmpty() && i + 1 == m_strings.getSize()) text.append(lineEnd());
    }
    return true;
}

bool ClsStringArray::Serialize(XString& out) {
    CritSecExitor lock(*this);
    StringBuffer& text = out.getUtf8SbRw();
    for (int i = 0; i < m_strings.getSize(); ++i) {
        if (i) text.appendChar(',');
        ContentCoding().encodeBase64(m_strings.stringAt(i), m_strings.sbAt(i)->getSize(), text);
        text.trimTrailingCRLFs();
    }
    return true;
}

void ClsStringArray::Sort(bool ascending) {
    CritSecExitor lock(*this);
    m_strings.sortStrings(ascending);
}

void ClsStringArray::SplitAndAppend(const XString& text, const XString& boundary) {
    MethodFrame frame(*this, "SplitAndAppend", MethodFrame::brief);
    ExtPtrArraySb parts;
    text.getUtf8Sb().splitOnSubstr(boundary, parts);
    for (auto& part : parts) insert(*part, -1);
}

void ClsStringArray::Subtract(ClsStringArray& other) {
    CritSecPairExitor lock(*this, other);
    ExtPtrArraySb kept;
    if (&other != this) {
        for (auto& held : m_strings)
            if (!other.isHeld(*held)) kept.appendSb(std::make_unique<StringBuffer>(std::move(*held)));
    }
    m_strings = std::move(kept);
    m_heldIsValid = false;
}

void ClsStringArray::Union(ClsStringArray& other) {
    CritSecPairExitor lock(*this, other);
    for (int i = 0, count = other.m_strings.getSize(); i < count; ++i) insert(*other.m_strings.sbAt(i), -1);
}

}  // namespace quarvel
