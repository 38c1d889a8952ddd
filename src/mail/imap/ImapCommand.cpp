/*
 * Builds an IMAP command as a row of pieces, each a line that a literal may follow. Text is
 * written twice, as it is sent and as it may be shown, so that logs can do without the secrets. A
 * literal closes its piece and opens the next for what comes after it.
 */
#include "mail/imap/ImapCommand.h"

namespace quarvel {

ImapCommand& ImapCommand::append(TextView before, TextView text, TextView shown) {
    m_pieces.back().line.append2(before, text);
    m_pieces.back().shown.append2(before, shown);
    return *this;
}

ImapCommand& ImapCommand::keepSecret(TextView text) {
    StringBuffer& secret = m_secrets.emplace_back();
    secret.setSecure(true);
    secret.append(text);
    return *this;
}

ImapCommand& ImapCommand::addNumber(uint32_t number) {
    StringBuffer digits;
    digits.appendUInt32(number);
    return add(digits);
}

ImapCommand& ImapCommand::quoted(TextView text, TextView shown) {
    const auto escape = [](TextView plain, StringBuffer& out) {
        out.setSecure(true);
        out.append(plain);
        // Backslashes first, or those put before the quotes would be doubled too.
        out.replaceAllOccurrences("\\", "\\\\");
        out.replaceAllOccurrences("\"", "\\\"");
    };
    StringBuffer sent, told;
    escape(text, sent);
    // Two views of the same memory mean that nothing is hidden. Otherwise the escaped form is kept
    // as well, since that is what stands in the line.
    if (text.data() != shown.data()) keepSecret(text).keepSecret(sent);
    escape(shown, told);
    return append(" \"", sent, told).append("\"", "", "");
}

ImapCommand::Piece& ImapCommand::announce(size_t size, TextView shown) {
    StringBuffer announcement("{");
    announcement.appendUInt64(size);
    announcement.append("}");
    add(announcement);
    m_pieces.emplace_back();
    // The last piece is the new one, so the literal belongs to the one before. The reference holds
    // only until m_pieces grows again.
    Piece& piece = m_pieces[m_pieces.size() - 2];
    piece.hasLiteral = true;
    piece.shownLiteral.setString(shown);
    return piece;
}

ImapCommand& ImapCommand::literal(std::span<const uint8_t> bytes, TextView shown) {
    announce(bytes.size(), shown).given = bytes;
    return *this;
}

ImapCommand& ImapCommand::literal(DataBuffer bytes, TextView shown) {
    announce(bytes.getSize(), shown).kept = std::move(bytes);
    return *this;
}

TextView ImapCommand::name() const {
    const std::string_view words = m_pieces.front().shown.view();
    // Without a blank, find gives npos and substr the whole line.
    return m_name.isNone() ? TextView(words.substr(0, words.find(' '))) : m_name;
}

void ImapCommand::getShown(StringBuffer& out) const {
    for (const Piece& piece : m_pieces) {
        out.append(piece.shown);
        if (!piece.shownLiteral.isEmpty()) out.append2("\r\n", piece.shownLiteral);
    }
}

}  // namespace quarvel
