// Mails as objects: what they say of themselves, what their parts mean, and how they are written.

#include <gtest/gtest.h>

#include "MailTree.h"
#include "PythonJudge.h"
#include "core/Unicode.h"
#include "mail/email/Email2.h"

using namespace quarvel;

namespace {

LogNull quiet;

// Lends a buffer to a getter that fills one and returns its content as a string, which outlives
// the buffer.
std::string text(auto get) {
    StringBuffer out;
    get(out);
    return std::string(out.view());
}
std::string field(const Email2& mail, TextView name) {
    return text([&](auto& out) { mail.getHeaderField(name, out); });
}
// Without a prefix no header field is left out. The mail isn't const, as writing goes through a
// method that may change it.
std::string written(Email2& mail, TextView skippedPrefix = nullptr) {
    DataBuffer out;
    mail.getMimeDb(out, skippedPrefix, quiet);
    return std::string(out.text());
}

// The caller owns the part. References into its tree, such as those from getPart, last no longer
// than it does.
MimeMessage2::Part load(const std::string& mime) {
    auto part = MimeMessage2::createNewObject();
    part->loadMimeText(mime, false, quiet);
    return part;
}
// The bodies of parts, with blanks between
std::string bodies(const std::vector<MimeMessage2*>& parts) {
    // The blank depends on whether there is text so far, not on the position: "a" and "b" give "a
    // b", but an empty body followed by "b" gives just "b".
    std::string all;
    for (const MimeMessage2* part : parts) all += (all.empty() ? "" : " ") + std::string(part->getBodyDb().text());
    return all;
}

}  // namespace

TEST(Email, NewMailHasTheUsualFields) {
    auto mail = Email2::createNewObject(quiet);
    std::string names;
    StringBuffer name;
    // The loop ends when getHeaderFieldName returns false behind the last field. The names are
    // joined in the order of the header, so the order is checked too.
    for (int i = 0; mail->root().getHeaderFieldName(i, name); ++i) names += std::string(name.view()) + ' ';
    EXPECT_EQ(names, "MIME-Version Date Message-ID Content-Type Content-Transfer-Encoding X-Priority ");
    EXPECT_EQ(field(*mail, "Content-Type"), "text/plain; charset=us-ascii; format=flowed");
}

