// Damaged mails: nothing that a stranger sends ends the program, and what was read is there again after it was written.

#include <gtest/gtest.h>

#include "MailTree.h"
#include "core/Unicode.h"
#include "mail/email/Email2.h"

using namespace quarvel;

namespace {

LogNull quiet;

// Line ends and zeros may change in texts.
std::string textOf(std::string_view text) {
    // Drops bytes up to the space, so tabs, line ends and zeros don't count. Without the cast,
    // bytes from 0x80 up would be negative where char is signed, and non-ASCII text would go
    // unnoticed.
    std::string all;
    for (char c : text)
        if (uint8_t(c) > ' ') all += c;
    return all;
}

// All texts and files, in order
void collectContent(const MimeMessage2& part, std::string& all) {
    for (int i = 0; i < part.getNumParts(); ++i) collectContent(*part.getPart(i), all);
    // A part with children has already been covered by the recursion, and an empty body adds
    // nothing, so both may differ in number or nesting without changing the result.
    if (part.getNumParts() > 0 || part.getBodyDb().isEmpty()) return;
    DataBuffer file;
    part.getFileContent(file);
    // Attached texts count as files: their decoded bytes are compared exactly, while texts meant
    // for reading go through textOf.
    const bool isFile = !part.isText() || part.isAttachment();
    const std::string text = isFile ? std::string(file.text()) : textOf(part.getBodyDb().text());
    // The bar marks where a part begins, so text that moves from one part into the next makes a
    // difference.
    if (!text.empty()) all += "|" + text;
}

// Boils a mail down to one string for comparing, such as "Hello|text|file". Structure, other
// headers and file names are left out of it.
std::string seen(Email2& mail) {
    StringBuffer subject;
    mail.root().getHeaderField("Subject", subject, quiet);
    std::string all = textOf(subject.view());
    collectContent(mail.root(), all);
    return all;
}

std::string written(Email2& mail) {
    DataBuffer out;
    mail.getMimeDb(out, nullptr, quiet);
    return std::string(out.text());
}

// The two ways in are text and raw bytes. A round trip has to use the same one twice, or the
// comparison would mix their differences with real losses.
Email2::Mail readMail(const std::string& mime, bool asText) {
    DataBuffer bytes;
    bytes.appendStr(mime);
    return asText ? Email2::createFromMimeText(mime, {}, quiet) : Email2::createFromMimeDb(bytes, {}, quiet);
}

// Whatever a program may do with it
void change(Email2& mail, size_t choice) {
    // The text refers to the Content-ID of the sample image, so steps that look for related items
    // have something to find. Results of the calls are ignored, because on a damaged mail they may
    // fail.
    DataBuffer body;
    body.appendStr("<p>\xC3\xA9 cid:1@x");
    switch (choice) {
        case 0:
            mail.setBody(body, true, "text/html", quiet);
            return mail.fixRelated(quiet);
        case 1:
            mail.addAlternativeBody(body, true, "text/plain", quiet);
            return mail.addRelatedItem(createRelatedFromData("a.png", nullptr, body.bytes(), quiet), quiet);
        case 2:
            mail.dropSingleAttachment(0, quiet);
            return mail.dropAttachments(quiet);
        case 3:
            mail.addDataAttachment("a.txt", nullptr, {}, body.bytes(), nullptr, quiet);
            mail.removeAttachedMessages();
            return mail.moveMtMixedPlainTextToAlt(quiet);
        case 4:
            return mail.convertToReply(quiet);
        case 5:
            mail.dropRelatedItems(quiet);
            return mail.unSpamify(quiet);
        // Choices run from 0 to 6, so this is number 6: it takes a message and an HTML copy out of
        // the mail.
        default:
            mail.getAttachedMessage(0, nullptr, quiet);
            mail.cloneToMht2("cid:1@x", quiet);
    }
}

}  // namespace

