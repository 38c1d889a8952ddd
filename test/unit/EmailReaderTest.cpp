// Mails as they come, from programs that keep to the standard and from others.

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "mail/email/Email2.h"

using namespace quarvel;

namespace {

LogNull quiet;

Email2::Mail read(std::string_view mime, const Email2::Reading& how = {}) {
    DataBuffer bytes;
    bytes.appendStr(mime);
    return Email2::createFromMimeDb(bytes, how, quiet);
}

// text/plain "Hi"(text/html "x"), with each body
std::string shape(const MimeMessage2& part) {
    std::string all(part.getContentType().view());
    if (part.isAttachment()) all += "!" + std::string(part.getFilename().view());
    if (!part.getBodyDb().isEmpty()) all += "=" + std::string(part.getBodyDb().text());
    if (part.getNumParts() == 0) return all;
    all += "(";
    for (int i = 0; i < part.getNumParts(); ++i) all += (i ? ", " : "") + shape(*part.getPart(i));
    return all + ")";
}

std::string multipart(std::string_view type, std::initializer_list<std::string_view> parts) {
    std::string all = "Content-Type: multipart/" + std::string(type) + "; boundary=" + std::string(type) + "\r\n\r\n";
    for (std::string_view part : parts) all += "--" + std::string(type) + "\r\n" + std::string(part) + "\r\n";
    return all + "--" + std::string(type) + "--\r\n";
}

constexpr std::string_view plain = "Content-Type: text/plain\r\n\r\nHi", html = "Content-Type: text/html\r\n\r\n<p>",
                           file =
                               "Content-Type: image/png; name=a.png\r\nContent-Disposition: attachment; "
                               "filename=a.png\r\n\r\nPNG",
                           uuencoded = "begin 644 a.txt\r\n#0V%T\r\n`\r\nend\r\n";

}  // namespace

TEST(EmailReaderTest, MendsWhatOthersGotWrong) {
    const std::string text = "Content-Type: text/plain\r\n\r\n", base64 = "Content-Transfer-Encoding: base64\r\n";
    const std::pair<std::string, std::string> cases[] = {
        // Two forms of one text beside each other
        {multipart("mixed", {plain, html}), "multipart/alternative(text/plain=Hi, text/html=<p>)"},
        {multipart("mixed", {plain, html, file}),
         "multipart/mixed(multipart/alternative(text/plain=Hi, text/html=<p>), image/png!a.png=PNG)"},
        {multipart("mixed", {html, plain}), "multipart/mixed(text/html=<p>, text/plain=Hi)"},  // a footer
        // Files
        {std::string(file), "multipart/mixed(text/plain, image/png!a.png=PNG)"},
        {multipart("mixed", {multipart("related", {html, file}), multipart("related", {file}), plain}),
         "multipart/mixed(multipart/related(text/html=<p>, image/png!a.png=PNG, image/png!a.png=PNG), text/plain=Hi)"},
        {multipart("mixed",
                   {plain, multipart("appledouble", {"Content-Type: application/applefile\r\n\r\nxxx", file})}),
         "multipart/mixed(text/plain=Hi, image/png!a.png=PNG)"},
        {"Content-Type: text/html\r\nContent-Disposition: attachment; filename=a.pdf\r\n\r\n%PDF",
         "multipart/mixed(text/plain, application/pdf!a.pdf=%PDF)"},
        // Uuencoded ones are in texts, and the text around them stays.
        {text + "See\r\n" + std::string(uuencoded) + "Bye",
         "multipart/mixed(text/plain=See\r\nBye, text/plain!a.txt=Cat)"},
        {text + "We\r\nbegin 644 tests today.", "text/plain=We\r\nbegin 644 tests today."},
        {multipart("mixed", {plain, "Content-Type: text/plain\r\nContent-Disposition: attachment; filename=b\r\n\r\n" +
                                        std::string(uuencoded)}),
         "multipart/mixed(text/plain=Hi, text/plain!b=" + std::string(uuencoded) + ")"},
        // Charsets that nobody named
        {"Content-Type: text/plain\r\n" + base64 + "\r\n0J/RgNC40LLQtdGC", "text/plain=Привет"},
        {"Content-Type: text/plain\r\n" + base64 + "\r\nR3L832U=", "text/plain=Grüße"},
        {"Subject: =?koi8-r?B?8NLJ18XU?=\r\nContent-Type: text/plain\r\n" + base64 + "\r\n8NLJ18XU",
         "text/plain=Привет"},
        {"Content-Type: text/html\r\n" + base64 + "\r\nPABwAD4A/AA=", "text/html=<p>ü"},
        {"Content-Type: text/plain\r\n" + base64 + "\r\n//5IAPwA", "text/plain=Hü"},
    };
    for (auto& [mime, expected] : cases) {
        auto mail = read(mime);
        ASSERT_TRUE(mail);
        EXPECT_EQ(shape(mail->root()), expected) << mime;
    }
    // A server's mail stays as it is.
    DataBuffer bytes;
    bytes.appendStr(file);
    EXPECT_EQ(shape(Email2::createFromPop3(bytes, nullptr, quiet)->root()), "image/png!a.png=PNG");
}

