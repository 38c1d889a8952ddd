// Splitting into parts, the fields of a delimited line, tokens.

#include <algorithm>

#include "core/Ascii.h"
#include "core/PtrArray.h"
#include "core/StringBuffer.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// Walks over a text and tells which bytes stand free: neither escaped by a backslash nor between double quotes.
class FreeBytes {
public:
    FreeBytes(bool quotes, bool backslash) : m_quotes(quotes), m_backslash(backslash) {}

    bool isFree(char c) {
        if (m_escaped) return m_escaped = false;
        if (m_backslash && c == '\\') {
            m_escaped = true;
            return false;
        }
        if (m_quotes && c == '"') m_inQuotes = !m_inQuotes;
        return !m_inQuotes;
    }

private:
    bool m_quotes, m_backslash, m_escaped = false, m_inQuotes = false;
};

// Finds the end of the part that starts at an offset: the next free separator, or the text's end.
template <class Separates>
size_t endOfPart(std::string_view text, size_t from, bool quotes, bool backslash, Separates separates) {
    FreeBytes bytes(quotes, backslash);
    for (size_t i = from; i < text.size(); ++i)
        if (bytes.isFree(text[i]) && separates(text[i])) return i;
    return text.size();
}

template <class Separates>
bool splitText(std::string_view text, ExtPtrArraySb& out, bool quotes, bool backslash, Separates separates) {
    for (size_t from = 0; !text.empty();) {
        size_t end = endOfPart(text, from, quotes, backslash, separates);
        out.appendString(text.substr(from, end - from));
        if (end == text.size()) break;
        from = end + 1;
    }
    return true;
}

// The range of a field of a delimited line; false when there is none.
bool findField(std::string_view text, size_t index, uint8_t separator, bool quotes, bool backslash, size_t& from,
               size_t& end, StringBuffer::FieldPlace start = {}) {
    auto separates = [=](char c) { return c == char(separator); };
    from = start.offset;
    index -= start.index;
    end = endOfPart(text, from, quotes, backslash, separates);
    for (; index; --index) {
        if (end == text.size()) return false;
        from = end + 1;
        end = endOfPart(text, from, quotes, backslash, separates);
    }
    return true;
}

constexpr size_t maxFieldIndex = 10000000;
constexpr size_t maxNewFieldIndex = 1000000;

}  // namespace

bool StringBuffer::split(ExtPtrArraySb& out, uint8_t separator, bool quotes, bool backslash) const {
    return splitText(view(), out, quotes, backslash, [=](char c) { return c == char(separator); });
}

bool StringBuffer::splitAndTrim(ExtPtrArraySb& out, uint8_t separator, bool quotes, bool backslash) const {
    split(out, separator, quotes, backslash);
    for (auto& part : out) part->trim();
    return true;
}

bool StringBuffer::splitMax(ExtPtrArraySb& out, size_t maxEntries, uint8_t separator, bool quotes,
                            bool backslash) const {
    std::string_view text = view();
    for (size_t from = 0; !text.empty();) {
        bool last = maxEntries > 1 && size_t(out.getSize()) + 1 == maxEntries;
        size_t end = last && from > 0
                         ? text.size()
                         : endOfPart(text, from, quotes, backslash, [=](char c) { return c == char(separator); });
        out.appendString(text.substr(from, end - from));
        if (end == text.size()) break;
        from = end + 1;
    }
    return true;
}

bool StringBuffer::splitOnAnyChar(ExtPtrArraySb& out, TextView separators, bool quotes, bool backslash) const {
    return splitText(view(), out, quotes, backslash, [=](char c) { return separators.view().find(c) != npos; });
}

bool StringBuffer::splitLines(ExtPtrArraySb& out, bool quotes, bool backslash) const {
    std::string_view text = view();
    for (size_t from = 0; !text.empty();) {
        size_t end = endOfPart(text, from, quotes, backslash, [](char c) { return c == '\r' || c == '\n'; });
        out.appendString(text.substr(from, end - from));
        if (end == text.size()) break;
        from = end + (text.substr(end).starts_with("\r\n") ? 2 : 1);
    }
    return true;
}

bool StringBuffer::splitLinesAnyBreak(ExtPtrArraySb& out) const { return splitLines(out, false, false); }

// Runs of separators count as one, and at the ends as none.
bool StringBuffer::splitOnSubstr(TextView separator, ExtPtrArraySb& out, size_t maxParts) const {
    std::string_view text = view();
    if (separator.empty()) return text.empty() || out.appendString(text);
    size_t parts = 0;
    for (size_t from = 0; from < text.size() && (maxParts == 0 || parts < maxParts);) {
        size_t end = std::min(text.find(separator.view(), from), text.size());
        if (end > from) {
            out.appendString(text.substr(from, end - from));
            ++parts;
        }
        from = end + separator.size();
    }
    return true;
}

bool StringBuffer::splitAtFirstChar(uint8_t c, StringBuffer& before, StringBuffer& after) const {
    size_t at = view().find(char(c));
    if (at == npos) return false;
    StringBuffer rest(view().substr(at + 1));  // this text may be one of the two
    before.append(view().substr(0, at));
    after.append(rest);
    return true;
}

