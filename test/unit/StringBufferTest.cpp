#include "core/StringBuffer.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/DataBuffer.h"
#include "core/PtrArray.h"
#include "core/Wildcard.h"

using namespace quarvel;

namespace {

std::string joined(const ExtPtrArraySb& parts) {
    std::string text;
    for (auto& part : parts) text.append(part->view()).append("|");
    return text;
}

}  // namespace

TEST(StringBuffer, Edits) {
    struct Case {
        const char* before;
        std::function<void(StringBuffer&)> edit;
        const char* after;
    } cases[] = {
        {"aaa", [](auto& s) { EXPECT_EQ(s.replaceAllOccurrences("aa", "b"), 1u); }, "ba"},
        {"xAbCx", [](auto& s) { s.replaceFirstOccurrence("abc", "-", true); }, "x-x"},
        {"a/b/c", [](auto& s) { s.replaceAfterLastSubstr("/", ""); }, "a/b/"},
        {"\n\r", [](auto& s) { EXPECT_EQ(s.toCRLF(), 2u); }, "\r\n\r\n"},
        {" a  \t b ", [](auto& s) { s.collapseWhitespace(); }, " a b "},
        {"É straße A-b", [](auto& s) { s.toUpperCase(); }, "É STRAßE A-B"},
        {"stra\xDF"
         "e \xF7 \xE9",
         [](auto& s) { s.toUpperLatin1(); },
         "STRA\xDF"
         "E \xF7 \xC9"},
        {"\xC9 \xD7 A", [](auto& s) { s.toLowerLatin1(); }, "\xE9 \xD7 a"},
        {"x<b>1</b>y<b>1</b>", [](auto& s) { EXPECT_EQ(s.replaceInSections("<b>", "</b>", "1", "2"), 2u); },
         "x<b>2</b>y<b>2</b>"},
        {"cat catalog a_cat cat", [](auto& s) { s.replaceAllWholeWords("cat", "dog", false); },
         "dog catalog a_cat dog"},
        {"a,b", [](auto& s) { s.setNthField(3, ',', true, false, "v"); }, "a,b,,v"},
        {"a,b,c", [](auto& s) { s.removeNthField(1, ',', true, false); }, "a,c"},
        {"abcdef", [](auto& s) { s.setString(s.pCharAt(3)); }, "def"},
        {"ab",
         [](auto& s) {
             for (int i = 0; i < 6; ++i) s.appendSb(s);
             s.truncateTo(5);
         },
         "ababa"},
        {"a\\\"b\\\\", [](auto& s) { s.removeBackslashEscapes(); }, "a\"b\\"},
    };
    for (auto& c : cases) {
        StringBuffer text(c.before);
        c.edit(text);
        EXPECT_EQ(text.view(), c.after) << c.before;
    }
}

TEST(StringBuffer, SplitsWithQuotesAndBackslashes) {
    ExtPtrArraySb parts, tokens, lines, max;
    StringBuffer("a,\"b,c\",d\\,e,").split(parts, ',', true, true);
    EXPECT_EQ(joined(parts), "a|\"b,c\"|d\\,e||");
    StringBuffer("a ,b ").tokenize(tokens, ",");
    EXPECT_EQ(joined(tokens), "a|,|b||");
    StringBuffer("a\rb\r\n\nc").splitLinesAnyBreak(lines);
    EXPECT_EQ(joined(lines), "a|b||c|");
    StringBuffer("k=v=w").splitMax(max, 2, '=', false, false);
    EXPECT_EQ(joined(max), "k|v=w|");
    StringBuffer field;
    EXPECT_TRUE(StringBuffer("a,\"b\"\"c\"").getNthField(1, ',', true, false, field));
    EXPECT_EQ(field.view(), "b\"c");
}

TEST(StringBuffer, EscapesAndUnescapes) {
    StringBuffer html("&amp;lt; &eacute; &#x4E2D;&#128512;x &nbsp;| &#150; &unknown; &#0; & &");
    html.decodeHtmlEntities();
    EXPECT_EQ(html.view(), "&lt; é 中😀x  | – &unknown; &#0; & &");
    StringBuffer xml("<a> & &copy; &laquo; &#x41;");
    xml.encodeXmlSpecialKeepEntities();
    EXPECT_EQ(xml.view(), "&lt;a&gt; &amp; &copy; &amp;laquo; &#x41;");
    StringBuffer json("\xC3\"\x01é\n");
    json.jsonEscape();
    EXPECT_EQ(json.view(), "\xC3\\\"\\u0001é\\n");
    StringBuffer plain;
    StringBuffer::appendJsonUnescaped("\\ud83d\\ude00\\q\\u00e9\\", plain);
    EXPECT_EQ(plain.view(), "😀é");
    StringBuffer form("a=b c/é%20");
    form.percentEncodeFormValue();
    EXPECT_EQ(form.view(), "a%3Db+c/%C3%A9%20");
}

TEST(StringBuffer, MatchesWildcards) {
    struct Case {
        const char *text, *pattern;
        bool caseSensitive, matches;
    } cases[] = {{"a.txt", "*.txt", true, true}, {"a.txt.bak", "*.txt", true, false},
                 {"aXbYc", "a*b*c", true, true}, {"", "**", true, true},
                 {"abc", "A*", false, true},     {"abc", "A*", true, false},
                 {"", "", true, true},           {"x", "", true, false},
                 {"ab", "ab*b", true, false}};
    for (auto& c : cases)
        EXPECT_EQ(StringBuffer(c.text).matchesWildcard(c.pattern, c.caseSensitive), c.matches) << c.pattern;
}

TEST(StringBuffer, HexRefusesWhatIsNone) {
    DataBuffer out;
    EXPECT_TRUE(StringBuffer::hexDecodeToDb("0x41:4 2", out));
    EXPECT_TRUE(StringBuffer::hexDecodeToDb("ABC", out));
    EXPECT_EQ(out.text(), "AB\x0A\xBC");
    EXPECT_FALSE(StringBuffer::hexDecodeToDb("4G", out));
}

TEST(StringBuffer, HidesJapaneseRunsInAnyNumber) {
    const std::string run = "\x1B$B$\"$$\x1B(B, ";
    StringBuffer text;
    for (int i = 0; i < 200'000; ++i) text.append(run);  // took minutes once
    const StringBuffer whole(text);
    ExtPtrArraySb runs;
    text.protectIso2022Segments(runs);
    EXPECT_EQ(runs.getSize(), 200'000);
    EXPECT_TRUE(text.beginsWith("QV_ISO2022_1;, QV_ISO2022_2;") && !text.containsChar(0x1B));
    text.restoreIso2022Segments(runs);
    EXPECT_TRUE(text.equals(whole));
}
