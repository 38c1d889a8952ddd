// Searching and editing an XString, by characters where JavaScript counts them.

#include <algorithm>

#include "core/Unicode.h"
#include "core/Wildcard.h"
#include "core/XString.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

struct CharacterRange {
    uint32_t first, last;
};
constexpr CharacterRange wordCharacters[] = {
#include "core/WordCharacters.inc"
};

bool isWordCharacter(char32_t c) {
    if (c < 0x80) return StringBuffer::isWordChar(uint8_t(c));
    auto at = std::lower_bound(std::begin(wordCharacters), std::end(wordCharacters), c,
                               [](const CharacterRange& range, char32_t value) { return range.last < value; });
    return at != std::end(wordCharacters) && at->first <= c;
}

// The characters that end before an offset and begin at it; 0 at the text's ends.
char32_t characterBefore(std::string_view text, size_t offset) {
    if (offset == 0) return 0;
    size_t start = offset - 1;
    while (start > 0 && offset - start < 4 && (uint8_t(text[start]) & 0xC0) == 0x80) --start;
    const char* at = text.data() + start;
    return nextUtf8(at, text.data() + offset);
}

char32_t characterAt(std::string_view text, size_t offset) {
    const char* at = text.data() + offset;
    return offset < text.size() ? nextUtf8(at, text.data() + text.size()) : 0;
}

template <class Find>
size_t findWord(std::string_view text, size_t size, size_t from, Find find) {
    for (size_t at = from; (at = find(text, at)) != npos; ++at) {
        char32_t before = characterBefore(text, at), after = characterAt(text, at + size);
        if (!(before && isWordCharacter(before)) && !(after && isWordCharacter(after))) return at;
    }
    return npos;
}

struct EncodedCharacter {
    explicit EncodedCharacter(char32_t c) : size(c ? encodeUtf8(c, bytes) : 0) {}
    operator TextView() const { return {bytes, size}; }
    char bytes[4];
    size_t size;
};

}  // namespace

std::u32string XString::getUtf32() const {
    std::u32string out;
    for (const char *at = getUtf8(), *end = at + getSizeUtf8(); at < end;) out += nextUtf8(at, end);
    return out;
}

bool XString::setFromUtf16(const char16_t* text) { return (clear(), appendUtf16(text)); }
bool XString::setFromUtf16N(const char16_t* text, size_t units) { return (clear(), appendUtf16N(text, units)); }

bool XString::appendUtf16(const char16_t* text) {
    return !text || appendUtf16N(text, std::char_traits<char16_t>::length(text));
}

bool XString::appendUtf16N(const char16_t* text, size_t units) {
    if (!text) return true;
    std::u16string_view wide(text, units);
    if (!wide.empty() && (wide[0] == 0xFEFF || wide[0] == 0xFFFE)) wide.remove_prefix(1);
    return getUtf8SbRw().append(utf16ToUtf8(wide));
}

bool XString::appendUtf32N(const char32_t* text, size_t units) {
    if (!text) return true;
    std::u32string_view wide(text, units);
    if (!wide.empty() && wide[0] == 0xFEFF) wide.remove_prefix(1);
    std::string utf8;
    for (char32_t c : wide) quarvel::appendUtf8(c, utf8);
    return getUtf8SbRw().append(utf8);
}

void XString::minimizeMemory() { getUtf8SbRw().minimizeMemory(); }

bool XString::equalsUtf8(TextView text) const {
    std::string_view other = text;
    if (other.starts_with("\xEF\xBB\xBF")) other.remove_prefix(3);
    return view() == other;
}

bool XString::equalsIgnoreCaseUsAscii(TextView text) const { return is7bit() && m_utf8.equalsNoCase(text); }

bool XString::containsSubstringUtf8(TextView text) const {
    if (text.isNone()) return false;
    bool marked = text.view().starts_with("\xEF\xBB\xBF");
    return m_utf8.contains(marked ? TextView(text.data() + 3, text.size() - 3) : text);
}

bool XString::matchesUtf8(TextView pattern, bool caseSensitive) const {
    return m_utf8.matchesWildcard(pattern, caseSensitive);
}

int XString::indexOfUtf8(TextView text) const {
    size_t at = text.isNone() ? npos : view().find(text.view());
    return at == npos ? -1 : int(countUtf16Units(view().substr(0, at)));
}

bool XString::getAfterBetween(TextView first, TextView second, TextView end, XString& out) const {
    std::string text(view());  // the output may be this string
    out.clear();
    size_t from = 0;
    for (TextView marker : {first, second}) {
        if (marker.empty()) continue;
        size_t at = text.find(marker.view(), from);
        if (at == npos) return false;
        from = at + marker.size();
    }
    size_t to = end.empty() ? text.size() : text.find(end.view(), from);
    return to != npos && out.m_utf8.append({text.data() + from, to - from});
}