TEST(EmailDamage, LosesNothingThatWasRead) {
    const std::string
        text = leaf("text/plain; charset=koi8-r; format=flowed\r\nContent-Transfer-Encoding: quoted-printable",
                    "=F0=D2=C9 \r\n>=20 x\r\n"),
        image =
            leaf("image/png; name=\"=?utf-8?B?w6kucG5n?=\"\r\nContent-ID: <1@x>\r\nContent-Transfer-Encoding: base64",
                 "AAEC/w=="),
        html = leaf("text/html; charset=utf-8", "<img src=cid:1@x> \xC3\xBC");
    // Between them the samples have nested alternatives and related images, uuencoded text,
    // signatures, a report, a digest, and a file name split between the two bytes of one UTF-8
    // character.
    const std::string samples[] = {
        "From: \"A, B\" <a@x.org>\r\nTo: b@x.org, =?iso-8859-1?Q?=FC?= <c@x.org>\r\nSubject: =?utf-8?Q?=C3=BC_x?=\r\n" +
            mail("mixed", {mail("alternative", {text, mail("related", {html, image})}), image,
                           leaf("message/rfc822", "Subject: In\r\n\r\nHi")}),
        "Subject: x\r\nContent-Type: text/plain\r\n\r\nSee\r\nbegin 644 a.txt\r\n#0V%T\r\n`\r\nend\r\nBye\r\n",
        mail("signed; protocol=\"application/pgp-signature\"", {text, leaf("application/pgp-signature")}),
        mail("mixed", {text, html, mail("appledouble", {leaf("application/applefile"), image}),
                       leaf("text/plain\r\nContent-Disposition: attachment; filename*0*=utf-8''%C3; "
                            "filename*1*=%BC.txt\r\nContent-Transfer-Encoding: base64",
                            "/wo=")}),
        mail("report; report-type=delivery-status",
             {text, leaf("message/delivery-status", "Final-Recipient: rfc822;a@x.org\r\n"),
              leaf("text/rfc822-headers")}),
        mail("digest", {"\r\nSubject: 1\r\n\r\none", leaf("message/rfc822", "Subject: 2\r\n\r\ntwo")}),
    };
    // Pieces that can change the meaning of what follows them, such as separators, quotes and
    // headers. The zero byte needs the sized constructor, since a literal would give an empty
    // string.
    const std::string pieces[] = {"--b1_\r\n",
                                  "--",
                                  "\r\n\r\n",
                                  "\n",
                                  ";",
                                  "\"",
                                  "\x80\xFF",
                                  std::string(1, '\0'),
                                  "=?utf-8?Q?=C3=BC?=",
                                  "; charset=utf-16",
                                  "Content-Type: multipart/mixed; boundary=b\r\n",
                                  "Content-Disposition: attachment\r\n",
                                  "Content-Transfer-Encoding: base64\r\n",
                                  "Content-Transfer-Encoding: x-uuencode\r\n"};
    // A fixed start gives the same mails in every run, so a failure can be repeated.
    uint32_t random = 1;
    // The multiplication wraps at 32 bits, and the shift drops the low bits, which vary least in
    // such a generator. The first call gives 1015568748 >> 8 = 3967065, and modulo 6 samples that
    // is index 3. The limit must not be zero.
    auto next = [&](size_t below) { return size_t((random = random * 1664525 + 1013904223) >> 8) % below; };
    const char* rounds = std::getenv("MAIL_ROUNDS");
    // Stops at the first failure, so the output shows one broken mail. MAIL_ROUNDS replaces the
    // 3000 rounds for longer or shorter runs.
    for (int i = rounds ? std::atoi(rounds) : 3000; i > 0 && !HasFailure(); --i) {
        std::string mime = samples[next(std::size(samples))];
        for (size_t changes = next(6); changes > 0; --changes) {
            // May equal the size, which both erase and insert accept; one more would throw. It
            // also keeps the limit above zero when the text is empty.
            const size_t at = next(mime.size() + 1);
            if (next(3) == 0)
                mime.erase(at, next(20));
            else
                mime.insert(at, pieces[next(std::size(pieces))]);
        }
        // A lone CR ends a line in some places alone.
        for (size_t at = 0; (at = mime.find('\r', at)) != mime.npos; ++at)
            if (mime.compare(at + 1, 1, "\n") != 0) mime[at] = '\n';
        const bool asText = next(2) == 0;
        auto first = readMail(mime, asText);
        ASSERT_TRUE(first);
        const std::string before = seen(*first), out = written(*first);
        auto second = readMail(out, asText);
        ASSERT_TRUE(second);
        // Where charsets must be guessed, all text around counts.
        const bool isGuessed = mime.find('\0') != mime.npos || !isValidUtf8Text(mime);
        // Rounds with guessed charsets still test that reading and writing succeed, but their
        // contents are not compared.
        EXPECT_TRUE(isGuessed || seen(*second) == before) << before << "\nbecame:\n"
                                                          << seen(*second) << "\n"
                                                          << "from:\n"
                                                          << mime << "\nwritten:\n"
                                                          << out;
        // Nothing is compared after this. The changed mail only has to survive being edited,
        // written and read once more.
        change(*second, next(7));
        readMail(written(*second), asText);
    }
}
