// Inserting, removing, cutting, replacing, trimming and case.

#include <algorithm>

#include "core/Ascii.h"
#include "core/StringBuffer.h"
#include "core/Unicode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

template <class Drop>
size_t dropTrailing(StringBuffer& text, Drop drop) {
    size_t size = text.getSize(), kept = size;
    while (kept && drop(text.charAt(kept - 1))) --kept;
    text.truncateTo(kept);
    return size - kept;
}

template <class Drop>
size_t dropBothEnds(StringBuffer& text, Drop drop) {
    size_t removed = dropTrailing(text, drop), lead = 0;
    while (lead < text.getSize() && drop(text.charAt(lead))) ++lead;
    text.removeChunk(0, lead);
    return removed + lead;
}

// Replaces every place that a search finds, in one pass: find(text, from) gives an offset or npos.
template <class Find>
size_t replaceEvery(StringBuffer& text, size_t size, TextView by, Find find) {
    std::string_view old = text.view();
    size_t at = find(old, 0);
    if (at == npos) return 0;
    StringBuffer result;
    result.setSecure(text.isSecure());
    result.ensureExtraCapacity(old.size());
    size_t count = 0, from = 0;
    for (; at != npos; at = find(old, from), ++count) {
        result.append2(old.substr(from, at - from), by);
        from = at + size;
    }
    result.append(old.substr(from));
    text.takeSb(result);
    return count;
}

}  // namespace

bool StringBuffer::insertSbAt(const StringBuffer& other, size_t at) {
    m_store.insert(at, other.getString(), other.getSize());
    return true;
}

bool StringBuffer::prependZeroIfOddLength() { return getSize() % 2 == 0 || prepend("0"); }

void StringBuffer::removeChunk(size_t index, size_t count) {
    if (index < getSize() && count <= getSize() - index) m_store.erase(index, count);
}

size_t StringBuffer::removeCharOccurrences(uint8_t c) {
    return keepIf(0, [=](uint8_t b) { return b != c; });
}

void StringBuffer::removeCharFrom(uint8_t c, size_t start) {
    keepIf(start, [=](uint8_t b) { return b != c; });
}

void StringBuffer::removeHighBytes() {
    keepIf(0, [](uint8_t b) { return b < 0x80; });
}

void StringBuffer::keepDigitsAndSpaces() {
    keepIf(0, [](uint8_t b) { return isDigit(b) || b == ' '; });
}

size_t StringBuffer::removeControlChars() {
    return keepIf(0, [](uint8_t b) { return b >= 0x20 || b == '\t' || b == '\r' || b == '\n'; });
}

void StringBuffer::removeWhitespace() {
    keepIf(0, [](uint8_t b) { return !isBlank(b); });
}

void StringBuffer::keepNameChars() {
    keepIf(0, [](uint8_t b) {
        return b >= 0x80 || isLetter(b) || isDigit(b) || (b && TextView(".-_:!").view().find(char(b)) != npos);
    });
}

void StringBuffer::sanitizeFilePath() {
    keepIf(0, [](uint8_t b) { return !b || TextView("><*?|").view().find(char(b)) == npos; });
    replaceChar('\\', '/');
}

void StringBuffer::removeBackslashEscapes() {
    bool escaped = false;
    keepIf(0, [&](uint8_t b) {
        escaped = !escaped && b == '\\';
        return !escaped;
    });
}

// Undoes a set high bit on letters and digits; what is neither becomes "0".
void StringBuffer::foldHighBitAlnum() {
    char* at = dataRw();
    for (size_t i = 0; i < getSize(); ++i) {
        uint8_t low = uint8_t(at[i]) & 0x7F;
        at[i] = isLetter(low) || isDigit(low) ? char(low) : '0';
    }
}

bool StringBuffer::removeThroughSubstr(TextView text, bool alsoText) {
    size_t at = text.empty() ? npos : view().find(text.view());
    if (at == npos) return false;
    removeChunk(0, alsoText ? at + text.size() : at);
    return true;
}

void StringBuffer::removeUpToChar(uint8_t c, bool alsoChar) {
    size_t at = view().find(char(c));
    if (at != npos) removeChunk(0, alsoChar ? at + 1 : at);
}

bool StringBuffer::chopAtFirstChar(uint8_t c) {
    size_t at = view().find(char(c));
    truncateTo(at);
    return at != npos;
}

