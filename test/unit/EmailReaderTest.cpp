// Mails as they come, from programs that keep to the standard and from others.

#include <gtest/gtest.h>

#include "CmsFixture.h"
#include "MailTree.h"
#include "PythonJudge.h"
#include "mail/email/Email2.h"

using namespace quarvel;

namespace {

LogNull quiet;

// Without a second argument the mail is read with the default Reading, as one that is not foreign
// and has no keys to open it.
Email2::Mail readMail(std::string_view mime, const Email2::Reading& how = {}) {
    DataBuffer bytes;
    bytes.appendStr(mime);
    return Email2::createFromMimeDb(bytes, how, quiet);
}

// Building blocks of the cases below. The HTML text says the same as the plain one, which decides
// whether two neighbours are taken for two forms of one text. The uuencoded block holds a file
// a.txt with the content Cat.
const std::string plain = leaf("text/plain", "Hi"), html = leaf("text/html", "<p>Hi"),
                  file = leaf("image/png; name=a.png\r\nContent-Disposition: attachment; filename=a.png", "PNG"),
                  uuencoded = "begin 644 a.txt\r\n#0V%T\r\n`\r\nend\r\n";

}  // namespace

// Reads each broken or unusual mail and compares the tree that comes out of it, written as one
// line, with the expected one.
TEST(EmailReader, MendsWhatOthersGotWrong) {
    // The header in text ends with its empty line, so a body can follow at once. The one in base64
    // is a single field, and its cases add the empty line themselves.
    const std::string text = "Content-Type: text/plain\r\n\r\n", base64 = "Content-Transfer-Encoding: base64\r\n";
    // Expected trees are written as type!filename=body, with the parts of an enclosure in
    // brackets. A plain text directly followed by HTML with the same words becomes an alternative;
    // the reverse order, different words, or a body in an enclosure before them leave the parts as
    // they are. A mail that is nothing but a file gets an empty text in front of it. In the koi8-r
    // case the body names no charset, but the encoded word in the subject does.
    const std::pair<std::string, std::string> cases[] = {
        // Two forms of one text beside each other
        {::mail("mixed", {plain, html}), "multipart/alternative(text/plain=Hi, text/html=<p>Hi)"},
        {::mail("mixed", {plain, html, file}),
         "multipart/mixed(multipart/alternative(text/plain=Hi, text/html=<p>Hi), image/png!a.png=PNG)"},
        {::mail("mixed", {plain, html, ::mail("alternative", {plain, html})}),
         "multipart/mixed(multipart/alternative(text/plain=Hi, text/html=<p>Hi), "
         "multipart/alternative(text/plain=Hi, text/html=<p>Hi))"},
        // Footers
        {::mail("mixed", {html, plain}), "multipart/mixed(text/html=<p>Hi, text/plain=Hi)"},
        {::mail("mixed", {plain, leaf("text/html", "<p>Bye")}), "multipart/mixed(text/plain=Hi, text/html=<p>Bye)"},
        {::mail("mixed", {leaf("text/plain", "http://a/b"), leaf("text/html", "<p>Bye")}),
         "multipart/mixed(text/plain=http://a/b, text/html=<p>Bye)"},
        {::mail("mixed", {::mail("alternative", {plain, html}), plain, html}),
         "multipart/mixed(multipart/alternative(text/plain=Hi, text/html=<p>Hi), text/plain=Hi, text/html=<p>Hi)"},
        {::mail("mixed", {::mail("related", {html}), plain, html}),
         "multipart/mixed(multipart/related(text/html=<p>Hi), text/plain=Hi, text/html=<p>Hi)"},
        // Files
        {file, "multipart/mixed(text/plain, image/png!a.png=PNG)"},
        {::mail("mixed", {::mail("related", {html, file}), ::mail("related", {file}), plain}),
         "multipart/mixed(multipart/related(text/html=<p>Hi, image/png!a.png=PNG, image/png!a.png=PNG), "
         "text/plain=Hi)"},
        {::mail("mixed", {::mail("related", {html, file}), ::mail("related", {html, file})}),
         "multipart/mixed(multipart/related(text/html=<p>Hi, image/png!a.png=PNG), "
         "multipart/related(text/html=<p>Hi, image/png!a.png=PNG))"},
        {::mail("mixed", {plain, ::mail("appledouble", {leaf("application/applefile"), file})}),
         "multipart/mixed(text/plain=Hi, image/png!a.png=PNG)"},
        {"Content-Type: text/html\r\nContent-Disposition: attachment; filename=a.pdf\r\n\r\n%PDF",
         "multipart/mixed(text/plain, application/pdf!a.pdf=%PDF)"},
        // Uuencoded ones are in texts, and the text around them stays.
        {text + "See\r\n" + uuencoded + "Bye", "multipart/mixed(text/plain=See\r\nBye, text/plain!a.txt=Cat)"},
        {text + "We\r\nbegin 644 tests today.", "text/plain=We\r\nbegin 644 tests today."},
        {::mail("mixed",
                {plain, "Content-Type: text/plain\r\nContent-Disposition: attachment; filename=b\r\n\r\n" + uuencoded}),
         "multipart/mixed(text/plain=Hi, text/plain!b=" + uuencoded + ")"},
        // Charsets that nobody named
        {"Content-Type: text/plain\r\n" + base64 + "\r\n0J/RgNC40LLQtdGC", "text/plain=Привет"},
        {"Content-Type: text/plain\r\n" + base64 + "\r\nR3L832U=", "text/plain=Grüße"},
        {"Subject: =?koi8-r?B?8NLJ18XU?=\r\nContent-Type: text/plain\r\n" + base64 + "\r\n8NLJ18XU",
         "text/plain=Привет"},
        {"Content-Type: text/html\r\n" + base64 + "\r\nPABwAD4A/AA=", "text/html=<p>ü"},
        {"Content-Type: text/plain\r\n" + base64 + "\r\n//5IAPwA", "text/plain=Hü"},
    };
    for (auto& [mime, expected] : cases) {
        auto mail = readMail(mime);
        ASSERT_TRUE(mail);
        // The MIME source is printed on failure, because the cases have no names.
        EXPECT_EQ(shape(mail->root()), expected) << mime;
    }
    // A server's mail stays as it is.
    DataBuffer bytes;
    // The same file got an empty text and a multipart/mixed around it in the cases above. Read
    // with createFromPop3 it has to stay a single part.
    bytes.appendStr(file);
    EXPECT_EQ(shape(Email2::createFromPop3(bytes, nullptr, quiet)->root()), "image/png!a.png=PNG");
}

