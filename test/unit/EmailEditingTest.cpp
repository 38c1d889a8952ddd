// Mails that a program puts together in any order.

#include <gtest/gtest.h>

#include <fstream>

#include "MailTree.h"
#include "TempFolder.h"
#include "mail/email/Email2.h"
#include "mail/email/InlineImages.h"

using namespace quarvel;

namespace {

LogNull quiet;

// Gives each test a new empty mail and short forms of the editing calls. The helpers work on the
// mail member, which tests replace through load or createNewObject, so pointers to parts of the
// former mail must not be kept.
class EmailEditing : public TempFolder {
protected:
    void setBody(std::string_view text, TextView type) {
        DataBuffer body;
        body.appendStr(text);
        EXPECT_TRUE(mail->setBody(body, true, type, quiet));
    }
    void addBody(std::string_view text, TextView type) {
        DataBuffer body;
        body.appendStr(text);
        EXPECT_TRUE(mail->addAlternativeBody(body, true, type, quiet));
    }
    // The type comes from the file name: "a.png" makes an image/png part although its content is a
    // single byte.
    void addImage() { mail->addRelatedItem(createRelatedFromData("a.png", nullptr, png, quiet), quiet); }
    void attach(TextView name = "a.pdf") { mail->addDataAttachment(name, nullptr, {}, png, nullptr, quiet); }
    void load(const std::string& mime) { mail = Email2::createFromMimeText(mime, {}, quiet); }

    // Stands for the content of images, files and attached messages alike, and appears as "=x" in
    // the expected shapes.
    const uint8_t png[1] = {'x'};
    Email2::Mail mail = Email2::createNewObject(quiet);
};

constexpr const char *text = "text/plain", *html = "text/html";

}  // namespace

