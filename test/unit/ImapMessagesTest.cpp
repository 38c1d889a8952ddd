/*
 * Checks how ImapMessages reads, moves and appends mail, with servers played by the fixture's
 * scripts. Most tests call begin() with a prepared answer, run one operation and compare a string
 * built by fetch() or describe(), or the bytes the session sent. The answers include odd, broken
 * and very large ones, for which the tests expect a clean failure or a bounded command. The last
 * test needs no session and checks the conversion of dates alone.
 */
#include "mail/imap/ImapMessages.h"

#include "ImapFixture.h"

using namespace quarvel;
using namespace std::literals;

namespace {

struct ImapMessagesTest : ImapFixture {
    // Built once on the fixture's session; begin() only replaces the connection beneath it, so it
    // serves many rounds.
    ImapMessages messages{session, io, log};
    ImapMsgSummary message;

    // Gives the mail and its flags as "mime|flags", or "failed". The summary is emptied first so
    // that flags of an earlier round can't pass for new ones.
    std::string fetch(uint32_t number, bool uid) {
        DataBuffer mime;
        message = {};
        if (!messages.fetchComplete({number, uid}, nullptr, message, mime)) return "failed";
        StringBuffer flags;
        message.flags.toText(flags);
        return std::string(mime.text()) + "|" + std::string(flags.view());
    }
    // "1 text/plain", "2 application/pdf a.pdf" …, and behind "+" the numbers of the attachments
    std::string describe(std::string_view structure) {
        // Kept in a variable because Reply holds only a view of it. The UID 7 has to agree with
        // the one asked for below.
        const std::string answer = "* 1 FETCH (BODYSTRUCTURE " + std::string(structure) + " UID 7)\r\n$ OK\r\n";
        if (!begin({{"", answer}})) return "no connection";
        message = {};
        if (!messages.fetchSummary({7, true}, "(BODYSTRUCTURE)", message)) return "failed";
        StringBuffer text;
        // A mail of a single part has an empty part number, which is why its expected text starts
        // with a blank.
        for (const ImapMsgPart& part : message.parts) {
            text.append3(part.partNumber, " ", part.type);
            text.append3("/", part.subType, part.filename.isEmpty() ? "" : " ");
            text.append2(part.filename, ", ");
        }
        for (const ImapMsgPart& part : message.attachments) text.append2("+", part.partNumber);
        return std::string(text.view());
    }
};

}  // namespace

TEST_F(ImapMessagesTest, ReadsWhateverServersMakeOfAMessage) {
    // In order: data of other messages around a literal that contains what looks like the end of
    // the command; a quoted body with later flags; flags before the body, then replaced; unknown
    // items with nested and quoted parentheses, and a NIL body; data of another message only; a
    // refusal; and literal sizes that are no number, negative or too large. The first literal has
    // 12 bytes: 3 for "a" and its CRLF, 9 for the tag, " OK" and CRLF.
    const std::string_view answers[] = {
        "* 2 FETCH (FLAGS (\\Deleted) UID 8)\r\n* 1 FETCH (FLAGS (\\Seen) BODY[] {12}\r\na\r\n$ OK\r\n UID 7)\r\n"
        "* 2 FETCH (FLAGS (\\Draft))\r\n$ OK\r\n",
        "* 1 FETCH (BODY[] \"a \\\"b\\\"\" UID 7 FLAGS ())\r\n* 1 FETCH (UID 7 FLAGS (\\Seen))\r\n$ OK\r\n",
        "* 1 FETCH (FLAGS (\\Seen) UID 7)\r\n* 1 FETCH (UID 7 FLAGS (\\Draft) BODY[] {1}\r\nb)\r\n$ OK\r\n",
        "* 1 FETCH (MODSEQ (5) X (a (b) \"c)\") BODY[] NIL FLAGS (\\Seen) UID 7)\r\n$ OK\r\n",
        "* 2 FETCH (UID 8 BODY[] {1}\r\nx FLAGS ())\r\n$ OK nothing\r\n",
        "* 1 FETCH (UID 7 FLAGS ())\r\n$ NO gone\r\n",
        "* 1 FETCH (UID 7 BODY[] {x})\r\n$ OK\r\n",
        "* 1 FETCH (UID 7 BODY[] {-1}\r\n)\r\n$ OK\r\n",
        "* 1 FETCH (UID 7 BODY[] {99999999999999999999}\r\n)\r\n$ OK\r\n",
    };
    const std::string_view expected[] = {"a\r\naaab OK\r\n|\\Seen",
                                         "a \"b\"|\\Seen",
                                         "b|\\Draft",
                                         "|\\Seen",
                                         "failed",
                                         "failed",
                                         "failed",
                                         "failed",
                                         "failed"};
    // The answers give message 1 the UID 7, so asking by place or by UID must lead to the same
    // result.
    for (size_t pieces : {size_t(1), SIZE_MAX})
        for (size_t i = 0; i < std::size(answers); ++i)
            for (bool uid : {true, false}) {
                ASSERT_TRUE(begin({{"", answers[i]}}, pieces));
                std::string wanted(expected[i]);
                // This mail contains the tag itself, which is known only after the command was
                // sent. So fetch() runs first, and then the first four characters of peer->sent
                // take the place of "aaab".
                if (const size_t at = wanted.find("aaab"); at != wanted.npos) {
                    const std::string found = fetch(uid ? 7 : 1, uid);
                    wanted.replace(at, 4, peer->sent.substr(0, 4));
                    EXPECT_EQ(found, wanted);
                } else {
                    EXPECT_EQ(fetch(uid ? 7 : 1, uid), wanted) << i;
                }
            }
    // Promises 99 bytes but delivers 5 before the connection closes. The cut mail must be reported
    // as a failure, not returned.
    ASSERT_TRUE(begin({{"", "* 1 FETCH (BODY[] {99}\r\nshort"}}));
    peer->closes();
    EXPECT_EQ(fetch(1, false), "failed");
}