bool XString::prependUtf8(TextView text) {
    std::string_view front = text;
    if (front.starts_with("\xEF\xBB\xBF")) front.remove_prefix(3);
    return getUtf8SbRw().prepend(front);
}

bool XString::replaceFirstOccuranceUtf8(TextView find, TextView by, bool noCase) {
    return getUtf8SbRw().replaceFirstOccurrence(find, by, noCase);
}

size_t XString::replaceWord(TextView word, TextView by) {
    if (word.empty()) return 0;
    std::string_view text = view();
    auto find = [&](std::string_view all, size_t from) { return all.find(word.view(), from); };
    StringBuffer result;
    result.setSecure(isSecure());
    size_t count = 0, from = 0;
    for (size_t at; (at = findWord(text, word.size(), from, find)) != npos; ++count) {
        result.append2(text.substr(from, at - from), by);
        from = at + word.size();
    }
    if (count == 0) return 0;
    result.append(text.substr(from));
    getUtf8SbRw().takeSb(result);
    return count;
}

bool XString::containsWord(TextView word, bool caseSensitive) const {
    if (word.empty()) return false;
    if (caseSensitive) {
        auto find = [&](std::string_view all, size_t from) { return all.find(word.view(), from); };
        return findWord(view(), word.size(), 0, find) != npos;
    }
    XString text(*this), wanted(word);
    text.toLowerCase();
    wanted.toLowerCase();
    return text.containsWord(wanted, true);
}

bool XString::chopAtFirstChar(char32_t c) { return getUtf8SbRw().chopAtSubstr(EncodedCharacter(c), false); }

bool XString::chopAtLastChar(char32_t c) {
    EncodedCharacter character(c);
    size_t at = c ? view().rfind(TextView(character).view()) : npos;
    getUtf8SbRw().truncateTo(at);
    return at != npos;
}

size_t XString::removeCharOccurances(char32_t c) {
    return getUtf8SbRw().replaceAllOccurrences(EncodedCharacter(c), "");
}

size_t XString::replaceChar(char32_t from, char32_t to) {
    return from && to ? getUtf8SbRw().replaceAllOccurrences(EncodedCharacter(from), EncodedCharacter(to)) : 0;
}

namespace {

std::string_view rangeOf(std::string_view text, int start, int count) {
    if (count <= 0 || start < 0) return {};
    text.remove_prefix(utf8OffsetOfUnit(text, size_t(start)));
    return text.substr(0, utf8OffsetOfUnit(text, size_t(count)));
}

}  // namespace

void XString::removeCharsAt(int start, int count) {
    XString removed;
    moveRangeToX(start, count, removed);
}

void XString::moveRangeToX(int start, int count, XString& out) {
    StringBuffer range(rangeOf(view(), start, count));
    if (range.isEmpty()) return;
    getUtf8SbRw().removeChunk(utf8OffsetOfUnit(view(), size_t(start)), range.getSize());
    out.getUtf8SbRw().append(range);
}

void XString::appendRangeToX(int start, int count, XString& out) const {
    out.getUtf8SbRw().append(rangeOf(view(), start, count));
}

void XString::shortenNumChars(size_t count) {
    size_t characters = getNumChars();
    getUtf8SbRw().truncateTo(count >= characters ? 0 : utf8OffsetOfUnit(view(), characters - count));
}

namespace {

void mapCharacters(StringBuffer& text, char32_t (*map)(char32_t)) {
    StringBuffer result;
    result.setSecure(text.isSecure());
    // The other case of a letter takes at most three bytes for its two.
    auto* const start = reinterpret_cast<char*>(result.store().makeRoom(text.getSize() + text.getSize() / 2 + 4));
    char* to = start;
    for (const char *at = text.getString(), *end = at + text.getSize(); at < end;) {
        if (uint8_t(*at) < 0x80) {
            *to++ = char(map(uint8_t(*at++)));
            continue;
        }
        const char* from = at;
        char32_t c = nextUtf8(at, end), other = map(c);
        if (c == other)
            to = std::copy(from, at, to);
        else
            to += encodeUtf8(other, to);
    }
    result.store().setSize(size_t(to - start));
    text.takeSb(result);
}

}  // namespace

void XString::toLowerCase() {
    if (is7bit())
        getUtf8SbRw().toLowerCase();
    else
        mapCharacters(getUtf8SbRw(), toLowerCharacter);
}

