// The escaped forms of text in HTML, XML, JSON and URLs.

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/HashMap.h"
#include "core/HtmlEntities.h"
#include "core/Numbers.h"
#include "core/PtrArray.h"
#include "core/StringBuffer.h"
#include "core/Unicode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// Copies a text and gives an escape for each byte that has one; false when none had.
template <class Escape>
bool escapeInto(StringBuffer& out, std::string_view text, Escape escape) {
    size_t done = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        std::string_view by = escape(text, i);
        if (by.empty()) continue;
        out.append2(text.substr(done, i - done), by);
        done = i + 1;
    }
    if (done == 0) return false;
    out.append(text.substr(done));
    return true;
}

template <class Escape>
void escapeInPlace(StringBuffer& text, Escape escape, size_t start = 0) {
    StringBuffer result(text.view().substr(0, start));
    result.setSecure(text.isSecure());
    if (escapeInto(result, text.view().substr(std::min(start, text.getSize())), escape)) text.takeSb(result);
}

std::string_view xmlEscape(std::string_view text, size_t i) {
    return text[i] == '&' ? "&amp;" : text[i] == '<' ? "&lt;" : text[i] == '>' ? "&gt;" : std::string_view();
}

// The spaces and direction marks that entities of this name turn into a plain space, by number too.
bool isSpacingMark(char32_t c) { return c == 0x2002 || c == 0x2003 || c == 0x2009 || (c >= 0x200C && c <= 0x200F); }

// Decodes each reference once. The writer appends a character, or refuses it, and then the reference stays.
template <class Write>
void decodeReferences(StringBuffer& text, Write write) {
    std::string_view all = text.view();
    size_t at = all.find('&');
    if (at == npos) return;
    StringBuffer result;
    result.setSecure(text.isSecure());
    size_t done = 0;
    for (; at != npos; at = all.find('&', at)) {
        char32_t c = 0;
        size_t length = readNumericReference(all.substr(at, 64), c);
        if (length) {
            c = isSpacingMark(c) ? ' ' : c < 0x100 ? cp1252ToUnicode(uint8_t(c)) : c;
        } else if (size_t end = all.substr(at, 10).find(';'); end != npos) {
            const std::string_view name = all.substr(at + 1, end - 1);
            const HtmlEntity* entity = findHtmlEntity(name);
            c = entity ? cp1252ToUnicode(entity->byte) : findHtmlCharacter(name);
            length = c ? end + 1 : 0;
        }
        result.append(all.substr(done, at - done));
        done = at;
        if (length && write(result, c))
            done = at += length;
        else
            ++at;
    }
    result.append(all.substr(done));
    text.takeSb(result);
}

void appendCharacter(StringBuffer& out, char32_t c) {
    char bytes[4];
    out.append({bytes, encodeUtf8(c, bytes)});
}

// Names whose "&" XML text keeps as it is, in lower case; most of them in one spelling alone.
constexpr std::string_view keptNames[] = {
    "amp",   "apos",   "quot",   "lt",     "gt",     "nbsp",   "not",    "ntilde", "shy",    "sect",  "sup1",  "sup2",
    "sup3",  "szlig",  "frac12", "frac14", "frac34", "bull",   "brkbar", "middot", "micro",  "pound", "para",  "plusmn",
    "hibar", "raquo",  "reg",    "deg",    "divide", "aacute", "acirc",  "acute",  "atilde", "auml",  "aring", "aelig",
    "aElig", "agrave", "Aacute", "Acirc",  "Atilde", "Auml",   "Aring",  "AElig",  "Aelig",  "Agrave"};
constexpr std::string_view keptWithEitherInitial[] = {
    "ccedil", "cedil",  "cent",   "copy",   "curren", "eacute", "ecirc",  "euml",   "eth",   "eTH",
    "egrave", "iacute", "icirc",  "iuml",   "igrave", "iquest", "iexcl",  "oacute", "ocirc", "otilde",
    "ordf",   "ordm",   "ouml",   "oslash", "oelig",  "oElig",  "ograve", "uacute", "ucirc", "utilde",
    "uuml",   "uml",    "ugrave", "yacute", "yuml",   "yen",    "thorn",  "tHORN"};