// Whatever comes first, other programs show the HTML text with its images, or the plain one, and then the files.
TEST_F(EmailEditing, PartsFindTheirPlaces) {
    // In a shape, "=" precedes the content, "!" marks an attachment and precedes its name, and
    // parentheses hold the children. The plain text comes before the HTML whatever the order of
    // the calls, because mail programs prefer the last alternative they can show. setBody replaces
    // a lone text of the other type, as in the second case, but keeps it once an image has been
    // added. The comma operator runs the calls of a case from left to right.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { setBody("Hi", text); }, "text/plain=Hi"},
        {[&] { (setBody("Hi", text), setBody("<p>", html)); }, "text/html=<p>"},
        {[&] { (setBody("Hi", text), addBody("<p>", html)); }, "multipart/alternative(text/plain=Hi, text/html=<p>)"},
        {[&] { (setBody("<p>", html), addBody("Hi", text)); }, "multipart/alternative(text/plain=Hi, text/html=<p>)"},
        {[&] { (attach(), setBody("Hi", text)); }, "multipart/mixed(text/plain=Hi, application/pdf!a.pdf=x)"},
        {[&] { (attach(), setBody("<p>", html)); }, "multipart/mixed(text/html=<p>, application/pdf!a.pdf=x)"},
        {[&] { (attach("a.html"), setBody("<p>", html)); }, "multipart/mixed(text/html=<p>, text/html!a.html=x)"},
        {[&] { (setBody("Hi", text), attach(), addBody("<p>", html)); },
         "multipart/mixed(multipart/alternative(text/plain=Hi, text/html=<p>), application/pdf!a.pdf=x)"},
        {[&] { (addImage(), setBody("<p>", html)); }, "multipart/related(text/html=<p>, image/png=x)"},
        {[&] { (setBody("Hi", text), addImage(), addBody("<p>", html), addImage(), addBody("<b>", html)); },
         "multipart/alternative(text/plain=Hi, multipart/related(text/html=<b>, image/png=x, image/png=x))"},
        {[&] { (setBody("Hi", text), attach(), addImage(), setBody("<p>", html)); },
         "multipart/mixed(multipart/alternative(text/plain=Hi, multipart/related(text/html=<p>, image/png=x)), "
         "application/pdf!a.pdf=x)"},
        {[&] { (setBody("<p>", html), addImage(), attach(), addBody("Hi", text)); },
         "multipart/mixed(multipart/alternative(text/plain=Hi, multipart/related(text/html=<p>, image/png=x)), "
         "application/pdf!a.pdf=x)"},
        {[&] { (setBody("<p>", html), attach(), addImage(), addBody("Hi", text)); },
         "multipart/mixed(multipart/alternative(text/plain=Hi, multipart/related(text/html=<p>, image/png=x)), "
         "application/pdf!a.pdf=x)"},
        {[&] { (setBody("Hi", text), addBody("<p>", html), addImage(), attach()); },
         "multipart/mixed(multipart/alternative(text/plain=Hi, multipart/related(text/html=<p>, image/png=x)), "
         "application/pdf!a.pdf=x)"},
        {[&] { (setBody("<p>", html), mail->attachMessage(png, quiet), addImage()); },
         "multipart/mixed(multipart/related(text/html=<p>, image/png=x), message/rfc822=x)"},
        {[&] { (setBody("<p>", html), addImage(), setBody("Hi", text)); },
         "multipart/alternative(text/plain=Hi, multipart/related(text/html=<p>, image/png=x))"},
    };
    for (auto& [work, expected] : cases) {
        // The lambdas reach the mail through the fixture, so they work on this new one.
        mail = Email2::createNewObject(quiet);
        work();
        EXPECT_EQ(shape(mail->root()), expected);
        // A second time nothing is added but the items.
        const int files = getNumAttachments(mail->root(), quiet), items = getNumRelatedItems(mail->root());
        // Repeating attach or addImage would rightly add a second item and change the shape, so
        // just the cases made of texts alone run twice.
        if (files == 0 && items == 0) {
            work();
            EXPECT_EQ(shape(mail->root()), expected);
        }
        mail->dropAttachments(quiet);
        EXPECT_EQ(getNumAttachments(mail->root(), quiet), 0);
        mail->dropRelatedItems(quiet);
        EXPECT_EQ(getNumRelatedItems(mail->root()), 0);
        // The root turns from a single text into a multipart and back as parts come and go. The
        // headers of the mail itself have to stay with the root and not move down with the text.
        EXPECT_TRUE(mail->root().header().hasField("Message-ID"));
    }
}

