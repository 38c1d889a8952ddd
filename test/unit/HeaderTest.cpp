#include <gtest/gtest.h>

#include <ctime>
#include <sstream>

#include "PythonJudge.h"
#include "core/LogBase.h"
#include "header/ContentType.h"
#include "header/EmailAddress.h"
#include "header/MimeHeader.h"
#include "header/RawHeader.h"
#include "text/CharsetChoice.h"
#include "xml/api/Xml.h"

using namespace quarvel;

namespace {

MimeHeader parsed(std::string_view text, TextView clue = "", int known = 0) {
    MimeHeader header;
    LogNull log;
    header.loadMimeHeaderText(text, nullptr, known, clue, log);
    return header;
}

std::string shown(const MimeHeader& header) {
    std::string all;
    for (int i = 0; i < header.getNumFields(); ++i)
        all += (i ? "|" : "") + std::string(header.getFieldAt(i)->name().view()) + "=" +
               std::string(header.getFieldAt(i)->value().view());
    return all;
}

std::string written(const MimeHeader& header, int codePage = 0) {
    StringBuffer out;
    LogNull log;
    header.getMimeHeader(out, nullptr, codePage, false, log);
    return std::string(out.view());
}

std::string line(TextView name, TextView value, int codePage = 65001, bool email = false, bool http = false) {
    MimeHeader header;
    header.m_control.m_emailMode = email;
    header.m_control.m_httpMode = http;
    LogNull log;
    header.appendMimeField(name, value, log);
    return written(header, codePage);
}

// Keeps all that is logged.
class AllLogged : public LogBase {
public:
    AllLogged() { setVerbose(true); }
    void LogInfo(TextView text) override { all += std::string(text.view()) + "\n"; }
    void LogData(TextView tag, TextView value) override {
        LogInfo(std::string(tag.view()) + ": " + std::string(value.view()));
    }
    std::string all;
};

}  // namespace

TEST(Header, EndsWhereTheTextSaysItDoes) {
    const std::pair<std::string_view, const char*> cases[] = {
        {"A: 1\r\nB: 2\r\n\r\nC: 3", "A=1|B=2"},
        {"A: 1\nB: 2\n\nC: 3", "A=1|B=2"},
        {"A: 1\nB: 2\n\r\nC: 3", "A=1|B=2"},
        {"A: 1\r\nB: 2\r\n\rC: 3", "A=1|B=2"},
        {"A: 1\rB: 2\r\rC: 3", "A=1|B=2"},
        {"A: 1\nB: 2\n\nbody: x\r\n\r\n", "A=1|B=2"},
        {"From me Tue\nFrom : a@b\n\n", "From=a@b"},
        {"A: 1\r\nB: 2", "A=1|B=2"},
        {"\r\n\r\nA: 1", ""},
        {"From me\r\nA: 1\r\n 2\r\n\t3\r\nnone\r\n: x", "A=1 2\t3"},
        {"Content-Type: a/b\r\nX: 1\r\ncontent-type: c/d", "content-type=c/d|X=1"}};
    for (auto& [text, expected] : cases) EXPECT_EQ(shown(parsed(text)), expected) << text;
}

TEST(Header, FindsItsCodePage) {
    const struct {
        std::string_view text;
        int codePage;
        const char* expected;
        const char* clue = "";
    } cases[] = {
        {"S: plain", 0, "S=plain"},
        {"S: =?iso-8859-1?Q?J=F6rg?=", 28591, "S=Jörg"},
        {"S: J\xC3\xB6rg", 65001, "S=Jörg"},
        {"S: =?hex?Q?a?=\r\nT: J\xC3\xB6rg", 0, "S=a|T=Jörg"},
        {"S: =?iso-8859-1?Q?=E4?=\r\nT: J\xC3\xB6rg\r\nU: J\xF6rg", 28591, "S=ä|T=Jörg|U=Jörg"},
        {"S: =?us-ascii?Q?a?=\r\nT: J\xF6rg", 20127, "S=a|T=Jörg"},
        {"S: \xCF\xF0\xE8\xE2\xE5\xF2\x98 windows-1251\r\n\r\nkoi8-r", 20866, "S=оПХБЕР≤ windows-1251"},
        {"S: \xCF\xF0\xE8\xE2\xE5\xF2\r\nC: windows-1251", 1251, "S=Привет|C=windows-1251"},
        {"S: \xF0\xD2\xC9\xD7\xC5\xD4\r\n\r\ncharset=KOI8-R", 20866, "S=Привет"},
        {"S: 5 \xA4\r\nC: iso-8859-15", 28605, "S=5 €|C=iso-8859-15"},
        {"S: \xC6\xFC\xCB\xDC\r\nC: euc-jp", 51932, "S=日本|C=euc-jp"},
        {"S: \xC8\xED", 1250, "S=Čí", "windows-1250"},
        {"S: caf\xE9 cr\xE8me", 1252, "S=café crème"},
        {"S: 20\xB0", 65001, "S=20°"},
        {"S: \x1B$B$\"\x1B(B", 65001, "S=あ"},
    };
    for (auto& test : cases) {
        MimeHeader header = parsed(test.text, test.clue);
        EXPECT_EQ(header.getCodePage(), test.codePage) << test.text;
        EXPECT_EQ(shown(header), test.expected);
    }
}

