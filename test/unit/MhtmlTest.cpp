// Pages and all that belongs to them come into one document.

#include <map>

#include "TempFolder.h"
#include "core/LogBase.h"
#include "mail/mht/Mhtml.h"
#include "mail/mime/MimeMessage2.h"

using namespace quarvel;

namespace {

const std::string png = "\x89PNG\r\n\x1A\n...", site = "http://a.test/d/";

// A site in memory. A name that ends in "*" stands for all that begin so.
class Site : public CaptureSource {
public:
    std::map<std::string, std::string> files;
    // Every URL that was requested, in order, including those without an answer. The tests count
    // requests with it.
    std::vector<std::string> asked;

    bool fetch(TextView url, bool, Answer& out, LogBase&) override {
        asked.emplace_back(url.view());
        for (auto& [name, content] : files) {
            const bool isStart = name.ends_with('*');
            if (isStart ? !asked.back().starts_with(name.substr(0, name.size() - 1)) : asked.back() != name) continue;
            // A copy, because the numbers are put into the answer and the stored text has to keep
            // its "#" for the next request.
            std::string text = content;
            // "#" is a number that is new each time.
            for (size_t at; isStart && (at = text.find('#')) != text.npos;)
                text.replace(at, 1, std::to_string(asked.size()));
            return out.bytes.appendStr(text);
        }
        return false;
    }
};

class MhtmlTest : public TempFolder {
protected:
    MhtmlTest() { source.files[site + "*.png"] = png; }

    // Serves the HTML as p.html and captures it from there. A test must set source.files before
    // this, as an assignment afterwards would remove the page. The "#f" has to be gone when the
    // page is fetched, since the names are compared in full.
    std::string capture(const std::string& html) {
        source.files[site + "p.html"] = html;
        return read([&](Mhtml& mhtml, StringBuffer& out) { return mhtml.convertUrl(site + "p.html#f", out, log); });
    }
    // Converts HTML that is given directly. `base` is the folder or URL to which relative names
    // belong.
    std::string convert(const std::string& html, const std::string& base = "") {
        return read([&](Mhtml& mhtml, StringBuffer& out) { return mhtml.convertHtml(html, base, out, log); });
    }

    // The page as it stands in the document; the document itself stays in `root`.
    template <class Make>
    std::string read(Make make) {
        // A new converter for each call, so nothing is remembered between cases. It takes the
        // settings as they stand now, which is why tests change them before they convert.
        Mhtml mhtml(settings, source);
        StringBuffer out;
        root = MimeMessage2::createNewObject();
        if (!make(mhtml, out) || !root->loadMimeText(out, false, log)) return "(failed)";
        // A page with nothing attached is the whole document. Otherwise the page is the first
        // part.
        MimeMessage2* page = root->getNumParts() ? root->getPart(0) : root.get();
        return std::string(page->getBodyDb().text());
    }
    // The Content-Location of the parts after the page, from the last conversion. A part without
    // that field adds nothing, so the result is empty when the parts have only ids.
    std::string locations() {
        std::string all;
        for (int i = 1; i < root->getNumParts(); ++i) {
            StringBuffer location;
            root->getPart(i)->getHeaderField("Content-Location", location, log);
            all.append(all.empty() ? "" : " ").append(location.view());
        }
        return all;
    }

    Site source;
    CaptureSettings settings;
    LogNull log;
    MimeMessage2::Part root;
};

struct Case {
    std::string html, result, parts;
};

}  // namespace