// Other programs put texts in many places. A new one leaves no old one in sight, and an image hides none.
TEST_F(EmailEditing, FindsTheTextsOfOthers) {
    // The fixture has a member called mail, so the function that builds multiparts needs the
    // leading colons. A leaf without given content holds "x".
    const std::string plain = leaf(text, "Hi"), page = leaf(html, "<p>"), footer = leaf(text, "--"),
                      signedText = ::mail("signed", {plain, leaf("application/pgp-signature")}),
                      besideFile = ::mail("mixed", {leaf("application/pdf"), page});
    // A new text takes the place of the old one of its type, even inside a signed part or beside a
    // file, and a footer after it stays where it was. Plain and HTML texts that lie side by side
    // in a mixed part are joined as alternatives when a text is set, added or removed, while
    // addImage leaves them apart and wraps the HTML alone. A text that follows an image file is
    // moved ahead of it, and HTML before plain text is put behind it.
    const struct {
        std::string mime;
        std::function<void()> work;
        const char* expected;
    } cases[] = {
        {::mail("mixed", {plain, page}), [&] { setBody("<b>", html); },
         "multipart/mixed(multipart/alternative(text/plain=Hi, text/html=<b>))"},
        {::mail("mixed", {plain, page}), [&] { addBody("Bye", text); },
         "multipart/mixed(multipart/alternative(text/plain=Bye, text/html=<p>))"},
        {::mail("mixed", {plain, page}), [&] { mail->removeAlternative(html, quiet); },
         "multipart/mixed(multipart/alternative(text/plain=Hi))"},
        {::mail("mixed", {plain, page}), [&] { addImage(); },
         "multipart/mixed(text/plain=Hi, multipart/related(text/html=<p>, image/png=x))"},
        {::mail("mixed", {page, footer}), [&] { addImage(); },
         "multipart/mixed(multipart/related(text/html=<p>, image/png=x), text/plain=--)"},
        {::mail("alternative", {plain, besideFile}), [&] { (addImage(), addBody("<b>", html)); },
         "multipart/alternative(text/plain=Hi, multipart/mixed(application/pdf=x, "
         "multipart/related(text/html=<b>, image/png=x)))"},
        {::mail("alternative", {plain, besideFile}), [&] { addBody("<b>", html); },
         "multipart/alternative(text/plain=Hi, multipart/mixed(application/pdf=x, text/html=<b>))"},
        {signedText, [&] { setBody("<b>", html); }, "multipart/signed(text/html=<b>, application/pgp-signature=x)"},
        {::mail("mixed", {signedText, footer}), [&] { (setBody("<b>", html), addBody("Bye", text), addImage()); },
         "multipart/mixed(multipart/signed(multipart/alternative(text/plain=Bye, "
         "multipart/related(text/html=<b>, image/png=x)), application/pgp-signature=x), text/plain=--)"},
        {::mail("mixed", {signedText, footer}), [&] { (addImage(), setBody("<b>", html)); },
         "multipart/mixed(multipart/signed(multipart/alternative(text/plain=Hi, "
         "multipart/related(text/html=<b>, image/png=x)), application/pgp-signature=x), text/plain=--)"},
        {::mail("mixed", {leaf("image/gif"), plain}), [&] { (addImage(), setBody("<b>", html)); },
         "multipart/mixed(multipart/alternative(text/plain=Hi, multipart/related(text/html=<b>, image/png=x)), "
         "image/gif=x)"},
        {::mail("alternative", {page, plain}), [&] { addImage(); },
         "multipart/alternative(text/plain=Hi, multipart/related(text/html=<p>, image/png=x))"},
        {::mail("mixed", {signedText, footer}), [&] { setBody("Bye", text); },
         "multipart/mixed(multipart/signed(text/plain=Bye, application/pgp-signature=x), text/plain=--)"},
    };
    // Loading afresh for each case keeps the edits of one from reaching the next.
    for (auto& test : cases) {
        load(test.mime);
        test.work();
        EXPECT_EQ(shape(mail->root()), test.expected);
    }
}

TEST_F(EmailEditing, TakesAlternativesAway) {
    setBody("Hi", text);
    addBody("<p>", html);
    DataBuffer calendar;
    calendar.appendStr("BEGIN:VCALENDAR");
    _qvCharset utf8;
    utf8.setByName("utf-8");
    EXPECT_TRUE(mail->addAlternativePart(createCalendarPart(calendar, "REQUEST", utf8, quiet), "text/calendar", quiet));
    StringBuffer type;
    // Index 2 is the calendar, after the plain text and the HTML.
    mail->root().getPart(2)->getHeaderField("Content-Type", type, quiet);
    EXPECT_EQ(type.view(), "text/calendar; charset=utf-8; method=\"REQUEST\"");
    mail->removeAlternative(html, quiet);
    EXPECT_EQ(shape(mail->root()), "multipart/alternative(text/plain=Hi, text/calendar=BEGIN:VCALENDAR)");
    addBody("<p>", html);
    addImage();
    // The HTML now sits in a related part with its image, and the whole of that part has to go, or
    // an image without a text would remain as an alternative.
    mail->removeAlternative(html, quiet);
    EXPECT_EQ(shape(mail->root()), "multipart/alternative(text/plain=Hi, text/calendar=BEGIN:VCALENDAR)");
    // With the files in it
    const std::string page = leaf("text/html\r\nContent-Disposition: inline; filename=a.html");
    load(
        ::mail("alternative", {leaf(text, "Hi"), ::mail("mixed", {leaf("application/pdf"), leaf(html, "<p>"), page})}));
    // The files can't stay in an alternative that has lost its text, so the mixed part moves up to
    // become the root. The page with a file name counts as a file and is kept, although its type
    // is text/html as well.
    mail->removeAlternative(html, quiet);
    EXPECT_EQ(shape(mail->root()),
              "multipart/mixed(multipart/alternative(text/plain=Hi), application/pdf=x, text/html=x)");
}