bool beginsReference(std::string_view text) {
    if (text.starts_with("&#")) return true;
    size_t end = text.substr(0, 8).find(';');
    if (end == npos || end < 2) return false;
    std::string name(text.substr(1, end - 1));
    if (std::find(std::begin(keptNames), std::end(keptNames), name) != std::end(keptNames)) return true;
    name[0] = char(asciiLower(uint8_t(name[0])));
    return std::find(std::begin(keptWithEitherInitial), std::end(keptWithEitherInitial), name) !=
           std::end(keptWithEitherInitial);
}

int utf16Unit(std::string_view four) {
    unsigned value = 0;
    auto [at, error] = std::from_chars(four.data(), four.data() + four.size(), value, 16);
    return four.size() == 4 && error == std::errc() && at == four.data() + 4 ? int(value) : -1;
}

// Percent-encodes all but letters, digits and the kept characters.
bool percentEncode(StringBuffer& text, std::string_view kept, bool spaceIsPlus) {
    char code[3] = {'%'};
    escapeInPlace(text, [&](std::string_view all, size_t i) -> std::string_view {
        auto c = uint8_t(all[i]);
        if (isAlnum(c) || (c < 0x80 && kept.find(char(c)) != npos)) return {};
        if (c == ' ' && spaceIsPlus) return "+";
        code[1] = upperHexDigits[c >> 4];
        code[2] = upperHexDigits[c & 15];
        return {code, 3};
    });
    return true;
}

}  // namespace

void StringBuffer::decodeHtmlEntities() {
    decodeReferences(*this, [](StringBuffer& out, char32_t c) { return (appendCharacter(out, c), true); });
}

void StringBuffer::decodeHtmlEntities1252() {
    decodeReferences(*this, [](StringBuffer& out, char32_t c) {
        uint8_t byte = unicodeToCp1252(c);
        return byte && out.appendChar(byte);
    });
}

size_t StringBuffer::replaceAllWith1252CharUtf8(TextView text, uint32_t byte) {
    if (byte > 0xFF) return 0;
    char by[4];
    return replaceAllOccurrences(text, {by, encodeUtf8(cp1252ToUnicode(uint8_t(byte)), by)});
}

size_t StringBuffer::decodeXmlEntitiesFrom(size_t start) {
    static constexpr std::pair<std::string_view, char> references[] = {
        {"&amp;", '&'}, {"&apos;", '\''}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}};
    if (start >= getSize()) return 0;
    char* at = dataRw();
    size_t size = getSize(), kept = start, count = 0;
    for (size_t i = start; i < size;) {
        std::string_view rest(at + i, size - i);
        auto found = std::find_if(std::begin(references), std::end(references),
                                  [&](auto& r) { return rest[0] == '&' && rest.starts_with(r.first); });
        if (found == std::end(references)) {
            at[kept++] = at[i++];
            continue;
        }
        at[kept++] = found->second;
        i += found->first.size();
        ++count;
    }
    m_store.setSize(kept);
    return count;
}

size_t StringBuffer::decodeLtGtAmp() {
    return replaceAllWithChar("&lt;", '<') + replaceAllWithChar("&gt;", '>') + replaceAllWithChar("&amp;", '&');
}

void StringBuffer::encodeHtmlEntities1252() {
    char code[10];
    escapeInPlace(*this, [&](std::string_view text, size_t i) -> std::string_view {
        std::string_view name = htmlEntityName(uint8_t(text[i]));
        if (name.empty()) return {};
        code[0] = '&';
        std::copy(name.begin(), name.end(), code + 1);
        code[name.size() + 1] = ';';
        return {code, name.size() + 2};
    });
}

void StringBuffer::encodeXmlSpecialKeepEntities() {
    escapeInPlace(*this, [](std::string_view text, size_t i) {
        return text[i] == '&' && beginsReference(text.substr(i)) ? std::string_view() : xmlEscape(text, i);
    });
}