void XString::toUpperCase() {
    if (is7bit())
        getUtf8SbRw().toUpperCase();
    else
        mapCharacters(getUtf8SbRw(), toUpperCharacter);
}

bool XString::equalsIgnoreCaseUtf8(TextView text) const {
    return !text.isNone() && equalIgnoringUnicodeCase(view(), text);
}

bool XString::beginsWithUtf8(TextView text, bool noCase) const {
    if (text.isNone()) return false;
    if (!noCase) return m_utf8.beginsWith(text);
    size_t characters = countUtf16Units(text);
    return equalIgnoringUnicodeCase(view().substr(0, utf8OffsetOfUnit(view(), characters)), text);
}

bool XString::endsWithUtf8(TextView text, bool noCase) const {
    if (text.isNone()) return false;
    if (!noCase) return m_utf8.endsWith(text);
    size_t from = view().size();
    for (size_t left = countUtf16Units(text); left > 0; --left) {
        if (from == 0) return false;
        do --from;
        while (from > 0 && (uint8_t(view()[from]) & 0xC0) == 0x80);
        if (uint8_t(view()[from]) >= 0xF0 && left > 1) --left;  // two units
    }
    return equalIgnoringUnicodeCase(view().substr(from), text);
}

bool XString::containsSubstringNoCaseUtf8(TextView text) const {
    if (text.isNone()) return false;
    if (is7bit()) return m_utf8.containsNoCase(text);
    XString all(*this), wanted(text);
    all.toLowerCase();
    wanted.toLowerCase();
    return all.containsSubstringUtf8(wanted);
}

// Ignoring case, characters are compared one by one, so that the place found is exact in this text.
size_t XString::replaceAllOccurancesUtf8(TextView find, TextView by, bool noCase) {
    if (!noCase) return getUtf8SbRw().replaceAllOccurrences(find, by);
    if (is7bit() || XString(find).is7bit()) return getUtf8SbRw().replaceAllNoCase(find, by);
    std::u32string wanted = XString(find).getUtf32();
    for (char32_t& c : wanted) c = toLowerCharacter(c);
    std::string_view text = view();
    const char *begin = text.data(), *end = begin + text.size(), *done = begin;
    StringBuffer result;
    result.setSecure(isSecure());
    size_t count = 0;
    for (const char* at = begin; at < end;) {
        const char* next = at;
        size_t matched = 0;
        while (matched < wanted.size() && next < end && toLowerCharacter(nextUtf8(next, end)) == wanted[matched])
            ++matched;
        if (matched == wanted.size()) {
            result.append2({done, size_t(at - done)}, by);
            done = at = next;
            ++count;
        } else {
            nextUtf8(at, end);
        }
    }
    if (count == 0) return 0;
    result.append({done, size_t(end - done)});
    getUtf8SbRw().takeSb(result);
    return count;
}

void XString::removeDiacriticsUtf16(char16_t* text) {
    static constexpr char latin1[] = "AAAAAA\0CEEEEIIIIDNOOOOOxOUUUUY\0\0aaaaaa\0ceeeeiiiidnooooo-ouuuuy\0\0";
    static constexpr std::pair<char16_t, char> others[] = {
        {0x102, 'A'}, {0x103, 'a'}, {0x106, 'C'}, {0x10C, 'C'}, {0x107, 'c'}, {0x10D, 'c'}, {0x10E, 'D'}, {0x110, 'D'},
        {0x10F, 'd'}, {0x111, 'd'}, {0x118, 'E'}, {0x11A, 'E'}, {0x119, 'e'}, {0x11B, 'e'}, {0x139, 'L'}, {0x13A, 'l'},
        {0x143, 'N'}, {0x147, 'N'}, {0x144, 'n'}, {0x148, 'n'}, {0x151, 'o'}, {0x154, 'R'}, {0x158, 'R'}, {0x155, 'r'},
        {0x159, 'r'}, {0x162, 'T'}, {0x163, 't'}, {0x16E, 'U'}, {0x170, 'U'}, {0x16F, 'u'}, {0x171, 'u'}};
    for (; text && *text; ++text) {
        if (*text >= 0xC0 && *text <= 0xFF) {
            if (char plain = latin1[*text - 0xC0]) *text = char16_t(plain);
        } else if (*text >= 0x100) {
            for (auto& [accented, plain] : others)
                if (accented == *text) *text = char16_t(plain);
        }
    }
}

void XString::removeDiacritics() {
    if (is7bit()) return;
    std::u16string text(getUtf16View());
    removeDiacriticsUtf16(text.data());
    getUtf8SbRw().setString(utf16ToUtf8(text));
}

}  // namespace quarvel
