#include "fuzz.h"
#include "mail/smtp/SmtpSession.h"

// Seed: printf '220 a\r\n250-a\r\n250-PIPELINING\r\n250 AUTH PLAIN LOGIN CRAM-MD5\r\n334 PDEuMkBhPg==\r\n235 OK\r\n250 OK\r\n250 OK\r\n550 No\r\n354 Go\r\n250 OK\r\n'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    constexpr const char* methods[] = {"", "CRAM-MD5", "NTLM", "LOGIN", "XOAUTH2", "PLAIN", "DIGEST-MD5", "NONE"};
    const SocketParams io;
    SmtpConnImpl session(makeRef<Socket2>(peerWhoSaid(input)));
    session.settings.heloHostname = "here";
    session.settings.username = "ann";
    session.settings.password.set("secret");
    session.settings.authMethod = methods[choice % 8];
    session.settings.pipelining = choice & 8;
    if (!session.startSession(io, log)) return;
    std::ignore = session.smtpAuthenticate(io, log);

    SmtpSend mail;
    mail.reversePath = "ann@a.test";
    mail.recipients.appendString("bob@b.test");
    mail.recipients.appendString("cid@c.test");
    mail.mime = bytesOf("Subject: a\r\n\r\n.b\r\n");
    if (session.sendSmtpEmail(mail, io, log))
        require(mail.acceptedAddresses.getSize() > 0, "A mail that was sent has a recipient.");
}
