// Web archives become files.

#include "TempFolder.h"
#include "io/FileSys.h"
#include "mail/mht/MhtmlUnpack.h"

using namespace quarvel;

namespace {

struct Part {
    std::string fields, body;
};

std::string archive(const std::vector<Part>& parts) {
    std::string mime = "MIME-Version: 1.0\r\nContent-Type: multipart/related; boundary=x\r\n\r\n";
    for (const Part& part : parts) mime += "--x\r\n" + part.fields + "\r\n\r\n" + part.body + "\r\n";
    return mime + "--x--\r\n";
}

class MhtmlUnpackTest : public TempFolder {
protected:
    void SetUp() override {
        TempFolder::SetUp();
        unpack.unpackDir.setFromUtf8(folder + "out");
        unpack.htmlFilename.setFromUtf8("page.html");
        unpack.partsDir.setFromUtf8("parts");
    }

    bool run(const std::string& mime) {
        DataBuffer bytes;
        bytes.appendStr(mime);
        return MhtmlUnpack(unpack).unpackMime(bytes, nullptr, log);
    }
    std::string file(const std::string& name) {
        DataBuffer content;
        XString path(folder + "out/" + name);
        return content.loadFileX(path, log) ? std::string(content.text()) : "(none)";
    }

    MhtmlUnpack unpack;
};

}  // namespace

TEST_F(MhtmlUnpackTest, LeadsEveryKindOfReferenceToItsFile) {
    const std::string page = "Content-Type: text/html; charset=utf-8\r\nContent-Location: http://a.test/dir/page.html";
    const std::string meta = "<html><head><meta charset=utf-8></head><body>";
    struct {
        std::string fields, reference, becomes;
    } cases[] = {
        {"Content-Type: image/gif; name=a.gif\r\nContent-ID: <a1@x>", "<img src=\"cid:a1@x\">",
         "<img src=\"parts/a.gif\">"},
        {"Content-Type: image/gif; name=a.gif\r\nContent-ID: <a1@x>", "<img src=CID:a1%40x>", "<img src=parts/a.gif>"},
        {"Content-Type: image/gif; name=a.gif\r\nContent-ID: <a1>", "<img src='cid:a1b'>", "<img src='cid:a1b'>"},
        {"Content-Type: image/gif; name=\"a b.gif\"\r\nContent-ID: <a1>", "<img src=\"cid:a1\"><img src=cid:a1>",
         "<img src=\"parts/a b.gif\"><img src=\"parts/a b.gif\">"},
        {"Content-Type: image/gif; name=\"a b.gif\"\r\nContent-ID: <a1>", "<p style=\"background:url(cid:a1)\">",
         "<p style=\"background:url(parts/a%20b.gif)\">"},
        {"Content-Type: image/gif; name=\"a#1.gif\"\r\nContent-ID: <a1>", "<img src=\"cid:a1\">",
         "<img src=\"parts/a%231.gif\">"},
        {"Content-Type: image/gif\r\nContent-Location: http://a.test/dir/sub/b.gif?x=1&y=2",
         "<IMG SRC = \"sub/b.gif?x=1&amp;y=2\"><a href='http://a.test/dir/sub/b.gif?x=1&y=2'>",
         "<IMG SRC = \"parts/b.gif\"><a href='parts/b.gif'>"},
        {"Content-Type: image/gif\r\nContent-Location: http://a.test/c%20d.gif", "<td background=\"../c d.gif\">",
         "<td background=\"parts/c%2520d.gif\">"},
        {"Content-Type: image/gif\r\nContent-Location: file:///C:\\pics\\e.gif", "<img src=\"e.gif\">",
         "<img src=\"parts/e.gif\">"},
        {"Content-Type: image/gif; name=f.gif", "<img src=\"f.gif\"><a href=\"f.gif\">",
         "<img src=\"parts/f.gif\"><a href=\"f.gif\">"},
        {"Content-Type: image/gif; name=\"g,1 2.gif\"\r\nContent-Location: http://a.test/dir/g.gif",
         "<img srcset=\"g.gif, g.gif 2x,h.gif 3x\"><video poster=g.gif><object data='g.gif'>",
         "<img srcset=\"parts/g%2C1%202.gif, parts/g%2C1%202.gif 2x,h.gif 3x\"><video poster=\"parts/g,1 2.gif\">"
         "<object data='parts/g,1 2.gif'>"},
        {"Content-Type: image/gif\r\nContent-Location: http://a.test/dir/i.gif",
         "<p style=\"background: URL( &quot;i.gif&quot; ), url(i.gif)\"><style>@import 'i.gif';</style>",
         "<p style=\"background: URL( &quot;parts/i.gif&quot; ), url(parts/i.gif)\"><style>@import "
         "'parts/i.gif';</style>"},
    };
    for (auto& test : cases) {
        EXPECT_TRUE(run(archive({{page, meta + test.reference}, {test.fields, "bytes"}})));
        EXPECT_EQ(file("page.html"), meta + test.becomes);
    }
}

