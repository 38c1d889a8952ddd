#include "fuzz.h"
#include "mail/imap/ImapMessages.h"

// Seed: printf '* 1 FETCH (UID 7 FLAGS (\\Seen) RFC822.SIZE 9 BODYSTRUCTURE ("TEXT" "PLAIN" NIL NIL NIL "7BIT" 9 1) BODY[HEADER] {6}\r\na: b\r\n)\r\n$ OK done\r\n'
// Seed: printf '* LIST (\\HasNoChildren) "/" "a &AOk- b"\r\n* SEARCH 1 2 5\r\n* STATUS a (MESSAGES 3)\r\n$ OK done\r\n'

// Each command gets the next answer of the input, up to a form feed. "$" is the command's tag.
void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    std::string_view script = textOf(input);
    const auto peer = makeRef<ScriptedCarrier>();
    peer->arrives("* PREAUTH hello\r\n");
    peer->answer = [&](std::string_view sent) {
        const std::string_view answer = script.substr(0, script.find('\f'));
        script.remove_prefix(std::min(answer.size() + 1, script.size()));
        for (const char& c : answer) peer->arrives(c == '$' ? sent.substr(0, 4) : std::string_view(&c, 1));
        if (script.empty()) peer->closes();
    };

    const SocketParams io;
    _qvImap session;
    session.settings.change([](auto& all) { all.authMethod = "NONE"; });
    session.state.change([](auto& all) { all.isSelected = all.isAuthenticated = true; });
    if (!session.useConnection(makeRef<Socket2>(peer), io, log)) return;
    ImapMessages messages(session, io, log);
    ImapMsgSummary message;
    DataBuffer mime;
    std::vector<ImapMailbox> mailboxes;
    MessageNumbers found;
    StringBuffer text;
    switch (choice % 6) {
        case 0:
            std::ignore = messages.fetchSummary({7, true}, ImapMessages::headerItems, message);
            break;
        case 1:
            std::ignore = messages.fetchComplete({7, true}, nullptr, message, mime);
            break;
        case 2:
            std::ignore = session.listMailboxes("", "%", false, mailboxes, io, log);
            break;
        case 3:
            std::ignore = session.search("ALL", true, found, io, log);
            break;
        case 4:
            std::ignore = session.getMailboxStatus("a", text, io, log);
            break;
        default:
            std::ignore = session.selectMailbox("a", false, io, log);
    }
}
