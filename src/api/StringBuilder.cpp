#include "api/StringBuilder.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "text/Encode.h"
#include "text/Punycode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// A delimiter is one ASCII character.
uint8_t delimiterOf(const XString& text) {
    uint8_t first = text.getUtf8Sb().charAt(0);
    return first < 0x80 ? first : 0;
}

}  // namespace

bool ClsStringBuilder::toString(XString& out) { return GetAsString(out); }

int64_t ClsStringBuilder::get_IntValue() const {
    CritSecExitor lock(*this);
    return m_content.getUtf8Sb().int64Value();
}

void ClsStringBuilder::put_IntValue(int64_t value) {
    CritSecExitor lock(*this);
    edit().clear();
    edit().getUtf8SbRw().appendInt64(value);
}

bool ClsStringBuilder::get_IsBase64() const {
    CritSecExitor lock(*this);
    return m_content.getUtf8Sb().isBase64Text();
}

// Answers at once, also while another object's method works on the text.
int ClsStringBuilder::get_Length() const {
    if (!tryEnterCriticalSection()) return m_lengthBefore;
    const auto length = int(m_places.lengthOf(m_content.view()));
    leaveCriticalSection();
    return length;
}

// The offsets where a range of characters begins and ends. A pair that is cut belongs to the range in which it begins,
// so that ranges which follow each other make the whole text.
std::pair<size_t, size_t> ClsStringBuilder::rangeOf(int start, int count) const {
    if (start < 0 || count <= 0) return {};
    const std::string_view text = m_content.view();
    return {m_places.offsetOf(text, size_t(start)), m_places.offsetOf(text, size_t(start) + size_t(count))};
}

void ClsStringBuilder::cut(size_t from, size_t to) {
    m_lastField = {};
    m_places.removing(m_content.view(), from, to);
    m_content.getUtf8SbRw().removeChunk(from, to - from);
}

size_t ClsStringBuilder::placeOf(const XString& marker) const {
    return marker.isEmpty() ? npos : m_content.view().find(marker.view());
}

size_t ClsStringBuilder::finalPlaceOf(const XString& marker) const {
    return marker.isEmpty() ? npos : m_content.view().rfind(marker.view());
}

bool ClsStringBuilder::Append(const XString& value) {
    CritSecExitor lock(*this);
    return editEnd().appendX(value);
}

bool ClsStringBuilder::AppendBd(ClsBinData& data, const XString& charset, int64_t offset, int64_t numBytes) {
    CritSecPairExitor lock(*this, data);
    return data.read([&](const DataBuffer& all) {
        const auto bytes = all.bytes();
        if (offset < 0 || numBytes < 0 || size_t(offset) >= bytes.size()) return false;
        size_t rest = bytes.size() - size_t(offset), count = numBytes ? size_t(numBytes) : rest;
        return count <= rest && editEnd().appendFromCharsetN(bytes.data() + offset, count, charset);
    });
}

bool ClsStringBuilder::AppendEncoded(const DataBuffer& bytes, const XString& encoding) {
    CritSecExitor lock(*this);
    StringBuffer text;
    return bytes.encodeDB(encoding, text) && editEnd().appendSbUtf8(text);
}

bool ClsStringBuilder::AppendInt(int64_t value) { return AppendInt64(value); }

bool ClsStringBuilder::AppendInt64(int64_t value) {
    CritSecExitor lock(*this);
    return editEnd().appendInt64(value);
}

bool ClsStringBuilder::AppendLine(const XString& value, bool crlf) {
    CritSecExitor lock(*this);
    return editEnd().appendX(value) && editEnd().appendUsAscii(crlf ? "\r\n" : "\n");
}

bool ClsStringBuilder::AppendSb(ClsStringBuilder& other) {
    CritSecPairExitor lock(*this, other);
    return editEnd().appendX(other.m_content);
}