TEST(Header, KeepsValuesAsTheirFieldsNeedThem) {
    const struct {
        const char *name, *value, *expected;
    } cases[] = {
        {"a <b>\"c'", "x", "a--b--c-=x"},
        {"To", "a@b,\r\n c@d", "To=a@b,\r\n c@d"},
        {"To", "a@b\r\nBcc: c@d\r\n\r\nbody", "To=a@b\r\n Bcc: c@d\r\n body"},
        {"X\r\nBcc", "1\r\nBcc: c@d", "XBcc=1Bcc: c@d"},
        {"Content-Disposition", "attachment; filename*0=\"=?utf-8?B?w7w=?=\"; filename*1=\"=?utf-8?Q?=C3=B6?=\"",
         "Content-Disposition=attachment; filename=\"üö\";"},
        {"Content-Disposition", "x; name*1=\"aaaaaaaa name*0=\"?Q?\" b\"; c",
         "Content-Disposition=x; name=\"?Q?aaaaaaaa  b\"; c"},
        {"Content-Disposition", "attachment; filename= =?utf-8?Q?a=3B_b=3D=22c?=.txt ; size=3",
         "Content-Disposition=attachment; filename= \"a; b=\\\"c.txt\"; size=3"},
        {"Content-Disposition", "attachment; filename*0=\"a\"; filename*1=\"b\"",
         "Content-Disposition=attachment; filename*0=\"a\"; filename*1=\"b\""},
    };
    LogNull log;
    for (auto& test : cases) {
        MimeHeader header;
        header.appendMimeField(test.name, test.value, log);
        EXPECT_EQ(shown(header), test.expected);
    }
    MimeHeader header;
    header.appendMimeField("X", "a b", log);
    header.replaceInValues(" ", "\r\nY: ", log);
    EXPECT_EQ(written(header), "X: aY: b");
}

TEST(Header, WritesWhatTheCodePageCanHold) {
    EXPECT_EQ(line("Subject", "Grüße", 28591), "Subject: =?iso-8859-1?Q?Gr=FC=DFe?=");
    EXPECT_EQ(line("Subject", "Grüße", 65001), "Subject: =?utf-8?B?R3LDvMOfZQ==?=");
    EXPECT_EQ(line("Subject", "Łódź", 1252), "Subject: =?iso-8859-2?Q?=A3=F3d=BC?=");
    EXPECT_EQ(line("Subject", "Привет", 1252), "Subject: =?utf-8?Q?=D0=9F=D1=80=D0=B8=D0=B2=D0=B5=D1=82?=");
    EXPECT_EQ(line("Content-Disposition", "attachment; filename=a.txt"),
              "Content-Disposition: attachment; filename=\"a.txt\"");
    EXPECT_EQ(line("Content-Type", "text/plain;  charset=\"utf-8\"; name=\"a,b;c\"; x=\"\""),
              "Content-Type: text/plain; charset=utf-8; name=\"a,b;c\"; x=\"\"");
    const char* escaped = "Content-Disposition: attachment; filename=\"\\\\\\\\host\\\\a \\\"b\\\".txt\"";
    EXPECT_EQ(written(parsed(escaped)), escaped);
    EXPECT_EQ(line("To", "=?utf-8?Q?J=C3=B6rg?= Lee <a@b>, X =?utf-8?Q?=C3=B6?= <c@d>", 65001, true),
              "To: =?utf-8?Q?J=C3=B6rg_Lee?= <a@b>, =?utf-8?Q?X_=C3=B6?= <c@d>");
    const char* extended = "Content-Disposition: attachment; filename*0*=utf-8''%C3; filename*1*=%BC.txt";
    EXPECT_EQ(written(parsed(extended)), extended);
    EXPECT_EQ(written(parsed("From: =?iso-8859-1?Q?Fr\xF6sche?= <a@b>")), "From: =?iso-8859-1?Q?Fr=F6sche?= <a@b>");
    EXPECT_EQ(line("Content-Type", "a/b; name=x-y z", 65001, false, true), "Content-Type: a/b; name=x-y z");
    EXPECT_EQ(line("Content-Location", "http://x/?a=b.c;d=e"), "Content-Location: http://x/?a=b.c;d=e");
    const std::string word(1000, 'x'), words = "12345 " + std::string(60, 'a') + " " + std::string(60, 'b');
    EXPECT_EQ(line("Authorization", word), "Authorization: " + word);
    EXPECT_TRUE(line("Subject", word).starts_with("Subject: =?utf-8?B?"));
    EXPECT_TRUE(line("Subject", word, 50220).starts_with("Subject: =?iso-2022-jp?B?"));
    for (int codePage : {37, 55000, 1200, 12000, 12001, 65000})
        EXPECT_TRUE(line("Subject", "é", codePage).starts_with("Subject: =?utf-8?")) << codePage;
    EXPECT_EQ(line("Subject", words), "Subject: 12345 " + std::string(60, 'a') + "\r\n " + std::string(60, 'b'));
    EXPECT_EQ(line("User-Agent", words), "User-Agent: " + words);
}

