#include "mail/pop3/PopSession.h"

#include <gtest/gtest.h>

#include <map>

#include "ScriptedCarrier.h"
#include "core/Logger.h"
#include "mail/pop3/DottedText.h"
#include "net/logins/NtlmLogin.h"

using namespace quarvel;
using namespace std::literals;

namespace {

// A server that answers each line by how it begins.
struct PopSessionTest : testing::Test {
    Ref<ScriptedCarrier> peer = makeRef<ScriptedCarrier>();
    Pop3 session{makeRef<Socket2>(peer)};
    SocketParams io;
    _qvLogger log;
    std::map<std::string, std::string> replies = {
        {"USER", "+OK\r\n"},
        {"PASS", "+OK in\r\n"},
        {"STAT", "+OK 3 1200\r\n"},
        {"LIST", "+OK 3 messages\r\n1 500\r\n2 600\r\nno number\r\n3\r\n5000000 9\r\n3 100\r\n.\r\n"},
        {"UIDL", "+OK\r\n1 aa\r\n2 bb\r\n3 bb\r\n.\r\n"},
        {"DELE", "+OK\r\n"},
        {"QUIT", "+OK bye\r\n"},
    };
    std::string commands;

    PopSessionTest() {
        session.settings.username = "me";
        session.settings.password.set("tanstaaf");
        peer->answer = [this](std::string_view sent) {
            commands += sent;
            std::string best;
            for (auto& [begin, reply] : replies)
                if (sent.starts_with(begin) && begin.size() >= best.size()) best = begin;
            peer->arrives(best.empty() ? "-ERR what?\r\n" : replies[best]);
        };
    }
    ~PopSessionTest() override { peer->answer = nullptr; }

    bool start(const char* greeting = "+OK ready <1896.697170952@dbc.mtview.ca.us>\r\n") {
        peer->arrives(greeting);
        return session.startSession(io, log);
    }
    bool login() { return start() && session.authenticate(io, log); }
    std::string fetch(int number) {
        DataBuffer mime;
        return session.fetchSingleMime(number, mime, io, log) ? std::string(mime.text()) : "none";
    }
    std::string logText() {
        StringBuffer text, all;
        log.LastErrorText(text);
        session.sessionLog.get(all);
        text.append(all);
        return std::string(text.view());
    }
};

}  // namespace

TEST(DottedText, BecomesWhatItWasWhereverItIsCut) {
    const std::string sent = "..a\r\n.b.\r\n...\r\n\n..c\n.\r\r\nd..\r\n.\r\n+OK";
    for (size_t size = 1; size <= sent.size(); ++size) {
        DataBuffer text, behind;
        DottedText reader(text);
        bool isDone = false;
        size_t at = 0;
        for (; !isDone; at += size) {
            text.appendStr(std::string_view(sent).substr(at, size));
            isDone = reader.readOn(behind);
            ASSERT_LE(at, sent.size());
        }
        EXPECT_EQ(text.text(), ".a\r\n.b.\r\n..\r\n\n.c\n.\r\r\nd..\r\n") << size;
        EXPECT_EQ(std::string(behind.text()) + sent.substr(std::min(at, sent.size())), "+OK") << size;
    }
    DataBuffer text(std::span(reinterpret_cast<const uint8_t*>(".\r\n"), 3)), behind;
    EXPECT_TRUE(DottedText(text).readOn(behind) && text.isEmpty());
}