TEST(EmailReader, KnowsSenderRecipientsAndDate) {
    // Two To fields have to add up to one list, and the comma within the quotes must not split "B,
    // C" in two. There is no Date, so the date has to come from Delivery-Date.
    auto mail = readMail(
        "From: =?utf-8?Q?Zo=C3=AB?= <zoe@x.org>\r\nTo: a@x.org\r\nTo: \"B, C\" <b@x.org>\r\nCc: c@x.org\r\n"
        "Delivery-Date: Thu, 02 Sep 2021 13:15:00 +0200\r\nQVX-ReturnReceipt: YES\r\n\r\nx",
        {.isForeign = true});
    StringBuffer from;
    mail->getFromName(from, quiet);
    EXPECT_EQ(from.view(), "Zoë");
    ASSERT_EQ(mail->recipients(Email2::to).getSize(), 2);
    EXPECT_EQ(mail->recipients(Email2::to).elementAt(1)->displayName.view(), "B, C");
    EXPECT_EQ(mail->recipients(Email2::cc).getSize(), 1);
    // 13:15 at +0200 is 11:15 UTC, so the hour is given in UTC and not as the sender wrote it.
    EXPECT_EQ(mail->getDate().hour, 11);
    // In a foreign mail QVX-ReturnReceipt is dropped: a stranger could set it as well as this
    // program.
    EXPECT_FALSE(mail->root().header().hasField("QVX-ReturnReceipt"));
    // The same field in a mail that is not marked as foreign stays, since it may be the program's
    // own. QVX-FileDistList, which names a file on this machine here, goes even then.
    auto stored = readMail("QVX-ReturnReceipt: YES\r\nQVX-FileDistList: /etc/passwd\r\n\r\nx");
    EXPECT_TRUE(stored->root().header().hasField("QVX-ReturnReceipt"));
    EXPECT_FALSE(stored->root().header().hasField("QVX-FileDistList"));
    // What is in a mail comes from anybody.
    auto outer =
        readMail(::mail("mixed", {plain, "Content-Type: message/rfc822\r\n\r\nX-UIDL: 1\r\nSubject: In\r\n\r\nx"}));
    // The outer mail was read with the default Reading, yet X-UIDL is removed from the message
    // inside, while ordinary fields such as Subject are kept.
    auto inner = outer->getAttachedMessage(0, nullptr, quiet);
    ASSERT_TRUE(inner);
    EXPECT_TRUE(inner->root().header().hasField("Subject"));
    EXPECT_FALSE(inner->root().header().hasField("X-UIDL"));
    // An index behind the last attached message gives null instead of an error.
    EXPECT_FALSE(outer->getAttachedMessage(1, nullptr, quiet));
}