bool StringBuffer::chopAtLastChar(uint8_t c) {
    size_t at = view().rfind(char(c));
    truncateTo(at);
    return at != npos;
}

bool StringBuffer::chopAtSubstr(TextView text, bool keepText) {
    size_t at = text.empty() ? npos : view().find(text.view());
    if (at == npos) return false;
    truncateTo(keepText ? at + text.size() : at);
    return true;
}

bool StringBuffer::popAfterLastChar(uint8_t c, StringBuffer& out) {
    size_t at = view().rfind(char(c));
    if (at == npos || &out == this) return false;
    out.append(view().substr(at + 1));
    truncateTo(at);
    return true;
}

bool StringBuffer::popAfterLastSubstr(TextView separator, bool cut, StringBuffer& out) {
    if (&out == this) return false;
    size_t at = separator.empty() ? npos : view().rfind(separator.view());
    out.append(at == npos ? view() : view().substr(at + separator.size()));
    if (cut) truncateTo(at == npos ? 0 : at);
    return at != npos;
}

bool StringBuffer::popBeforeSubstr(TextView separator, bool remove, StringBuffer& out) {
    if (&out == this) return false;
    size_t at = separator.empty() ? npos : view().find(separator.view());
    out.append(view().substr(0, at));
    if (remove) m_store.erase(0, at == npos ? getSize() : at + separator.size());
    return at != npos;
}

size_t StringBuffer::replaceChar(uint8_t from, uint8_t to) {
    char* at = dataRw();
    size_t count = 0;
    for (size_t i = 0; i < getSize(); ++i) {
        if (uint8_t(at[i]) != from) continue;
        at[i] = char(to);
        ++count;
    }
    return count;
}

void StringBuffer::replaceCharUtf8(char32_t from, char32_t to) {
    char a[4], b[4];
    if (from) replaceAllOccurrences({a, encodeUtf8(from, a)}, {b, encodeUtf8(to, b)});
}

void StringBuffer::replaceAnyOfFive(const char* set, uint8_t by) {
    for (int i = 0; i < 5; ++i) replaceChar(uint8_t(set[i]), by);
}

size_t StringBuffer::replaceAllOccurrences(TextView from, TextView to) {
    if (from.empty()) return 0;
    return replaceEvery(*this, from.size(), to,
                        [&](std::string_view text, size_t start) { return findText(text, from, start); });
}

size_t StringBuffer::replaceAllNoCase(TextView from, TextView to) {
    if (from.empty()) return 0;
    return replaceEvery(*this, from.size(), to,
                        [&](std::string_view text, size_t start) { return findIgnoringCase(text, from, start); });
}

size_t StringBuffer::replaceAllWithChar(TextView from, uint8_t to) {
    char by = char(to);
    return replaceAllOccurrences(from, {&by, 1});
}

bool StringBuffer::replaceFirstOccurrence(TextView find, TextView by, bool noCase) {
    if (find.empty()) return false;
    size_t at = noCase ? findIgnoringCase(view(), find) : view().find(find.view());
    if (at == npos) return false;
    if (!by.isNone()) m_store.replace(at, find.size(), by.data(), by.size());
    return true;
}

bool StringBuffer::replaceLastOccurrence(TextView find, TextView by) {
    size_t at = find.empty() ? npos : view().rfind(find.view());
    if (at == npos) return false;
    if (!by.isNone()) m_store.replace(at, find.size(), by.data(), by.size());
    return true;
}

bool StringBuffer::replaceAfterLastSubstr(TextView marker, TextView by) {
    size_t at = marker.empty() ? npos : view().rfind(marker.view());
    if (at == npos) return false;
    at += marker.size();
    m_store.replace(at, getSize() - at, by.data(), by.size());
    return true;
}

bool StringBuffer::replaceBetween(TextView start, TextView end, TextView by, bool withMarkers) {
    if (start.isNone() || end.isNone() || by.isNone()) return false;
    size_t from = view().find(start.view());
    if (from == npos) return false;
    size_t inner = from + start.size(), to = view().find(end.view(), inner);
    if (to == npos) return false;
    if (withMarkers)
        m_store.replace(from, to + end.size() - from, by.data(), by.size());
    else
        m_store.replace(inner, to - inner, by.data(), by.size());
    return true;
}

