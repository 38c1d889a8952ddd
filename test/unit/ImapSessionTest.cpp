#include "ImapFixture.h"
#include "mail/imap/MailboxName.h"

using namespace quarvel;
using namespace std::literals;

namespace {

struct ImapSessionTest : ImapFixture {};

}  // namespace

TEST_F(ImapSessionTest, ReadsAnswersWhateverTheirPiecesAndTheirContent) {
    for (size_t pieces : {size_t(1), size_t(7), SIZE_MAX}) {
        ASSERT_TRUE(begin({{"LIST",
                            "* OK not a literal {5}\r\n"
                            "* LIST (\\Marked \\marked) \"/\" {20}\r\naa$ OK\r\n* LIST \"x\r\n"
                            "* 7 EXISTS\r\n"
                            "* list () \"/\" \"q\\\"&AOQ-/\"\r\r\n"
                            "* LIST () NIL plain\r\n$ OK {3}\r\n"},
                           {"UID SEARCH", "* SEARCH 2 5 (MODSEQ 917)\r\n* SEARCH\r\n* SEARCH 4294967295\r\n$ OK\r\n"}},
                          pieces));
        const std::string names = list();
        EXPECT_EQ(names, "aa" + peer->sent.substr(0, 4) + " OK\r\n* LIST \"x;q\"ä;plain;");
        EXPECT_EQ(session.getMessageCount(), 7u);
        EXPECT_EQ(search("ALL"), "2,5,4294967295");
    }
    ASSERT_TRUE(begin({{"UID FETCH",
                        "* 1 FETCH (UID 5 FLAGS ())\r\n* 2 FETCH (UID 7 FLAGS ())\r\n"
                        "* 1 FETCH (UID 5 FLAGS (\\Seen))\r\n$ OK\r\n"}}));
    MessageNumbers uids;
    EXPECT_TRUE(session.getAllUids(uids, io, log));
    EXPECT_EQ(uids, (MessageNumbers{5, 7}));
}

TEST_F(ImapSessionTest, EndsWithAnAnswerThatDoesNotCome) {
    const std::string_view answers[] = {"* LIST () \"/\" a\r\n", "* LIST () \"/\" {9}\r\nabc",
                                        "* LIST () \"/\" {99999999999}\r\n", "* BYE bored\r\n"};
    for (std::string_view answer : answers) {
        ASSERT_TRUE(begin({{"LIST", answer}}));
        peer->closes();
        EXPECT_EQ(list(), "failed") << answer;
        EXPECT_FALSE(session.isConnected());
        EXPECT_EQ(search("ALL"), "failed");  // and nothing is taken for the answer to this one
    }
    EXPECT_FALSE(begin({}, SIZE_MAX, "* BYE busy\r\n"));
}

TEST_F(ImapSessionTest, SendsLiteralsWhenTheyAreAskedFor) {
    ASSERT_TRUE(begin({{"UID SEARCH", "* 3 EXISTS\r\n+ go on\r\n"}, {" ALL", "* SEARCH 3\r\n$ OK\r\n"}}));
    const std::string_view criteria = "(SUBJECT \"Gr\xC3\xBC\\\"\xC3\x9F"sv;
    EXPECT_EQ(search(std::string(criteria) + "e\" ALL"), "3");
    EXPECT_EQ(peer->sent.substr(5),
              "UID SEARCH CHARSET UTF-8 (SUBJECT {8}\r\nGr\xC3\xBC\"\xC3\x9F"
              "e ALL\r\n");
    // A refusal is the answer, and the literal stays here.
    ASSERT_TRUE(begin({{"UID SEARCH", "$ NO [BADCHARSET] no\r\n"}}));
    EXPECT_EQ(search("SUBJECT \xC3\xBC"), "failed");
    EXPECT_EQ(peer->sent.substr(peer->sent.size() - 5), "{2}\r\n");
    EXPECT_TRUE(session.isConnected());
    EXPECT_EQ(session.state.snapshot().lastResponseCode.view(), "BADCHARSET");
}