TEST_F(MhtmlTest, ReferencesLeadToParts) {
    source.files = {{site + "a.png", png},
                    {site + "b.png", png},
                    {"http://a.test/c.png", png},
                    {"http://b.test/t.php?src=http://c&x=1", png},
                    {site + "f.html", "<img src=a.png>"},
                    {site + "s.js", "x"}};
    for (const Case& each : std::vector<Case>{
             {"<IMG SRC=a.png srcset='b.png 2x'><img src='a.png#x'>",
              "<IMG SRC=\"http://a.test/d/a.png\"><img src=\"http://a.test/d/a.png\">", "http://a.test/d/a.png"},
             {"<img src=..\\c.png><img src='//b.test/t.php?src=http://c&amp;x=1'>",
              "<img src=\"http://a.test/c.png\"><img src=\"http://b.test/t.php?src=http://c&amp;x=1\">",
              "http://a.test/c.png http://b.test/t.php?src=http://c&x=1"},
             {"<img src=gone.png><img src=data:x><img src=file:///etc/passwd><img src='\\'><img alt='>'>",
              "<img src=\"http://a.test/d/gone.png\"><img src=data:x><img src=file:///etc/passwd><img alt='>'>", ""},
             {"<base href='/'><img src=c.png>", "<base href='/'><img src=\"http://a.test/c.png\">",
              "http://a.test/c.png"},
             {"<video><source src=v></video><picture><source srcset=b.png><img src=a.png></picture>",
              "<video><source src=v></video><picture><img src=\"http://a.test/d/a.png\"></picture>",
              "http://a.test/d/a.png"},
             {"<iframe src=f.html></iframe>", "<iframe src=\"http://a.test/d/f.html\"></iframe>",
              "http://a.test/d/a.png http://a.test/d/f.html"},
             {"<a href=x#y>1</a><a href='#z'>2</a><a href='mailto:a@b.c'>3</a><a href='javascript:f()'>4</a>",
              "<a href=\"http://a.test/d/x#y\">1</a><a href='#z'>2</a><a href='mailto:a@b.c'>3</a>"
              "<a href='javascript:f()'>4</a>",
              ""},
             {"<script src=s.js></script><script>if (a<b) '<img src=a.png>'</script>",
              "<script src=\"http://a.test/d/s.js\"></script><script>if (a<b) '<img src=a.png>'</script>",
              "http://a.test/d/s.js"},
             {"<a onmouseover=\"i.src='a.png';x('b')\">", "<a onmouseover=\"i.src='http://a.test/d/a.png';x('b')\">",
              "http://a.test/d/a.png"},
             {"<td background=a.png>", "<td background=\"http://a.test/d/a.png\">", "http://a.test/d/a.png"},
             {"<!-- <img src=a.png> --><!--[if x]><img src=a.png><![endif]--><meta http-equiv=Content-Security-Policy>",
              "<!--[if x]><img src=\"http://a.test/d/a.png\"><![endif]-->", "http://a.test/d/a.png"},
         }) {
        // The capture has to come first, because it fills the `root` that locations() reads.
        EXPECT_EQ(capture(each.html), each.result);
        EXPECT_EQ(locations(), each.parts) << each.html;
    }
    EXPECT_EQ(root->getContentType().view(), "multipart/related");
}

TEST_F(MhtmlTest, StyleSheetsComeIntoThePage) {
    source.files = {{site + "c/s.css", "@import 't.css' print;@IMPORT url(t.css);b{background:#fff url( '../a.png' )}"},
                    {site + "c/t.css", "i{background: url(u.png)}/* url(a) */</style>"},
                    {site + "a.png", png},
                    {site + "c/u.png", png}};
    settings.useCids = false;
    // The first import is wrapped in "@media print", and the second import of the same sheet adds
    // nothing. References count from the sheet that holds them, so u.png is looked for in c/ and
    // "../a.png" beside the page. A string or a comment that looks like a reference stays as it
    // is. The "</style>" in t.css has to go, as it would end the element early. The print sheet x
    // and gone.css can't be fetched and leave no trace.
    EXPECT_EQ(capture("<link REL=stylesheet href=c/s.css media=Screen><link rel=stylesheet href=x media=print>"
                      "<style>@import \"gone.css\";p{background-image:url(a.png);content:\"url(a.png)\"}</style>"),
              "\n<style type=\"text/css\" media=\"screen\">\n<!--\n@media print {\n"
              "i{background:url(http://a.test/d/c/u.png)}/* url(a) */\n}\nb{background:#fff url(http://a.test/d/a.png)}"
              "\n-->\n</style>\n<style>p{background-image:url(http://a.test/d/a.png);content:\"url(a.png)\"}</style>");
    EXPECT_EQ(locations(), "http://a.test/d/c/u.png http://a.test/d/a.png");

    settings.styleSheets = {StringBuffer(site + "c/t.css")};
    // A sheet from the settings is put at the end of the head, even if the page has no style of
    // its own.
    EXPECT_NE(capture("<head></head>").find("</style>\n</head>"), std::string::npos);

    // What is taken out of a sheet doesn't let the rest become the element's end.
    settings.styleSheets.clear();
    for (const char* css : {"</sty</style>le><img>", "</sty@import 'gone';le><img>", "<<style>/style><img>"}) {
        source.files[site + "x.css"] = css;
        const std::string page = capture("<link rel=stylesheet href=x.css>");
        // Taking "</style>" out of "</sty</style>le><img>" once would leave another "</style>"
        // before the image. The image has to stand before the first end tag, which shows that it
        // is still inside the element.
        EXPECT_GT(page.find("</style"), page.find("<img>")) << page;
    }
}