TEST_F(ImapMessagesTest, KnowsPartsAndAttachments) {
    const std::string text = "(\"TEXT\" \"PLAIN\" NIL NIL NIL \"7BIT\" 4 1)";
    // Builds one leaf of a BODYSTRUCTURE. Text parts have a line count behind the size, which
    // other types lack, hence the extra "1 ".
    const auto file = [](std::string type, std::string parameters, std::string disposition) {
        return "(" + type + " (" + parameters + ") NIL NIL \"BASE64\" 4 " + (type.starts_with("\"text\"") ? "1 " : "") +
               "NIL " + disposition + " NIL NIL)";
    };
    // The blank between two encoded words is not part of the name and disappears, while the words
    // themselves stay encoded in the expected result.
    const std::string pdf = file("\"APPLICATION\" \"PDF\"", "\"NAME\" \"=?utf-8?Q?a?= =?utf-8?Q?=2Epdf?=\"", "NIL");
    // The name comes in two pieces, of which only the first is percent-encoded: %C3%BC and (1).txt
    // make ü(1).txt. The quoted parentheses must not end the list.
    const std::string pieces = file("\"text\" \"x\"", "\"a\" \"b\"",
                                    "(\"attachment\" (\"filename*0*\" \"utf-8''%C3%BC\" \"filename*1\" \"(1).txt\"))");
    const std::string png = file("\"image\" \"png\"", "\"name\" \"i.png\"", "(\"inline\" (\"filename\" {5}\r\ni.png))");
    // What counts as an attachment depends on the surroundings: a second text in multipart/mixed
    // does, the alternatives of one text don't. An inline image belongs to the body in
    // multipart/related but not in multipart/alternative. A message/rfc822 part is listed without
    // the parts inside it.
    const std::pair<std::string, std::string> cases[] = {
        {text, " TEXT/PLAIN, "},
        {pdf, " APPLICATION/PDF =?utf-8?Q?a?==?utf-8?Q?=2Epdf?=, +1"},
        {file("\"application\" \"x-pkcs7-mime\"", "\"name\" \"smime.p7m\"", "NIL"),
         " application/x-pkcs7-mime smime.p7m, "},
        {"(" + text + pdf + pieces + " \"mixed\" (\"boundary\" \"x\") (\"inline\" (\"filename\" \"x)\")) NIL)",
         " multipart/mixed, 1 TEXT/PLAIN, 2 APPLICATION/PDF =?utf-8?Q?a?==?utf-8?Q?=2Epdf?=, 3 text/x ü(1).txt, +2+3"},
        {"((" + text + text + " \"alternative\")" + text + " \"mixed\")",
         " multipart/mixed, 1 multipart/alternative, 1.1 TEXT/PLAIN, 1.2 TEXT/PLAIN, 2 TEXT/PLAIN, +2"},
        {"(" + text + png + " \"related\")", " multipart/related, 1 TEXT/PLAIN, 2 image/png i.png, "},
        {"(" + text + png + " \"alternative\")", " multipart/alternative, 1 TEXT/PLAIN, 2 image/png i.png, +2"},
        {"((\"message\" \"rfc822\" NIL NIL NIL \"7bit\" 9 (NIL \"FLAGS (x\" NIL NIL NIL NIL NIL NIL NIL NIL) (" + text +
             pdf + " \"mixed\") 5)" + text + " \"mixed\")",
         " multipart/mixed, 1 message/rfc822, 2 TEXT/PLAIN, "},
        {file("\"image\" \"png\"", "", "(\"inline\" (\"filename*\" \"utf-8''a.exe\" \"filename\" \"a.png\"))"),
         " image/png a.png, +1"},
        {file("\"image\" \"png\"", "\"name*\" \"utf-8''a.exe\" \"name\" \"a.png\"", "(\"attachment\" NIL)"),
         " image/png a.exe, +1"},
        {"(\"ALTERNATIVE\" (\"boundary\" \"x\") NIL NIL)", " multipart/ALTERNATIVE, "},
    };
    for (auto& [structure, expected] : cases) EXPECT_EQ(describe(structure), expected);
    // However deep it is, the message is there.
    EXPECT_TRUE(
        describe(std::string(100000, '(') + text + std::string(100000, ')')).starts_with(" multipart/, 1 multi"));
}

