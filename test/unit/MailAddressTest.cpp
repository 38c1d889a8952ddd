/*
 * Checks how mail addresses are read and written. The helpers turn a parsed address into
 * "name|address" and join lists with " / ", so that a table can hold input and outcome as plain
 * strings. Lists and single addresses are read by different rules: a comma divides a list, but may
 * belong to the name of a single one. The writing tests look at quoting, encoded words and line
 * folding.
 */
#include <gtest/gtest.h>

#include "core/LogBase.h"
#include "header/EmailAddress.h"

using namespace quarvel;

namespace {

std::string shown(const _qvEmailAddress& item) {
    return std::string(item.displayName.view()) + "|" + std::string(item.address.view());
}

// Parsing is expected to succeed for whatever comes in. Input without an address, such as " , ,>
// ", gives an empty list and not a failure.
std::string listOf(std::string_view text) {
    LogNull log;
    _qvEmailAddress::List list;
    EXPECT_TRUE(_qvEmailAddress::parseEmailAddressList(text, list, 0, log));
    std::string all;
    for (auto& item : list) all += (all.empty() ? "" : " / ") + shown(*item);
    return all;
}

std::string single(std::string_view text) {
    LogNull log;
    _qvEmailAddress item;
    return item.loadSingleEmailAddr(text, 0, log) ? shown(item) : "none";
}

}  // namespace

TEST(MailAddress, ReadsListsOfAnyKind) {
    const std::pair<const char*, const char*> cases[] = {
        {"joe@x.com", "|joe@x.com"},
        {"Joe Smith joe@x.com", "Joe Smith|joe@x.com"},
        {"\"Smith, Joe\" <joe@x.com>, ann@y.org", "Smith, Joe|joe@x.com / |ann@y.org"},
        {"\"Joe \\\"Q\\\" Smith\" <joe@x.com>", "Joe \"Q\" Smith|joe@x.com"},
        {"\"Joe\" Smith <joe@x.com>", "JoeSmith|joe@x.com"},
        {"a@x b@y", "|a@x / |b@y"},
        {"a@x (Joe (J.) Smith), b@y(b) (c), c@z (", "|a@x / |b@y / |c@z / |("},
        {"joe@x.com <joe@x.com>, a@x b@y <c@z>", "joe@x.com|joe@x.com / |a@x / b@y|c@z"},
        {"Team: a@x, <b@y (b)>;", "Team:|a@x / |b@y"},
        {"a@x; <b@y>;c@z;;d@z;", "|a@x / |b@y / |c@z / |d@z"},
        {"<root>, <admin>", "|root / |admin"},
        {"\"john doe\"@x.com, \"a,b\"@y.org", "|\"john doe\"@x.com / |\"a,b\"@y.org"},
        {"\"/C=DE/S=Mann\"@gate.org", "|\"/C=DE/S=Mann\"@gate.org"},
        {"=?utf-8?Q?J=C3=B6rg?= <j@x.de>", "=?utf-8?Q?J=C3=B6rg?=|j@x.de"},
        {"=?utf-8?Q?J=C3=B6rg_=3Cj=40x=2Ede=3E?=, a@b", "Jörg|j@x.de / |a@b"},
        {"Why?Q?, joe@x.com", "|Why?Q? / |joe@x.com"},
        {"=?utf-8?Q?J=C3=B6rg?= Lee <j@x.de>", "=?utf-8?Q?J=C3=B6rg?= Lee|j@x.de"},
        {"=?never ended, joe@x.com", "|=?never ended / |joe@x.com"},
        {"Joe\r\n <joe@x.com>,\r\n\tann@y.org", "Joe|joe@x.com / |ann@y.org"},
        {" , ,> ", ""}};
    for (auto [text, expected] : cases) EXPECT_EQ(listOf(text), expected) << text;
}