TEST(EmailReader, ReadsWhatPythonWrites) {
    // Python builds the mail with the SMTP policy, which writes CRLF line ends. The picture is
    // added to payload 1, the HTML text, so that text becomes a multipart/related within the
    // alternative, and the files added later put a multipart/mixed around everything.
    auto mail = readMail(askPython(R"(
import sys
from email.message import EmailMessage
from email.policy import SMTP
from email.headerregistry import Address
mail, inner = EmailMessage(policy=SMTP), EmailMessage(policy=SMTP)
mail['Subject'] = 'Grüße ' + 'und mehr ' * 20
mail['From'] = Address('Zoë, Z', 'zoe', 'example.org')
mail['To'] = [Address('Doe, J.', 'a', 'example.org'), Address('李', 'b', 'example.org')]
mail.set_content('Liebe Grüße\n', charset='iso-8859-15', cte='quoted-printable')
mail.add_alternative('<img src=cid:1>é\n', subtype='html', cte='base64')
mail.get_payload()[1].add_related(b'PNG', 'image', 'png', cid='<1>')
mail.add_attachment(b'\xff\n', 'application', 'x', filename='größe \"1\" mit einem langen Namen, damit er in Stücken kommt.bin')
mail.add_attachment('Привет\n', charset='koi8-r', filename='a.txt')
inner['Subject'] = 'In'
inner.set_content('deep')
mail.add_attachment(inner)
sys.stdout.buffer.write(mail.as_bytes())
)",
                                   ""));
    ASSERT_TRUE(mail);
    StringBuffer subject, from, name;
    mail->root().getHeaderField("Subject", subject, quiet);
    // The subject has 186 characters, too many for one encoded word, so it arrives in several
    // pieces. Its beginning and end show that these were decoded and joined. The blank at the very
    // end is not expected back.
    EXPECT_TRUE(subject.beginsWith("Grüße und mehr und") && subject.endsWith("und mehr")) << subject.view();
    mail->getFromName(from, quiet);
    EXPECT_EQ(from.view(), "Zoë, Z");
    EXPECT_EQ(mail->recipients(Email2::to).elementAt(0)->displayName.view(), "Doe, J.");
    EXPECT_EQ(mail->recipients(Email2::to).elementAt(1)->displayName.view(), "李");
    // Attachment 0 is the binary file and not the picture, which belongs to the HTML text and
    // isn't counted. Part 0 holds the texts.
    const MimeMessage2 &texts = *mail->root().getPart(0), *file = getAttachment(mail->root(), 0);
    // Bodies of texts are in UTF-8 once read, whatever charset they came in: the plain one was
    // sent as iso-8859-15.
    EXPECT_EQ(shape(texts),
              "multipart/alternative(text/plain=Liebe Grüße\r\n, multipart/related(text/html=<img src=cid:1>é\r\n, "
              "image/png=PNG))");
    ASSERT_TRUE(file);
    // The newline stays a bare one, as this is binary data and not text.
    EXPECT_EQ(file->getBodyDb().text(), "\xFF\n");
    // Python cuts a long name with umlauts into numbered, percent-encoded pieces. The result has
    // to be one string again, including the quotes within it.
    getFilename(*file, name, quiet);
    EXPECT_EQ(name.view(), "größe \"1\" mit einem langen Namen, damit er in Stücken kommt.bin");
    // A text that is an attachment keeps the bytes of its charset, koi8-r here, unlike the texts
    // of the mail, which were converted to UTF-8.
    EXPECT_EQ(getAttachment(mail->root(), 1)->getBodyDb().text(), "\xF0\xD2\xC9\xD7\xC5\xD4\r\n");
    // Attached messages are numbered apart from the other files: this is message 0, although two
    // files stand before it.
    auto inner = mail->getAttachedMessage(0, nullptr, quiet);
    ASSERT_TRUE(inner);
    EXPECT_EQ(inner->root().getBodyDb().text(), "deep\r\n");
}

