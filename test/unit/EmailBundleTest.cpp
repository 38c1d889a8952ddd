/*
 * Fills bundles of mails from raw text, from objects and from XML, and checks sorting, searching,
 * filtering and the memory they hold. Mails are reached by index, so what an index means depends
 * on the last sort or removal.
 */
#include <gtest/gtest.h>

#include "mail/api/EmailBundle.h"

using namespace quarvel;

// Joins the subjects in their present order, so one-letter subjects spell out the result of a
// sort.
static std::string subjects(ClsEmailBundle& bundle) {
    std::string all;
    for (int i = 0; i < bundle.get_MessageCount(); ++i) {
        XString subject;
        bundle.GetEmail(i)->get_Subject(subject);
        all += subject.view();
    }
    return all;
}

// As a server has them: nobody reads more of them than is needed.
TEST(EmailBundle, SortsTextsByTheirHeaders) {
    ClsEmailBundle bundle;
    // The text ends its own headers: without an empty line in rest, as for "b", the mail has no
    // body.
    auto add = [&](TextView subject, TextView day, TextView lineEnd, TextView rest) {
        StringBuffer mime;
        mime.append3("Subject: ", subject, lineEnd);
        mime.append3("Date: ", day, " Sep 2021 13:15:00 +0000");
        mime.append2(lineEnd, rest);
        bundle.appendMimeText(std::move(mime));
    };
    add("c", "3", "\r\n", "X-UIDL: 7\r\nqvx-imap-uid: 5\r\n\r\nSubject: body\r\n");
    add("a", "1", "\n", "\nSubject: body\r\n\r\nmore");
    add("b", "2", "\r\n", "");
    bundle.SortByDate(true);
    EXPECT_TRUE(bundle.FindByHeader("Subject", "b"));  // reads that one
    // Descending order gives "cba", which differs from both the order of adding, "cab", and the
    // order by date, "abc".
    bundle.SortBySubject(false);
    EXPECT_EQ(subjects(bundle), "cba");

    // What a stranger put there to steer this program
    StringBuffer value;
    EXPECT_FALSE(bundle.GetEmail(0)->getHeaderField("X-UIDL", value));
    EXPECT_EQ(bundle.GetEmail(0)->GetImapUid(), -1);
    XString body;
    bundle.GetEmail(2)->get_Body(body);
    EXPECT_EQ(body.view(), "Subject: body\r\n\r\nmore");
    EXPECT_GT(bundle.getHeapSize(), 1000u);
    while (bundle.get_MessageCount() > 0) bundle.RemoveEmailByIndex(0);
    EXPECT_LT(bundle.getHeapSize(), 1000u);
}

TEST(EmailBundle, LoadsWhatAFilterLets) {
    ClsEmailBundle all, some;
    for (const char* subject : {"one", "two"}) {
        auto email = ClsEmail::createNewCls();
        email->put_Subject(subject);
        email->put_EmailDateStr("Thu, 02 Sep 2021 13:15:00 +0200");
        ASSERT_TRUE(all.injectEmail(email));
    }
    EXPECT_FALSE(all.injectEmail(nullptr));
    XString xml;
    LogNull log;
    all.GetXml(xml);
    ASSERT_TRUE(some.loadXmlSb(xml, {.filter = "Subject = \"two\"", .resetDates = true}, log));
    EXPECT_EQ(subjects(some), "two");
    // The mail is dated 2021, so an age of 0 days comes from resetDates.
    EXPECT_EQ(some.GetEmail(0)->get_NumDaysOld(), 0);
}