void ClsStringBuilder::Clear() {
    CritSecExitor lock(*this);
    edit().clear();
}

bool ClsStringBuilder::Contains(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(*this);
    return caseSensitive ? m_content.containsSubstringUtf8(text) : m_content.containsSubstringNoCaseUtf8(text);
}

bool ClsStringBuilder::ContainsWord(const XString& word, bool caseSensitive) const {
    CritSecExitor lock(*this);
    return m_content.containsWord(word, caseSensitive);
}

bool ClsStringBuilder::ContentsEqual(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(*this);
    return caseSensitive ? m_content.equalsX(text) : m_content.equalsIgnoreCaseX(text);
}

bool ClsStringBuilder::ContentsEqualSb(ClsStringBuilder& other, bool caseSensitive) {
    CritSecPairExitor lock(*this, other);
    return ContentsEqual(other.m_content, caseSensitive);
}

bool ClsStringBuilder::Decode(const XString& encoding, const XString& charset) {
    CritSecExitor lock(*this);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    XString decoded;
    LogNull log;
    if (!encode.decodeToString(edit(), charset, false, decoded, log)) return false;
    edit().takeX(decoded);
    return true;
}

bool ClsStringBuilder::DecodeAndAppend(const XString& value, const XString& encoding, const XString& charset) {
    CritSecExitor lock(*this);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    LogNull log;
    return encode.decodeToString(value, charset, true, edit(), log);
}

bool ClsStringBuilder::Encode(const XString& encoding, const XString& charset) {
    CritSecExitor lock(*this);
    XString encoded;
    if (!GetEncoded(encoding, charset, encoded)) return false;
    edit().takeX(encoded);
    return true;
}

bool ClsStringBuilder::GetEncoded(const XString& encoding, const XString& charset, XString& out) {
    CritSecExitor lock(*this);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    LogNull log;
    return encode.encodeString(charset, m_content, false, out, log);
}

bool ClsStringBuilder::GetDecoded(const XString& encoding, DataBuffer& out) {
    CritSecExitor lock(*this);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    LogNull log;
    return encode.decodeString(m_content, out, false, log);
}

bool ClsStringBuilder::EndsWith(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(*this);
    return m_content.endsWithUtf8(text, !caseSensitive);
}

bool ClsStringBuilder::StartsWith(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(*this);
    return m_content.beginsWithUtf8(text, !caseSensitive);
}

bool ClsStringBuilder::EntityDecode() {
    CritSecExitor lock(*this);
    edit().entityDecode();
    return true;
}

bool ClsStringBuilder::GetAfterBetween(const XString& searchAfter, const XString& beginMark, const XString& endMark,
                                       XString& out) const {
    CritSecExitor lock(*this);
    return m_content.getAfterBetween(searchAfter, beginMark, endMark, out);
}

void ClsStringBuilder::GetAfterFinal(const XString& marker, bool remove, XString& out) {
    CritSecExitor lock(*this);
    const size_t at = finalPlaceOf(marker);
    edit(at == npos ? 0 : at).getUtf8SbRw().popAfterLastSubstr(marker, remove, out.getUtf8SbRw());
}

bool ClsStringBuilder::GetAsString(XString& out) const {
    CritSecExitor lock(*this);
    out.copyFromX(m_content);
    return true;
}

void ClsStringBuilder::GetBefore(const XString& marker, bool remove, XString& out) {
    CritSecExitor lock(*this);
    const size_t at = placeOf(marker);
    out.getUtf8SbRw().append(m_content.view().substr(0, at));
    if (remove) cut(0, at == npos ? m_content.getSizeUtf8() : at + marker.getSizeUtf8());
}

bool ClsStringBuilder::GetBetween(const XString& beginMark, const XString& endMark, XString& out) const {
    CritSecExitor lock(*this);
    return m_content.getUtf8Sb().getBetween(beginMark, endMark, out.getUtf8SbRw());
}