TEST(Email, KeepsAddressesBesideTheirFields) {
    auto mail = Email2::createNewObject(quiet);
    // The parsed sender is kept beside the header field. The getters for name and address answer
    // with readable text, while the field itself holds the encoded form.
    mail->setHeaderField("From", "J\u00FCrgen <j@example.com>", quiet);
    EXPECT_EQ(text([&](auto& out) { mail->getFromName(out, quiet); }), "J\u00FCrgen");
    EXPECT_EQ(text([&](auto& out) { mail->getFromFull(out, quiet); }), "J\u00FCrgen <j@example.com>");
    EXPECT_TRUE(field(*mail, "From").starts_with("=?utf-8?")) << field(*mail, "From");
    // A value without an address changes the field but not the sender's address, which stays that
    // of the value before.
    mail->setHeaderField("From", "Two words", quiet);
    EXPECT_EQ(text([&](auto& out) { mail->getFromAddress(out); }), "j@example.com");
    EXPECT_EQ(field(*mail, "From"), "Two words");
    // He hears of trouble from now on.
    EXPECT_TRUE(mail->setFrom("other@example.com", quiet));
    EXPECT_EQ(text([&](auto& out) { mail->getSmtpReversePath(out, quiet); }), "other@example.com");
    // The first mail has no sender but a Reply-To, which has to do. In the second the Return-Path
    // wins over From.
    for (const char* header : {"Reply-To: Joe Doe <a@b.c>\r\n", "Return-Path: <a@b.c>\r\nFrom: x@y.z\r\n"})
        EXPECT_EQ(
            text([&](auto& out) {
                Email2::createFromMimeText(std::string(header) + "\r\nx", {}, quiet)->getSmtpReversePath(out, quiet);
            }),
            "a@b.c");

    // The comma in the name forces quotes in the field, or it would read as two recipients. Blanks
    // around an address are cut off, and a recipient whose address is nothing but blanks is
    // refused.
    EXPECT_TRUE(mail->addRecipient(Email2::to, "Smith, Ann", "ann@example.com", quiet));
    EXPECT_TRUE(mail->addRecipient(Email2::to, "", " bob@example.com ", quiet));
    EXPECT_FALSE(mail->addRecipient(Email2::to, "Nobody", " ", quiet));
    EXPECT_EQ(field(*mail, "To"), "\"Smith, Ann\" <ann@example.com>, bob@example.com");
    // Both addresses are added and counted, although Ann is among the To recipients already.
    // Duplicates are sorted out later, when all addresses are collected.
    EXPECT_EQ(mail->addRecipientsFromList(Email2::cc, "ANN@example.com, c@example.com", quiet), 2);
    // Hidden recipients are kept in the mail and must be missing from its MIME form, or everybody
    // would see them.
    EXPECT_TRUE(mail->addRecipient(Email2::bcc, "", "hidden@example.com", quiet));
    EXPECT_EQ(written(*mail).find("hidden"), std::string::npos);
    Email2::Replacements texts;
    texts.appendObject(std::make_unique<StringPair>("bob", "rob"));
    ExtPtrArraySb all;
    mail->getAllRecipientAddressesA(texts, all);
    XString joined;
    all.joinToX(" ", joined);
    EXPECT_EQ(joined.view(), "ann@example.com rob@example.com c@example.com hidden@example.com");
    // Setting the To field, unlike From, doesn't touch the list of recipients: there are still
    // two. Removing the field empties the list, whatever the capitals in its name.
    mail->setHeaderField("To", "z@example.com", quiet);
    EXPECT_EQ(mail->recipients(Email2::to).getSize(), 2);
    mail->removeHeaderField("to");
    EXPECT_EQ(mail->recipients(Email2::to).getSize(), 0);
    // No value begins another field.
    mail->setHeaderField("Subject", "a\r\nBcc: x@example.com", quiet);
    mail->addRecipient(Email2::cc, "a\r\nX-Evil: 1", "b@example.com\r\nX-Evil: 2", quiet);
    EXPECT_EQ(written(*mail).find("\nBcc"), std::string::npos);
    EXPECT_EQ(written(*mail).find("\nX-Evil"), std::string::npos);
}