TEST_F(ImapSessionTest, ChoosesTheCharsetOfWords) {
    const std::string_view cases[][3] = {
        {"AUTO", "caf\xC3\xA9", "CHARSET ISO-8859-1 {4}\r\ncaf\xE9"},
        {"AUTO", "\xD0\x96", "CHARSET ISO-8859-5 {1}\r\n\xB6"},
        {"AUTO", "\xD0\x96\xC3\xA9", "CHARSET UTF-8 {4}\r\n\xD0\x96\xC3\xA9"},  // what one charset lacks is not lost
        {"UTF-8", "a", "a"},
        {"WINDOWS-1252", "\xE2\x82\xAC", "CHARSET WINDOWS-1252 {1}\r\n\x80"},
    };
    for (auto& [charset, criteria, sent] : cases) {
        ASSERT_TRUE(begin({{"UID SEARCH a", "$ OK\r\n"}, {"UID SEARCH", "+ \r\n"}, {"\r\n", "$ OK\r\n"}}));
        session.settings.change([&, name = charset](auto& all) { all.searchCharset.setString(name); });
        EXPECT_EQ(search(criteria), "");
        EXPECT_EQ(peer->sent.substr(16), std::string(sent) + "\r\n");
    }
}

TEST_F(ImapSessionTest, LetsNoNameBringCommands) {
    ASSERT_TRUE(begin({}));
    EXPECT_TRUE(session.createMailbox("a\r\nx DELETE b", io, log));
    EXPECT_EQ(peer->sent.substr(5), "CREATE \"a&AA0ACg-x DELETE b\"\r\n");
    EXPECT_EQ(search("SUBJECT \"a\r\nx EXPUNGE\""), "failed");
    EXPECT_FALSE(session.setQuota("", "STORAGE 1)\r\nx EXPUNGE", 1, io, log));
    EXPECT_EQ(peer->sent.find("EXPUNGE"), std::string::npos);
    EXPECT_TRUE(session.isConnected());
}

TEST_F(ImapSessionTest, ShowsNoSecret) {
    const std::string_view challenges[] = {
        "+ cmVhbG09IngiLG5vbmNlPSJuIixxb3A9ImF1dGgiLGNoYXJzZXQ9dXRmLTgsYWxnb3JpdGhtPW1kNS1zZXNz\r\n",
        "+ TlRMTVNTUAACAAAAAAAAADgAAAACggIAASNFZ4mrze8AAAAAAAAAAAAAAAA4AAAA\r\n", "+ \r\n"};
    for (const char* method : {"LOGIN", "PLAIN", "CRAM-MD5", "DIGEST-MD5", "NTLM", "XOAUTH2"}) {
        for (std::string_view challenge : challenges) {
            for (std::string_view end : {"$ OK\r\n", "$ NO [AUTHENTICATIONFAILED] wrong\r\n", "* BYE no\r\n",
                                         "* BAD what is <said>?\r\n$ BAD Unknown: <said>\r\n"}) {
                log.ClearLog();
                session.clearSessionLog();
                progress.clear();
                ASSERT_TRUE(begin({{"LOGIN", end}, {"AUTHENTICATE", challenge}, {"", end}}));
                log.setVerbose(true);
                session.settings.change([&](auto& all) { all.authMethod = method; });
                // Who knows the password too has to prove it there.
                EXPECT_EQ(session.login("me", "s3cret\"pass", io, log),
                          end.starts_with("$ OK") && method != "DIGEST-MD5"sv);
                const std::string all = logged();
                EXPECT_EQ(all.find("s3cret"), std::string::npos) << method;
                // What the server got in base64: it holds the password, or something that it can be guessed from.
                for (size_t at = 0, next; (next = peer->sent.find("\r\n", at)) != std::string::npos; at = next + 2) {
                    const size_t word = peer->sent.rfind(' ', next);
                    const std::string line =
                        peer->sent.substr(word == std::string::npos || word < at ? at : word + 1, 40);
                    if (line.size() >= 16 && line.find_first_of(" \r\"") == std::string::npos) {
                        EXPECT_EQ(all.find(line), std::string::npos) << method;
                    }
                }
            }
        }
        StringBuffer sessionLog;
        ImapResultSet answer;
        ASSERT_TRUE(begin({}));
        for (std::string_view raw : {"login me s3cret", "[replace-nulls] LOGIN me s3cret"})
            EXPECT_TRUE(
                session.sendRawCommand({reinterpret_cast<const uint8_t*>(raw.data()), raw.size()}, answer, io, log));
        EXPECT_EQ(logged().find("s3cret"), std::string::npos);
    }
}