TEST(EmailReaderTest, KnowsSenderRecipientsAndDate) {
    auto mail = read(
        "From: =?utf-8?Q?Zo=C3=AB?= <zoe@x.org>\r\nTo: a@x.org\r\nTo: \"B, C\" <b@x.org>\r\nCc: c@x.org\r\n"
        "Delivery-Date: Thu, 02 Sep 2021 13:15:00 +0200\r\nQVX-FileDistList: /etc/passwd\r\n\r\nx",
        {.isForeign = true});
    StringBuffer from;
    mail->getFromName(from, quiet);
    EXPECT_EQ(from.view(), "Zoë");
    ASSERT_EQ(mail->recipients(Email2::to).getSize(), 2);
    EXPECT_EQ(mail->recipients(Email2::to).elementAt(1)->displayName.view(), "B, C");
    EXPECT_EQ(mail->recipients(Email2::cc).getSize(), 1);
    EXPECT_EQ(mail->getDate().hour, 11);
    EXPECT_FALSE(mail->root().header().hasField("QVX-FileDistList"));
    EXPECT_TRUE(read("QVX-FileDistList: list.txt\r\n\r\nx")->root().header().hasField("QVX-FileDistList"));
    // What is in a mail comes from anybody.
    auto outer =
        read(multipart("mixed", {plain, "Content-Type: message/rfc822\r\n\r\nX-UIDL: 1\r\nSubject: In\r\n\r\nx"}));
    auto inner = outer->getAttachedMessage(0, nullptr, quiet);
    ASSERT_TRUE(inner);
    EXPECT_TRUE(inner->root().header().hasField("Subject"));
    EXPECT_FALSE(inner->root().header().hasField("X-UIDL"));
    EXPECT_FALSE(outer->getAttachedMessage(1, nullptr, quiet));
}

// What somebody signed, and nobody opened, is written as it came, until something in it changes.
TEST(EmailReaderTest, KeepsSignedBytes) {
    const std::string
        content =
            "Content-type:TEXT/plain;\r\n\tcharset=ISO-8859-1\r\nX-Odd:   a\r\n\r\nbegin 644 a\r\n#0V%T\r\nend\r\n",
        signature = "Content-Type: application/pgp-signature\r\n\r\nxyz";
    std::string mime = multipart("signed", {content, signature});
    mime.insert(mime.find("; boundary"), "; protocol=\"application/pgp-signature\"");
    auto mail = read(mime);
    auto written = [&] {
        DataBuffer out;
        mail->getMimeDb(out, nullptr, quiet);
        return std::string(out.text());
    };
    EXPECT_NE(written().find(content), std::string::npos) << written();
    mail->root().getPart(0)->setBodyRaw(std::as_const(*mail->root().getPart(1)).getBodyDb().bytes());
    EXPECT_EQ(written().find(content), std::string::npos);
}