// Loads each tree and collects attachments and alternatives from it separately. Both lists are
// compared as the bodies of their parts, so the bodies serve as names.
TEST(Email, TellsAttachmentsFromTexts) {
    // These are pieces of a Content-Type value. The one in attached begins with a line break, so
    // it adds a second field to the header.
    const std::string image = "image/png", file = "application/pdf", attached = "\r\nContent-Disposition: attachment";
    // A text is a file if its disposition says attachment or if it has a name, and its body is
    // decoded: Yw== becomes c. An alternative counts once for each type, so the second text/plain
    // is left out. An attached web archive counts as a file despite its type message/rfc822, and
    // the texts of a report are not alternatives at all.
    const struct {
        const char* what;
        std::string mime;
        const char *attachments, *alternatives;
    } cases[] = {
        {"an image beside a text", mail("mixed", {leaf("text/plain", "text"), leaf(image)}), "", "text"},
        {"an image behind all texts",
         mail("mixed",
              {mail("alternative", {leaf("text/plain", "text"), leaf("text/html", "html")}), leaf(image, "im")}),
         "im", "text html"},
        {"an inline image",
         mail("mixed", {leaf("text/plain", "text"), leaf(image + "\r\nContent-Disposition: inline", "im")}), "im",
         "text"},
        {"the same of an HTML text",
         mail("related", {leaf("text/html", "html"), leaf(image + "\r\nContent-Disposition: inline"), leaf(file, "pdf"),
                          leaf("application/x; name=\"a?b&c\"")}),
         "pdf", "html"},
        {"a single file", leaf(file, "pdf"), "pdf", ""},
        {"a message and a web archive",
         mail("mixed", {leaf("text/plain", "text"), leaf("message/rfc822" + attached + "; filename=a.eml"),
                        leaf("message/rfc822" + attached + "; filename=A.MHT", "mht")}),
         "mht", "text"},
        {"a signature",
         mail("mixed", {leaf("text/plain", "text"), leaf("application/pkcs7-signature"),
                        leaf("application/pkcs7-signature" + attached, "sig")}),
         "sig", "text"},
        {"texts as files",
         mail("mixed", {leaf("text/plain", "text"), leaf("text/plain" + attached, "a"), leaf("text/x; name=k.pem", "b"),
                        leaf("text/plain; name=c\r\nContent-Transfer-Encoding: base64", "Yw==")}),
         "a b c", "text"},
        {"one alternative of each type",
         mail("alternative", {leaf("text/plain", "text"), leaf("text/html", "html"), leaf("text/plain", "other")}), "",
         "text html"},
        {"a report", mail("report", {leaf("text/plain", "text"), leaf("message/delivery-status")}), "", ""},
    };
    for (auto& one : cases) {
        auto root = load(one.mime);
        EXPECT_EQ(bodies(collectAttachments(*root, quiet)), one.attachments) << one.what;
        EXPECT_EQ(bodies(collectAlternatives(*root)), one.alternatives) << one.what;
    }
}

TEST(Email, FindsTextsItemsAndParts) {
    auto root = load(mail("mixed", {leaf("text/plain\r\nContent-Disposition: attachment", "file"),
                                    mail("related", {leaf("text/html", "html"), leaf("image/png", "one"),
                                                     leaf("image/png\r\nContent-Disposition: inline", "two")})}));
    // The related enclosure lies below the mixed one and is found from the root. The HTML text
    // that heads it is not one of its items, so two of its three parts count, and index 2 gives
    // null.
    EXPECT_EQ(getNumRelatedItems(*root), 2);
    EXPECT_EQ(getRelatedItem(*root, 1)->getBodyDb().text(), "two");
    EXPECT_EQ(getRelatedItem(*root, 2), nullptr);
    // The first text in the tree is an attachment and is passed over, so the body is the HTML one.
    EXPECT_EQ(findBodyPart(*root)->getBodyDb().text(), "html");
    // Media types are compared without regard to capitals. With inlineOnly a part needs the
    // disposition inline, which the first picture lacks.
    EXPECT_EQ(bodies(findPartsOfType(*root, {.mediaType = "IMAGE/png"})), "one two");
    EXPECT_EQ(bodies(findPartsOfType(*root, {.mediaType = "image/png", .inlineOnly = true})), "two");
    EXPECT_EQ(bodies(findPartsOfType(*root, {.mediaType = "text/plain", .noAttachments = true})), "");

    // The reference must stay valid while its sibling leaves the tree. The enclosure moves from
    // index 1 to 0 then.
    MimeMessage2& related = *findRelatedEnclosure(*root);
    // The detached part belongs to the caller from here on and still has its body. The root has no
    // parent to be detached from, so the last call gives null.
    auto former = detachFromParent(*root->getPart(0));
    EXPECT_EQ(former->getBodyDb().text(), "file");
    EXPECT_EQ(indexInParent(related), 0);
    EXPECT_EQ(detachFromParent(*root), nullptr);
}

