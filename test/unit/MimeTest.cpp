#include <gtest/gtest.h>

#include "PythonJudge.h"
#include "core/LogBase.h"
#include "header/EmailAddress.h"
#include "mail/mime/ExpressionToken.h"
#include "mail/mime/HtmlLinks.h"
#include "mail/mime/MimeMessage2.h"
#include "mail/mime/MimeWriter.h"
#include "mail/mime/SharedMime.h"

using namespace quarvel;

namespace {

LogNull noLog;

MimeMessage2::Part load(std::string_view mime, bool asText = false) {
    auto part = MimeMessage2::createNewObject();
    part->loadMimeComplete(mime, asText, false, noLog);
    return part;
}

std::string written(const MimeMessage2& part) {
    DataBuffer out;
    part.getMimeTextDb(out, false, noLog);
    return std::string(out.text());
}

// text/plain "Hi"(text/html "x"), with each body
std::string shape(const MimeMessage2& part) {
    std::string all(part.getContentType().view());
    if (!part.getBodyDb().isEmpty()) all += "=" + std::string(part.getBodyDb().text());
    if (part.getNumParts() == 0) return all;
    all += "(";
    for (int i = 0; i < part.getNumParts(); ++i) all += (i ? ", " : "") + shape(*part.getPart(i));
    return all + ")";
}

// Parts of a few bytes go, and an unquoted "=" gets quotes.
bool cannotStay(const MimeMessage2& part) {
    bool isEmpty = part.getNumHeaderFields() == 0 && part.getBodyDb().getSize() < 3 && part.getNumParts() == 0;
    if (isEmpty || part.getContentType().containsChar('=')) return true;
    for (int i = 0; i < part.getNumParts(); ++i)
        if (cannotStay(*part.getPart(i))) return true;
    return false;
}

std::string with(std::string text, std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

const std::string twoParts =
    "Subject: Two\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\nPreamble\r\n--b\r\n\r\nFirst\r\n\r\nline\r\n"
    "--b\r\nContent-Type: text/html\r\n\r\n<p>2</p>\r\n--b--\r\nEpilogue";

}  // namespace

TEST(Mime, SharesBodiesWithCopiesUntilOneChanges) {
    auto mail = load("Content-Type: text/plain\r\n\r\n" + std::string(100'000, 'x'));
    auto copy = mail->clone();
    EXPECT_EQ(std::as_const(*copy).getBodyDb().getData(), std::as_const(*mail).getBodyDb().getData());
    EXPECT_LT(mail->getHeapSize(true) + copy->getHeapSize(true), 110'000u);
    mail->getBodyDb().appendStr("y");
    EXPECT_EQ(mail->getBodyDb().getSize(), 100'001u);
    mail.reset();
    EXPECT_EQ(copy->getBodyDb().text(), std::string(100'000, 'x'));
}

TEST(Mime, NamesTheCharsetOfATextFileWhateverElseChanges) {
    auto file =
        load("Content-Type: text/plain; charset=iso-8859-1; name=a.txt\r\nContent-Disposition: attachment\r\n\r\n\xFC");
    file->setName("b.txt", noLog);
    EXPECT_NE(written(*file).find("charset=iso-8859-1; name=\"b.txt\""), std::string::npos) << written(*file);
    EXPECT_TRUE(written(*file).ends_with("\r\n\r\n\xFC"));
}

TEST(Mime, GivesAttachedMessagesNoEncoding) {
    auto mail = load("Content-Type: message/rfc822\r\nContent-Transfer-Encoding: 8bit\r\n\r\nSubject: x\r\n\r\n\xFC");
    const std::string before = written(*mail);
    mail->convert8Bit(noLog);
    EXPECT_EQ(written(*mail), before);
}

TEST(Mime, WritesIntoAnOutputUntilItFails) {
    struct Full final : _qvOutput {
        bool writeBytesRaw(const void*, size_t count, const _qvIoParams&, LogBase&) override {
            return (taken += count) < 300'000;
        }
        size_t taken = 0;
    } full;
    auto mail = load("Content-Transfer-Encoding: base64\r\n\r\n");
    mail->getBodyDb().appendStr(std::string(10'000'000, 'x'));
    EXPECT_FALSE(MimeWriter(full, {}, nullptr, noLog).message(*mail, false));
    EXPECT_LT(full.taken, 1'000'000u);
}

TEST(Mime, ReadsEveryKindOfLineEnd) {
    const std::string expected = "multipart/mixed(=First\r\n\r\nline, text/html=<p>2</p>)";
    for (const char* lineEnd : {"\r\n", "\n", "\r", "\r\r\n"})
        for (bool asText : {false, true}) {
            EXPECT_EQ(shape(*load(with(twoParts, "\r\n", lineEnd), asText)), expected) << int(lineEnd[0]) << asText;
        }
    // Binary data in such a message stay as they are.
    std::string binary = "Content-Type: image/x\nContent-Transfer-Encoding: binary\n\nA\nB\r\r\nC";
    EXPECT_EQ(load(binary)->getBodyDb().text(), "A\nB\r\r\nC");
    std::string inside = "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: image/x\n\n" +
                         std::string("A\nB\0C", 5) + "\n--b--\n";
    EXPECT_EQ(load(inside)->getPart(0)->getBodyDb().text(), std::string_view("A\nB\0C", 5));
}

TEST(Mime, ReadsWhatBreaksTheRules) {
    const std::pair<std::string, std::string> cases[] = {
        {"From joe Tue Dec 1\r\nContent-Type: text/plain\r\n\r\nHi", "text/plain=Hi"},
        {"\r\nNo header", "=No header"},
        {"Subject: header only", ""},
        // Nobody wrote the empty line.
        {"Dear all,\r\n\r\nno header", "=Dear all,\r\n\r\nno header"},
        {"Content-Type: text/plain;\r\n x=y\r\nno line\r\n between", "text/plain=no line\r\n between"},
        {"Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n<p>1</p>\r\n\r\n--b--",
         "multipart/mixed(text/html=<p>1</p>\r\n)"},
        {"Scrap\r\nContent-Type: text/plain\r\n\r\nHi", "text/plain=Hi"},
        {"Content-Type: multipart/digest; boundary=b\r\n\r\n--b\r\n\r\nSubject: In\r\n\r\nHi\r\n--b--",
         "multipart/digest(message/rfc822=Subject: In\r\n\r\nHi)"},
        {"Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nno last line", "multipart/mixed(=no last line)"},
        {"Content-Type: multipart/mixed; boundary=b\r\n\r\n--b \t\r\n\r\npadded\r\n--b--", "multipart/mixed(=padded)"},
        {"Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n1234\r\n--b\r\n\r\nafter a scrap\r\n--b--",
         "multipart/mixed(=after a scrap)"},
        {"Content-Type: multipart/mixed; charset=x ; boundary = a b ;x=y\r\n\r\n--a b\r\n\r\none\r\n--a b--",
         "multipart/mixed(=one)"},
        {"Content-Type: multipart/mixed; boundary=\"b \"; boundary=c\r\n\r\n--b\r\n\r\none\r\n--b--",
         "multipart/mixed(=one)"},
        {"Content-Type: multipart/mixed; boundary*=us-ascii''b\r\n\r\n--b\r\nContent-Type: text/plain\r\n"
         "Content-Transfer-Encoding: base64 (so)\r\n\r\nb25l\r\n--b--",
         "multipart/mixed(text/plain=one)"},
        {"Content-Type: multipart/mixed; boundary=b\r\n\r\nnothing here", "multipart/mixed=nothing here"},
        {"Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\none----b\r\n--b2\r\n--b--",
         "multipart/mixed(=one----b\r\n--b2)"},
        {"Content-Type: multipart/mixed; boundary==_alternative 12\r\n\r\n--=_alternative 12\r\n\r\none\r\n"
         "--=_alternative 12--",
         "multipart/mixed(=one)"},
        {"Content-Type: text/plain\r\n\r\n \r\n<X-HTML>a", "text/html= \r\n<X-HTML>a"},
        // Inner parts with the boundary of the outer one: nothing is lost.
        {"Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: multipart/alternative; boundary=b\r\n"
         "\r\n--b\r\n\r\nfirst\r\n--b--\r\n--b\r\n\r\nsecond\r\n--b--",
         "multipart/mixed(multipart/alternative, =first, =second)"},
    };
    for (auto& [mime, expected] : cases) EXPECT_EQ(shape(*load(mime)), expected) << mime;
}

TEST(Mime, KeepsTextAsUtf8AndWritesItInItsCharset) {
    const struct {
        std::string fields, body, charset, text;
    } cases[] = {
        {"Content-Type: text/plain", "Gr\xC3\xBC\xC3\x9F", "", "Grüß"},
        {"Content-Type: text/plain", "\xD0\x9F\xD1\x80\xD0\xB8", "", "При"},
        {"Content-Type: text/plain", "Gr\xFC\xDF", "iso-8859-1", "Grüß"},
        {"Content-Type: text/plain", "\x93Gr\xFC\xDF\x94", "windows-1252", "“Grüß”"},
        {"Content-Type: text/plain", std::string(9000, '.') + "\xFC", "iso-8859-1", std::string(9000, '.') + "ü"},
        {"Content-Type: text/plain; charset=", "Gr\xFC\xDF", "iso-8859-1", "Grüß"},
        {"Content-Type: text/plain; charset=us-ascii", "Gr\xC3\xBC\xC3\x9F", "us-ascii", "Grüß"},
        {"Content-Type: text/plain; charset=iso-8859-5", "\xBF\xE0\xD8", "iso-8859-5", "При"},
        {"Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: quoted-printable",
         "=93Gr=FC=DF=94", "windows-1252", "“Grüß”"},
        {"Content-Type: text/plain; charset=shift_jis\r\nContent-Transfer-Encoding: base64", "k/qWew==\r\n",
         "shift_jis", "日本"},
        {"Content-Type: text/plain; charset=utf-16\r\nContent-Transfer-Encoding: base64", "//4g/A==\r\n", "unicode",
         "ﰠ"},
        {"Content-Type: text/html", "<meta charset=iso-8859-2>\xB1", "iso-8859-2", "<meta charset=iso-8859-2>ą"},
        // Attachments are no text, whatever they say.
        {"Content-Type: text/plain; charset=iso-8859-1\r\nContent-Disposition: attachment; filename=a.txt", "\xFC", "",
         "\xFC"},
        {"Content-Type: application/xml", "<?xml version='1.0' encoding='iso-8859-1'?><a>\xFC</a>", "",
         "<?xml version='1.0' encoding='iso-8859-1'?><a>\xFC</a>"},
        {"Content-Type: text/plain; charset=iso-8859-1", std::string("\0\xFC", 2), "", std::string("\0\xFC", 2)},
    };
    for (auto& each : cases) {
        auto part = load(each.fields + "\r\n\r\n" + each.body);
        EXPECT_EQ(part->getCharsetName(), each.charset) << each.fields;
        EXPECT_EQ(part->getBodyDb().text(), each.text) << each.fields;
        if (each.charset == "us-ascii") continue;
        EXPECT_TRUE(written(*part).ends_with("\r\n\r\n" + each.body)) << written(*part);
    }
    // What the charset lacks makes it utf-8.
    auto part = load("Content-Type: text/plain; charset=iso-8859-1\r\n\r\nx");
    part->setBodyFromXString("😀");
    EXPECT_TRUE(written(*part).starts_with("Content-Type: text/plain; charset=utf-8")) << written(*part);
    EXPECT_TRUE(written(*part).ends_with("\r\n\r\n😀"));
    part->setBodyFromPlainText("Grüße", noLog);
    EXPECT_STREQ(part->getCharsetName(), "iso-8859-1");
    part->setBodyFromPlainText("😀", noLog);
    EXPECT_STREQ(part->getCharsetName(), "utf-8");
}

TEST(Mime, KeepsFieldsAndWhatTheySayInStep) {
    auto part = MimeMessage2::createNewObject();
    part->setHeaderField("content-disposition", "Attachment; size=3; filename=\"my \\\"best\\\" photo.jpg\"", noLog);
    EXPECT_TRUE(part->isAttachment());
    EXPECT_EQ(part->getFilename().view(), "my \"best\" photo.jpg");
    part->setDispositionValue("inline", noLog);
    EXPECT_EQ(part->header().findField("Content-Disposition")->value().view(),
              "inline; filename=\"my \\\"best\\\" photo.jpg\"");
    part->setDispositionValue("", noLog);
    EXPECT_TRUE(part->getFilename().isEmpty() && part->getNumHeaderFields() == 0);
    part->setFilename("ü;a.pdf", noLog);
    EXPECT_EQ(written(*part).substr(0, 44), "Content-Disposition: attachment; filename=\"=");
    EXPECT_EQ(load(written(*part))->getFilename().view(), "ü;a.pdf");
    part->setHeaderField("Content-Disposition", "attachment; filename*1*=%20plan.txt; filename*0*=utf-8''gro%C3%9Fer",
                         noLog);
    EXPECT_EQ(part->getFilename().view(), "großer plan.txt");

    part->setHeaderField("Content-Type", "Text/HTML;  Charset=\"ISO-8859-1\"", noLog);
    EXPECT_EQ(part->getContentType().view(), "text/html");
    EXPECT_EQ(part->getCodePage(), 28591);
    EXPECT_EQ(part->header().findField("Content-Type")->value().view(), "Text/HTML;  Charset=\"ISO-8859-1\"");
    MimeMessage2::TypeFields fields;
    fields.type = "application/x-pkcs7-mime";
    fields.smimeType = "Signed-Data";
    part->setContentTypeFields(fields, noLog);
    EXPECT_TRUE(part->isSignedData() && !part->isEncrypted());
    part->removeHeaderField("content-type", true);
    EXPECT_TRUE(part->getContentType().isEmpty());
}

TEST(Mime, WritesWhatItRead) {
    EXPECT_EQ(written(*load(twoParts)),
              "Subject: Two\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nFirst\r\n\r\nline\r\n"
              "--b\r\nContent-Type: text/html\r\n\r\n<p>2</p>\r\n--b--\r\n");
    // A signed part is written as it came, and so is everything beside it.
    std::string signedMail =
        "Content-Type: multipart/signed; boundary=s; protocol=\"application/pkcs7-signature\"\r\n\r\n"
        "--s\r\nSubject:   odd\r\n  folding\r\n\r\n\r\nText \r\n\r\n--s\r\n\r\nsignature\r\n"
        "--s\r\n\r\nthird\r\n--s--\r\n";
    EXPECT_EQ(written(*load(signedMail)), signedMail);
    auto part = load(signedMail);
    part->getPart(0)->getRawMimeDb().clear();
    EXPECT_EQ(load(written(*part))->getPart(0)->getBodyDb().text(), "\r\nText \r\n");
}

TEST(Mime, LimitsWhatMessagesMayCost) {
    std::string nested;
    for (int i = 0; i < 10'000; ++i)
        nested +=
            "Content-Type: multipart/mixed; boundary=" + std::to_string(i) + "\r\n\r\n--" + std::to_string(i) + "\r\n";
    auto part = load(nested);
    EXPECT_EQ(part->getHeight(), MimeMessage2::maxDepth);
    EXPECT_EQ(load(written(*part))->getHeight(), MimeMessage2::maxDepth);
    EXPECT_FALSE(part->loadMimeComplete(std::string(20'000'001, 'x'), true, false, noLog));
    // What is signed over and over is kept once, and outlives the message from which it came.
    std::string signedOften;
    for (int i = 0; i < 90; ++i) {
        const std::string boundary = std::to_string(i) + "_";
        signedOften += "Content-Type: multipart/signed; boundary=" + boundary + "\r\n\r\n--" + boundary + "\r\n";
    }
    signedOften += "\r\n" + std::string(100'000, 'x');
    part = load(signedOften);
    EXPECT_LT(part->getHeapSize(true), signedOften.size() * 10);
    part = part->getPart(0)->getPart(0)->clone();
    EXPECT_TRUE(part->getRawMimeDb().text().ends_with("xx"));
}

TEST(Mime, ReadsXmlOfOthers) {
    const std::string start =
                          "<mime_message><header><from><address><addr>a@x.org</addr><name>&#381;i&#x17E;ka</name>"
                          "</address></from><content-type name=\"&#381;\"",
                      end = ">text/plain</content-type></header><body>&#381; &amp;#381;</body></mime_message>";
    auto part = MimeMessage2::createFromXml(start + end, "mime_message", false, noLog);
    ASSERT_TRUE(part);
    StringBuffer from;
    part->getHeaderField("From", from, noLog);
    EXPECT_EQ(from.view(), "\"Žižka\" <a@x.org>");
    EXPECT_EQ(part->getName().view(), "Ž");
    EXPECT_EQ(part->getBodyDb().text(), "Ž &#381;");
    // Ten times the attributes take ten times as long.
    std::string many;
    for (int i = 0; i < 100'000; ++i) many += " a" + std::to_string(i) + "=\"\"";
    EXPECT_TRUE(MimeMessage2::createFromXml(start + many + end, "mime_message", false, noLog));
    // An element has each attribute once.
    StringBuffer xml;
    EXPECT_TRUE(load("Content-Type: a/b; X=1; x=2; y=3\r\n\r\n")->getMimeXmlSb(xml, noLog));
    EXPECT_TRUE(xml.contains("<content-type X=\"1\" y=\"3\">")) << xml.view();
}

TEST(Mime, BecomesXmlAndBack) {
    std::string mime =
        with(twoParts, "Subject: Two",
             "From: \"A, \\\"B\\\"\" <a@x.org>\r\nTo: b@x.org, C <c@x.org>\r\nSubject: <1 & 2>\r\nX-Odd:  a  b");
    auto part = load(mime);
    part->addPart(load("Content-Type: image/png; name=\"a&b \\\"c\\\".png\"\r\n\r\n\x89\x01\xFF"));
    part->addPart(
        load("Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n"
             "  =FC]]>=\r\n&amp;  "));
    part->addPart(load("Content-Type: text/plain; charset=iso-8859-1\r\n\r\n  \xFC]]>\r\n&amp;  "));
    StringBuffer xml;
    ASSERT_TRUE(part->getMimeXmlSb(xml, noLog));
    auto back = MimeMessage2::createFromXml(xml, "mime_message", false, noLog);
    ASSERT_TRUE(back) << xml.view();
    EXPECT_EQ(shape(*back), shape(*part)) << xml.view();
    for (int i = 2; i < 5; ++i)
        EXPECT_EQ(load(written(*back))->getPart(i)->getBodyDb().text(), part->getPart(i)->getBodyDb().text());
    EXPECT_EQ(back->getPart(2)->getName().view(), "a&b \"c\".png");
    StringBuffer value;
    EXPECT_TRUE(back->getHeaderField("subject", value, noLog) && value.equals("<1 & 2>"));
    ExtPtrArray<_qvEmailAddress> list;
    back->getHeaderAddresses("From", list, noLog);
    back->getHeaderAddresses("To", list, noLog);
    ASSERT_EQ(list.getSize(), 3);
    EXPECT_TRUE(list.elementAt(0)->displayName.equalsUtf8("A, \"B\"")) << list.elementAt(0)->displayName.view();

    std::string bundle = "<all>" + std::string(xml.view()) + "<more>" + std::string(xml.view()) + "</more></all>";
    std::vector<MimeMessage2::Part> messages;
    EXPECT_TRUE(MimeMessage2::loadAllFromXml(bundle, messages, "mime_message", false, noLog));
    EXPECT_EQ(messages.size(), 2u);
    std::string deep;
    for (int i = 0; i < 200; ++i) deep += "<mime_message><header/><body><subpart>";
    EXPECT_FALSE(MimeMessage2::createFromXml(deep, "mime_message", false, noLog));
    // A value cannot begin another field.
    auto evil = MimeMessage2::createFromXml(
        "<mime_message><header><subject>a\nBcc: b@x.org</subject></header><body/></mime_message>", "mime_message",
        false, noLog);
    EXPECT_EQ(evil->getNumHeaderFields(), 1);
}

TEST(Mime, FindsParts) {
    auto mail = load(
        "Content-Type: multipart/mixed; boundary=a\r\n\r\n--a\r\nContent-Type: multipart/related; boundary=b\r\n\r\n"
        "--b\r\nContent-Type: multipart/alternative; boundary=c\r\n\r\n--c\r\nContent-Type: text/plain\r\n\r\nplain\r\n"
        "--c\r\nContent-Type: text/html\r\nContent-Disposition: attachment\r\n\r\nnot me\r\n"
        "--c\r\nContent-Type: text/html\r\n\r\nhtml\r\n--c--\r\n--b--\r\n--a--\r\n");
    MimeMessage2* parent = nullptr;
    EXPECT_EQ(mail->findHtmlBody()->getBodyDb().text(), "html");
    EXPECT_EQ(mail->findMultipartRelated(), mail->getPart(0));
    EXPECT_TRUE(mail->findPartByContentType("TEXT/plain", &parent) && parent->isMultipartAlternative());

    auto message = makeRef<SharedMime>();
    auto& root = message->root();
    root.takeContentsOf(*mail, noLog);
    uint64_t id = root.findHtmlBody()->getObjectId();
    EXPECT_EQ(message->findPart(id), root.findPartById(id));
    root.removePart(0);
    EXPECT_FALSE(message->findPart(id));
}

TEST(Mime, SavesPartsUnderNamesOfTheirOwn) {
    char folder[] = "/tmp/mime-parts-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    auto mail = MimeMessage2::createNewObject();
    mail->newMultipartMixed(noLog);
    const std::string longName(300, 'n');
    for (const char* name : {"a.txt", "../../a.txt", "C:\\x\\..", "a.txt", "x/", longName.c_str()}) {
        auto part = load("Content-Type: text/plain; charset=iso-8859-1\r\n\r\n\xFC");
        part->setHeaderField("Content-Disposition", "inline; filename=\"" + std::string(name) + '"', noLog);
        mail->addPart(std::move(part));
    }
    ExtPtrArraySb paths;
    mail->extractPartsToFiles(folder, paths, noLog);
    std::string names;
    for (auto& path : paths) names += std::string(path->view().substr(strlen(folder))) + " ";
    EXPECT_EQ(names, "/a.txt /a_2.txt /part_3.txt /a_3.txt /part_5.txt /" + std::string(240, 'n') + " ");
    DataBuffer data;
    EXPECT_TRUE(data.loadFileUtf8(std::string(folder) + "/a_2.txt", noLog) && data.text() == "\xFC");
    EXPECT_EQ(std::system(("rm -r " + std::string(folder)).c_str()), 0);
}

TEST(Mime, ReadsLinksAndFilterTokens) {
    _qvHtml html;
    html.setHtml(
        "<!-- <a href='http://no.org'> --><a href=\"http://me%40x@%65vil.org/a.b\">&#65;</a> https://b.org, http://c");
    html.decodeAnchorTags();
    EXPECT_EQ(html.getHtml().view(), " --><a href=\"http://me@x@evil.org/a.b\">&#65;</a> https://b.org, http://c");
    ExtPtrArraySb domains;
    html.setHtml("<a href=\"http://me@evil.org/a.b\"> https://b.org, http://c");
    html.collectLinkDomains(domains);
    ASSERT_EQ(domains.getSize(), 2);
    EXPECT_TRUE(domains.sbAt(0)->equals("http://evil.org") && domains.sbAt(1)->equals("https://b.org"));

    struct Source : ExpressionTermSource {
        void appendTerm(TextView name, StringBuffer& out) override { out.append(name); }
    } source;
    for (auto [text, expected] : {std::pair("0", false), {"", false}, {" -00x", false}, {"x", true}, {"12", true}}) {
        ExpressionToken token;
        token.set(ExpressionToken::isTerm, text);
        EXPECT_EQ(token.evalBool(source), expected) << text;
    }
}

// Whatever comes, a message that was written is read as what it was.
TEST(Mime, ReadsDamagedMessagesAlikeTwice) {
    const std::string samples[] = {
        twoParts,
        "Content-Type: multipart/signed; boundary=\"s s\"; protocol=\"application/pkcs7-signature\"\n\n--s s\nSubject: "
        "=?utf-8?Q?=C3=BC?=\n\nText\n--s s\nContent-Transfer-Encoding: base64\n\nAAEC\n--s s--\n",
        "From: \"A\" <a@x.org>, b@x.org\r\nContent-Type: text/html; charset=iso-8859-1; name*0*=utf-8''%C3; "
        "name*1*=%BC\r\nContent-Transfer-Encoding: quoted-printable\r\nContent-Disposition: inline; "
        "filename=\"\\\"\"\r\n"
        "\r\n<meta charset=utf-16>=E9=\r\n=93 \r\n",
        "Content-Type: text/plain; charset=shift_jis\r\nContent-Transfer-Encoding: uuencode\r\n\r\nbegin 644 a\r\n#86)C"
        "\r\n`\r\nend\r\n",
    };
    std::string pieces[] = {"--b",
                            "--",
                            "\r\n\r\n",
                            "\n\n",
                            "\r\r",
                            "\r",
                            "\n",
                            ";",
                            "; charset=koi8-r",
                            "\x80\xFF",
                            "Content-Type: multipart/mixed; boundary=b\r\n",
                            "Content-Transfer-Encoding: base64\r\n"};
    uint32_t random = 1;
    auto next = [&](size_t below) { return size_t((random = random * 1664525 + 1013904223) >> 8) % below; };
    const char* rounds = std::getenv("MIME_ROUNDS");
    for (int i = rounds ? std::atoi(rounds) : 3000; i > 0; --i) {
        std::string mime = samples[next(std::size(samples))];
        for (size_t changes = next(6); changes > 0; --changes) {
            size_t at = next(mime.size() + 1);
            if (next(3) == 0)
                mime.erase(at, next(9));
            else
                mime.insert(at, pieces[next(std::size(pieces))]);
        }
        auto first = load(mime, next(2) == 0);
        if (cannotStay(*first)) continue;
        EXPECT_EQ(shape(*load(written(*first))), shape(*first)) << "from:\n" << mime << written(*first);
        StringBuffer xml;
        EXPECT_TRUE(first->getMimeXmlSb(xml, noLog));
        auto back = MimeMessage2::createFromXml(xml, "mime_message", false, noLog);
        ASSERT_TRUE(back) << xml.view();
        EXPECT_EQ(shape(*back), shape(*first)) << "from:\n" << mime << xml.view();
        if (HasFailure()) break;
    }
}

TEST(Mime, ReadsTheExamplesOfTheStandards) {
    // RFC 2046, 5.1.1
    auto simple = load(with(R"(From: Nathaniel Borenstein <nsb@bellcore.com>
To: Ned Freed <ned@innosoft.com>
Date: Sun, 21 Mar 1993 23:56:48 -0800 (PST)
Subject: Sample message
MIME-Version: 1.0
Content-type: multipart/mixed; boundary="simple boundary"

This is the preamble.  It is to be ignored, though it
is a handy place for composition agents to include an
explanatory note to non-MIME conformant readers.

--simple boundary

This is implicitly typed plain US-ASCII text.
It does NOT end with a linebreak.
--simple boundary
Content-type: text/plain; charset=us-ascii

This is explicitly typed plain US-ASCII text.
It DOES end with a linebreak.

--simple boundary--

This is the epilogue.  It is also to be ignored.
)",
                            "\n", "\r\n"));
    ASSERT_EQ(simple->getNumParts(), 2);
    EXPECT_TRUE(simple->getPart(0)->getBodyDb().text().ends_with("NOT end with a linebreak."));
    EXPECT_TRUE(simple->getPart(1)->getBodyDb().text().ends_with("DOES end with a linebreak.\r\n"));

    // RFC 2049, appendix A
    auto complex = load(with(R"(MIME-Version: 1.0
From: Nathaniel Borenstein <nsb@nsb.fv.com>
Subject: A multipart example
Content-Type: multipart/mixed;
              boundary=unique-boundary-1

This is the preamble area of a multipart message.

--unique-boundary-1

  ... Some text appears here ...

--unique-boundary-1
Content-type: text/plain; charset=US-ASCII

This could have been part of the previous part, but
illustrates explicit versus implicit typing of body
parts.

--unique-boundary-1
Content-Type: multipart/parallel; boundary=unique-boundary-2

--unique-boundary-2
Content-Type: audio/basic
Content-Transfer-Encoding: base64

YXVkaW8=

--unique-boundary-2
Content-Type: image/jpeg
Content-Transfer-Encoding: base64

aW1hZ2U=

--unique-boundary-2--

--unique-boundary-1
Content-type: text/enriched

This is <bold><italic>enriched.</italic></bold>
<smaller>as defined in RFC 1896</smaller>

--unique-boundary-1
Content-Type: message/rfc822

From: (mailbox in US-ASCII)
Subject: (subject in US-ASCII)
Content-Type: Text/plain; charset=ISO-8859-1
Content-Transfer-Encoding: Quoted-printable

  ... Additional text in ISO-8859-1 goes here ...

--unique-boundary-1--
)",
                             "\n", "\r\n"));
    StringBuffer structure;
    complex->getStructure(false, structure);
    EXPECT_EQ(with(std::string(structure.view()), "\r\n", "|"),
              "multipart/mixed|    |    text/plain|    multipart/parallel|        audio/basic|        image/jpeg|"
              "    text/enriched|    message/rfc822|");
    EXPECT_EQ(complex->getPart(2)->getPart(1)->getBodyDb().text(), "image");
    auto inner = load(complex->getPart(4)->getBodyDb().text());
    EXPECT_EQ(inner->getCodePage(), 28591);
    EXPECT_EQ(inner->getBodyDb().text(), "  ... Additional text in ISO-8859-1 goes here ...\r\n");

    // RFC 2045, 6.7, and RFC 2231, 3 and 4.1
    EXPECT_EQ(load("Content-Type: text/plain\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n"
                   "Now's the time =\r\nfor all folk to come=\r\n to the aid of their country.")
                  ->getBodyDb()
                  .text(),
              "Now's the time for all folk to come to the aid of their country.");
    for (auto [value, name] :
         {std::pair("filename*=us-ascii'en-us'This%20is%20%2A%2A%2Afun%2A%2A%2A", "This is ***fun***"),
          {"filename*0*=us-ascii'en'This%20is%20even%20more%20;\r\n filename*1*=%2A%2A%2Afun%2A%2A%2A%20;\r\n"
           " filename*2=\"isn't it!\"",
           "This is even more ***fun*** isn't it!"}})
        EXPECT_EQ(load("Content-Disposition: attachment; " + std::string(value) + "\r\n\r\n")->getFilename().view(),
                  name);
}
