#pragma once

#include <span>
#include <vector>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

// A command in the making. Each argument follows a blank.
//
//     ImapCommand("RENAME").quoted(from).quoted(to)
//
// A line end or a zero byte stands in a literal alone: a command that has one elsewhere is not sent.
class ImapCommand {
public:
    // The name is what the log calls it, if that is not its first word.
    explicit ImapCommand(TextView words, TextView name = {}) : m_pieces(1), m_name(name) { append("", words, words); }

    // As it is
    ImapCommand& add(TextView text) { return append(" ", text, text); }
    ImapCommand& addNumber(uint32_t number);
    // Without the blank in front
    ImapCommand& join(TextView text) { return append("", text, text); }
    // Of a secret, everybody but the server gets what is shown.
    ImapCommand& addSecret(TextView text, TextView shown) { return keepSecret(text).append(" ", text, shown); }
    // Escapes what comes between the quotes.
    ImapCommand& quoted(TextView text) { return quoted(text, text); }
    ImapCommand& quoted(TextView text, TextView shown);
    // Already escaped, as encodeMailboxName gives it
    ImapCommand& mailbox(TextView encoded) { return append(" \"", encoded, encoded).append("\"", "", ""); }
    // The bytes go out once the server has asked for them. They are not copied, so they must stay until the command
    // has been sent.
    ImapCommand& literal(std::span<const uint8_t> bytes, TextView shown);
    ImapCommand& literal(DataBuffer bytes, TextView shown);  // these it keeps itself

    TextView name() const;
    // All of it, as it may be shown
    void getShown(StringBuffer& out) const;

private:
    friend class _qvImap;
    struct Piece {
        Piece() { line.setSecure(true); }
        StringBuffer line, shown;
        bool hasLiteral = false;  // follows the line
        std::span<const uint8_t> given;
        DataBuffer kept;
        StringBuffer shownLiteral;

        std::span<const uint8_t> literal() const {
            return kept.isEmpty() ? given : std::span(kept.getData(), kept.getSize());
        }
    };
    ImapCommand& append(TextView before, TextView text, TextView shown);
    ImapCommand& keepSecret(TextView text);
    Piece& announce(size_t size, TextView shown);

    std::vector<Piece> m_pieces;
    std::vector<StringBuffer> m_secrets;  // in them
    TextView m_name;
};

}  // namespace quarvel
