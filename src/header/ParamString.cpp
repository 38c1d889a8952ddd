#include "header/ParamString.h"

#include <charconv>

namespace quarvel {

namespace {

constexpr size_t longestText = 100'000'000;
constexpr std::string_view markStart = "<[[", markEnd = "]]>";

}  // namespace

void ParamString::setString(TextView text, bool handleEscapes) {
    m_marked.weakClear();
    m_strings.clear();
    std::string_view all = text;
    if (all.size() > longestText) return;
    for (size_t at = 0; at < all.size();) {
        size_t quote = all.find('"', at);
        m_marked.append(all.substr(at, quote - at));
        if (quote == std::string_view::npos) break;
        StringBuffer string;
        for (at = quote + 1; at < all.size(); ++at) {
            char c = all[at];
            if (c == '\\' && handleEscapes) {
                if (++at == all.size()) break;
                if (all[at] != '"') string.appendChar('\\');
                string.appendChar(uint8_t(all[at]));
            } else if (c == '"' || c == '\r' || c == '\n') {
                ++at;
                break;
            } else {
                string.appendChar(uint8_t(c));
            }
        }
        m_marked.append(markStart);
        m_marked.appendInt64(int64_t(m_strings.size()));
        m_marked.append(markEnd);
        m_strings.push_back(std::move(string));
    }
}

const StringBuffer* ParamString::getParam(int index) const {
    return index >= 0 && size_t(index) < m_strings.size() ? &m_strings[size_t(index)] : nullptr;
}

void ParamString::appendEscaped(std::string_view text, StringBuffer& out) {
    size_t backslashes = 0;  // not yet written
    for (char c : text) {
        if (c == '\r' || c == '\n' || c == 0) continue;
        if (c == '\\') {
            ++backslashes;
            continue;
        }
        out.appendCharN('\\', c == '"' ? 1 : backslashes);
        out.appendChar(uint8_t(c));
        backslashes = 0;
    }
}

std::string ParamString::original(std::string_view part) const {
    std::string text;
    for (size_t at = 0; at < part.size();) {
        const size_t mark = part.find(markStart, at);
        text.append(part.substr(at, mark - at));
        if (mark == part.npos) break;
        int index = -1;
        std::from_chars(part.data() + mark + markStart.size(), part.data() + part.size(), index);
        const StringBuffer* string = getParam(index);
        const size_t end = string ? part.find(markEnd, mark) : part.npos;
        if (end == part.npos) return text.append(part.substr(mark));
        text.append(string->view());
        if (mark == 0) break;
        at = end + markEnd.size();
    }
    return text;
}

}  // namespace quarvel
