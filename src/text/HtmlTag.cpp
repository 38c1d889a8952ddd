#include "text/HtmlTag.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/StringBuffer.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

bool isQuote(char c) { return c == '"' || c == '\''; }

}  // namespace

size_t HtmlTag::find(std::string_view html, size_t start) {
    while ((start = html.find('<', start)) != npos) {
        const char next = start + 1 < html.size() ? html[start + 1] : ' ';
        if (isLetter(uint8_t(next)) || next == '/' || next == '!' || next == '?') return start;
        // A name may begin with a digit, but "1 <5" isn't a tag unless it ends.
        if (isDigit(uint8_t(next))) {
            const size_t end = html.find_first_of("<>", start + 1);
            if (end != npos && html[end] == '>') return start;
        }
        ++start;
    }
    return npos;
}

size_t HtmlTag::read(std::string_view html, size_t start) {
    attributes.clear();
    m_own.clear();
    const size_t size = html.size();
    size_t at = start + 1;
    auto skipBlanks = [&] {
        while (at < size && isBlank(uint8_t(html[at]))) ++at;
    };
    isEnd = at < size && html[at] == '/';
    at += isEnd;
    const size_t nameStart = at;
    while (at < size && !isBlank(uint8_t(html[at])) && html[at] != '>' && html[at] != '/') ++at;
    name = html.substr(nameStart, at - nameStart);

    isEmpty = false;
    for (;;) {
        while (at < size && (isBlank(uint8_t(html[at])) || html[at] == '/' || isQuote(html[at]))) {
            isEmpty = html[at] == '/';
            ++at;
        }
        if (at >= size) return npos;
        if (html[at] == '>') return at + 1;
        isEmpty = false;

        const size_t wordStart = at++;  // its first character may even be "="
        while (at < size && !isBlank(uint8_t(html[at])) && html[at] != '>' && html[at] != '/' && html[at] != '=') ++at;
        Attribute attribute{html.substr(wordStart, at - wordStart), {}, false};
        skipBlanks();
        if (at < size && html[at] == '=') {
            attribute.hasValue = true;
            ++at;
            skipBlanks();
            const bool isEscaped = at + 1 < size && html[at] == '\\' && isQuote(html[at + 1]);
            at += isEscaped;
            if (at >= size) return npos;
            if (isQuote(html[at])) {
                const size_t end = html.find(html[at], at + 1);
                if (end == npos) return npos;
                attribute.value = html.substr(at + 1, end - at - 1);
                at = end + 1;
                if (isEscaped && attribute.value.ends_with('\\')) attribute.value.remove_suffix(1);
            } else {
                const size_t valueStart = at;
                while (at < size && !isBlank(uint8_t(html[at])) && html[at] != '>') ++at;
                attribute.value = html.substr(valueStart, at - valueStart);
                if (!attribute.value.empty() && isQuote(attribute.value.back())) attribute.value.remove_suffix(1);
            }
        }
        attributes.push_back(attribute);
    }
}

bool HtmlTag::is(std::string_view tagName) const { return equalIgnoringCase(name, tagName); }

const HtmlTag::Attribute* HtmlTag::find(std::string_view attribute) const {
    for (const Attribute& each : attributes)
        if (equalIgnoringCase(each.name, attribute)) return &each;
    return nullptr;
}

std::string HtmlTag::value(std::string_view attribute) const {
    const Attribute* found = find(attribute);
    if (!found) return {};
    StringBuffer text(found->value);
    text.decodeHtmlEntities();
    text.trim();
    return std::string(text.view());
}

void HtmlTag::set(std::string_view attribute, std::string_view text) {
    std::string escaped;
    for (char c : text) {
        if (c == '&')
            escaped += "&amp;";
        else if (c == '"')
            escaped += "&quot;";
        else
            escaped += c;
    }
    m_own.push_back(std::move(escaped));
    for (Attribute& each : attributes) {
        if (!equalIgnoringCase(each.name, attribute)) continue;
        each.value = m_own.back();
        each.hasValue = true;
        return;
    }
    const std::string_view value = m_own.back();
    m_own.emplace_back(attribute);
    attributes.push_back({m_own.back(), value, true});
}

void HtmlTag::remove(std::string_view attribute) {
    std::erase_if(attributes, [&](const Attribute& each) { return equalIgnoringCase(each.name, attribute); });
}

void HtmlTag::write(StringBuffer& out) const {
    out.append2(isEnd ? "</" : "<", name);
    for (const Attribute& each : attributes) {
        out.append2(" ", each.name);
        if (!each.hasValue) continue;
        const char* quote = each.value.find('"') == npos ? "\"" : "'";
        out.append3("=", quote, each.value);
        out.append(quote);
    }
    out.append(isEmpty ? " />" : ">");
}

}  // namespace quarvel