// What hides a secret in the answer must leave the answer.
TEST_F(ImapSessionTest, LogsInWithAWordOfTheAnswer) {
    for (const char* password : {"OK", "aaab", "done"}) {
        ASSERT_TRUE(begin({{"LOGIN", "$ OK done\r\n"}}));
        EXPECT_TRUE(session.login("me", password, io, log)) << password;
    }
}

TEST_F(ImapSessionTest, TellsNewsWithoutLosingLines) {
    ASSERT_TRUE(begin({{"IDLE", "* 1 RECENT\r\n+ idling\r\n"}, {"DONE", "* 3 EXPUNGE\r\n$ OK\r\n"}}));
    StringBuffer xml;
    EXPECT_FALSE(session.idleCheck(0, xml, io, log));
    ASSERT_TRUE(session.idleStart(io, log));
    peer->arrives(
        "* 23 EXISTS\r\n* OK still here\r\n* 5 FETCH (UID 1005 FLAGS (\\Seen $a<b) MODSEQ (7))\r\n* 9 X&Y\r\n* 7 EXP");
    ASSERT_TRUE(session.idleCheck(0, xml, io, log));
    EXPECT_EQ(
        xml.view(),
        "<idle><exists>23</exists><flags seqnum=\"5\" uid=\"1005\"><flag>\\Seen</flag><flag>$a&lt;b</flag></flags>"
        "<raw>* 9 X&amp;Y\r\n</raw></idle>");
    peer->arrives("UNGE\r\n");
    ASSERT_TRUE(session.idleCheck(0, xml, io, log));
    EXPECT_EQ(xml.view(), "<idle><expunge>7</expunge></idle>");
    peer->arrives("* 3 FETCH (FLAGS ())\r\n");
    ASSERT_TRUE(session.idleCheck(0, xml, io, log));
    EXPECT_EQ(xml.view(), "<idle><flags seqnum=\"3\"></flags></idle>");
    EXPECT_TRUE(session.idleDone(io, log));
    EXPECT_EQ(session.getMessageCount(), 21u);
    // Other commands end it first.
    ASSERT_TRUE(session.idleStart(io, log) && session.noop(io, log));
    EXPECT_TRUE(peer->sent.ends_with("DONE\r\n" + std::string(session.state.snapshot().lastCommand.view()) + "\r\n"));
    EXPECT_FALSE(session.idleCheck(0, xml, io, log));
    // News are not lost with the connection.
    ASSERT_TRUE(session.idleStart(io, log));
    peer->arrives("* 22 EXISTS\r\n* BYE\r\n");
    peer->closes();
    ASSERT_TRUE(session.idleCheck(0, xml, io, log));
    EXPECT_EQ(xml.view(), "<idle><exists>22</exists></idle>");
    EXPECT_FALSE(session.idleCheck(0, xml, io, log));
    ASSERT_TRUE(begin({{"IDLE", "$ BAD what?\r\n"}}));
    EXPECT_FALSE(session.idleStart(io, log));
    EXPECT_TRUE(session.isConnected());
}