bool ClsStringBuilder::GetNth(int index, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped,
                              XString& out) const {
    CritSecExitor lock(*this);
    const FieldRules rules{delimiterOf(delimiter), exceptDoubleQuoted, exceptEscaped};
    if (rules != m_fieldRules) m_lastField = {};
    m_fieldRules = rules;
    return index >= 0 && m_content.getUtf8Sb().getNthField(size_t(index), rules.delimiter, exceptDoubleQuoted,
                                                           exceptEscaped, out.getUtf8SbRw(), &m_lastField);
}

bool ClsStringBuilder::SetNth(int index, const XString& value, const XString& delimiter, bool exceptDoubleQuoted,
                              bool exceptEscaped) {
    CritSecExitor lock(*this);
    return index >= 0 && edit().getUtf8SbRw().setNthField(size_t(index), delimiterOf(delimiter), exceptDoubleQuoted,
                                                          exceptEscaped, value.getUtf8Sb());
}

void ClsStringBuilder::GetRange(int startIndex, int numChars, bool remove, XString& out) {
    MethodFrame frame(*this, "GetRange", MethodFrame::brief);
    const auto [from, to] = rangeOf(startIndex, numChars);
    out.getUtf8SbRw().append(m_content.view().substr(from, to - from));
    if (remove) cut(from, to);
}

void ClsStringBuilder::LastNLines(int numLines, bool crlf, XString& out) const {
    CritSecExitor lock(*this);
    std::string_view text = m_content.view();
    if (numLines < 1 || text.empty()) return;
    size_t start = text.size() + 1;  // of the lines so far
    for (int i = 0; i < numLines && start > 0; ++i) start = start > 1 ? text.rfind('\n', start - 2) + 1 : 0;
    out.setFromUtf8(text.substr(start));
    out.crlfToLf();
    if (crlf) out.toCRLF();
}

bool ClsStringBuilder::LoadFile(const XString& path, const XString& charset) {
    CritSecExitor lock(*this);
    LogNull log;
    return edit().loadFileCharset(path, charset, log);
}

void ClsStringBuilder::Obfuscate() {
    CritSecExitor lock(*this);
    edit().obfuscate();
}

void ClsStringBuilder::Unobfuscate() {
    CritSecExitor lock(*this);
    edit().unobfuscate();
}

bool ClsStringBuilder::Prepend(const XString& text) {
    CritSecExitor lock(*this);
    return edit().prependUtf8(text);
}

bool ClsStringBuilder::PunyDecode() {
    CritSecExitor lock(*this);
    XString decoded;
    if (!punycodeDecode(edit(), decoded)) return false;
    edit().takeX(decoded);
    return true;
}

bool ClsStringBuilder::PunyEncode() {
    CritSecExitor lock(*this);
    XString encoded;
    if (!punycodeEncode(edit(), encoded)) return false;
    edit().takeX(encoded);
    return true;
}

bool ClsStringBuilder::RemoveAfterFinal(const XString& marker) {
    CritSecExitor lock(*this);
    const size_t at = finalPlaceOf(marker);
    edit(at).getUtf8SbRw().truncateTo(at);
    return at != npos;
}

bool ClsStringBuilder::RemoveBefore(const XString& marker) {
    CritSecExitor lock(*this);
    const size_t at = placeOf(marker);
    if (at != npos) cut(0, at + marker.getSizeUtf8());
    return at != npos;
}

bool ClsStringBuilder::RemoveCharsAt(int startIndex, int numChars) {
    MethodFrame frame(*this, "RemoveCharsAt", MethodFrame::brief);
    const auto [from, to] = rangeOf(startIndex, numChars);
    cut(from, to);
    return true;
}

int ClsStringBuilder::Replace(const XString& value, const XString& replacement) {
    CritSecExitor lock(*this);
    return int(edit().replaceAllOccurancesUtf8(value, replacement, false));
}