TEST(Header, IsReadAlikeByPython) {
    const std::string longText =
        "Größere Änderungen an den Übertragungswegen für Höhenmeter und Straßenbeläge, überall im Süden";
    const std::string program = R"(
import sys
from email import message_from_bytes, policy
for text in sys.stdin.buffer.read().split(b'\0'):
    m = message_from_bytes(text, policy=policy.default)
    people = ';'.join(a.display_name + '|' + a.addr_spec for a in (m['to'].addresses if m['to'] else ()))
    print(m['subject'], people, m.get_filename(), sep='#'))";
    const int codePages[] = {65001, 28591, 1252, 50220, 932, 20127, 20866};
    std::string input;
    std::vector<std::string> expected;
    LogNull log;
    for (bool email : {false, true}) {
        for (int codePage : codePages) {
            for (auto& subject :
                 {std::string("Plain"), longText,
                  std::string("日本語の長い件名です。") + "これは折り返されます、たぶん。" + "そしてまた続きます。"}) {
                MimeHeader header;
                header.m_control.m_emailMode = email;
                header.appendMimeField("Subject", subject, log);
                header.appendMimeField("To", "\"Müller, \\\"Jö\\\" (x)\" <j@x.de>, Ann <a@b.org>, \"日本\" <n@c.jp>",
                                       log);
                header.appendMimeField("Content-Disposition", "attachment; filename=\"Übersicht \\\"1\\\"; neu.txt\"",
                                       log);
                input += (input.empty() ? "" : std::string(1, 0)) + written(header, codePage) + "\r\n\r\n";
                expected.push_back(subject +
                                   "#Müller, \"Jö\" (x)|j@x.de;Ann|a@b.org;日本|n@c.jp#Übersicht \"1\"; neu.txt");
            }
        }
    }
    std::istringstream answers(askPython(program, input));
    std::string answer;
    for (size_t i = 0; i < expected.size(); ++i) {
        std::getline(answers, answer);
        ASSERT_EQ(answer, expected[i]) << i;
    }
}

