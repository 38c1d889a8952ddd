#include "fuzz.h"
#include "mail/pop3/PopSession.h"

// Seed: printf '+OK <1.2@a>\r\n+OK\r\n+OK\r\n+OK 2 300\r\n+OK\r\n1 100\r\n2 200\r\n.\r\n+OK\r\n1 aa\r\n.\r\n+OK 9\r\na: b\r\n\r\n..c\r\n.\r\n'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const SocketParams io;
    Pop3 session(makeRef<Socket2>(peerWhoSaid(input)));
    session.settings.username = "ann";
    session.settings.password.set("secret");
    session.settings.useApop = choice & 1;
    session.settings.spa = choice & 2;
    DataBuffer mime;
    if (!session.startSession(io, log) || !session.authenticate(io, log)) return;
    std::ignore = session.listAll(io, log);
    std::ignore = session.getAllUidls(io, log);
    std::ignore = session.fetchSingleMime(1, mime, io, log);
}
