// What Python's email package reads in mails before and after they went through here: its own test messages, which many
// programs wrote, some of them badly.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "Program.h"
#include "PythonJudge.h"
#include "mail/email/Email2.h"

using namespace quarvel;

// Sends every mail of the folder but the three ambiguous ones through Email2 and back, then hands
// all results to one run of Python, which reads the original files itself and compares.
TEST(EmailJudge, PythonReadsTheSameInRewrittenMails) {
    std::string folder = askPython(
        "import test.test_email, os; print(os.path.join(os.path.dirname(test.test_email.__file__), 'data'))", "");
    // Python's print ends the path with a newline, which would otherwise count as part of the
    // folder's name.
    folder.pop_back();
    std::set<std::filesystem::path> files;
    // In these, enclosures have the delimiters of others around them, and there is no right way to read that.
    const std::set<std::string> ambiguous = {"msg_15.txt", "msg_38.txt", "msg_39.txt"};
    for (auto& entry : std::filesystem::directory_iterator(folder))
        if (entry.path().extension() == ".txt" && !ambiguous.count(entry.path().filename())) files.insert(entry.path());
    // An empty or nearly empty folder would make the comparison below pass without comparing
    // anything.
    ASSERT_GT(files.size(), 40u);
    LogNull quiet;
    std::string all;
    for (auto& path : files) {
        std::ifstream file(path, std::ios::binary);
        DataBuffer mime, out;
        mime.appendStr(std::string(std::istreambuf_iterator<char>(file), {}));
        auto mail = Email2::createFromMimeDb(mime, {}, quiet);
        ASSERT_TRUE(mail) << path;
        mail->getMimeDb(out, nullptr, quiet);
        // A record is a line with the path, a line with the size in bytes, then that many raw
        // bytes. The size is needed because mails contain newlines themselves; Python stops at the
        // first empty name, which it gets at the end of the input.
        all += path.string() + "\n" + std::to_string(out.getSize()) + "\n" + std::string(out.text());
    }
    // Prints what differs: subject, addresses, and what is in the parts.
    const char program[] = R"(
import sys, email, email.header, email.utils
def text(value): return ' '.join(str(email.header.make_header(email.header.decode_header(str(value or '')))).split())
def seen(data):
    message = email.message_from_bytes(data)
    found = [text(message['subject'])]
    for name in 'from', 'to', 'cc':
        found += [(name, text(person), address) for person, address in email.utils.getaddresses(message.get_all(name, []))]
    for part in message.walk():
        if part.is_multipart(): continue
        body = part.get_payload(decode=True) or b''
        kind = part.get_content_type()
        if not kind.startswith('application/octet') and not kind.startswith('image/'):
            charset = part.get_content_charset() or 'utf-8'
            try: body = body.decode(charset)
            except (LookupError, UnicodeDecodeError): body = body.decode('latin-1')
            body = ' '.join(body.split())
        if body: found.append((kind, body))
    return found
data = sys.stdin.buffer
while name := data.readline().decode().strip():
    rewritten = data.read(int(data.readline()))
    before, after = seen(open(name, 'rb').read()), seen(rewritten)
    if before != after:
        print(name.split('/')[-1])
        for item in before:
            if item not in after: print('  -', ascii(item)[:150])
        for item in after:
            if item not in before: print('  +', ascii(item)[:150])
)";
    // Python prints nothing for mails that read alike. Runs of blanks count as one and texts are
    // decoded first, so a new charset, transfer encoding or folding makes no difference, while
    // images and octet streams must match byte for byte.
    EXPECT_EQ(askPython(program, all), "");
}

TEST(EmailJudge, FilesOfUuencodeLeaveTheText) {
    const std::string file = runProgram("sh -c 'seq 1000 | uuencode numbers.txt'");
    LogNull quiet;
    // Each block ends with its own newline, so the "\n" between the two is an empty line of the
    // text and has to survive their removal.
    auto mail = Email2::createFromMimeText("Subject: x\n\nTwo of them:\n" + file + "\n" + file + "Bye\n", {}, quiet);
    StringBuffer text;
    EXPECT_TRUE(getPlainTextBody(mail->root(), text, quiet));
    text.crlfToLf();
    EXPECT_EQ(text.view(), "Two of them:\n\nBye\n");
    ASSERT_EQ(getNumAttachments(mail->root(), quiet), 2);
    // Index 1 is the second file: it shows that the first one ended at its own end line.
    EXPECT_EQ(getAttachment(mail->root(), 1)->getBodyDb().text(), runProgram("seq 1000"));
    EXPECT_TRUE(getAttachment(mail->root(), 1)->getFilename().equals("numbers.txt"));
}

// RFC 5322, A.1.2, with the date of A.5
TEST(EmailJudge, ReadsTheExamplesOfTheStandard) {
    LogNull quiet;
    auto mail = Email2::createFromMimeText(
        "From: \"Joe Q. Public\" <john.q.public@example.com>\r\nTo: Mary Smith <mary@x.test>, jdoe@example.org, Who? "
        "<one@y.test>\r\nCc: <boss@nil.test>, \"Giant; \\\"Big\\\" Box\" <sysservices@example.net>\r\nDate: Thu,\r\n  "
        "13\r\n  Feb\r\n    1969\r\n  23:32\r\n      -0330 (Newfoundland Time)\r\n\r\nHi everyone.\r\n",
        {}, quiet);
    std::string all;
    for (Email2::Kind kind : {Email2::to, Email2::cc})
        for (auto& one : mail->recipients(kind))
            all += std::string(one->displayName.view()) + " <" + std::string(one->address.view()) + "> ";
    EXPECT_EQ(all,
              "Mary Smith <mary@x.test>  <jdoe@example.org> Who? <one@y.test>  <boss@nil.test> Giant; \"Big\" Box "
              "<sysservices@example.net> ");
    StringBuffer name;
    mail->getFromName(name, quiet);
    EXPECT_EQ(name.view(), "Joe Q. Public");
    // 23:32 at -0330 is 03:02 UTC on 14 February 1969. From that midnight to 1970 there are 321
    // days, or 27734400 seconds; less the 10920 seconds of 3:02 this leaves 27723480, negative
    // because it lies before 1970.
    EXPECT_EQ(mail->getDate().getUnixTime64(), -27723480);
}