TEST(Header, ReadsWhatPythonWrites) {
    const std::string program = R"(
import sys
from email import policy
from email.message import EmailMessage
from email.headerregistry import Address
from email.header import Header
for charset in ['utf-8', 'iso-8859-1', 'iso-2022-jp']:
    text = 'これは日本語の長い件名です。 ' * 5 if charset == 'iso-2022-jp' else 'Größere Änderungen für Höhenmeter, ' * 5
    sys.stdout.write('Subject: ' + Header(text.strip(), charset, header_name='Subject').encode(linesep='\r\n') + '\r\n\r\n\0')
m = EmailMessage(policy=policy.SMTP)
m['Subject'] = 'Größere Änderungen für Höhenmeter, ' * 5
m['To'] = [Address('Müller, Jörg', 'j', 'x.de'), Address('Ann "A" Lee', 'a', 'b.org')]
m['X'] = 'word ' * 60
sys.stdout.write(m.as_string()))";
    std::string output = askPython(program, "");
    auto repeated = [](std::string text, int count) {
        std::string all;
        for (int i = 0; i < count; ++i) all += text;
        return all.substr(0, all.find_last_not_of(' ') + 1);
    };
    const std::string german = repeated("Größere Änderungen für Höhenmeter, ", 5);
    std::vector<MimeHeader> headers;
    for (size_t at = 0; at != std::string::npos;) {
        size_t end = output.find('\0', at);
        headers.push_back(parsed(std::string_view(output).substr(at, end - at)));
        at = end == std::string::npos ? end : end + 1;
    }
    ASSERT_EQ(headers.size(), 4u);
    auto value = [&](size_t i, TextView name) { return std::string(headers[i].findField(name)->value().view()); };
    EXPECT_EQ(value(0, "Subject"), german);
    EXPECT_EQ(value(1, "Subject"), german);
    EXPECT_EQ(value(2, "Subject"), repeated("これは日本語の長い件名です。 ", 5));
    EXPECT_EQ(value(3, "Subject"), german);
    EXPECT_EQ(value(3, "X"), repeated("word ", 60));
    LogNull log;
    _qvEmailAddress::List list;
    _qvEmailAddress::parseEmailAddressList(value(3, "To"), list, 0, log);
    ASSERT_EQ(list.getSize(), 2);
    list.elementAt(0)->displayName.qbDecodeToUtf8();
    EXPECT_EQ(list.elementAt(0)->displayName.view(), "Müller, Jörg");
    EXPECT_EQ(list.elementAt(1)->displayName.view(), "Ann \"A\" Lee");
}

TEST(Header, EditsFieldsByName) {
    LogNull log;
    MimeHeader header = parsed("A: 1\r\nB: 2\r\na: 3\r\nContent-Type: multipart/mixed");
    header.collapseMultiple("A", log);
    EXPECT_EQ(shown(header), "A=1,3|B=2|Content-Type=multipart/mixed");
    header.replaceOrAddMimeField("b", " ", {}, log);
    header.replaceOrAddMimeField("C", "", {.atTop = true, .allowEmpty = true}, log);
    header.moveFieldToEnd("a");
    EXPECT_EQ(shown(header), "C=|Content-Type=multipart/mixed|A=1,3");
    StringBuffer boundary, again;
    EXPECT_TRUE(header.getAddBoundary(boundary, log));
    EXPECT_TRUE(header.getAddBoundary(again, log));
    EXPECT_EQ(boundary.view(), again.view());
    EXPECT_EQ(boundary.getSize(), 36u);
    EXPECT_TRUE(boundary.beginsWith("------------0"));
    header.keepOnlyContentFields();
    EXPECT_EQ(header.getNumFields(), 1);
    header = parsed("D: x; NAME=\"a;\\\"b\"; name=c");
    EXPECT_TRUE(header.getSubFieldUtf8("d", "name", again));
    EXPECT_EQ(again.view(), "a;\"b");
    header = parsed("Content-Disposition: x; name=\"=?utf-8?Q?a=22;_b=3D=22c?=\"");
    EXPECT_TRUE(header.getSubFieldUtf8("Content-Disposition", "name", again));
    EXPECT_EQ(again.view(), "a\"; b=\"c");
}

TEST(Header, LogsNoSecret) {
    AllLogged log;
    MimeHeader header;
    const char* text =
        "authorization: Basic c2VjcmV0\r\nProxy-Authorization : c2VjcmV0\r\nCookie: id=c2VjcmV0\r\nX: seen\r\n"
        "Authorization: Digest\r\n c2VjcmV0\r\nSET-COOKIE: id=c2VjcmV0\r\n\r\n";
    header.loadMimeHeaderText(text, nullptr, 0, "", log);
    StringBuffer out;
    header.getMimeHeader(out, nullptr, 0, false, log);
    header.getMimeHeaderHttp1("GET", nullptr, out, 0, {}, log);
    header.replaceInValues("c2", "c2", log);
    header.mergeFrom(MimeHeader(header), log);
    EXPECT_NE(log.all.find("Basic ***"), std::string::npos);
    EXPECT_NE(log.all.find("seen"), std::string::npos);
    EXPECT_EQ(log.all.find("VjcmV0"), std::string::npos) << log.all;
}

