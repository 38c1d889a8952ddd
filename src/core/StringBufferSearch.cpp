// Comparing, searching, and telling what a text is made of. Nothing here changes the text.

#include <algorithm>

#include "core/Ascii.h"
#include "core/StringBuffer.h"
#include "core/Unicode.h"
#include "core/Wildcard.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

template <class Test>
bool every(std::string_view text, Test test) {
    return std::all_of(text.begin(), text.end(), [&](char c) { return test(uint8_t(c)); });
}

}  // namespace

int StringBuffer::compare(TextView text) const { return view().compare(text.view()); }
int StringBuffer::compareNoCase(TextView text) const { return compareIgnoringCase(view(), text); }
bool StringBuffer::equalsNoCase(TextView text) const { return equalIgnoringCase(view(), text); }

bool StringBuffer::beginsWithNoCase(TextView text) const {
    return !text.isNone() && equalIgnoringCase(view().substr(0, text.size()), text);
}

bool StringBuffer::endsWithNoCase(TextView text) const {
    return !text.isNone() && text.size() <= getSize() &&
           equalIgnoringCase(view().substr(getSize() - text.size()), text);
}

bool StringBuffer::containsNoCase(TextView text) const {
    return !text.isNone() && findIgnoringCase(view(), text) != npos;
}

bool StringBuffer::containsChar(uint8_t c) const { return view().find(char(c)) != npos; }

bool StringBuffer::containsAnyOf(TextView set) const { return view().find_first_of(set.view()) != npos; }

bool StringBuffer::containsCharInRange(uint8_t low, uint8_t high) const {
    return !every(view(), [=](uint8_t c) { return c < low || c > high; });
}

int64_t StringBuffer::indexOf(TextView text) const {
    const char* at = findSubstr(text);
    return at ? at - getString() : -1;
}

const char* StringBuffer::findSubstr(TextView text) const {
    if (text.isNone()) return nullptr;
    if (text.empty()) return getString();
    const size_t at = findText(view(), text);
    return at == npos ? nullptr : getString() + at;
}

const char* StringBuffer::findLastChar(uint8_t c) const {
    size_t at = view().rfind(char(c));
    return at == npos ? nullptr : getString() + at;
}

size_t StringBuffer::countCharOccurrences(uint8_t c) const {
    return size_t(std::count(view().begin(), view().end(), char(c)));
}

bool StringBuffer::matchesWildcard(TextView pattern, bool caseSensitive) const {
    return quarvel::matchesWildcard(*this, pattern, caseSensitive);
}

bool StringBuffer::getBetween(TextView start, TextView end, StringBuffer& out) const {
    if (start.empty() || end.empty()) return false;
    size_t from = view().find(start.view());
    if (from == npos) return false;
    from += start.size();
    size_t to = view().find(end.view(), from);
    if (to == npos) return false;
    return out.append(view().substr(from, to - from));
}

void StringBuffer::getBetweenMarkers(TextView start, TextView end, bool withMarkers, StringBuffer& out) const {
    if (!withMarkers) {
        getBetween(start, end, out);
        return;
    }
    if (start.empty() || end.empty()) return;
    size_t from = view().find(start.view());
    if (from == npos) return;
    size_t to = view().find(end.view(), from + 1);
    if (to != npos) out.append(view().substr(from, to + end.size() - from));
}

bool StringBuffer::getParamValue(TextView name, StringBuffer& out) const {
    out.weakClear();
    StringBuffer wanted(name);
    wanted.trim();
    wanted.appendChar('=');
    size_t from = view().find(wanted.view());
    if (from == npos) return false;
    from += wanted.getSize();
    return out.append(view().substr(from, view().find(';', from) - from));
}

bool StringBuffer::copyUntilSubstr(TextView text, size_t start, size_t& offset, StringBuffer& out) const {
    offset = 0;
    if (text.isNone() || start >= getSize()) return false;
    size_t at = view().find(text.view(), start);
    if (at == npos) return false;
    offset = at - start;
    return out.append(view().substr(start, offset));
}

bool StringBuffer::isWordChar(uint8_t c) { return isAlnum(c) || c == '_' || (c >= 0xC0 && c != 0xD7 && c != 0xF7); }

bool StringBuffer::isUrlWordChar(uint8_t c) {
    return isWordChar(c) || (c && TextView("/.-%:?!&;@").view().find(char(c)) != npos);
}

const char* StringBuffer::findWholeWord(TextView text, TextView word, bool caseSensitive, bool urlMode) {
    if (text.empty() || word.empty()) return nullptr;
    std::string_view all = text;
    auto inWord = [&](char c) { return urlMode ? isUrlWordChar(uint8_t(c)) : isWordChar(uint8_t(c)); };
    for (size_t at = 0;; ++at) {
        at = caseSensitive ? all.find(word.view(), at) : findIgnoringCase(all, word, at);
        if (at == npos) return nullptr;
        size_t end = at + word.size();
        if ((at == 0 || !inWord(all[at - 1])) && (end == all.size() || !inWord(all[end]))) return all.data() + at;
    }
}

bool StringBuffer::is7bit(size_t window) const {
    std::string_view text = window ? view().substr(0, window) : view();
    return asciiRun(text) == text.size();
}

bool StringBuffer::isWhitespaceOnly() const { return every(view(), isBlank); }

bool StringBuffer::isDecimalNumber(bool allowPoint) const {
    return view().find_first_of("0123456789") != std::string_view::npos &&
           every(view(), [=](uint8_t c) { return isDigit(c) || (allowPoint && c == '.'); }) &&
           countCharOccurrences('.') <= 1;
}

bool StringBuffer::isHexDigits() const {
    return every(view(), [](uint8_t c) { return isDigit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'f'); });
}

bool StringBuffer::isBase64Text() const {
    std::string_view text = view(), body = text.substr(0, text.find('='));
    return every(body, [](uint8_t c) { return isAlnum(c) || c == '+' || c == '/' || isBlank(c); }) &&
           every(text.substr(body.size()), [](uint8_t c) { return c == '=' || isBlank(c); });
}

bool StringBuffer::isValidUtf8() const { return isValidUtf8Text(view()); }

void StringBuffer::countHighBytes(size_t& high, size_t& marked) const {
    high = marked = 0;
    for (char signedByte : view()) {
        auto c = uint8_t(signedByte);
        if (c < 0x80) continue;
        ++high;
        marked += c == 0x81 || c == 0x83 || (c >= 0x85 && c <= 0x8C) || (c >= 0xA4 && c <= 0xA8) ||
                  (c >= 0xAA && c <= 0xAD) || (c >= 0xAF && c <= 0xBF);
    }
}

}  // namespace quarvel