size_t StringBuffer::replaceInSections(TextView start, TextView end, TextView find, TextView by) {
    if (start.empty() || end.empty() || find.isNone() || by.isNone()) return 0;
    StringBuffer result;
    result.setSecure(isSecure());
    size_t count = 0, done = 0;
    while (true) {
        size_t from = view().find(start.view(), done);
        size_t inner = from == npos ? npos : from + start.size();
        size_t to = inner == npos ? npos : view().find(end.view(), inner);
        if (to == npos) break;
        StringBuffer section(view().substr(inner, to - inner));
        section.replaceAllOccurrences(find, by);
        result.append3(view().substr(done, inner - done), section, end);
        done = to + end.size();
        ++count;
    }
    if (count == 0) return 0;
    result.append(view().substr(done));
    takeSb(result);
    return count;
}

size_t StringBuffer::replaceAllWholeWords(TextView word, TextView by, bool urlMode) {
    if (word.empty()) return 0;
    auto inWord = [&](char c) { return urlMode ? isUrlWordChar(uint8_t(c)) : isWordChar(uint8_t(c)); };
    return replaceEvery(*this, word.size(), by, [&](std::string_view text, size_t at) {
        for (; (at = text.find(word.view(), at)) != npos; ++at) {
            size_t end = at + word.size();
            if ((at == 0 || !inWord(text[at - 1])) && (end == text.size() || !inWord(text[end]))) return at;
        }
        return npos;
    });
}

size_t StringBuffer::trimRight() { return dropTrailing(*this, isBlank); }
size_t StringBuffer::trim() { return dropBothEnds(*this, isBlank); }

size_t StringBuffer::trimSpacesTabs() {
    return dropBothEnds(*this, [](uint8_t c) { return c == ' ' || c == '\t'; });
}

size_t StringBuffer::trimTrailingCRLFs() {
    return dropTrailing(*this, [](uint8_t c) { return c == '\r' || c == '\n'; });
}

size_t StringBuffer::collapseWhitespace() {
    char* at = dataRw();
    for (size_t i = 0; i < getSize(); ++i)
        if (isBlank(uint8_t(at[i]))) at[i] = ' ';
    bool blank = false;
    return keepIf(0, [&](uint8_t c) { return !(std::exchange(blank, c == ' ') && c == ' '); });
}

size_t StringBuffer::toCRLF() {
    std::string_view text = view();
    size_t lone = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n')
            ++i;
        else
            lone += text[i] == '\r' || text[i] == '\n';
    }
    if (lone == 0) return 0;
    StringBuffer result;
    result.setSecure(isSecure());
    result.ensureExtraCapacity(text.size() + lone);
    for (size_t from = 0; from < text.size();) {
        size_t end = std::min(text.find_first_of("\r\n", from), text.size());
        result.append(text.substr(from, end - from));
        if (end == text.size()) break;
        result.appendCrlf();
        from = end + (text.substr(end).starts_with("\r\n") ? 2 : 1);
    }
    takeSb(result);
    return lone;
}

size_t StringBuffer::crlfToLf() { return replaceAllWithChar("\r\n", '\n'); }

void StringBuffer::toLowerCase() {
    char* at = dataRw();
    std::transform(at, at + getSize(), at, [](char c) { return char(asciiLower(uint8_t(c))); });
}

void StringBuffer::toUpperCase() {
    char* at = dataRw();
    std::transform(at, at + getSize(), at, [](char c) { return char(asciiUpper(uint8_t(c))); });
}

void StringBuffer::capitalizeWords() {
    char* at = dataRw();
    for (size_t i = 0; i < getSize(); ++i) {
        bool begins = i == 0 || at[i - 1] == ' ' || at[i - 1] == '\n' || at[i - 1] == '\t' || at[i - 1] == '-';
        if (begins) at[i] = char(asciiUpper(uint8_t(at[i])));
    }
}

void StringBuffer::toLowerLatin1() {
    toLowerCase();
    char* at = dataRw();
    for (size_t i = 0; i < getSize(); ++i) {
        auto c = uint8_t(at[i]);
        if (c >= 0xC0 && c <= 0xDE && c != 0xD7) at[i] = char(c + 0x20);
    }
}

void StringBuffer::toUpperLatin1() {
    toUpperCase();
    char* at = dataRw();
    for (size_t i = 0; i < getSize(); ++i) {
        auto c = uint8_t(at[i]);
        if (c >= 0xE0 && c <= 0xFE && c != 0xF7) at[i] = char(c - 0x20);
    }
}

}  // namespace quarvel