TEST_F(MhtmlUnpackTest, TellsLetterCaseApart) {
    const auto picture = [](std::string name) {
        return Part{"Content-Type: image/gif\r\nContent-Location: http://a.test/" + name, name};
    };
    EXPECT_TRUE(run(archive({{"Content-Type: text/html\r\nContent-Location: http://a.test/",
                              "<img src=\"a.gif\"><img src=\"A.gif\"><img src=\"B.gif\">"},
                             picture("A.gif"),
                             picture("a.gif"),
                             picture("b.gif")})));
    EXPECT_NE(file("page.html").find("<img src=\"parts/a.gif\"><img src=\"parts/A.gif\"><img src=\"parts/b.gif\">"),
              std::string::npos);
    EXPECT_EQ(file("parts/a.gif") + file("parts/A.gif"), "a.gifA.gif");
}

// It said where the page was.
TEST_F(MhtmlUnpackTest, FindsFilesInSpiteOfABase) {
    const Part picture{"Content-Type: image/gif\r\nContent-Location: http://a.test/dir/a.gif", "1"};
    const std::string fields = "Content-Type: text/html\r\nContent-Location: http://a.test/page.html";
    for (const char* image : {"a.gif", "b.gif"}) {
        EXPECT_TRUE(run(archive({{fields, "<base href=\"dir/\" target=x><img src=\"" + std::string(image) +
                                              "\"><a href=\"b.html\"><a href=\"#c\"><a href=\"mailto:d\">"},
                                 picture})));
        const char* const expected =
            *image == 'a' ? "<base href=\".\" target=x><img src=\"parts/a.gif\"><a href=\"http://a.test/dir/b.html\">"
                            "<a href=\"#c\"><a href=\"mailto:d\">"
                          : "<base href=\"dir/\" target=x><img src=\"b.gif\"><a href=\"b.html\">";
        EXPECT_NE(file("page.html").find(expected), std::string::npos) << file("page.html");
    }
}

// Chromium wrote it.
TEST_F(MhtmlUnpackTest, UnpacksWhatABrowserSaved) {
    ASSERT_TRUE(unpack.unpackFile("test/data/mail/chromium.mht", log));
    const std::string html = file("page.html");
    for (const char* reference : {"background=\"parts/a%2520b.gif\"", "src=\"parts/dot.gif\"", "src=\"parts/dot.png\"",
                                  "src=\"parts/frame.html\"", "href=\"parts/style.css\"", "href=\"parts/qvContent_"})
        EXPECT_NE(html.find(reference), html.npos) << reference << " is not in " << html;
    EXPECT_EQ(file("parts/dot.gif").substr(0, 6), "GIF89a");
    EXPECT_EQ(file("parts/style.css").substr(0, 17), "@charset \"utf-8\";");
    // Its frames and styles have pictures, too.
    EXPECT_NE(file("parts/frame.html").find("<img src=\"x.gif\">"), std::string::npos);
    const size_t style = html.find("parts/qvContent_");
    EXPECT_NE(file(html.substr(style, html.find('"', style) - style)).find("url(\"bg.png\")"), std::string::npos);
}

// Ours, of pages that had no address
TEST_F(MhtmlUnpackTest, UnpacksPagesWithoutAddress) {
    EXPECT_TRUE(
        run(archive({{"Content-Type: text/html\r\nContent-Location: thismessage:/dir/page.html",
                      "<img src=\"img/a b.gif\"><img src='../c.gif'>"},
                     {"Content-Type: image/gif; name=a.gif\r\nContent-Location: thismessage:/dir/img/a%20b.gif", "1"},
                     {"Content-Type: image/gif; name=c.gif\r\nContent-Location: thismessage:/c.gif", "2"}})));
    EXPECT_NE(file("page.html").find("<img src=\"parts/a.gif\"><img src='parts/c.gif'>"), std::string::npos)
        << file("page.html");
}

