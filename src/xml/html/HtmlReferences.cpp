#include "xml/html/HtmlReferences.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/HtmlEntities.h"
#include "core/Unicode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

constexpr bool isXmlCharacter(char32_t c) {
    return c >= 0x20 ? c != 0xFFFE && c != 0xFFFF && (c < 0xD800 || c >= 0xE000) : isBlank(uint8_t(c));
}

// The character that a name stands for, or 0.
char32_t named(std::string_view name, bool allNames) {
    static constexpr std::string_view laterNames[] = {"brvbar", "fnof", "hellip", "permil", "Scaron", "scaron",
                                                      "apos",   "zwnj", "zwj",    "lrm",    "rlm"};
    if (name == "aElig") name = "aelig";
    if (name == "Aelig") name = "AElig";
    if (allNames) return findHtmlCharacter(name);
    if (std::find(std::begin(laterNames), std::end(laterNames), name) != std::end(laterNames)) return 0;
    const HtmlEntity* entity = findHtmlEntity(name);
    return entity ? cp1252ToUnicode(entity->byte) : 0;
}

}  // namespace

void HtmlReferences::decode(std::string_view text, std::string& out) const {
    constexpr size_t longestName = 8;
    size_t done = 0;
    for (size_t at = text.find('&'); at != npos; at = text.find('&', at)) {
        out.append(text, done, at - done);
        done = at;
        const std::string_view rest = text.substr(at, 64);
        char32_t c = 0;
        size_t length = readNumericReference(rest, c);
        if (length) {
            if (c < 0x100) c = cp1252ToUnicode(uint8_t(c));
        } else if (size_t end = rest.substr(0, longestName + 2).find(';'); end != npos) {
            const std::string_view name = rest.substr(1, end - 1);
            if (name == "nbsp") {
                out += nbsp;
                at = done = at + end + 1;
                continue;
            }
            c = named(name, allNames);
            length = c ? end + 1 : 0;
        }
        if (!length) {
            ++at;
            continue;
        }
        if (isXmlCharacter(c)) appendUtf8(c, out);
        at = done = at + length;
    }
    out.append(text, done);
}

std::string_view textForXml(std::string_view text, std::string& buffer) {
    const bool isClean =
        isValidUtf8Text(text) && text.find("\xEF\xBF\xBE") == npos && text.find("\xEF\xBF\xBF") == npos &&
        std::all_of(text.begin(), text.end(), [](char c) { return uint8_t(c) >= 0x20 || isBlank(uint8_t(c)); });
    if (isClean) return text;
    buffer.clear();
    buffer.reserve(text.size());
    for (const char *at = text.data(), *end = at + text.size(); at < end;) {
        const char32_t c = nextUtf8(at, end);
        if (isXmlCharacter(c)) appendUtf8(c, buffer);
    }
    return buffer;
}

}  // namespace quarvel