TEST_F(ImapSessionTest, FindsNewsWhereNoNextUidIsTold) {
    ASSERT_TRUE(begin({{"SELECT", "* 3 EXISTS\r\n$ OK [READ-WRITE] it is\r\n"},
                       {"NOOP", "* 1 EXPUNGE\r\n* 3 EXISTS\r\n$ OK\r\n"},
                       {"UID SEARCH OR RECENT 3:*", "* SEARCH 9\r\n$ OK\r\n"}}));
    MessageNumbers found;
    EXPECT_TRUE(session.selectMailbox("a", false, io, log) && session.checkForNewEmail(found, io, log));
    EXPECT_EQ(found, MessageNumbers{9});
}

TEST_F(ImapSessionTest, MakesJsonOfQuotasAndThreads) {
    StringBuffer json;
    ASSERT_TRUE(begin({{"GETQUOTA", "* QUOTA \"\" (STORAGE 10 \"\")\r\n$ OK\r\n"}}) &&
                session.getQuota("", json, io, log));
    EXPECT_EQ(json.view(), "{\"QUOTA\":{\"root\":\"\",\"resource\":\"STORAGE\",\"used\":10,\"max\":\"\"}}");
    ASSERT_TRUE(begin({{"THREAD", "* OK (1)\r\n* THREAD (2)(3 6 (4 23)(44 7 96))\r\n$ OK\r\n"}}));
    ASSERT_TRUE(session.thread("REFERENCES", "", "ALL", false, json, io, log));
    EXPECT_EQ(json.view(), "{\"threads\":[[2],[3,6,[4,23],[44,7,96]]]}");
    for (const std::string& threads : {"(1 (2"s, "1"s, "(1))"s, "(a)"s, std::string(100000, '(')}) {
        const std::string answer = "* THREAD " + threads + "\r\n$ OK\r\n";
        ASSERT_TRUE(begin({{"THREAD", answer}}));
        EXPECT_FALSE(session.thread("REFERENCES", "", "ALL", false, json, io, log)) << threads.substr(0, 9);
    }
}

TEST(MailboxNameTest, EncodesAndDecodes) {
    const std::string_view cases[][2] = {
        {"INBOX", "INBOX"},
        {"Tom & Jerry", "Tom &- Jerry"},
        {"Entw\xC3\xBCrfe/Sub.x", "Entw&APw-rfe/Sub.x"},
        {"\xE6\x97\xA5\xE6\x9C\xAC\xE8\xAA\x9E", "&ZeVnLIqe-"},
        {"\xC3\xBC&", "&APw-&-"},
        {"x\xF0\x9F\x98\x80y", "x&2D3eAA-y"},
    };
    for (auto& [name, encoded] : cases) {
        StringBuffer out;
        encodeMailboxName(name, ".", out);
        EXPECT_EQ(out.view(), encoded);
        decodeMailboxName(encoded, out);
        EXPECT_EQ(out.view(), name);
    }
    StringBuffer out;
    encodeMailboxName("a\"\\b", "/", out);
    EXPECT_EQ(out.view(), "a\\\"\\\\b");
    decodeMailboxName("Entw&APw", out);
    EXPECT_EQ(out.view(), "Entw\xC3\xBC");
}

TEST(MessageNumbersTest, WritesAndReadsSets) {
    const struct {
        std::string_view text, written;
        bool isSet = true;
    } cases[] = {
        {"", ""},           {" 1, 2 ,3,7", "1:3,7"}, {"5,4,3", "5,4,3"},
        {"1,1", "1,1"},     {"3:5,1:2", "3:5,1:2"},  {"1,abc", "1"},
        {"5:3", "", false}, {"1: 3", "", false},     {"1;2", "", false},
        {"1:*", "", false}, {"1:500002", "", false}, {"4294967294:4294967295", "4294967294:4294967295"},
    };
    for (auto& [text, written, isSet] : cases) {
        MessageNumbers numbers;
        StringBuffer out;
        EXPECT_EQ(readMessageSet(text, numbers), isSet) << text;
        writeMessageSet(numbers, out);
        EXPECT_EQ(out.view(), written);
    }
    const auto slices = writeMessageSets({1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, 4);
    ASSERT_EQ(slices.size(), 3u);
    EXPECT_EQ(slices[2].view(), "9:10");
}