TEST_F(MhtmlUnpackTest, NamesEachPartOnce) {
    unpack.partsDir.clear();
    EXPECT_TRUE(run(
        archive({{"Content-Type: text/html", "<img src=cid:1><img src=cid:2><img src=cid:3>"},
                 {"Content-Type: image/gif; name=\"../page.html\"\r\nContent-ID: <1>", "1"},
                 {"Content-Type: image/gif; name=\"..\"\r\nContent-ID: <2>", "2"},
                 {"Content-Type: image/gif; name=\"" + std::string(300, 'n') + ".gif\"\r\nContent-ID: <3>", "3"}})));
    EXPECT_EQ(file("page_1.html"), "1");
    EXPECT_NE(file("page.html").find("<img src=page_1.html><img src=qvContent_"), std::string::npos);
    EXPECT_EQ(file(std::string(236, 'n') + ".gif"), "3");
}

// The page says in which charset it is, whatever the document did.
TEST_F(MhtmlUnpackTest, WritesThePageAsItSays) {
    struct {
        const char *charset, *name, *expected;
    } cases[] = {
        {"iso-8859-1", "a.gif", "\xFC<img src=parts/a.gif>"},
        {"iso-8859-1", "\xE6\x97\xA5.gif", "\xC3\xBC<img src=parts/\xE6\x97\xA5.gif>"},
        {"utf-7", "a.gif", "\xC3\xBC<img src=parts/a.gif>"},
        {"utf-16", "a.gif", "\xC3\xBC<img src=parts/a.gif>"},
    };
    for (auto& test : cases) {
        SCOPED_TRACE(test.charset);
        EXPECT_TRUE(run(archive(
            {{"Content-Type: text/html; charset=utf-8", "<html><head><meta charset=\"" + std::string(test.charset) +
                                                            "\"></head><body>\xC3\xBC<img src=cid:1></body></html>"},
             {"Content-Type: image/gif\r\nContent-ID: <1>\r\nContent-Disposition: inline; filename=\"" +
                  std::string(test.name) + "\"",
              "1"}})));
        const std::string html = file("page.html");
        EXPECT_NE(html.find(test.expected), html.npos) << html;
        const bool isUtf8 = html.find("\xC3\xBC") != html.npos;
        EXPECT_EQ(html.find("charset=utf-8") != html.npos, isUtf8) << html;
    }
}

TEST_F(MhtmlUnpackTest, DirectModeStaysInItsDirectory) {
    unpack.rewriteHtml = false;
    struct {
        const char *location, *file;
    } cases[] = {
        {"img/a.gif", "img/a.gif"},       {"thismessage:/img/B%C3%BC%20ro.gif?x", "img/B\xC3\xBC ro.gif"},
        {"/etc/a+b.gif", "etc/a+b.gif"},  {"../a.gif", nullptr},
        {"img\\..\\..\\a.gif", nullptr},  {"%2e%2e/a.gif", nullptr},
        {"http://a.test/a.gif", nullptr}, {"", nullptr},
        {"./page.html", nullptr},
    };
    for (auto& test : cases) {
        SCOPED_TRACE(test.location);
        EXPECT_EQ(run(archive({{"Content-Type: text/html; charset=iso-8859-1", "\xFC<img src=x.gif>"},
                               {"Content-Type: image/gif\r\nContent-Location: " + std::string(test.location), "1"}})),
                  test.file != nullptr);
        if (test.file) {
            EXPECT_EQ(file(test.file), "1");
        }
        EXPECT_EQ(file("../a.gif"), "(none)");
        EXPECT_EQ(file("page.html"), "\xFC<img src=x.gif>");
    }
}

// A page with as many references as it can hold takes a moment, not hours.
TEST_F(MhtmlUnpackTest, TakesTimeInProportion) {
    for (std::string piece : {"src=", "src=\"", "src='src=\"", "cid:", "background = cid:a.b.c ", "=", "srcset=\"a, ",
                              "url(", "url(&quot;", "url(\"'", "@import '"}) {
        std::string page;
        while (page.size() < 1000000) page += piece;
        std::vector<Part> parts{{"Content-Type: text/html", page}};
        for (int i = 0; i < 300; ++i) parts.push_back({"Content-Type: image/gif; name=a.gif\r\nContent-ID: <a>", "1"});
        EXPECT_TRUE(run(archive(parts)));
    }
}