TEST(MailAddress, ReadsOneWithAnythingInItsName) {
    const std::pair<const char*, const char*> cases[] = {
        {"Smith, Joe <joe@x.com>", "Smith, Joe|joe@x.com"},
        {"\"Joe <joe@home> \" <joe@x.com>", "Joe <joe@home> |joe@x.com"},
        {"Joe @ work <joe@x.com>", "Joe @ work|joe@x.com"},
        {"\"Smith \\\"J\\\", Joe\" <joe@x.com>", "Smith \"J\", Joe|joe@x.com"},
        {"\"Joe\" \"<ann@y.org>\" <joe@x.com>", "Joe<ann@y.org>|joe@x.com"},
        {"joe@x.com (<ann@y.org>)", "|joe@x.com"},
        {"\"ann@y.org\" (\"x) <joe@x.com>", "ann@y.org(\"x)|joe@x.com"},
        {"(<ann@y.org>)joe@x.com", "|(<ann@y.org>)joe@x.com"},
        {"\"Joe <joe@x.com>\"", "Joe|joe@x.com"},
        {"(ann@y.org) joe@x.com", "(ann@y.org)|joe@x.com"},
        {"Joe :( <joe@x.com>", "Joe :(|joe@x.com"},
        {" , ", "none"}};
    for (auto [text, expected] : cases) EXPECT_EQ(single(text), expected) << text;
    // Comments that never end take no time, and words within words end somewhere.
    std::string comments;
    // 50,000 open parentheses in 200,000 characters. If each were followed to the end of the text
    // in search of its partner, that would take some five billion steps.
    for (int i = 0; i < 50000; ++i) comments += "a@b(";
    listOf(comments);
    std::string nested = "x@y";
    LogNull log;
    // Each round wraps the text into one more encoded word and makes it a third longer, which
    // comes to several million characters after 40 rounds. Decoding has to give up at some depth.
    for (int i = 0; i < 40; ++i) {
        StringBuffer word("=?utf-8?B?");
        word.appendBase64(nested.data(), nested.size());
        nested = std::string(word.view()) + "?=";
    }
    single(nested);
}

TEST(MailAddress, WritesNamesThatCannotLeaveTheirQuotes) {
    // A single word stands bare, a name with a space gets quotes, and quotes inside it get a
    // backslash. Line breaks in an address are dropped, so that the rest can't begin a header
    // field of its own.
    const struct {
        const char *name, *address, *expected;
    } cases[] = {{"", "a@b", "a@b"},
                 {"Joe", "a@b", "Joe <a@b>"},
                 {"Joe Smith", "a@b", "\"Joe Smith\" <a@b>"},
                 {"x\" <evil@c>, \"y", "a@b", "\"x\\\" <evil@c>, \\\"y\" <a@b>"},
                 {"Jörg \"J\"", "a@b", "=?iso-8859-1?Q?J=F6rg_=22J=22?= <a@b>"},
                 {"Łódź", "a@b", "=?utf-8?Q?=C5=81=C3=B3d=C5=BA?= <a@b>"},
                 {"Joe", "a@b\r\nBcc: c@d", "Joe <a@bBcc: c@d>"}};
    LogNull log;
    for (auto& test : cases) {
        _qvEmailAddress item;
        item.displayName.setFromUtf8(test.name);
        item.address.setFromUtf8(test.address);
        StringBuffer out;
        // Code page 28591 is iso-8859-1. "Jörg" fits into it, but "Łódź" doesn't and is written as
        // utf-8.
        item.emitOneAsMimeField(out, {.codePage = 28591}, log);
        EXPECT_EQ(out.view(), test.expected);
    }
    _qvEmailAddress::List list;
    for (int i = 0; i < 3; ++i) {
        auto item = _qvEmailAddress::createNewObject();
        item->address.setFromUtf8(std::string(26, char('a' + i)) + "@x.y");
        list.appendObject(std::move(item));
    }
    StringBuffer out, domain;
    _qvEmailAddress::emitAsMimeField(list, out, {}, log);
    // Each address has 26 + 4 = 30 characters. Two of them with ", " between and a comma behind
    // make 63, and the third would take the line to 94, so it moves to the next.
    EXPECT_EQ(out.view().find("\r\n "), 63u) << out.view();
    // The "@" inside the quotes belongs to the local part. The domain begins after the last one.
    EXPECT_TRUE(_qvEmailAddress::getEmailDomain("\"a@b\"@c.org", domain, log));
    EXPECT_EQ(domain.view(), "c.org");
}
