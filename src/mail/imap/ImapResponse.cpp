/*
 * Splits the lines of a server into tokens and finds out how a command ended. ImapTokens walks
 * over one line: peek looks at the next token, next moves behind it, and both ask the list of
 * literals before they look at a character, so that what a literal holds isn't taken for syntax.
 * ImapResultSet judges an answer by its last line, which must begin with the tag.
 */
#include "mail/imap/ImapResponse.h"

#include <algorithm>

#include "core/LogBase.h"

namespace quarvel {

static bool isBlank(uint8_t c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
static bool isDigit(uint8_t c) { return c >= '0' && c <= '9'; }

bool ImapLine::getNumbered(uint32_t& number, TextView& rest) const {
    const std::string_view all = text.view();
    if (!all.starts_with("* ") || all.size() < 3 || !isDigit(uint8_t(all[2]))) return false;
    uint64_t value = 0;
    size_t at = 2;
    // Capped after each digit, so that even a very long number can't overflow the 64 bits; it ends
    // as UINT32_MAX.
    for (; at < all.size() && isDigit(uint8_t(all[at])); ++at)
        value = std::min<uint64_t>(value * 10 + uint64_t(all[at] - '0'), UINT32_MAX);
    if (at == all.size() || all[at] != ' ') return false;
    number = uint32_t(value);
    rest = all.substr(at + 1);
    return true;
}

// Stops where a literal is marked, even if the character there is a blank.
size_t ImapTokens::skipBlanks() const {
    size_t at = m_at;
    while (isBlank(m_line.text.charAt(at)) && !literalAt(at)) ++at;
    return std::min(at, m_line.text.getSize());
}

// A binary search: the literals must be in the order of their markers.
const ImapLine::Literal* ImapTokens::literalAt(size_t place) const {
    const auto& all = m_line.literals;
    const auto found = std::ranges::lower_bound(all, place, {}, &ImapLine::Literal::marker);
    return found != all.end() && found->marker == place ? &*found : nullptr;
}

ImapTokens::Kind ImapTokens::peek() const {
    const size_t at = skipBlanks();
    if (at >= m_line.text.getSize()) return end;
    if (literalAt(at)) return literal;
    switch (m_line.text.charAt(at)) {
        case '(':
            return open;
        case ')':
            return close;
        case '"':
            return quoted;
        default:
            return atom;
    }
}

// At the end it stays there and gives end again. The text is a view into the line or, for a quoted
// string with escapes, into m_unescaped, which the next such string overwrites.
ImapTokens::Kind ImapTokens::next() {
    m_kind = peek();
    m_at = skipBlanks();
    const std::string_view all = m_line.text.view();
    const size_t begin = m_at;
    switch (m_kind) {
        case end:
            m_text = {};
            break;
        case open:
        case close:
            m_text = all.substr(m_at++, 1);
            break;
        case literal: {
            const ImapLine::Literal& found = *literalAt(m_at);
            m_literal = size_t(&found - m_line.literals.data());
            m_text = all.substr(found.begin, found.end - found.begin);
            m_at = found.end;
            break;
        }
        case quoted: {
            size_t at = begin + 1;
            bool isEscaped = false;
            // A backslash takes the next character with it, so the quote in "a\"b" doesn't end the
            // string. This may step past the end, hence the min below.
            for (; at < all.size() && all[at] != '"'; ++at)
                if (all[at] == '\\') (isEscaped = true, ++at);
            at = std::min(at, all.size());
            m_text = all.substr(begin + 1, at - begin - 1);
            m_at = std::min(at + 1, all.size());
            if (isEscaped) {
                m_unescaped.setString(m_text);
                m_unescaped.removeBackslashEscapes();
                m_text = m_unescaped;
            }
            break;
        }
        case atom: {
            const auto isItem = [&](std::string_view name) {
                return all.size() - begin > name.size() &&
                       StringBuffer(all.substr(begin, name.size())).equalsNoCase(name);
            };
            // Its brackets may hold blanks, lists and quotes.
            if (isItem("BODY[") || isItem("BINARY[")) m_at = std::min(all.find(']', begin), all.size());
            // Goes on behind the "]", so "BODY[1]<0>" is one atom.
            while (m_at < all.size() && !isBlank(uint8_t(all[m_at])) && all[m_at] != '(' && all[m_at] != ')' &&
                   !literalAt(m_at))
                ++m_at;
            m_text = all.substr(begin, m_at - begin);
            break;
        }
    }
    return m_kind;
}

// The "(" has been taken already, so the depth begins at 1. A line that breaks off ends it too.
void ImapTokens::skipList() {
    for (size_t depth = 1; depth;) {
        const Kind kind = next();
        if (kind == end) return;
        if (kind == open) ++depth;
        if (kind == close) --depth;
    }
}

// Would also take a ")", so a caller within a list checks for that first.
void ImapTokens::skipValue() {
    if (next() == open) skipList();
}

// Without a tag each line would seem to begin with it, so there is none then.
const ImapLine* ImapResultSet::getTaggedLine() const {
    return !tag.isEmpty() && !lines.empty() && lines.back().text.beginsWith(tag) ? &lines.back() : nullptr;
}

bool ImapResultSet::isOK(bool logLine, LogBase& log) const {
    const ImapLine* line = getTaggedLine();
    if (!line) return false;
    if (logLine) log.LogDataTrimmed("serverResponse", line->text);
    // Of "A1 OK done" with the tag "A1", "OK done" is left. A line with nothing behind the tag
    // gives an empty status, and so false.
    std::string_view status = line->text.view().substr(tag.getSize());
    status.remove_prefix(std::min(status.find_first_not_of(' '), status.size()));
    return status.starts_with("OK");
}

bool ImapResultSet::hasUntaggedNo() const {
    return std::ranges::any_of(lines, [](auto& line) { return line.text.beginsWith("* NO "); });
}

void ImapResultSet::getText(StringBuffer& out) const {
    size_t size = 0;
    for (const ImapLine& line : lines) size += line.text.getSize() + 2;
    out.clear();
    out.ensureExtraCapacity(size);
    for (const ImapLine& line : lines) {
        if (!out.isEmpty()) out.appendCrlf();
        out.append(line.text);
    }
}

}  // namespace quarvel