int ClsStringBuilder::ReplaceI(const XString& value, int64_t replacement) {
    return Replace(value, std::to_string(replacement).c_str());
}

int ClsStringBuilder::ReplaceNoCase(const XString& value, const XString& replacement) {
    CritSecExitor lock(*this);
    return value.isEmpty() ? 0 : int(edit().replaceAllOccurancesUtf8(value, replacement, true));
}

int ClsStringBuilder::ReplaceWord(const XString& value, const XString& replacement) {
    CritSecExitor lock(*this);
    return int(edit().replaceWord(value, replacement));
}

bool ClsStringBuilder::ReplaceFirst(const XString& value, const XString& replacement) {
    CritSecExitor lock(*this);
    return edit().replaceFirstOccuranceUtf8(value, replacement, false);
}

bool ClsStringBuilder::ReplaceAfterFinal(const XString& marker, const XString& replacement) {
    CritSecExitor lock(*this);
    return edit().replaceAfterFinal(marker, replacement);
}

bool ClsStringBuilder::ReplaceAllBetween(const XString& beginMark, const XString& endMark, const XString& replacement,
                                         bool replaceMarks) {
    CritSecExitor lock(*this);
    return edit().replaceAllBetween(beginMark, endMark, replacement, replaceMarks);
}

int ClsStringBuilder::ReplaceBetween(const XString& beginMark, const XString& endMark, const XString& value,
                                     const XString& replacement) {
    CritSecExitor lock(*this);
    return int(edit().replaceBetween(beginMark, endMark, value, replacement));
}

void ClsStringBuilder::SecureClear() {
    CritSecExitor lock(*this);
    edit().secureClear();
}

bool ClsStringBuilder::SetString(const XString& value) {
    CritSecExitor lock(*this);
    edit().copyFromX(value);
    return true;
}

bool ClsStringBuilder::Shorten(int numChars) {
    MethodFrame frame(*this, "Shorten", MethodFrame::brief);
    if (numChars <= 0) return true;
    const size_t length = m_places.lengthOf(m_content.view()), drop = std::min(length, size_t(numChars));
    size_t end = m_places.offsetOf(m_content.view(), length - drop);
    // A pair that would be cut goes, too: who shortens a text until it fits would wait for ever.
    if (countUtf16Units(m_content.view().substr(end)) < drop) end -= 4;
    edit(end).getUtf8SbRw().truncateTo(end);
    return true;
}

bool ClsStringBuilder::ToCRLF() {
    CritSecExitor lock(*this);
    edit().toCRLF();
    return true;
}

bool ClsStringBuilder::ToLF() {
    CritSecExitor lock(*this);
    edit().crlfToLf();
    return true;
}

bool ClsStringBuilder::ToLowercase() {
    CritSecExitor lock(*this);
    edit().toLowerCase();
    return true;
}

bool ClsStringBuilder::ToUppercase() {
    CritSecExitor lock(*this);
    edit().toUpperCase();
    return true;
}

bool ClsStringBuilder::Trim() {
    CritSecExitor lock(*this);
    constexpr const char* blanks = " \t\r\n";
    const std::string_view text = m_content.view();
    const size_t from = text.find_first_not_of(blanks), to = text.find_last_not_of(blanks) + 1;
    cut(to, text.size());
    cut(0, std::min(from, to));
    return true;
}

bool ClsStringBuilder::TrimInsideSpaces() {
    CritSecExitor lock(*this);
    edit().trimInsideSpaces();
    return true;
}

bool ClsStringBuilder::WriteFile(const XString& path, const XString& charset, bool emitBom) {
    CritSecExitor lock(*this);
    return m_content.writeFile(path, charset, emitBom);
}

bool ClsStringBuilder::WriteFileIfModified(const XString& path, const XString& charset, bool emitBom) {
    CritSecExitor lock(*this);
    return m_content.writeFileIfModified(path, charset, emitBom);
}

}  // namespace quarvel