TEST(Email, ReadsReports) {
    // RFC 3464, E.1, with a second recipient
    auto root = load(
        mail("report; report-type=delivery-status",
             {leaf("", "The mail could not be delivered."),
              leaf("message/delivery-status",
                   "Reporting-MTA: dns; cs.utk.edu\r\n\r\nOriginal-Recipient: rfc822;louisl@larry.slip.umd.edu\r\n"
                   "Final-Recipient: rfc822;louisl@larry.slip.umd.edu\r\nAction: failed\r\nStatus: 4.0.0\r\n"
                   "Diagnostic-Code: smtp; 426 connection timed out\r\n\r\nFinal-Recipient: RFC822; b@example.com\r\n"),
              leaf("message/rfc822", "Subject: Lost\r\n\r\nHi")}));
    XString value;
    // The first group of the status describes the report, the later ones a recipient each. The
    // search goes through these groups and ignores capitals, so action finds the Action of the
    // first recipient.
    EXPECT_TRUE(getDeliveryStatusField(*root, "action", value, quiet));
    EXPECT_EQ(value.view(), "failed");
    EXPECT_TRUE(getDeliveryStatusField(*root, "Reporting-MTA", value, quiet));
    EXPECT_FALSE(getDeliveryStatusField(*root, "Absent", value, quiet));
    ExtPtrArraySb recipients;
    EXPECT_TRUE(getDsnFinalRecipients(*root, recipients, quiet));
    XString joined;
    recipients.joinToX(" ", joined);
    // Each recipient group gives one address, without the rfc822 before it, whether that is
    // written in capitals or not.
    EXPECT_EQ(joined.view(), "louisl@larry.slip.umd.edu b@example.com");
    // Of the three parts, one counts as a report part. The returned mail is counted with the
    // attached messages, and its body is its source, header and all.
    EXPECT_EQ(getNumReportParts(*root), 1);
    EXPECT_EQ(getNumAttachedMessages(*root, quiet), 1);
    EXPECT_EQ(findAttachedMessage(*root, 0)->getBodyDb().text(), "Subject: Lost\r\n\r\nHi");
    EXPECT_EQ(findAttachedMessage(*root, 1), nullptr);
}

// What other programs read in a mail that was changed here
TEST(Email, WritesTextsInOneCharset) {
    auto mail = Email2::createNewObject(quiet);
    // One part for each way of treatment: a text in UTF-8, HTML that names a charset itself, a
    // text file in another charset, binary data, and a line of 2000 characters, longer than the
    // 998 that a mail may have.
    mail->root().takeContentsOf(
        *load(::mail("mixed",
                     {leaf("text/plain; charset=utf-8\r\nContent-Transfer-Encoding: 8bit", "Gr\u00FC\u00DFe\n.\n"),
                      leaf("text/html", "<html><head><meta charset=\"utf-8\"></head><body>\u00E9</body></html>"),
                      leaf("text/plain; charset=koi8-r\r\nContent-Disposition: attachment", "\xC1\nb"),
                      leaf("application/x\r\nContent-Transfer-Encoding: 8bit", std::string("\xFF\x00\n", 3)),
                      leaf("text/plain", std::string(2000, 'l'))})),
        quiet);
    mail->common.charset.setByName("iso-8859-1");
    mail->setHeaderField("Subject", "\u00DCber", quiet);
    mail->setHeaderField("QVX-Private", "1", quiet);
    const char program[] = R"(
import sys, email, email.policy
m = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)
print(m['subject'], m['qvx-private'])
for p in m.iter_parts(): print(p.get_content_charset(), p['content-transfer-encoding'], ascii(p.get_payload(decode=True))[:90])
)";
    // Texts are converted to the mail's charset, and the HTML names the new one. Attachments keep
    // charset and bytes, down to the bare newline. Python cuts each body to 90 characters, which
    // leaves b' and 88 of the 2000 l.
    EXPECT_EQ(askPython(program, written(*mail, "QVX-")),
              "\u00DCber None\n"
              "iso-8859-1 quoted-printable b'Gr\\xfc\\xdfe\\r\\n.\\r\\n'\n"
              "iso-8859-1 quoted-printable b'<html><head><META http-equiv=\"Content-Type\" "
              "content=\"text/html;charset=iso-8859-1\"></hea\n"
              "koi8-r base64 b'\\xc1\\nb'\n"
              "None base64 b'\\xff\\x00\\n'\n"
              "iso-8859-1 quoted-printable b'" +
                  std::string(88, 'l') + "\n");
    // A text that the charset cannot hold
    mail->root().getPart(0)->setBodyRaw({reinterpret_cast<const uint8_t*>("\u20AC"), 3});
    // US-ASCII has no euro sign. The text is then written in UTF-8, with that charset in its
    // header, instead of losing the character.
    mail->common.charset.setByName("us-ascii");
    EXPECT_NE(written(*mail).find("charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n=E2=82=AC"),
              std::string::npos)
        << written(*mail);
}