TEST_F(ImapMessagesTest, HandlesAnyNumberOfMessages) {
    MessageNumbers places;
    std::string told;
    // Odd places only, so that no two neighbours can be joined into a range. The 3000 numbers with
    // their commas take 14444 characters, more than one command may hold.
    for (uint32_t place = 1; place < 6000; place += 2) {
        places.push_back(place);
        told += "* " + std::to_string(place) + " FETCH (UID " + std::to_string(place + 10000) + ")\r\n";
    }
    const std::string answer = told + "$ OK\r\n";
    ASSERT_TRUE(begin({{"FETCH", answer}}));
    // Each command moves what is behind it to other places.
    std::string moved;
    // Notes each set it is given, with "!" in front if it holds places instead of UIDs, and
    // reports success.
    const auto move = [&](TextView set, bool uid) { return (moved.append(uid ? "" : "!").append(set), true); };
    ASSERT_TRUE(messages.forMovingSets(places, false, move));
    // Places shift as soon as the first set has been moved, so a long list is turned into UIDs
    // beforehand: 1 becomes 10001 and 5999 becomes 15999.
    EXPECT_TRUE(moved.starts_with("10001,10003") && moved.ends_with(",15999"));
    for (size_t at = 0, next; (next = peer->sent.find("\r\n", at)) != std::string::npos; at = next + 2)
        EXPECT_LT(next - at, 8192u);
    places.resize(3);
    // Three places fit into one set. No later command depends on them, so they are passed on as
    // places.
    ASSERT_TRUE(messages.forMovingSets(places, false, move));
    EXPECT_TRUE(moved.ends_with("!1,3,5"));
}

TEST_F(ImapMessagesTest, SendsAMailOnlyWhenTheServerWantsIt) {
    const auto append = [&](std::string_view text) {
        DataBuffer mime;
        mime.append(text.data(), text.size());
        return messages.append("a", mime, {.seen = true, .draft = true, .date = "Wed, 3 Mar 2021 10:11:12 GMT"});
    };
    // The "+" invites the mail, even with an unrelated EXISTS before it. The CRLF sent behind the
    // mail ends the command and brings the OK.
    ASSERT_TRUE(begin({{"APPEND", "* 5 EXISTS\r\n+ \r\n"}, {"\r\n", "$ OK [APPENDUID 38505 3955] done\r\n"}}));
    EXPECT_TRUE(append("\nSubject: a\n\nx DELETE b\n\n")) << logged();
    // The leading line break is dropped and bare line feeds become CRLF. The literal counts 12 + 2
    // + 12 = 26 bytes; the last CRLF belongs to the command and not to the mail. substr(5) skips
    // the tag and its blank.
    EXPECT_EQ(
        peer->sent.substr(5),
        "APPEND \"a\" (\\Seen \\Draft) \" 3-Mar-2021 10:11:12 +0000\" {26}\r\nSubject: a\r\n\r\nx DELETE b\r\n\r\n");
    const ImapState known = session.state.snapshot();
    // APPENDUID names the validity of the mailbox first and the UID of the new mail second.
    EXPECT_EQ(known.appendUid, 3955u);
    EXPECT_EQ(known.uidValidity, 38505u);
    EXPECT_EQ(known.lastAppendedMime.view(), "Subject: a\r\n\r\nx DELETE b");
    ASSERT_TRUE(begin({{"APPEND", "* 5 EXISTS\r\n$ NO [TRYCREATE] no\r\n"}}));
    EXPECT_FALSE(append("x DELETE b"));
    // After a NO, the server would read the mail as commands: "x DELETE b" is a valid one, with x
    // as its tag. So nothing of the mail may be sent.
    EXPECT_EQ(peer->sent.find("DELETE"), std::string::npos);
}

TEST(ImapDateTest, WritesDatesAsServersWantThem) {
    // Days below ten are padded with a blank to keep the width. A numeric zone stays as it is, BST
    // becomes +0100, and 08:30 EST is turned into 13:30 UTC, with missing seconds as 00.
    const std::string_view cases[][2] = {
        {"Tue, 1 Feb 2021 08:30:00 -0800 (PST)", " 1-Feb-2021 08:30:00 -0800"},
        {"Tue, 21 February 2021 08:30:00 +0000 (GMT)", "21-Feb-2021 08:30:00 +0000"},
        {" 1-Feb-2021 08:30:00 +0100", " 1-Feb-2021 08:30:00 +0100"},
        {"1 Jun 2021 08:30:00 (BST)", " 1-Jun-2021 08:30:00 +0100"},
        {"1 Feb 2021 08:30 EST", " 1-Feb-2021 13:30:00 +0000"},
        {"soon", ""},
        {"", ""},
    };
    for (auto& [date, expected] : cases) {
        LogNull log;
        StringBuffer out;
        // A date that can't be read must give false and leave the output empty; an empty
        // expectation stands for that.
        EXPECT_EQ(toImapDateTime(date, out, log), !expected.empty()) << date;
        EXPECT_EQ(out.view(), expected);
    }
}