TEST(Header, OrdersHttpRequestsLikeBrowsers) {
    MimeHeader header;
    LogNull log;
    header.m_control.m_httpMode = true;
    for (auto name :
         {"X-A", "DNT", "Content-Length", "Accept", "Cookie", "Accept", "Content-Type", "User-Agent", "Expect"})
        header.appendMimeField(name, "1", log);
    auto names = [](const StringBuffer& text) {
        std::string all;
        for (std::string_view rest = text.view(); !rest.empty(); rest.remove_prefix(rest.find('\n') + 1))
            all += std::string(rest.substr(0, rest.find(':'))) + " ";
        return all;
    };
    StringBuffer out;
    header.getMimeHeaderHttp1("POST", "Cookie: x\r\n", out, 0, {.contentType = false}, log);
    EXPECT_EQ(names(out), "User-Agent Accept Accept-Encoding Cookie DNT X-A Cookie Content-Length ");
    out.clear();
    header.getMimeHeaderHttp2(out, 0, {.contentLength = true}, log);
    EXPECT_EQ(names(out), "User-Agent Accept DNT X-A Cookie Content-Type Expect ");
    out.clear();
    header.getMimeHeaderHttp3(out, 0, "", "Content-Type: t\r\n", "Content-Length: 5\r\n", true, log);
    EXPECT_EQ(names(out), "User-Agent Accept Content-Type Content-Length Cookie DNT Expect X-A ");
}

TEST(ContentType, ComesBackAsItWasRead) {
    const struct {
        const char *value, *built;
    } cases[] = {
        {"Text/Plain; charset=UTF-8; format=flowed", "text/plain; charset=utf-8; format=flowed"},
        {"text/plain; format=fixed", "text/plain; format=\"fixed\""},
        {"text/plain", "text/plain"},
        {"a/b; name=x\"y;z\".txt", "a/b; name=\"xy;z.txt\""},
        {"multipart/mixed; boundary=\"a B\"", "multipart/mixed; boundary=\"a B\""},
        {"a/b ; name = x y ;q=1", "a/b; name=\"xy\"; q=\"1\""},
        {"a/b; q=\"1\\\"2\\\\\"; r=\"open", "a/b; q=\"1\\\"2\"; r=\"open\""},
        {"a/b; name*0*=iso-8859-1'de'%FCber%20; name*1=\"100%25's\"; name*2*=%E4", "a/b; name=\"über 100%25'sä\""},
        {"a/b; micalg=\"x; y=z\"; smime-type=q", "a/b; micalg=\"x; y=z\"; smime-type=q"},
        {"a/b; name*1=\"cs.utk.edu\"; name*0=\"ftp://\"", "a/b; name=\"ftp://cs.utk.edu\""},
        {"a/b; name*=us-ascii'en-us'This%20is%20%2A%2A%2Afun%2A%2A%2A", "a/b; name=\"This is ***fun***\""},
    };
    LogNull log;
    for (auto& test : cases) {
        _qvContentType type;
        _qvCharset charset;
        StringBuffer out;
        type.parseValue(test.value, charset, log);
        type.buildValue(out, charset, false, false);
        EXPECT_EQ(out.view(), test.built);
    }
    for (bool isOff : {true, false}) {
        _qvContentType type;
        _qvCharset charset;
        StringBuffer out;
        _qvContentType::setNoFormatFlowed(isOff);
        type.parseValue("text/plain; format=flowed", charset, log);
        type.buildValue(out, charset, false, false);
        EXPECT_EQ(out.contains("flowed"), !isOff);
    }
}

TEST(RawHeader, FindsWholeNamesOnly) {
    const char* text = "Content-Type: a\r\n b\r\nX-Content: 1\r\nsubject: s";
    StringBuffer out;
    EXPECT_FALSE(findMimeHeaderField(text, "Content", out));
    EXPECT_TRUE(findMimeHeaderField(text, "content-type", out));
    EXPECT_EQ(out.view(), "a\r\n b\r\n");
    EXPECT_TRUE(findMimeHeaderField(text, "Subject", out));
    EXPECT_EQ(out.view(), "a\r\n b\r\ns");
}