TEST(Email, LeavesSignedPartsAsTheyCame) {
    // The two blanks after the colon and the folded line would not survive a new header, so
    // finding this string means that the part was written as it came.
    const std::string content = "Content-type:  text/plain;\r\n charset=\"utf-8\"\r\n\r\nsigned \u00E9 \r\n";
    auto mail = Email2::createNewObject(quiet);
    mail->root().takeContentsOf(
        *load(::mail("signed; protocol=\"application/pgp-signature\"", {content, leaf("application/pgp-signature")})),
        quiet);
    MimeMessage2& part = *mail->root().getPart(0);
    // From here on the part notices changes. Until there is one, its original bytes are written.
    part.watchForChanges();
    // This charset would have the text converted, if the part weren't left alone because of its
    // signature.
    mail->common.charset.setByName("iso-8859-1");
    // The copy is written before the original changes. It has to keep the original bytes as well,
    // not just the parsed part.
    auto copy = mail->clone_v3();
    EXPECT_NE(written(*copy).find(content), std::string::npos);
    // One new field is enough to give up the original bytes, as they would lack it. The part is
    // then put together anew.
    part.setHeaderField("X-New", "1", quiet);
    EXPECT_EQ(written(*mail).find(content), std::string::npos);
    EXPECT_NE(written(*mail).find("X-New: 1"), std::string::npos);
}