TEST_F(EmailEditing, FilesKeepTheirBytes) {
    // The content has a byte that is not valid UTF-8, lone line ends, a zero and a space before a
    // line end, which are easily lost where a file is treated as text. The length of 7 is needed
    // because of the zero. The ending in capitals must still give text/plain.
    const std::string bytes("\xC1\n\r\0 \n.", 7), path = folder + "caf\u00E9.TXT";
    // The temporary stream closes the file at the end of this statement, so its bytes are there
    // for the next call. Binary mode keeps the line ends as they are.
    std::ofstream(path, std::ios::binary) << bytes;
    StringBuffer type;
    EXPECT_TRUE(mail->addFileAttachmentX(XString(path), nullptr, &type, quiet));
    EXPECT_EQ(type.view(), "text/plain");
    EXPECT_FALSE(mail->addFileAttachmentX(XString(folder + "none"), nullptr, nullptr, quiet));
    DataBuffer mime;
    mail->getMimeDb(mime, nullptr, quiet);
    // Goes through written MIME, so that the transfer encoding is tested along with the
    // attachment.
    auto received = Email2::createFromMimeDb(mime, {}, quiet);
    const MimeMessage2* file = getAttachment(received->root(), 0);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->getBodyDb().text(), bytes);
    // The buffer still holds the type, so the check below also shows that the name replaces it.
    getFilename(*file, type, quiet);
    EXPECT_EQ(type.view(), "caf\u00E9.TXT");
}

TEST_F(EmailEditing, NamesFilesWithoutNames) {
    // A name parameter wins over Content-Location, which is taken as it stands, even as a full
    // URL. Without either, the type decides the ending, and an unknown type gets ".dat".
    const std::pair<std::string, const char*> cases[] = {
        {leaf("image/png"), "attachedFile.png"},
        {leaf("x/y"), "attachedFile.dat"},
        {leaf("x/y\r\nContent-Location: http://a.b/c.gif"), "http://a.b/c.gif"},
        {leaf("x/y; name=\"a b\"\r\nContent-Location: c.gif"), "a b"},
    };
    for (auto& [mime, expected] : cases) {
        StringBuffer name;
        MimeMessage2 part;
        part.loadMimeText(mime, false, quiet);
        getFilename(part, name, quiet);
        EXPECT_EQ(name.view(), expected);
    }
}

TEST_F(EmailEditing, BringsImagesToTheirText) {
    // Both are marked as attachments, but just the first has a Content-ID that the HTML can refer
    // to.
    const std::string shown = leaf("image/png\r\nContent-Disposition: attachment\r\nContent-ID: <1@x>"),
                      hidden = leaf("image/png\r\nContent-Disposition: attachment", "y");
    load(::mail("mixed", {leaf(html, "<img src=\"CID:1@x\">"), shown, hidden}));
    // The reference is found although it is written "CID:" in capitals. The image it names moves
    // next to the text, while the other stays behind as a file.
    mail->fixRelated(quiet);
    EXPECT_EQ(shape(mail->root()),
              "multipart/mixed(multipart/related(text/html=<img src=\"CID:1@x\">, image/png!=x), image/png!=y)");
    load(::mail("mixed", {::mail("alternative", {leaf(text, "Hi"), leaf(html, "cid:1@x")}), shown}));
    // The image has to go down into the alternative, to the HTML text. That leaves the mixed part
    // with one child, and the alternative becomes the root.
    mail->fixRelated(quiet);
    EXPECT_EQ(shape(mail->root()),
              "multipart/alternative(text/plain=Hi, multipart/related(text/html=cid:1@x, image/png!=x))");
}

