/*
 * Splits a mail message into header fields and body, and brings both into the normal forms over
 * which DKIM and DomainKeys signatures are computed. parse() comes first and fills the fields that
 * named() searches. The free functions work on single pieces: tag lists, lists of field names, one
 * field, or the body. Field forms are returned as strings, while body forms go straight into a
 * Digest through LimitedDigest, which gathers short pieces and enforces a length limit.
 */
#include "mail/dkim/DkimMessage.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "crypto/hash/Digest.h"

namespace quarvel {

namespace {

constexpr std::string_view lineEnd = "\r\n", blanks = " \t\r\n";

bool isSpace(char c) { return c == ' ' || c == '\t'; }

std::string_view trimmed(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

std::string without(std::string_view text, std::string_view characters) {
    std::string out(text);
    std::erase_if(out, [&](char c) { return characters.find(c) != characters.npos; });
    return out;
}

bool isFieldName(std::string_view name) {
    return !name.empty() && std::ranges::all_of(name, [](char c) { return c > ' ' && c < '\x7F'; });
}

bool hasLoneCr(std::string_view text) {
    for (size_t at = 0; (at = text.find('\r', at)) != text.npos; ++at)
        if (!text.substr(at).starts_with(lineEnd)) return true;
    return false;
}

// Takes bytes up to a limit.
class LimitedDigest {
public:
    // A limit of 0 means no limit. The last bytes reach the digest only in the destructor, so the
    // digest must not be finished while this object lives.
    LimitedDigest(Digest& digest, uint64_t limit) : m_digest(digest), m_left(limit ? limit : UINT64_MAX) {}
    ~LimitedDigest() { flush(); }
    LimitedDigest(const LimitedDigest&) = delete;
    LimitedDigest& operator=(const LimitedDigest&) = delete;

    // Long texts where they stand, short ones together
    void add(std::string_view text) {
        text = text.substr(0, size_t(std::min<uint64_t>(text.size(), m_left)));
        m_left -= text.size();
        count += text.size();
        // Held bytes go out first to keep the order. A text larger than the block always causes
        // this flush, so it can then be passed on directly.
        if (text.size() + m_held > sizeof m_block) flush();
        if (text.size() > sizeof m_block) return m_digest.update(text.data(), text.size());
        std::copy(text.begin(), text.end(), m_block + m_held);
        m_held += text.size();
    }
    uint64_t count = 0;

private:
    void flush() {
        if (m_held) m_digest.update(m_block, m_held);
        m_held = 0;
    }
    Digest& m_digest;
    uint64_t m_left;
    size_t m_held = 0;
    char m_block[4096];
};

// Whether the relaxed form changes something that begins in these bytes. Written so that many are looked at in one go.
bool hasIrregular(const char* at, size_t count) {
    bool found = false;
    for (size_t i = 0; i < count; ++i) {
        // This reads one byte past the block, so the caller must make sure that at[count] exists.
        const char c = at[i], next = at[i + 1];
        found |= (c == '\t') | ((c == ' ') & ((next == ' ') | (next == '\t') | (next == '\r') | (next == '\n')));
    }
    return found;
}

// Runs of blanks become one, and end with a line.
void addRelaxed(std::string_view text, LimitedDigest& out) {
    // Bytes from regular up to at need no change and are not yet passed on. "a \t b \r\n" goes out
    // as "a", " ", "b" and "\r\n".
    size_t regular = 0, at = 0;
    while (at < text.size()) {
        constexpr size_t block = 64;
        if (at + block < text.size() && !hasIrregular(text.data() + at, block)) {
            at += block;
            continue;
        }
        // One of these, or the end
        const size_t stop = std::min(at + block, text.size());
        for (; at < stop; ++at) {
            const char c = text[at];
            if (!isSpace(c)) continue;
            const size_t end = std::min(text.find_first_not_of(" \t", at), text.size());
            const bool endsLine = end == text.size() || text[end] == '\n' || text.substr(end).starts_with(lineEnd);
            // A single space inside a line is already in its final form and stays part of the
            // unchanged stretch.
            if (c == ' ' && end == at + 1 && !endsLine) continue;
            out.add(text.substr(regular, at - regular));
            if (!endsLine) out.add(" ");
            regular = end;
            at = end;
            break;
        }
    }
    out.add(text.substr(regular));
}

// The text in front of the empty lines at its end, and of the line end before them
std::string_view withoutEndLines(std::string_view text, bool ignoresSpaces) {
    // Each round takes off one line end. With ignoresSpaces, "a\r\n \r\n" becomes "a\r\n " and
    // then "a". Blanks behind the last real text stay, and addRelaxed() drops them.
    for (;;) {
        size_t end = text.size();
        while (ignoresSpaces && end > 0 && isSpace(text[end - 1])) --end;
        if (!text.substr(0, end).ends_with(lineEnd)) return end == 0 ? std::string_view() : text;
        text = text.substr(0, end - 2);
    }
}

}  // namespace

bool DkimMessage::parse(std::string_view message) {
    m_fields.clear();
    m_body = {};
    const size_t end = message.find("\r\n\r\n");
    if (end == message.npos) return false;
    m_body = message.substr(end + 4);
    // The line end of the last field is kept, so the search for '\n' below always succeeds.
    const std::string_view header = message.substr(0, end + 2);
    m_isUnambiguous = !hasLoneCr(header) && header.find('\0') == header.npos;
    for (size_t at = 0; at < header.size();) {
        size_t next = at;
        do {
            next = header.find('\n', next) + 1;
        } while (next < header.size() && isSpace(header[next]));
        const std::string_view whole = header.substr(at, next - at);
        const size_t colon = whole.find(':');
        if (colon != whole.npos) m_fields.push_back({trimmed(whole.substr(0, colon)), whole});
        // Mailbox files have a line "From ann@example.com ..." in front of each message.
        const bool isSeparator = at == 0 && whole.starts_with("From ");
        // back() is the field just added, as it is read only when there was a colon. Lines without
        // one are not stored.
        if (!isSeparator && (colon == whole.npos || !isFieldName(m_fields.back().name))) m_isUnambiguous = false;
        at = next;
    }
    return true;
}

std::vector<const DkimMessage::Field*> DkimMessage::named(std::string_view name) const {
    std::vector<const Field*> found;
    for (const Field& field : m_fields)
        if (equalIgnoringCase(field.name, name)) found.push_back(&field);
    // The pointers lead into m_fields and do not survive another parse().
    return found;
}

// The first tag of that name wins, and an empty value differs from a missing tag. Only the first
// '=' divides, so "b=ab==" gives "ab==". Blanks around an unquoted value are left for the caller.
std::optional<std::string_view> dkimTag(std::string_view list, std::string_view tag) {
    while (!list.empty()) {
        const size_t end = std::min(list.find(';'), list.size());
        const std::string_view item = list.substr(0, end);
        list.remove_prefix(std::min(end + 1, list.size()));
        const size_t equals = item.find('=');
        if (equals == item.npos || !equalIgnoringCase(trimmed(item.substr(0, equals)), tag)) continue;
        std::string_view value = item.substr(equals + 1);
        const std::string_view quoted = trimmed(value);
        if (!quoted.starts_with('"')) return value;
        // Without a closing quote, npos - 1 as the length takes all the rest.
        return quoted.substr(1, quoted.find('"', 1) - 1);
    }
    return {};
}

std::vector<std::string> splitFieldNames(std::string_view list) {
    std::vector<std::string> names;
    while (!list.empty()) {
        const size_t end = std::min(list.find(':'), list.size());
        std::string name = without(list.substr(0, end), blanks);
        if (!name.empty()) names.push_back(std::move(name));
        list.remove_prefix(std::min(end + 1, list.size()));
    }
    return names;
}

// "Subject:  A \r\n\tB\r\n" becomes "subject:A B\r\n". A blank is written only once another
// character follows.
std::string relaxedField(std::string_view field) {
    const size_t colon = std::min(field.find(':'), field.size());
    std::string out;
    for (char c : trimmed(field.substr(0, colon))) out += char(c >= 'A' && c <= 'Z' ? c + 32 : c);
    out += ':';
    bool hasSpace = false;
    for (char c : trimmed(field.substr(std::min(colon + 1, field.size())))) {
        if (c == '\r' || c == '\n' || isSpace(c)) {
            hasSpace = true;
            continue;
        }
        if (std::exchange(hasSpace, false)) out += ' ';
        out += c;
    }
    return out.append(lineEnd);
}

// The result counts the bytes digested, after the normal form and the limit. An empty body gives 2
// in the simple form, for its line end, and 0 in the relaxed one.
uint64_t digestBody(std::string_view body, DkimBody form, uint64_t limit, Digest& digest) {
    LimitedDigest out(digest, limit);
    if (form == DkimBody::simple) {
        out.add(withoutEndLines(body, false));
        out.add(lineEnd);
        return out.count;
    }
    const std::string_view text = withoutEndLines(body, true);
    addRelaxed(text, out);
    if (!text.empty()) out.add(lineEnd);
    return out.count;
}

void digestDomainKeyBody(std::string_view body, DomainKeyForm form, Digest& digest) {
    // Declared out here because body refers to it until the end. Taking the blanks out first also
    // turns lines of blanks into empty ones, which are then dropped at the end.
    std::string stripped;
    if (form == DomainKeyForm::nofws) body = stripped = without(body, " \t");
    const std::string_view text = withoutEndLines(body, false);
    if (text.empty()) return;
    LimitedDigest out(digest, 0);
    // The leading line end stands for the empty line between header and body, so "a\r\n" is
    // digested as "\r\na\r\n".
    out.add(lineEnd);
    out.add(text);
    out.add(lineEnd);
}

std::string domainKeyField(std::string_view field, DomainKeyForm form) {
    // This form also removes the folds: "Subject: a\r\n b\r\n" becomes "Subject:ab\r\n". The other
    // keeps them and only makes sure of one line end.
    if (form == DomainKeyForm::nofws) return without(field, blanks).append(lineEnd);
    return std::string(field.substr(0, field.find_last_not_of("\r\n") + 1)).append(lineEnd);
}

}  // namespace quarvel