TEST(Email, TakesManyRecipientsOneByOne) {
    auto mail = Email2::createNewObject(quiet);
    // Adding must not cost more as the list grows. If every call went through all recipients
    // before it, for instance to write the To field again, this would take about five billion
    // steps instead of 100,000.
    for (int i = 0; i < 100'000; ++i)
        mail->addRecipient(Email2::to, "Somebody " + std::to_string(i), std::to_string(i) + "@example.com", quiet);
    EXPECT_EQ(mail->recipients(Email2::to).getSize(), 100'000);
}

TEST(Email, FillsInTheTextsOfAMailing) {
    auto mail = Email2::createNewObject(quiet);
    mail->root().takeContentsOf(
        *load(::mail("mixed", {leaf("text/plain", "Dear {name}"), leaf("image/png", "{name}")})), quiet);
    mail->setHeaderField("Subject", "For {name}", quiet);
    mail->addRecipient(Email2::to, "{name} \u00C4", "{address}", quiet);
    Email2::Replacements texts;
    texts.appendObject(std::make_unique<StringPair>("{name}", "Smith, {address}"));
    texts.appendObject(std::make_unique<StringPair>("{address}", "ann@example.com"));
    auto copy = mail->cloneAndReplace(texts, quiet);
    EXPECT_EQ(field(*copy, "Subject"), "For Smith, ann@example.com");
    StringBuffer to;
    copy->root().getHeaderField("To", to, quiet);
    EXPECT_EQ(to.view(), "Smith, ann@example.com \u00C4 <ann@example.com>");
    EXPECT_EQ(copy->recipients(Email2::to).elementAt(0)->address.view(), "ann@example.com");
    // Placeholders are filled in texts, while the picture's body stays as it is, since replacing
    // bytes there could destroy a file.
    EXPECT_EQ(bodies({copy->root().getPart(0), copy->root().getPart(1)}), "Dear Smith, ann@example.com {name}");
    // The template must be unchanged, because it serves for the next recipient.
    EXPECT_EQ(field(*mail, "Subject"), "For {name}");
}

TEST(Email, AnswersQuoteWhoWroteWhat) {
    // The header has fields that an answer must not take over and a name and subject with
    // characters that mean something in HTML.
    const std::string header =
        "Received: from x\r\nX-Mailer: y\r\nDKIM-Signature: z\r\nFrom: \"Ann <b>\" <ann@example.com>\r\nTo: "
        "b@example.com\r\nCc: c@example.com\r\nBcc: d@example.com\r\nDate: Thu, 24 Dec 2026 00:00:00 +0000\r\nSubject: "
        "<script>&\r\n";
    auto read = [&](const std::string& content) { return Email2::createFromMimeText(header + content, {}, quiet); };

    auto reply = read(::mail("alternative", {leaf("text/plain", "Hi"), leaf("text/html", "<html>Hi</html>")}));
    // Changes the mail itself: the former sender becomes the recipient, and the fields that told
    // of the old mail's way are removed.
    reply->convertToReply(quiet);
    EXPECT_EQ(field(*reply, "Subject"), "RE: <script>&");
    EXPECT_EQ(field(*reply, "To"), "\"Ann <b>\" <ann@example.com>");
    for (const char* gone : {"Received", "X-Mailer", "DKIM-Signature", "From", "Cc", "Bcc"})
        EXPECT_FALSE(reply->root().header().hasField(gone)) << gone;
    // Both forms of the text get the quoted header, without Bcc. In the HTML one its values are
    // escaped, or the subject would run as a script and <b> would vanish as a tag.
    EXPECT_EQ(bodies(collectAlternatives(reply->root())),
              "-----Original Message-----\r\nFrom: \"Ann <b>\" <ann@example.com>\r\nSent: Thu, 24 Dec 2026 00:00:00 "
              "+0000\r\nTo: b@example.com\r\nCC: c@example.com\r\nSubject: <script>&\r\n\r\nHi "
              "<p>-----Original Message-----<br>From: &quot;Ann &lt;b&gt;&quot; &lt;ann@example.com&gt;<br>Sent: Thu, "
              "24 Dec 2026 00:00:00 +0000<br>To: b@example.com<br>CC: c@example.com<br>Subject: "
              "&lt;script&gt;&amp;<p><html>Hi</html>");

    // This mail is nothing but a file. A text has to be made for the quoted header, and the file
    // must stay an attachment.
    auto forward = read(leaf("application/pdf\r\nContent-Disposition: attachment; filename=a.pdf", "%PDF"));
    forward->convertToForward(quiet);
    // A forwarded mail starts without recipients, as its former ones must not get it by accident.
    EXPECT_EQ(forward->recipients(Email2::to).getSize(), 0);
    EXPECT_EQ(getNumAttachments(forward->root(), quiet), 1);
    StringBuffer text;
    EXPECT_TRUE(getPlainTextBody(forward->root(), text, quiet));
    EXPECT_TRUE(text.beginsWith("-----Original"));

    const std::string footer = leaf("text/html", "Footer");
    // The footer comes bare and within an enclosure with a picture. In both cases the header
    // belongs above the first text and must not appear in the footer; getLeaf goes down to the
    // text of the enclosure.
    for (const std::string& last : {footer, ::mail("related", {footer, leaf("image/png", "x")})}) {
        auto footed = read(::mail("mixed", {leaf("text/plain", "Hi"), last}));
        footed->convertToForward(quiet);
        EXPECT_EQ(getLeaf(*footed->root().getPart(1)).getBodyDb().text(), "Footer");
    }

    // The text may follow a picture, or be missing: readers must see what the answer says.
    const std::string photo = leaf("image/png\r\nContent-Disposition: inline; filename=a.png", "x");
    // The first entry names std::pair so that the list has a type, which the others take over.
    for (auto& [content, expected] : {std::pair(::mail("mixed", {photo, leaf("text/plain", "Hi")}), "text/plain"),
                                      {photo, "text/plain"},
                                      {::mail("mixed", {photo, leaf("text/html", "Hi")}), "text/html"}}) {
        auto answer = read(content);
        answer->convertToReply(quiet);
        // The picture at the front is dropped, and the text with the quoted header must be what is
        // left. If the quote had been put into or behind the picture alone, nothing would remain
        // to read.
        answer->dropAttachments(quiet);
        EXPECT_TRUE(isEnclosure(answer->root(), Enclosure::mixed));
        ASSERT_EQ(answer->root().getNumParts(), 1);
        const MimeMessage2& part = *answer->root().getPart(0);
        EXPECT_EQ(part.getContentType().view(), expected);
        EXPECT_NE(part.getBodyDb().text().find("-----Original"), std::string::npos);
        // The mail with just a photo had no text, so its answer ends with the quoted header. The
        // others must still end with their own Hi.
        EXPECT_EQ(part.getBodyDb().text().ends_with("Hi"), content != photo);
    }
}

TEST(Email, ListsAnyNumberOfTexts) {
    std::string mime = "Content-Type: multipart/alternative; boundary=b\r\n\r\n";
    // Every type is different, so none may be dropped as a repetition. Comparing each with all
    // before it would take about five billion comparisons. The closing delimiter is missing, and
    // the last part counts nevertheless.
    for (int i = 0; i < 100'000; ++i) mime += "--b\r\nContent-Type: text/x" + std::to_string(i) + "\r\n\r\nx\r\n";
    EXPECT_EQ(collectAlternatives(*load(mime)).size(), 100'000u);
}

// The only form that has all recipients
TEST(Email, BecomesXmlAndBack) {
    auto mail = Email2::createNewObject(quiet);
    mail->setHeaderField("Subject", "Gr\u00FC\u00DFe & more", quiet);
    mail->addRecipient(Email2::to, "B, C", "b@example.com", quiet);
    // Hidden recipients are left out of MIME, so the XML is where they have to survive.
    mail->addRecipient(Email2::bcc, "Hidden \u00C4", "h@example.com", quiet);
    DataBuffer body;
    // The body has a character that XML must escape, and a CRLF, which XML parsers turn into a
    // bare newline unless it is protected.
    body.appendStr("a < b\r\n\u00FC");
    mail->setBody(body, true, "text/plain", quiet);
    StringBuffer xml;
    ASSERT_TRUE(mail->getXml(true, xml, quiet));
    auto back = Email2::createFromMimeObject(MimeMessage2::createFromXml(xml, "mime_message", false, quiet), {}, quiet);
    ASSERT_TRUE(back) << xml.view();
    EXPECT_EQ(field(*back, "Subject"), "Gr\u00FC\u00DFe & more");
    ASSERT_EQ(back->recipients(Email2::bcc).getSize(), 1) << xml.view();
    EXPECT_EQ(back->recipients(Email2::bcc).elementAt(0)->displayName.view(), "Hidden \u00C4");
    EXPECT_EQ(back->recipients(Email2::to).elementAt(0)->displayName.view(), "B, C");
    EXPECT_EQ(back->root().getBodyDb().text(), "a < b\r\n\u00FC");
}

TEST(Email, BecomesAStringOfText) {
    // The subject is in UTF-8 and the body a single byte of ISO-8859-1, which isn't valid UTF-8 by
    // itself. The resulting string must be valid throughout, so this byte can't be passed on as it
    // is.
    auto mail = Email2::createFromMimeText(
        "Subject: \u00FC\r\nContent-Type: text/plain; charset=iso-8859-1\r\n\r\n\xFC", {}, quiet);
    EXPECT_TRUE(isValidUtf8Text(text([&](auto& out) { mail->getMimeText(out, nullptr, quiet); })));
}