TEST_F(EmailEditing, CarriesMessages) {
    setBody("Hi", text);
    mail->attachMessage(png, quiet);
    attach();
    mail->attachMessage(png, quiet);
    // The index counts attached messages alone, from 0, so with two of them 2 is out of range.
    EXPECT_FALSE(mail->removeAttachedMessage(2));
    // Index 1 is the message behind the PDF, which is not counted.
    EXPECT_TRUE(mail->removeAttachedMessage(1));
    EXPECT_EQ(shape(mail->root()), "multipart/mixed(text/plain=Hi, message/rfc822=x, application/pdf!a.pdf=x)");
    mail->removeAttachedMessages();
    // With the messages gone the PDF is attachment 0, and the second call finds nothing left to
    // drop.
    EXPECT_TRUE(mail->dropSingleAttachment(0, quiet));
    EXPECT_FALSE(mail->dropSingleAttachment(0, quiet));
    EXPECT_EQ(shape(mail->root()), "multipart/mixed(text/plain=Hi)");

    load(::mail("alternative", {leaf(text, "Hi"), ::mail("mixed", {leaf("application/pdf")})}));
    // The inner mixed part is empty after this and goes too, or it would remain as an alternative
    // with nothing to show.
    mail->dropAttachments(quiet);
    EXPECT_EQ(shape(mail->root()), "multipart/alternative(text/plain=Hi)");
}

TEST_F(EmailEditing, EmbeddedImagesBecomeRelatedItems) {
    // Equal images become one item, so three uses in the second case count as one move, and
    // "image/jpg" is corrected to "image/jpeg". A data URL that can't be read stays in the text
    // and makes the result false, but the others still move: the fourth case moves one of two. A
    // URL without its closing quote is left as it was.
    const struct {
        const char* html;
        int numMoved;
        bool success;
        const char *becomes, *types;  // "#" for an image that moved
    } cases[] = {
        {"<p>", 0, true, "<p>", ""},
        {"<img src=\"data:image/jpg;base64,eA==\"><img SRC='data:image/jpg;base64,eA=='>"
         "<i style=\"background:url(data:image/jpg;base64,eA==)\">",
         1, true, "<img src=\"#\"><img SRC='#'><i style=\"background:url(#)\">", "image/jpeg=x "},
        {"<img src=\"data:image/png;charset=utf-8;base64,eA==\"><img src=\"data:image/svg+xml;utf8,%78\">", 2, true,
         "<img src=\"#\"><img src=\"#\">", "image/png=x image/svg+xml=x "},
        {"<img src=\"data:image/png;base64,eA==\"><img src=\"data:image/svg+xml,%78\">", 1, false,
         "<img src=\"#\"><img src=\"data:image/svg+xml,%78\">", "image/png=x "},
        {"<img src=\"data:image/png;base64,eA==", 0, false, "<img src=\"data:image/png;base64,eA==", ""},
    };
    for (auto& test : cases) {
        SCOPED_TRACE(test.html);
        mail = Email2::createNewObject(quiet);
        setBody(test.html, html);
        // Has no value yet, so the function must set it even where nothing moves.
        int numMoved;
        EXPECT_EQ(moveInlineImages(*mail, numMoved, quiet), test.success);
        EXPECT_EQ(numMoved, test.numMoved);
        std::string types;
        StringBuffer becomes;
        getHtmlBody(mail->root(), becomes, quiet);
        // A null pointer past the last item ends the loop.
        for (int i = 0; MimeMessage2* item = getRelatedItem(mail->root(), i); ++i) {
            types += shape(*item) + " ";
            // The ID comes in angle brackets, and the HTML refers to it without them: "<1@x>" has
            // 5 characters, so substr(1, 3) gives "1@x". New IDs can't be known beforehand, so "#"
            // takes their place for the comparison.
            std::string_view id = item->getContentId().view();
            becomes.replaceAllOccurrences("cid:" + std::string(id.substr(1, id.size() - 2)), "#");
        }
        EXPECT_EQ(becomes.view(), test.becomes);
        EXPECT_EQ(types, test.types);
    }
}