// What somebody signed, and nobody opened, is written as it came, until something in it changes.
TEST(EmailReader, KeepsSignedBytes) {
    // Everything here would look different if it were written anew: the capitals, the missing
    // blank after a colon, the tab in the folded line, three blanks after X-Odd. The uuencoded
    // block must stay in the text too, where an unsigned mail would give it up as an attachment.
    const std::string
        content =
            "Content-type:TEXT/plain;\r\n\tcharset=ISO-8859-1\r\nX-Odd:   a\r\n\r\nbegin 644 a\r\n#0V%T\r\nend\r\n",
        signature = "Content-Type: application/pgp-signature\r\n\r\nxyz";
    std::string mime = ::mail("signed", {content, signature});
    // The parameter goes in before the boundary, because the helper writes a plain
    // multipart/signed that doesn't name the kind of signature.
    mime.insert(mime.find("; boundary"), "; protocol=\"application/pgp-signature\"");
    auto mail = readMail(mime);
    // Writes the mail afresh on each call, so that the same search can be made before and after
    // the change.
    auto written = [&] {
        DataBuffer out;
        mail->getMimeDb(out, nullptr, quiet);
        return std::string(out.text());
    };
    EXPECT_NE(written().find(content), std::string::npos) << written();
    // Part 0 gets another body, the signature's. Its old bytes would no longer be true to the
    // object, so they must not be written again.
    mail->root().getPart(0)->setBodyRaw(std::as_const(*mail->root().getPart(1)).getBodyDb().bytes());
    EXPECT_EQ(written().find(content), std::string::npos);
}

// What a signature covers, and what it doesn't
class EmailSignatures : public CmsFixture {
protected:
    // Bob's certificate goes into the store, as mails are encrypted to him. Ann's doesn't, so her
    // signatures have to be checked with what the mails themselves bring along.
    void SetUp() override {
        CmsFixture::SetUp();
        issue("ann");
        issue("bob");
        keys->addCertificate(load("bob"), log);
        write("content.txt", "Content-Type: text/plain\r\n\r\nPay 1000\r\n");
        // By default openssl puts the signature beside the readable content, as multipart/signed.
        // With -nodetach, below, the content is inside the signature data.
        EXPECT_TRUE(succeeds("cms -sign -in content.txt -signer ann.pem -inkey ann.key -out signed.eml"));
        EXPECT_TRUE(succeeds("cms -sign -nodetach -in content.txt -signer ann.pem -inkey ann.key -out opaque.eml"));
    }
    // Uses the same two files on every call and returns the result as a string, so calls may
    // follow one another. The -binary keeps openssl from translating line ends of what it
    // encrypts.
    std::string encrypted(const std::string& mime) {
        write("plain.eml", mime);
        EXPECT_TRUE(succeeds("cms -encrypt -binary -in plain.eml -out encrypted.eml bob.pem"));
        return read("encrypted.eml");
    }

