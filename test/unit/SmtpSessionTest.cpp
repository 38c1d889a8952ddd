#include "mail/smtp/SmtpSession.h"

#include <gtest/gtest.h>

#include <map>

#include "ScriptedCarrier.h"
#include "core/Logger.h"
#include "mail/smtp/SmtpDataOutput.h"

using namespace quarvel;
using namespace std::literals;

namespace {

// A server that answers each command by its first words, and takes mails.
struct SmtpSessionTest : testing::Test {
    Ref<ScriptedCarrier> peer = makeRef<ScriptedCarrier>();
    SmtpConnImpl session{makeRef<Socket2>(peer)};
    SocketParams io;
    _qvLogger log;
    std::map<std::string, std::string> replies = {
        {"EHLO", "250-mail.example\r\n250-PIPELINING\r\n250 DSN\r\n"},
        {"MAIL", "250 ok\r\n"},
        {"RCPT", "250 ok\r\n"},
        {"DATA", "354 go on\r\n"},
        {"RSET", "250 ok\r\n"},
        {"QUIT", "221 bye\r\n"},
    };
    std::string afterMail = "250 sent\r\n", commands, mail;
    bool inMail = false;

    SmtpSessionTest() {
        session.settings.heloHostname = "me";
        peer->arrives("220 mail.example\r\n");
        peer->answer = [this](std::string_view sent) {
            for (size_t end; !sent.empty(); sent.remove_prefix(end + 2)) {
                end = sent.find("\r\n");
                const std::string line(sent.substr(0, end));
                if (!inMail) {
                    answerTo(line);
                } else if (line == ".") {
                    inMail = false;
                    peer->arrives(afterMail);
                } else {
                    mail += line + "\n";
                }
            }
        };
    }
    ~SmtpSessionTest() override { peer->answer = nullptr; }
    void answerTo(const std::string& line) {
        commands += line + "\n";
        std::string best;
        for (auto& [begin, reply] : replies)
            if (line.starts_with(begin) && begin.size() >= best.size()) best = begin;
        const std::string reply = best.empty() ? "500 what?\r\n" : replies[best];
        inMail = reply.starts_with("354");
        peer->arrives(reply);
    }