TEST_F(PopSessionTest, ReadsTheMailboxAndItsMessages) {
    peer->pieces = 1;
    ASSERT_TRUE(login() && session.getNumMessages(io, log) && session.listAll(io, log)) << logText();
    const PopMailbox& mailbox = session.mailbox();
    EXPECT_EQ(mailbox.count, 3);
    EXPECT_EQ(mailbox.size, 1200);
    EXPECT_EQ(mailbox.getSize(3), 100);
    EXPECT_EQ(mailbox.getSize(4), -1);
    EXPECT_EQ(mailbox.numbers(), (std::vector{1, 2, 3}));
    EXPECT_EQ(mailbox.estimateFetchSize(mailbox.numbers()), 2100);
    EXPECT_EQ(session.getMsgnumByUidl("bb", io, log), 3);
    EXPECT_EQ(session.getMsgnumByUidl("cc", io, log), -1);
    EXPECT_EQ(mailbox.getUidl(2).view(), "bb");

    const struct {
        const char *reply, *mime;
    } messages[] = {
        {"+OK\r\n.\r\n", ""},
        {"+OK\r\nA: b\r\n\r\n..\r\n.\r\n", "A: b\r\n\r\n.\r\n"},
        {"+OK\r\na\r\n\r\n.\r\n", "a\r\n"},
        {"+OK\r\na\r\n\r\n\r\n.\r\n", "a\r\n"},
        {"+OK\r\na\r\n\r\n\r\n\r\n.\r\n", "a\r\n\r\n"},
        {"-ERR gone\r\n", "none"},
    };
    for (auto& [reply, mime] : messages) {
        replies["RETR"] = reply;
        EXPECT_EQ(fetch(1), mime) << reply;
        EXPECT_TRUE(session.noop(io, log) || session.isConnected());
    }
    replies["RETR"] = "+OK\r\n<html>.\r\n";  // and then silence
    EXPECT_EQ(fetch(4), "<html>\r\n");
    EXPECT_TRUE(session.markForDelete(2, io, log));
    EXPECT_FALSE(session.markForDelete(2, io, log));
    EXPECT_EQ(fetch(2), "none");
    replies["STAT"] = "+OK 2 600\r\n";
    EXPECT_TRUE(session.getNumMessages(io, log));
    EXPECT_EQ(mailbox.numbers(), (std::vector{1, 3}));
    replies["STAT"] = "+OK\r\n";
    EXPECT_FALSE(session.getNumMessages(io, log));  // which says nothing of an empty mailbox
    EXPECT_EQ(session.getSessionId(), 1);
    EXPECT_TRUE(session.quit(io, log));
    EXPECT_EQ(session.getSessionId(), 0);
    EXPECT_FALSE(session.isConnected());
}

TEST_F(PopSessionTest, AsksOncePerSessionWhetherThereAreUidls) {
    replies["UIDL"] = "-ERR unknown\r\n";
    ASSERT_TRUE(login());
    commands.clear();
    EXPECT_EQ(session.getMsgnumByUidl("aa", io, log), -1);
    EXPECT_EQ(session.getMsgnumByUidl("aa", io, log), -1);
    EXPECT_EQ(commands, "UIDL\r\n");
}

// What is said, and nothing that a password could be guessed from in any log
TEST_F(PopSessionTest, LogsInInEachWay) {
    const std::string payload = "dXNlcj1tZQFhdXRoPUJlYXJlciB0b2tlbgEB";  // user=me^Aauth=Bearer token^A^A
    const struct {
        const char* greeting;
        bool apop;
        const char* token;
        std::map<std::string, std::string> replies;
        bool success;
        std::string commands;
        const char* secret;
    } cases[] = {
        {"+OK\r\n", true, "", {}, true, "USER me\r\nPASS tanstaaf\r\n", "tanstaaf"},
        {"+OK <a@b>\r\n", false, "", {{"PASS", "-ERR no\r\n"}}, false, "USER me\r\nPASS tanstaaf\r\n", "tanstaaf"},
        {"+OK <1896.697170952@dbc.mtview.ca.us>\r\n",
         true,
         "",
         {{"APOP", "+OK\r\n"}},
         true,
         "APOP me c4c9334bac560ecc979e58001b3e22fb\r\n",
         "c4c9"},
        {"+OK\r\n", false, "Bearer token", {{"AUTH", "+OK\r\n"}}, true, "AUTH XOAUTH2 " + payload + "\r\n", "dXNlc"},
        {"+OK\r\n", false, "token", {{"AUTH", "+ eyJ9\r\n"}}, false, "AUTH XOAUTH2 " + payload + "\r\n\r\n", "dXNlc"},
        {"+OK Microsoft Exchange\r\n",
         false,
         "token",
         {{"AUTH", "+ \r\n"}, {"dXNl", "+OK\r\n"}},
         true,
         "AUTH XOAUTH2\r\n" + payload + "\r\n",
         "dXNlc"},
    };
    const auto usual = replies;
    for (auto& each : cases) {
        replies = usual;
        for (auto& [begin, reply] : each.replies) replies[begin] = reply;
        session.settings.useApop = each.apop;
        session.settings.accessToken.set(each.token);
        log.ClearLog();
        ASSERT_TRUE(start(each.greeting));
        commands.clear();
        EXPECT_EQ(session.authenticate(io, log), each.success) << logText();
        EXPECT_EQ(commands, each.commands);
        EXPECT_EQ(logText().find(each.secret), std::string::npos) << logText();
    }
}