// Ten times the size takes ten times as long, whatever the text is made of.
TEST(Header, TakesLongTextInItsStride) {
    const char* pieces[] = {"A: b\r\n", " c\r\n",     "Content-Type: a/b\r\nX: y\r\nContent-Type:\r\n",
                            "=?a?B? ",  "a\r",        "To: \"a\\\" <b@c>, =?x?Q?\r\n",
                            "\xE4: ",   "x*0=\"?B?;", "S: =?utf-8?Q?=C3=B6?=\r\n"};
    LogNull log;
    for (const char* piece : pieces) {
        std::string text = "To: ";
        while (text.size() < 3'000'000) text += piece;
        const clock_t start = std::clock();  // CPU time, whatever else the machine does
        written(parsed(text));
        EXPECT_LT(std::clock() - start, 8 * CLOCKS_PER_SEC) << piece;
    }
}

TEST(Header, BecomesXml) {
    LogNull log;
    MimeHeader header = parsed(
        "From: =?utf-8?Q?J=C3=B6rg?= <j@x.de>\r\nTo: a@b, \"C, D\" <c@d>\r\nCc: ,\r\nSubject: <\xC3\xBC>\r\n"
        "Content-Type: a/b; name=\"x;\\\"y\"; u*0*=z; odd\r\n1|..: v\r\n\r\n");
    Ref<ClsXml> root = ClsXml::createNewCls();
    _qvEmailAddress::List hidden;
    hidden.appendObject(_qvEmailAddress::createNewObject());
    hidden.elementAt(0)->address.setFromUtf8("e@f");
    ASSERT_TRUE(header.mimeHeaderToXml(*root, 0, &hidden, log));
    StringBuffer xml;
    root->findChildUtf8("header")->emitXmlSb(true, xml, log);
    EXPECT_EQ(xml.view().substr(xml.view().find("<header")),
              "<header><from><address><addr>j@x.de</addr><name>Jörg</name></address></from>"
              "<to><address><addr>a@b</addr><name/></address><address><addr>c@d</addr><name>C, D</name></address></to>"
              "<cc><description>,</description></cc><subject>=?utf-8?B?PMO8Pg==?=</subject>"
              "<content-type name=\"x;&quot;y\" u__ASTERISK__0__ASTERISK__=\"z\">a/b</content-type><_1_..>v</_1_..>"
              "<bcc><address><addr>e@f</addr><name/></address></bcc></header>");
}

// Whatever the text, what is written of it has as many fields, each of which begins a line, and no line is empty.
TEST(Header, WritesOnlyItsFieldsOfAnyText) {
    const std::string_view pieces[] = {"\r\n",
                                       "\n",
                                       "\r",
                                       " ",
                                       "\t",
                                       ":",
                                       "To: ",
                                       "From: ",
                                       "A",
                                       "\xE9",
                                       "\xC3\xA9",
                                       "\x1B$B",
                                       "$\"",
                                       "\x1B(B",
                                       "=?",
                                       "utf-8",
                                       "?Q?",
                                       "=0D=0A",
                                       "?b?DQpYOiB5",
                                       "?=",
                                       ";",
                                       "=",
                                       "\"",
                                       "\\",
                                       ",",
                                       "<a@b>",
                                       "@",
                                       std::string_view("\0", 1),
                                       "Content-Type: ",
                                       "Content-Disposition: ",
                                       "name*0=\"",
                                       "filename*1=",
                                       "iso-2022-jp",
                                       "koi8-r",
                                       "xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx",
                                       "Received: ",
                                       "X: "};
    uint32_t seed = 7;
    auto random = [&](size_t below) { return (seed = seed * 1103515245 + 12345, (seed >> 16) % below); };
    LogNull log;
    for (int round = 0; round < 20000; ++round) {
        std::string text;
        for (size_t i = random(40); i; --i) text += pieces[random(std::size(pieces))];
        MimeHeader header;
        header.m_control.m_emailMode = round & 1;
        header.m_control.m_httpMode = round % 8 == 7;
        header.loadMimeHeaderText(text, nullptr, 0, "", log);
        header.appendMimeField(text, text, log);
        header.appendMimeField("To", text, log);
        const int codePages[] = {0, 50220, 28591, 932, 20127};
        const std::string out = written(header, codePages[random(5)]);
        int fields = 0;
        for (size_t at = 0; at < out.size();) {
            size_t end = std::min(out.find_first_of("\r\n", at), out.size());
            ASSERT_NE(out.find_first_not_of(" \t", at), end) << text << "\n->\n" << out;
            fields += out[at] != ' ' && out[at] != '\t';
            at = end + 2;
        }
        ASSERT_EQ(fields, header.getNumFields()) << text << "\n->\n" << out;
    }
}