bool StringBuffer::encodeXmlSpecialFrom(size_t start) {
    escapeInPlace(*this, xmlEscape, start);
    return true;
}

void StringBuffer::encodeXmlSpecial3() { escapeInPlace(*this, xmlEscape); }

void StringBuffer::encodeXmlSpecial4() {
    escapeInPlace(*this, [](std::string_view text, size_t i) {
        return text[i] == '"' ? std::string_view("&quot;") : xmlEscape(text, i);
    });
}

bool StringBuffer::appendXmlEscaped(TextView text) { return escapeInto(*this, text, xmlEscape) || append(text); }

bool StringBuffer::appendXmlElement(TextView tag, TextView content, size_t count, const char* const names[],
                                    const char* const values[]) {
    append2("<", tag);
    for (size_t i = 0; i < count; ++i)
        if (names[i]) append3(" ", names[i], "=\"") && append2(values[i], "\"");
    if (content.empty()) return append(" />");
    StringBuffer text(content);
    text.encodeXmlSpecialKeepEntities();
    return append3(">", text, "</") && append2(tag, ">");
}

bool StringBuffer::appendQuotedAttribute(TextView name, TextView value) {
    StringBuffer text(value);
    text.replaceAllOccurrences("\"", "\\\"");
    return append3(name, "=\"", text) && appendChar('"');
}

bool StringBuffer::appendJsonMember(bool comma, TextView name, TextView value) {
    if (comma) appendChar(',');
    return append3("\"", name, "\":\"") && appendJsonEscaped(value) && appendChar('"');
}

bool StringBuffer::appendJsonEscaped(TextView text) {
    char code[6] = {'\\', 'u', '0', '0'};
    auto escape = [&](std::string_view all, size_t i) -> std::string_view {
        auto c = uint8_t(all[i]);
        if (c >= 0x20 && c != '"' && c != '\\') return {};
        switch (c) {
            case '"':
                return "\\\"";
            case '\\':
                return "\\\\";
            case '\t':
                return "\\t";
            case '\n':
                return "\\n";
            case '\r':
                return "\\r";
            case '\b':
                return "\\b";
            case '\f':
                return "\\f";
        }
        code[4] = upperHexDigits[c >> 4];
        code[5] = upperHexDigits[c & 15];
        return {code, 6};
    };
    return escapeInto(*this, text, escape) || append(text);
}

bool StringBuffer::jsonEscape() {
    StringBuffer result;
    result.setSecure(isSecure());
    result.appendJsonEscaped(*this);
    takeSb(result);
    return true;
}

// An escape that JSON doesn't know is dropped. Two escaped surrogates give their one character.
bool StringBuffer::appendJsonUnescaped(TextView text, StringBuffer& out) {
    std::string_view all = text;
    for (size_t from = 0; from < all.size();) {
        size_t at = std::min(all.find('\\', from), all.size());
        out.append(all.substr(from, at - from));
        if (at + 1 >= all.size()) break;
        from = at + 2;
        switch (all[at + 1]) {
            case '"':
            case '\\':
            case '/':
                out.appendChar(uint8_t(all[at + 1]));
                break;
            case 'n':
                out.appendChar('\n');
                break;
            case 'r':
                out.appendChar('\r');
                break;
            case 't':
                out.appendChar('\t');
                break;
            case 'f':
                out.appendChar('\f');
                break;
            case 'b':
                out.appendChar('\b');
                break;
            case 'u': {
                int unit = utf16Unit(all.substr(from, 4));
                if (unit < 0) break;
                from += 4;
                auto c = char32_t(unit);
                if ((unit & 0xFC00) == 0xD800 && all.substr(from, 2) == "\\u") {
                    int low = utf16Unit(all.substr(from + 2, 4));
                    if ((low & ~0x3FF) == 0xDC00) {
                        c = 0x10000 + ((c & 0x3FF) << 10) + char32_t(low & 0x3FF);
                        from += 6;
                    }
                }
                appendCharacter(out, c);
            }
        }
    }
    return true;
}