// The server checks the proof by making the one that it expects.
TEST_F(PopSessionTest, ProvesAPasswordWithNtlm) {
    for (const char* known : {"tanstaaf", "other"}) {
        ASSERT_TRUE(start());
        session.settings.spa = true;
        NtlmLogin server;
        server.targetName = server.target.netBiosDomain = "HOME";
        server.target.netBiosComputer = "SERVER";
        server.flags |= NtlmFlag::targetInfo;
        server.password = known;
        DataBuffer challenge;
        std::string proof;
        peer->answer = [&](std::string_view sent) {
            DataBuffer message;
            StringBuffer text, reply("+ ");
            text.setString(sent);
            text.trim();
            if (text.equals("AUTH NTLM")) return peer->arrives("+ \r\n");
            text.decodeBinary("base64", message, log);
            if (challenge.isEmpty()) {
                EXPECT_TRUE(server.genType2(message.bytes(), challenge, log));
                reply.appendBase64(challenge.getData(), challenge.getSize());
                reply.appendCrlf();
                return peer->arrives(reply.view());
            }
            DataBuffer expected;
            proof = text.view();
            EXPECT_TRUE(server.loadType3(message.bytes(), log) && server.genType3(challenge.bytes(), expected, log));
            const bool isRight = NtlmLogin::compareType3(message.bytes(), expected.bytes(), log);
            peer->arrives(isRight ? "+OK\r\n" : "-ERR no\r\n");
        };
        EXPECT_EQ(session.authenticate(io, log), known == "tanstaaf"sv) << logText();
        EXPECT_FALSE(proof.empty());
        EXPECT_EQ(logText().find(proof), std::string::npos);
    }
}

TEST(PopSettings, MakesPortAndTlsFit) {
    const struct {
        int port;
        bool ssl, stls;
        int portAfter;
        bool sslAfter, stlsAfter;
    } cases[] = {
        {993, false, false, 995, true, false}, {143, false, false, 110, false, false},
        {25, true, false, 110, false, true},   {995, false, true, 995, true, false},
        {2110, true, true, 2110, false, true}, {2110, true, false, 2110, true, false},
    };
    LogNull quiet;
    for (auto& each : cases) {
        PopSettings settings;
        settings.port = each.port;
        settings.ssl = each.ssl;
        settings.stls = each.stls;
        settings.autoFix(quiet);
        EXPECT_EQ(std::tuple(settings.port, settings.ssl, settings.stls),
                  std::tuple(each.portAfter, each.sslAfter, each.stlsAfter))
            << each.port;
    }
}

TEST_F(PopSessionTest, EndsTheConnectionWhenItIsOutOfStep) {
    ASSERT_TRUE(login());
    session.settings.username = "me\r\nDELE 1";
    commands.clear();
    EXPECT_FALSE(session.authenticate(io, log));
    EXPECT_EQ(commands, "");
    EXPECT_TRUE(session.isConnected());

    session.settings.username = "me";
    ASSERT_TRUE(session.authenticate(io, log));
    replies["RETR"] = "+OK\r\nhalf a mess";
    EXPECT_EQ(fetch(1), "none");
    EXPECT_FALSE(session.isConnected());
    EXPECT_EQ(session.getSessionId(), 0);
}

// A line of text may look like the end that some servers make.
TEST_F(PopSessionTest, TakesNoPartOfAMessageForAll) {
    ASSERT_TRUE(login() && session.listAll(io, log));
    replies["RETR"] = "+OK\r\nSee <http://example.com>.\r\n";  // of 500 bytes
    EXPECT_EQ(fetch(1), "none");
    EXPECT_FALSE(session.isConnected());
}

TEST_F(PopSessionTest, LeavesNoConnectionThatWasNotSecured) {
    session.settings.stls = true;
    EXPECT_FALSE(start());
    EXPECT_EQ(commands, "CAPA\r\nSTLS\r\n");
    EXPECT_FALSE(session.isConnected());
}

TEST_F(PopSessionTest, KnowsOtherServers) {
    EXPECT_FALSE(start("* OK IMAP4rev1\r\n"));
    EXPECT_NE(logText().find("This seems to be an IMAP server, and not a POP3 server..."), std::string::npos);
}

// The rest of what was asked for is read, too.
TEST_F(PopSessionTest, SendsWhatTheApplicationWrote) {
    replies["CAPA"] = "+OK\r\nUIDL\r\n.\r\n";
    replies["RETR"] = "+OK 5\r\ntext\r\n.\r\n";
    ASSERT_TRUE(login());
    const struct {
        const char *command, *reply;
    } cases[] = {{"capa", "+OK\r\nUIDL\r\n.\r\n"},
                 {"UIDL 1", "+OK\r\n"},
                 {"LIST", "+OK 3 messages\r\n"},
                 {"RETR 1", "+OK 5\r\n"}};
    replies["UIDL 1"] = "+OK\r\n";
    replies["capa"] = replies["CAPA"];
    for (auto& [command, expected] : cases) {
        StringBuffer reply;
        EXPECT_TRUE(session.sendRawCommand(command, reply, io, log));
        EXPECT_EQ(reply.view(), expected);
        EXPECT_TRUE(session.getNumMessages(io, log)) << command;
    }
}