    bool start() { return session.startSession(io, log); }
    std::string reason() { return std::string(session.state.snapshot().failReason.view()); }
    std::string logText() {
        StringBuffer text;
        log.LastErrorText(text);
        return std::string(text.view());
    }
    static std::string join(const ExtPtrArraySb& list) {
        XString all;
        list.joinToX(" ", all);
        return std::string(all.view());
    }
};

struct Sending : SmtpSend {
    Sending(std::initializer_list<const char*> to, std::string_view text = "Subject: s\r\n\r\ntext\r\n") {
        reversePath = "me@example.com";
        for (const char* address : to) recipients.appendString(address);
        mime = {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
    }
};

}  // namespace

TEST_F(SmtpSessionTest, SendsAMailWithPipeliningAndWithout) {
    for (bool pipelining : {true, false}) {
        peer->pieces = pipelining ? 1 : SIZE_MAX;
        session.settings.pipelining = pipelining;
        session.settings.dsnNotify = "FAILURE";
        session.settings.dsnEnvid = "a=1 +2B+";
        ASSERT_TRUE(!pipelining || start());
        replies["RCPT TO:<b@"] = "550 unknown\r\n";
        commands.clear();
        Sending send({"a@x.org", "b@x.org",
                      "c@B\xC3\x9C"
                      "CHER.MU\xCC\x88NCHEN;"});
        EXPECT_TRUE(session.sendSmtpEmail(send, io, log)) << logText();
        EXPECT_EQ(commands,
                  "MAIL FROM:<me@example.com> ENVID=a+3D1+20+2B+2B\nRCPT TO:<a@x.org> NOTIFY=FAILURE\n"
                  "RCPT TO:<b@x.org> NOTIFY=FAILURE\n"
                  "RCPT TO:<c@xn--bcher-kva.xn--mnchen-3ya> NOTIFY=FAILURE\nDATA\n");
        EXPECT_EQ(join(send.badAddresses), "b@x.org");
        EXPECT_EQ(send.acceptedAddresses.getSize(), 2);
    }
    EXPECT_EQ(mail, "Subject: s\n\ntext\nSubject: s\n\ntext\n");
}

// What is refused, the reason for it, and what the server hears afterwards
TEST_F(SmtpSessionTest, TellsWhyAMailWasNotSent) {
    ASSERT_TRUE(start());
    const struct {
        const char *command, *reply, *reason, *bad;
        bool allOrNone = false, isConnected = true, isServerClosing = false;
    } cases[] = {
        {"MAIL", "550 no\r\n", "FromFailure", ""},
        {"RCPT", "550 no\r\n", "NoValidRecipients", "a@x b@x"},
        {"RCPT TO:<a", "550 no\r\n", "SomeBadRecipients", "a@x", true},
        {"DATA", "451 later\r\n", "DataFailure", ""},
        {"RCPT TO:<b", "421 closing\r\n", "NoValidRecipients", "a@x b@x", false, false, true},
    };
    for (bool pipelining : {true, false}) {
        session.settings.pipelining = pipelining;
        for (auto& each : cases) {
            if (each.isServerClosing && pipelining) continue;
            const auto usual = replies;
            replies[each.command] = each.reply;
            if (each.isServerClosing) replies["RCPT TO:<a"] = "550 no\r\n";
            session.settings.allOrNone = each.allOrNone;
            session.setFailReason("Success");
            commands.clear();
            Sending send({"a@x", "b@x"});
            EXPECT_FALSE(session.sendSmtpEmail(send, io, log));
            EXPECT_EQ(reason(), each.reason) << logText();
            EXPECT_EQ(join(send.badAddresses), each.bad);
            EXPECT_EQ(send.acceptedAddresses.getSize(), 0);
            EXPECT_EQ(session.isConnected(), each.isConnected);
            EXPECT_EQ(send.serverClosing, each.isServerClosing);
            EXPECT_TRUE(each.isServerClosing || commands.ends_with("RSET\n")) << commands;
            EXPECT_FALSE(inMail);
            replies = usual;
        }
    }
    EXPECT_EQ(mail, "");
}

TEST_F(SmtpSessionTest, CountsAsSentOnlyWhatTheServerTook) {
    ASSERT_TRUE(start());
    afterMail = "554 spam\r\n";
    Sending send({"a@x"});
    EXPECT_FALSE(session.sendSmtpEmail(send, io, log));
    EXPECT_EQ(reason(), "DataFailure");
    EXPECT_EQ(send.acceptedAddresses.getSize(), 0);
    EXPECT_FALSE(send.serverClosing);
    EXPECT_FALSE(session.isConnected());
}

TEST_F(SmtpSessionTest, LetsNoAddressBringCommands) {
    ASSERT_TRUE(start());
    commands.clear();
    Sending send({"a@x", "b@x>\r\nRCPT TO:<c@x"});
    EXPECT_FALSE(session.sendSmtpEmail(send, io, log));
    EXPECT_EQ(commands, "");

    Sending bracketed({"<a@x>", "b@x> NOTIFY=NEVER", "\"c>\\\">\"@x", "d\"@x> NOTIFY=NEVER"});
    EXPECT_TRUE(session.sendSmtpEmail(bracketed, io, log)) << logText();
    EXPECT_EQ(commands,
              "MAIL FROM:<me@example.com>\nRCPT TO:<a@x>\nRCPT TO:<b@x NOTIFY=NEVER>\n"
              "RCPT TO:<\"c>\\\">\"@x>\nRCPT TO:<d\"@x NOTIFY=NEVER>\nDATA\n");
}

// Whatever the pieces: lines end in CR LF, and no line of the mail ends it.
TEST_F(SmtpSessionTest, MakesEveryMailFitForTheWay) {
    const std::string from = ".\r\n.a\n.\rb.\r\r\n\n..\r\n.",
                      to = "..\r\n..a\r\n..\r\nb.\r\n\r\n\r\n...\r\n..\r\n.\r\n";
    for (size_t piece : {size_t(1), size_t(2), size_t(3), from.size()}) {
        DataBuffer out;
        OutputDataBuffer target(out);
        SmtpDataOutput output(target);
        for (size_t i = 0; i < from.size(); i += piece)
            ASSERT_TRUE(output.writeBytes(from.data() + i, std::min(piece, from.size() - i), nullptr, log));
        ASSERT_TRUE(output.end(nullptr, log));
        EXPECT_EQ(out.text(), to) << piece;
    }
    DataBuffer out;
    OutputDataBuffer target(out);
    SmtpDataOutput empty(target);
    ASSERT_TRUE(empty.writeString("a\r\n", nullptr, log) && empty.end(nullptr, log));
    EXPECT_EQ(out.text(), "a\r\n.\r\n");
}

TEST_F(SmtpSessionTest, LogsInAsTheServerWantsAndShowsNoPassword) {
    session.settings.username.setFromUtf8("tim");
    session.settings.password.set("tanstaaftanstaaf");
    const struct {
        const char *offered, *sent, *reply, *last;
    } cases[] = {
        // The example of RFC 2195
        {"AUTH CRAM-MD5 GSSAPI", "AUTH CRAM-MD5", "334 PDE4OTYuNjk3MTcwOTUyQHBvc3RvZmZpY2UucmVzdG9uLm1jaS5uZXQ+\r\n",
         "dGltIGI5MTNhNjAyYzdlZGE3YTQ5NWI0ZTZlNzMzNGQzODkw"},
        {"AUTH=PLAIN", "AUTH PLAIN", "235 ok\r\n", "AUTH PLAIN dGltAHRpbQB0YW5zdGFhZnRhbnN0YWFm"},
        {"AUTH PLAIN LOGIN", "AUTH LOGIN", "334 VXNlcm5hbWU6\r\n", "dGFuc3RhYWZ0YW5zdGFhZg=="},
    };
    for (auto& each : cases) {
        peer->arrives(&each == cases ? "" : "220 again\r\n");
        replies["EHLO"] = "250-x\r\n250 "s + each.offered + "\r\n";
        replies[each.sent] = each.reply;
        replies["dGltIG"] = replies["dGFuc3"] = "235 ok\r\n";
        replies["dGlt"] = "334 UGFzc3dvcmQ6\r\n";
        ASSERT_TRUE(start());
        EXPECT_TRUE(session.smtpAuthenticate(io, log)) << logText();
        EXPECT_TRUE(commands.ends_with(each.last + "\n"s)) << commands;
        StringBuffer dialogue;
        session.sessionLog.get(dialogue);
        EXPECT_TRUE(dialogue.contains("{PasswordOrCredentials}\n"));
        EXPECT_EQ((std::string(dialogue.view()) + logText()).find(each.last), std::string::npos);
    }
}

TEST_F(SmtpSessionTest, AnswersTheReasonOfARefusedToken) {
    session.settings.username.setFromUtf8("u");
    session.settings.accessToken.set("Bearer abc");
    replies["EHLO"] = "250-x\r\n250 AUTH XOAUTH2\r\n";
    replies["AUTH XOAUTH2"] = "334 eyJzdGF0dXMiOiI0MDEifQ==\r\n";
    replies[""] = "535 no\r\n";
    ASSERT_TRUE(start());
    EXPECT_FALSE(session.smtpAuthenticate(io, log));
    EXPECT_EQ(commands, "EHLO me\nAUTH XOAUTH2 dXNlcj11AWF1dGg9QmVhcmVyIGFiYwEB\n\n");
    EXPECT_EQ(reason(), "AuthFailure");
    EXPECT_TRUE(session.isConnected());
}

TEST_F(SmtpSessionTest, EndsWhatAServerMakesUp) {
    const struct {
        std::string reply;
        const char* reason;
    } cases[] = {
        {"hello\r\n", "ConnectionLost"},
        {"2", "Timeout"},
        {"250-" + std::string(60000, 'x') + "\r\n", "ConnectionLost"},
        {"550 no\r\n", "GreetingError"},
    };
    for (auto& each : cases) {
        const auto other = makeRef<ScriptedCarrier>();
        SmtpConnImpl session(makeRef<Socket2>(other));
        other->arrives("220 hi\r\n");
        other->answer = [&](std::string_view) {
            for (int i = 0; i < (each.reply.size() > 1000 ? 20 : 1); ++i) other->arrives(each.reply);
        };
        EXPECT_FALSE(session.startSession(io, log));
        EXPECT_EQ(session.state.snapshot().failReason.view(), each.reason);
        EXPECT_FALSE(session.isConnected());
    }
}

TEST_F(SmtpSessionTest, FitsPortAndTlsToEachOther) {
    const struct {
        const char* host;
        int port;
        bool ssl, startTls;
        int fixedPort;
        bool fixedSsl, fixedStartTls;
    } cases[] = {
        {"mail.x", 25, false, false, 25, false, false},
        {"mail.x", 25, true, false, 25, false, true},  // who asks for TLS gets TLS
        {"mail.x", 110, true, false, 25, false, true},
        {"mail.x", 143, false, false, 25, false, false},
        {"mail.x", 465, false, true, 465, true, false},
        {"mail.x", 587, true, false, 587, true, false},
        {"smtp.Gmail.com", 587, true, false, 587, false, true},
        {"smtp-mail.outlook.com", 25, false, false, 25, false, true},
        {"mail.x", 2525, true, false, 2525, true, false},
    };
    for (auto& each : cases) {
        SmtpSettings settings;
        settings.host.setString(each.host);
        settings.port = each.port;
        settings.ssl = each.ssl;
        settings.startTls = each.startTls;
        settings.autoFix(log);
        EXPECT_EQ(std::tuple(settings.port, settings.ssl, settings.startTls),
                  std::tuple(each.fixedPort, each.fixedSsl, each.fixedStartTls))
            << each.host << each.port;
    }
}

// The collector of garbage drops it, and the whole program waits for that one.
TEST(SmtpSessions, TakeLeaveWithoutWaitingForTheAnswer) {
    const auto silent = makeRef<ScriptedCarrier>();
    const auto start = std::chrono::steady_clock::now();
    SmtpConnImpl(makeRef<Socket2>(silent));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 500ms);
    EXPECT_EQ(silent->sent, "QUIT\r\n");
}