bool StringBuffer::percentEncodeUrl() { return percentEncode(*this, "/-:_%.~", false); }
bool StringBuffer::percentEncodeQuery() { return percentEncode(*this, "=?&/-_%.~", false); }
bool StringBuffer::percentEncodeRfc3986() { return percentEncode(*this, "-_.~", false); }
bool StringBuffer::percentEncodeUrlPath() { return percentEncode(*this, "+,$!<>*'()=/-:_%.~@", false); }
bool StringBuffer::percentEncodeFormQuery() { return percentEncode(*this, "=$!?&'<>():/-_%.~@", true); }
bool StringBuffer::percentEncodeFormValue() { return percentEncode(*this, "$!?'<>():/-_%.~@", true); }

void StringBuffer::base64UrlToStd() {
    replaceChar('-', '+');
    replaceChar('_', '/');
}

void StringBuffer::substituteVars(const _qvHashMap& values, int encodingId) {
    constexpr int json = 22, url = 4;
    std::string_view text = view();
    StringBuffer result, value;
    result.setSecure(isSecure());
    size_t done = 0;
    for (size_t at; (at = text.find("{$", done)) != npos;) {
        size_t end = text.find('}', at);
        if (end == npos) break;
        std::string_view name = text.substr(at + 2, end - at - 2);
        if (name.size() > 1 && name[1] == '.') name.remove_prefix(2);
        result.append(text.substr(done, at - done));
        if (values.lookupString(name, value)) {
            if (encodingId == json) value.jsonEscape();
            if (encodingId == url) percentEncode(value, "-_.~,", false);
            result.append(value);
        }
        done = end + 1;
    }
    if (done == 0) return;
    result.append(text.substr(done));
    takeSb(result);
}

// Hides double-byte runs, from ESC $ B or ESC $ @ to ESC ( B or ESC ( J, from what works on single bytes.
void StringBuffer::protectIso2022Segments(ExtPtrArraySb& runs) {
    std::string_view text = view();
    StringBuffer result;
    size_t done = 0, toAscii = text.find("\x1B(B"), toRoman = text.find("\x1B(J");
    auto next = [&](std::string_view escape, size_t& known, size_t at) {
        if (known < at) known = text.find(escape, at);
        return known;
    };
    for (size_t at = 0; (at = text.find("\x1B$", at)) != npos;) {
        char set = at + 2 < text.size() ? text[at + 2] : 0;
        size_t end = std::min(next("\x1B(B", toAscii, at), next("\x1B(J", toRoman, at));
        if ((set != 'B' && set != '@') || end == npos) {
            ++at;
            continue;
        }
        result.append(text.substr(done, at - done));
        runs.appendString(text.substr(at, end + 3 - at));
        result.append2("QV_ISO2022_", std::to_string(runs.getSize()));
        result.appendChar(';');
        done = at = end + 3;
    }
    if (done == 0) return;
    result.append(text.substr(done));
    takeSb(result);
}

void StringBuffer::restoreIso2022Segments(const ExtPtrArraySb& runs) {
    constexpr std::string_view mark = "QV_ISO2022_";
    std::string_view text = view();
    StringBuffer result;
    size_t done = 0;
    std::vector<bool> restored(size_t(runs.getSize()));
    for (size_t at = 0; (at = text.find(mark, at)) != npos;) {
        const size_t digits = at + mark.size(), end = text.find_first_not_of("0123456789", digits);
        size_t used = 0;
        const int run =
            end == npos || text[end] != ';' ? -1 : parseDecimalIntEx(text.substr(digits, end - digits), used) - 1;
        const StringBuffer* hidden = runs.sbAt(run);
        at = digits;
        if (!hidden || restored[size_t(run)]) continue;
        restored[size_t(run)] = true;
        result.append2(text.substr(done, digits - mark.size() - done), *hidden);
        done = at = end + 1;
    }
    if (done == 0) return;
    result.append(text.substr(done));
    takeSb(result);
}

}  // namespace quarvel
