#include "net/logins/DigestDirectives.h"

#include <algorithm>

#include "core/StringBuffer.h"

namespace quarvel {

namespace {

std::string trimmed(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n";
    const size_t first = text.find_first_not_of(blanks);
    return first == text.npos ? "" : std::string(text.substr(first, text.find_last_not_of(blanks) - first + 1));
}

// Where the item ends: at a comma outside quotes.
size_t endOfItem(std::string_view list) {
    bool quoted = false;
    for (size_t i = 0; i < list.size(); ++i) {
        if (list[i] == '"') quoted = !quoted;
        if (list[i] == '\\' && quoted) ++i;
        if (i < list.size() && list[i] == ',' && !quoted) return i;
    }
    return list.size();
}

}  // namespace

DigestDirectives::DigestDirectives(std::string_view list) {
    while (!list.empty()) {
        const std::string_view item = list.substr(0, endOfItem(list));
        const size_t equals = item.find('=');
        if (equals != item.npos) {
            std::string value = trimmed(item.substr(equals + 1));
            if (value.size() > 1 && value.front() == '"' && value.back() == '"')
                value = value.substr(1, value.size() - 2);
            m_directives.emplace_back(trimmed(item.substr(0, equals)), std::move(value));
        }
        list.remove_prefix(std::min(item.size() + 1, list.size()));
    }
}

TextView DigestDirectives::get(std::string_view name) const {
    for (auto directive = m_directives.rbegin(); directive != m_directives.rend(); ++directive)
        if (StringBuffer(directive->first).equalsNoCase(name)) return directive->second;
    return "";
}

TextView DigestDirectives::chosenQop() const {
    const TextView offered = get("qop");
    for (std::string_view rest = offered; !rest.empty();) {
        const size_t end = std::min(rest.find(','), rest.size());
        if (StringBuffer(trimmed(rest.substr(0, end))).equalsNoCase("auth")) return "auth";
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return offered;
}

DigestDirectives DigestDirectives::ofDigestChallenge(std::string_view field) {
    // A name with a blank in it begins a challenge: the scheme stands in front.
    DigestDirectives found, current;
    bool digest = false;
    auto finish = [&] {
        const StringBuffer algorithm(current.get("algorithm"));
        const bool isMd5 = algorithm.isEmpty() || algorithm.beginsWith("MD5") || algorithm.beginsWith("md5");
        if (digest && (found.m_directives.empty() || isMd5)) found = std::move(current);
        current = {};
    };
    for (auto& [name, value] : DigestDirectives(field).m_directives) {
        const size_t blank = name.find_first_of(" \t");
        if (blank != name.npos) {
            finish();
            digest = StringBuffer(trimmed(name.substr(0, blank))).equalsNoCase("digest");
            name = trimmed(name.substr(blank));
        }
        current.m_directives.emplace_back(name, value);
    }
    finish();
    return found;
}

}  // namespace quarvel