bool StringBuffer::splitNameValue(StringBuffer& name, StringBuffer& value, bool stripQuotes) const {
    std::string_view text = view();
    size_t at = text.find('=');
    StringBuffer first(text.substr(0, at)), rest(at == npos ? std::string_view() : text.substr(at + 1));
    first.trim();
    rest.trim();
    if (stripQuotes) {
        if (rest.charAt(0) == '"') rest.removeChunk(0, 1);
        if (rest.lastChar() == '"') rest.shorten(1);
    }
    name.takeSb(first);
    value.takeSb(rest);
    return true;
}

// Blanks separate tokens, and so does each separator, which is a token too. A text that ends in either has
// an empty last token.
bool StringBuffer::tokenize(ExtPtrArraySb& out, TextView separators) const {
    FreeBytes bytes(true, true);
    std::string_view text = view();
    size_t from = 0;
    bool endsOpen = !text.empty();
    for (size_t i = 0; i < text.size(); ++i) {
        bool free = bytes.isFree(text[i]);
        bool separator = free && separators.view().find(text[i]) != npos;
        endsOpen = true;
        if (!separator && !(free && isBlank(uint8_t(text[i])))) continue;
        if (i > from) out.appendString(text.substr(from, i - from));
        if (separator) out.appendString(text.substr(i, 1));
        from = i + 1;
    }
    if (endsOpen) out.appendString(text.substr(from));
    return true;
}

size_t StringBuffer::countTokens(TextView separators) const {
    FreeBytes bytes(true, true);
    size_t count = 0;
    bool inToken = false;
    for (char c : view()) {
        bool free = bytes.isFree(c);
        bool ends = free && (isBlank(uint8_t(c)) || separators.view().find(c) != npos);
        count += !ends && !inToken;
        inToken = !ends;
    }
    return count;
}

size_t StringBuffer::countFields(uint8_t separator, bool quotes, bool backslash) const {
    if (isEmpty()) return 0;
    FreeBytes bytes(quotes, backslash);
    return 1 + size_t(std::count_if(view().begin(), view().end(),
                                    [&](char c) { return bytes.isFree(c) && c == char(separator); }));
}

bool StringBuffer::getNthField(size_t index, uint8_t separator, bool quotes, bool backslash, StringBuffer& out,
                               FieldPlace* last) const {
    size_t from, end;
    FieldPlace start = last && last->index <= index ? *last : FieldPlace();
    if (index > maxFieldIndex || isEmpty() ||
        !findField(view(), index, separator, quotes, backslash, from, end, start)) {
        out.weakClear();
        return false;
    }
    if (last) *last = {index, from};
    StringBuffer field;
    bool inQuotes = false;
    for (size_t i = from; i < end; ++i) {
        uint8_t c = charAt(i);
        if (backslash && c == '\\') {
            if (++i < end) field.appendChar(charAt(i));
        } else if (quotes && c == '"') {
            if (inQuotes && i + 1 < end && charAt(i + 1) == '"')
                field.appendChar(charAt(++i));
            else
                inQuotes = !inQuotes;
        } else {
            field.appendChar(c);
        }
    }
    out.takeSb(field);
    return true;
}

bool StringBuffer::setNthField(size_t index, uint8_t separator, bool quotes, bool backslash,
                               const StringBuffer& value) {
    if (index > maxNewFieldIndex) return false;
    if (isEmpty()) {
        appendCharN(separator, index);
        return index == 0 && value.isEmpty() ? appendChar(separator) : append(value);
    }
    size_t from, end;
    if (findField(view(), index, separator, quotes, backslash, from, end)) {
        m_store.replace(from, end - from, value.getString(), value.getSize());
        return true;
    }
    appendCharN(separator, index + 1 - countFields(separator, quotes, backslash));
    return append(value);
}

bool StringBuffer::removeNthField(size_t index, uint8_t separator, bool quotes, bool backslash) {
    size_t from, end;
    if (index > maxFieldIndex || isEmpty() || !findField(view(), index, separator, quotes, backslash, from, end))
        return false;
    if (index > 0)
        --from;
    else if (end < getSize())
        ++end;
    m_store.erase(from, end - from);
    return true;
}

size_t StringBuffer::setFromFirstLine(TextView text, bool trimIt, bool lowerIt) {
    std::string_view line = text.view().substr(0, text.view().find_first_of(std::string_view("\r\n\0", 3)));
    size_t size = line.size();
    setString(line);
    if (trimIt) trim();
    if (lowerIt) toLowerCase();
    return size;
}

size_t StringBuffer::appendFirstToken(TextView text) {
    std::string_view token = text.view().substr(0, text.view().find_first_of(std::string_view(" \t\r\n\0", 5)));
    append(token);
    return token.size();
}

size_t StringBuffer::appendLeadingDigits(TextView text) {
    std::string_view digits = text.view().substr(0, text.view().find_first_not_of("0123456789"));
    append(digits);
    return digits.size();
}

}  // namespace quarvel