    Ref<SystemCerts> keys = makeRef<SystemCerts>();
};

// Runs the same payment text through combinations of signing, encrypting and forging. A signature
// counts if it covers the whole mail, directly or within an encryption, and not if it covers just
// one part.
TEST_F(EmailSignatures, CountOnlyAroundTheWholeMail) {
    const std::string signedMail = read("signed.eml"), opaque = read("opaque.eml"), unsignedMail = read("content.txt");
    // Replaces the first 1000 by a number of the same length, so that nothing but the amount
    // differs. The argument is a copy, so the signed mail itself stays usable for the other cases.
    auto changed = [](std::string mime) { return mime.replace(mime.find("1000"), 4, "9000"); };
    // A changed mail is still a signed one, with a signature that isn't valid. Encryption proves
    // nothing about the sender, since anybody can encrypt with Bob's certificate. In the forged
    // cases the signed part reads 1000 beside an HTML text with 9000, and so the mail must not
    // pass as signed.
    const struct {
        const char* what;
        std::string mime;
        bool isSigned, isValid, isDecrypted;
        const char* shape;
    } cases[] = {
        {"signed", signedMail, true, true, false, "text/plain=Pay 1000\r\n"},
        {"signed around", opaque, true, true, false, "text/plain=Pay 1000\r\n"},
        {"signed, then encrypted", encrypted(signedMail), true, true, true, "text/plain=Pay 1000\r\n"},
        {"encrypted by anybody", encrypted(unsignedMail), false, false, true, "text/plain=Pay 1000\r\n"},
        {"unsigned", unsignedMail, false, false, false, "text/plain=Pay 1000\r\n"},
        {"changed", changed(signedMail), true, false, false, "text/plain=Pay 9000\r\n"},
        {"beside a forged text", ::mail("alternative", {signedMail, leaf("text/html", "Pay 9000")}), false, false,
         false, "multipart/alternative(text/plain=Pay 1000\r\n, text/html=Pay 9000)"},
        {"the same, encrypted", encrypted(::mail("alternative", {opaque, leaf("text/html", "Pay 9000")})), false, false,
         true, "multipart/alternative(text/plain=Pay 1000\r\n, text/html=Pay 9000)"},
    };
    for (auto& one : cases) {
        auto mail = readMail(one.mime, {.keys = keys.get()});
        ASSERT_TRUE(mail);
        EXPECT_EQ(mail->isSigned(), one.isSigned) << one.what;
        EXPECT_EQ(mail->common.signaturesValid(), one.isValid) << one.what;
        // One signer is expected for a signed mail and none for another. The changed mail also
        // lists its signer, so a signer in the list doesn't mean a valid signature.
        EXPECT_EQ(mail->common.security.signers.size(), size_t(one.isSigned)) << one.what;
        EXPECT_EQ(mail->common.decrypted(), one.isDecrypted) << one.what;
        // The layers of signing and encryption are gone from the tree, and what remains is the
        // content, as if it had been sent bare.
        EXPECT_EQ(shape(mail->root()), one.shape) << one.what;
    }
    // What is signed within a mail says nothing of it, nor the other way round.
    auto outer = readMail(::mail("mixed", {plain, leaf("message/rfc822", signedMail)}), {.keys = keys.get()});
    EXPECT_FALSE(outer->isSigned());
    EXPECT_TRUE(outer->getAttachedMessage(0, keys.get(), quiet)->common.signaturesValid());
    // Asked again because the signed message within was opened in between, and its valid signature
    // must not rub off on the outer mail.
    EXPECT_FALSE(outer->isSigned());
}