TEST_F(MhtmlTest, PagesWithoutEndComeToAnEnd) {
    // Each answer names two further addresses that were never asked for: if it is the second
    // request, "f2" and "f2a". Following them all would double the work at every level and never
    // finish.
    source.files = {{site + "f*", "<iframe src=f#></iframe><iframe src=f#a></iframe>"},
                    {site + "s*", "@import 's#a';@import 's#b';"}};
    EXPECT_NE(capture("<iframe src=f></iframe><style>@import 's';</style>"), "(failed)");
    EXPECT_LT(source.asked.size(), 1000u);
    source.files = {{site + "i*", "x"}};
    std::string many;
    for (int i = 0; i < 10'500; ++i) many += "<img src=i" + std::to_string(i) + ">";
    source.asked.clear();
    capture(many);
    // The page itself and 10,000 pictures. The remaining 500 are no longer requested.
    EXPECT_EQ(source.asked.size(), 10'001u);
    // Each of these ends nowhere.
    for (const char* piece : {"<script>", "<style>", "<!--", "<a b='", "<iframe>", "<style>@import '"})
        for (settings.isMht = false; !settings.isMht; settings.isMht = true) {
            std::string page;
            // For "<script>" this makes 800,000 characters with 100,000 beginnings. Looking for
            // the end from each of them up to the end of the page would take far too long.
            for (int i = 0; i < 100'000; ++i) page += piece;
            EXPECT_NE(capture(page), "(failed)");
        }
}

TEST_F(MhtmlTest, MailsHaveNoScripts) {
    settings.isMht = false;
    // For a mail, scripts and handlers such as onclick go, and so do the frame with its content
    // and the image without a source. The content of noscript is kept, and a javascript: link
    // leads to "#".
    const std::string page = capture(
        "<p onclick=a() onLoad='b()'>x<script>y</script><noscript>z</noscript><iframe src=a>b</iframe><img>"
        "<a href='javascript:c()'>d</a>");
    EXPECT_EQ(page, "<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.0 Transitional//EN\"><p>xz<a href=\"#\">d</a>");
    EXPECT_TRUE(root->header().hasField("Date"));
    settings.isMht = true;
    settings.preferScripts = false;
    // An MHT document treats scripts the same way once they aren't preferred, but gets no DOCTYPE
    // in front.
    EXPECT_EQ(capture("<script>y</script><noscript>z</noscript>"), "z");
}

TEST_F(MhtmlTest, ContentIdsAreForWhatIsThere) {
    settings.useCids = true;
    // no.png exists in the source, so it is this pattern alone that keeps it out of the document.
    settings.excludedImages = {StringBuffer("*no*")};
    source.files = {{site + "a.png", png}, {site + "f.html", "<img src=a.png>"}, {site + "no.png", png}};
    const std::string page = capture("<img src=a.png><img src=gone.png><img src=no.png><iframe src=f.html></iframe>");
    ASSERT_EQ(root->getNumParts(), 3);
    // Builds the quoted reference from the id of the part, as ids aren't known beforehand.
    auto id = [&](int part) { return "\"cid:" + std::string(root->getPart(part)->getBareContentId()) + "\""; };
    // What has no part keeps its URL, because a cid: reference would lead nowhere.
    EXPECT_EQ(page, "<img src=" + id(1) +
                        "><img src=\"http://a.test/d/gone.png\"><img src=\"http://a.test/d/no.png\">"
                        "<iframe src=" +
                        id(2) + "></iframe>");
    // The frame refers to the same part as the page. a.png is stored once, which is also why there
    // are three parts and not four.
    EXPECT_EQ(root->getPart(2)->getBodyDb().text(), "<img src=" + id(1) + ">");
    EXPECT_EQ(locations(), "");
}

TEST_F(MhtmlTest, PagesOfTheApplicationNameFiles) {
    auto write = [&](const std::string& name, const std::string& text) {
        DataBuffer bytes;
        bytes.appendStr(text);
        ASSERT_TRUE(bytes.saveToFileUtf8(folder + name, log));
    };
    write("a b.png", png);
    // 0xFC alone isn't valid UTF-8. It is "ü" in iso-8859-1 and has to arrive as C3 BC. The file
    // also includes itself, so the conversion can only return if includes stop at some depth.
    write("i.txt", "<i>\xFC</i><!--#include file=\"i.txt\"-->");
    EXPECT_EQ(convert("<meta charset=utf-8><img src=a%20b.png><img src=./a%20b.png?v><img src=gone.png>", folder),
              "<meta charset=utf-8><img src=a%20b.png><img src=./a%20b.png?v><img src=gone.png>");
    // "%20" is decoded and "?v" is dropped to find the file "a b.png". The location keeps both, so
    // that it matches the reference in the page, and the one file becomes two parts.
    EXPECT_EQ(locations(), "thismessage:/a%20b.png thismessage:/a%20b.png?v");
    write("p.html", "<!--#include file=\"i.txt\"--><!--#include file=\"no\"-->");
    const std::string page =
        read([&](Mhtml& mhtml, StringBuffer& out) { return mhtml.convertFile(folder + "p.html", "", out, log); });
    // The second "<i>" shows that the include inside the included file was followed as well.
    EXPECT_TRUE(page.starts_with("<i>\xC3\xBC</i><i>")) << page;

    // What comes from the web doesn't, nor does its style sheet.
    source.files = {{"http://a.test/s.css", "b{background:url(file://" + folder + "a%20b.png)}"}};
    // The sheet from the web names "a b.png", which does exist in the folder. That there are no
    // parts therefore means that the reference was refused, not that the file was missing.
    convert("<img src='http://a.test/x'><link rel=stylesheet href=http://a.test/s.css>", folder);
    EXPECT_EQ(root->getNumParts(), 0);
}

TEST_F(MhtmlTest, ThePageSaysItsCharset) {
    EXPECT_NE(convert("<p>\xC3\xBC").find("charset=utf-8"), std::string::npos);
    // C3 BC is "ü", which iso-8859-1 has, so the charset that the page names is kept.
    convert("<meta charset=iso-8859-1>\xC3\xBC");
    EXPECT_STREQ(root->getCharsetName(), "iso-8859-1");
    // E2 86 92 is an arrow, which iso-8859-1 lacks. The page changes to utf-8, and its meta tag
    // must no longer name the old charset, or a browser would misread the text.
    const std::string page = convert("<meta charset=iso-8859-1>\xE2\x86\x92");
    EXPECT_STREQ(root->getCharsetName(), "utf-8");
    EXPECT_EQ(page.find("iso-8859-1"), std::string::npos);
    EXPECT_NE(page.find("\xE2\x86\x92"), std::string::npos);
}
