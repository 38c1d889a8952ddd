#include "xml/AttributeSet.h"

#include <algorithm>
#include <array>
#include <new>

#include "core/Ascii.h"
#include "core/Wildcard.h"
#include "xml/TextWriter.h"

namespace quarvel {

namespace {

constexpr size_t sizesSize = 2 * sizeof(uint32_t);

constexpr auto nameBytes = [] {
    std::array<bool, 256> allowed{};
    for (int c = 0; c < 256; ++c)
        allowed[c] = c >= 0x80 || (c >= '0' && c <= '9') ||
                     (asciiLower(uint8_t(c)) >= 'a' && asciiLower(uint8_t(c)) <= 'z') || c == '.' || c == '-' ||
                     c == '_' || c == ':' || c == '!';
    return allowed;
}();

std::string_view escapeInAttribute(char c) {
    switch (c) {
        case '"':
            return "&quot;";
        case '&':
            return "&amp;";
        case '>':
            return "&gt;";
        case '<':
            return "&lt;";
        case '\'':
            return "&apos;";
        case '\t':
            return "&#x9;";
        case '\n':
            return "&#xA;";
        case '\r':
            return "&#xD;";
        default:
            return {};
    }
}

}  // namespace

std::string_view cleanXmlName(TextView name, StringBuffer& buffer) {
    auto allowed = [](char c) { return nameBytes[uint8_t(c)]; };
    if (std::all_of(name.begin(), name.end(), allowed)) return name;
    buffer.clear();
    for (char c : name.view())
        if (allowed(c)) buffer.appendChar(uint8_t(c));
    return buffer.view();
}

void AttributeSet::addAttribute(TextView name, TextView value) {
    if (name.empty()) return;
    if (name.size() > UINT32_MAX || value.size() > UINT32_MAX) throw std::bad_alloc();
    StringBuffer lower;
    if (lowercaseNames) {
        lower.setString(name);
        lower.toLowerCase();
        name = lower;
    }
    if (uniqueNames) removeAttribute(name);
    const uint32_t sizes[] = {uint32_t(name.size()), uint32_t(value.size())};
    char head[64];
    size_t total = sizesSize + name.size() + value.size();
    if (total <= sizeof head) {
        std::memcpy(head, sizes, sizesSize);
        std::memcpy(head + sizesSize, name.data(), name.size());
        if (!value.empty()) std::memcpy(head + sizesSize + name.size(), value.data(), value.size());
        m_text.append({head, total});
        return;
    }
    // The value may be one of this set's own.
    std::string copied(reinterpret_cast<const char*>(sizes), sizesSize);
    copied.append(name.view()).append(value.view());
    m_text.append(copied);
}

bool AttributeSet::next(size_t& position, Pair& out) const {
    std::string_view text = m_text.view();
    if (position >= text.size()) return false;
    uint32_t sizes[2];
    std::memcpy(sizes, text.data() + position, sizesSize);
    position += sizesSize;
    out.name = text.substr(position, sizes[0]);
    out.value = text.substr(position + sizes[0], sizes[1]);
    position += size_t(sizes[0]) + sizes[1];
    return true;
}

bool AttributeSet::removeAttribute(TextView name) {
    bool found = false;
    Pair pair;
    std::string removed(name.view());
    size_t kept = 0;
    for (size_t start = 0, position = 0; next(position, pair); start = position) {
        if (pair.name == removed) {
            found = true;
            continue;
        }
        std::memmove(m_text.data() + kept, m_text.data() + start, position - start);
        kept += position - start;
    }
    m_text.truncate(kept);
    return found;
}

bool AttributeSet::find(TextView name, std::string_view& value) const {
    Pair pair;
    for (size_t position = 0; next(position, pair);)
        if (pair.name == name.view()) return (value = pair.value, true);
    return false;
}

int AttributeSet::getNumAttributes() const {
    int count = 0;
    Pair pair;
    for (size_t position = 0; next(position, pair);) ++count;
    return count;
}

bool AttributeSet::hasAttrMatching(TextView name, bool caseSensitive, TextView valuePattern) const {
    std::string_view wanted = name;
    const bool anyPrefix = wanted.starts_with("*:");
    if (anyPrefix) wanted.remove_prefix(2);
    Pair pair;
    for (size_t position = 0; next(position, pair);) {
        std::string_view own = anyPrefix ? pair.name.substr(pair.name.find(':') + 1) : pair.name;
        if ((caseSensitive ? own == wanted : equalIgnoringCase(own, wanted)) &&
            (matchesWildcard(pair.value, valuePattern, true) || (pair.value.empty() && valuePattern.empty())))
            return true;
    }
    return false;
}

bool EntityNames::contains(std::string_view name) {
    constexpr std::string_view declaration = "<!ENTITY";
    for (size_t at; (at = m_unread.find(declaration)) != m_unread.npos;) {
        m_unread.remove_prefix(at + declaration.size());
        while (!m_unread.empty() && isBlank(m_unread[0])) m_unread.remove_prefix(1);
        const std::string_view declared = m_unread.substr(0, m_unread.find_first_of(" \t\r\n"));
        m_names.insert(declared);
        m_unread.remove_prefix(declared.size());
    }
    m_unread = {};
    return m_names.contains(name);
}

// Whether the text begins with a reference to one of the entities.
static bool refersTo(EntityNames& entities, std::string_view text) {
    const size_t end = text.find_first_of("&;", 1);
    return end != text.npos && text[end] == ';' && entities.contains(text.substr(1, end - 1));
}

void AttributeSet::emitAttributes(TextWriter& out, EntityNames* entities) const {
    Pair pair;
    for (size_t position = 0; next(position, pair);) {
        out.put(' ');
        out.put(pair.name);
        out.put("=\"");
        size_t done = 0;
        for (size_t i = 0; i < pair.value.size(); ++i) {
            std::string_view escaped = escapeInAttribute(pair.value[i]);
            if (escaped.empty()) continue;
            if (pair.value[i] == '&' && entities && refersTo(*entities, pair.value.substr(i))) continue;
            out.put(pair.value.substr(done, i - done));
            out.put(escaped);
            done = i + 1;
        }
        out.put(pair.value.substr(done));
        out.put('"');
    }
}

}  // namespace quarvel
