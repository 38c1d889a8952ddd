#include <gtest/gtest.h>

#include <map>
#include <random>

#include "core/FileMatchingSpec.h"
#include "core/Format.h"
#include "core/HashMap.h"
#include "core/Int64Util.h"
#include "core/IntArray.h"
#include "core/ParamSet.h"
#include "core/ParseEngine.h"
#include "core/Queue.h"
#include "core/StringSeen.h"
#include "core/TextBlock.h"
#include "core/XString.h"

using namespace quarvel;

namespace {

std::string linesOf(const _qvStringTable& table) {
    StringBuffer text;
    table.toSb(text, false);
    return std::string(text.view());
}

TEST(HashMap, HoldsOneValueForEachKey) {
    _qvHashMap map;
    std::map<std::string, std::string> expected;
    std::mt19937 random(5);
    for (int i = 0; i < 20'000; ++i) {
        std::string key = std::to_string(random() % 3000), value = std::to_string(i);
        if (random() % 3) {
            EXPECT_TRUE(map.insertString(key, value));
            expected[key] = value;
        } else {
            EXPECT_EQ(map.removeKey(key), expected.erase(key) == 1);
        }
    }
    ASSERT_EQ(map.getCount(), expected.size());
    StringBuffer out;
    for (const auto& [key, value] : expected) {
        EXPECT_TRUE(map.lookupString(key, out));
        EXPECT_EQ(out.view(), value);
    }
    EXPECT_FALSE(map.lookupString("absent", out));
    EXPECT_TRUE(out.isEmpty());
    EXPECT_TRUE(map.addKey("only a key"));
    EXPECT_TRUE(map.containsKey("only a key"));
    EXPECT_FALSE(map.lookupString("only a key", out));
    EXPECT_FALSE(map.addKey(nullptr));
}

// The order is part of the exchange form.
TEST(HashMap, ListsKeysByBucketAndNewestFirst) {
    _qvHashMap map;
    for (const char* key : {"\xC3\xA9", "key", "name", "b", "a"}) map.insertString(key, "<'&\">");
    XString xml;
    map.toXml(xml);
    std::string expected = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<hashtable>\r\n";
    for (const char* key : {"a", "b", "name", "key", "\xC3\xA9"})
        expected += std::string("<e><k>") + key + "</k><v>&lt;&apos;&amp;&quot;&gt;</v></e>\r\n";
    EXPECT_EQ(xml.view(), expected + "</hashtable>\r\n");

    // Texts with one hash.
    _qvHashMap same;
    same.insertString("baaiaaiaab", "1");
    same.insertString("adaaggaada", "2");
    _qvStringTable keys;
    same.keysToStringTable(keys);
    EXPECT_EQ(linesOf(keys), "adaaggaada\nbaaiaaiaab\n");
    ExtPtrArray<StringPair> pairs;
    EXPECT_TRUE(same.toPairArray(pairs));
    StringBuffer value;
    EXPECT_TRUE(StringPair::findPairValue(pairs, "baaiaaiaab", value));
    EXPECT_TRUE(value.equals("1"));
    same.addKey("without a value");
    EXPECT_FALSE(same.toPairArray(pairs));
}

TEST(HashMap, SharesObjects) {
    struct Thing : RefCountedObject {};
    HashMapRc<Thing> map;
    auto thing = makeRef<Thing>();
    EXPECT_TRUE(map.insertRc("x", thing));
    EXPECT_EQ(map.lookupRc("x"), thing);
    EXPECT_FALSE(map.insertRc("x", nullptr));
    EXPECT_TRUE(map.insertRc("x", makeRef<Thing>()));
    EXPECT_EQ(thing->getRefCount(), 1);
}

TEST(StringSeen, ComparesTexts) {
    StringSeen seen;
    EXPECT_TRUE(seen.addString("baaiaaiaab"));
    EXPECT_FALSE(seen.addString("baaiaaiaab"));
    EXPECT_TRUE(seen.addString("adaaggaada"));
    seen.removeString("baaiaaiaab");
    EXPECT_FALSE(seen.alreadySeen("baaiaaiaab"));
    EXPECT_TRUE(seen.alreadySeen("adaaggaada"));
}

TEST(StringTable, CutsTexts) {
    const struct {
        const char *text, *entries;
    } lines[] = {{"a\n\nb", "a\n\nb\n"}, {"a\r\n", "a\n"}, {"x\r\r\n", "x\n"},
                 {"\n", "\n"},           {"", ""},         {"a\rb", "a\rb\n"}};
    for (const auto& row : lines) {
        _qvStringTable table;
        table.appendLines(row.text);
        EXPECT_EQ(linesOf(table), row.entries);
    }
    const struct {
        const char* text;
        bool quotes, escapes;
        const char* entries;
    } splits[] = {{"a,b,", false, false, "a\nb\n\n"},
                  {"", false, false, "\n"},
                  {"a,\"b,c\",d", true, false, "a\n\"b,c\"\nd\n"},
                  {"a,\"b,c\",d", false, false, "a\n\"b\nc\"\nd\n"},
                  {"a\\,b,c\\", false, true, "a\\,b\nc\\\n"}};
    for (const auto& row : splits) {
        _qvStringTable table;
        table.splitAndAppend(row.text, ',', row.quotes, row.escapes);
        EXPECT_EQ(linesOf(table), row.entries);
    }
}

TEST(StringTable, SortsFindsAndLists) {
    _qvStringTable table;
    EXPECT_FALSE(table.appendStr(false, ""));
    for (const char* text : {"c", "B", "a", "b"}) table.appendStr(true, text);
    table.sort(true, false);
    EXPECT_EQ(linesOf(table), "a\nB\nb\nc\n");
    table.sort(true, true);
    EXPECT_EQ(linesOf(table), "B\na\nb\nc\n");
    table.sort(false, true);
    EXPECT_EQ(table.findSubstring(-5, "b", false), 1);
    EXPECT_EQ(table.findSubstring(2, "b", true), -1);
    EXPECT_EQ(table.findSubstring(3, "", true), 3);
    EXPECT_EQ(table.findSubstring(4, "", true), -1);
    StringBuffer out;
    EXPECT_TRUE(table.getStrings(out, 2, 0, true));
    EXPECT_FALSE(table.getStrings(out, 4, 1, true));
    EXPECT_FALSE(table.getStringSb(4, out));
    EXPECT_TRUE(table.getStringSb(0, out));
    EXPECT_EQ(out.view(), "a\r\nB\r\nc");
}

TEST(ParamSet, KeepsParametersInOrder) {
    _qvParamSet params;
    EXPECT_TRUE(params.addQueryParams("X=1&&y&=z&a=b=c&Sp%41ce=+%zz%4", true));
    StringBuffer all;
    for (const StringPair& param : params) all.append3(param.getKey(), "=", param.getValue()), all.appendChar('|');
    EXPECT_STREQ(all.getString(), "x=1|y=|a=b=c|space= %zz%4|");
    params.addParam("x", "2", true);
    StringBuffer value;
    EXPECT_TRUE(params.getParamValue("x", value));
    params.addParam("x", "3", false);
    EXPECT_TRUE(params.getParamValue("x", value));
    EXPECT_STREQ(value.getString(), "13");
    EXPECT_EQ(params.getNumParams(), 4);
    params.sortByName(false);
    EXPECT_EQ(params.findParam("a"), 3);
}

TEST(FileMatchingSpec, SkipsWhatDoesNotMatch) {
    FileMatchingSpec spec;
    EXPECT_FALSE(spec.skipFile("a.bin"));
    spec.mustMatch.setFromUtf8(" *.txt ; *.log");
    spec.mustNotMatch.setFromUtf8("secret*");
    spec.parsePatterns();
    EXPECT_TRUE(spec.skipFile("a.bin"));
    EXPECT_FALSE(spec.skipFile("A.TXT"));
    EXPECT_TRUE(spec.skipFile("secret.txt"));
    EXPECT_FALSE(spec.skipDirectory("secret"));
}

TEST(IntArray, ReadsAndWritesLists) {
    ExtIntArray numbers;
    numbers.loadDelimited("1,-2,,3", ',');
    EXPECT_TRUE(numbers.setAt(5, 7));
    EXPECT_FALSE(numbers.setAt(-1, 7));
    numbers.addAt(5, 1);
    StringBuffer text;
    numbers.toDelimited(text, ',');
    EXPECT_STREQ(text.getString(), "1,-2,0,3,0,8");
    numbers.removeAllOf(0);
    EXPECT_EQ(numbers.findValueFrom(3, 2), 2);
    EXPECT_EQ(numbers.popLast(), 8);
    EXPECT_EQ(numbers.elementAt(3), 0);
}

TEST(ParseEngine, CapturesAndSeeks) {
    const struct {
        const char* text;
        void (*capture)(ParseEngine&, StringBuffer&);
        const char *captured, *rest;
    } cases[] = {
        {"a='x>y' b>rest", [](auto& in, auto& out) { in.captureToNextUnquotedChar('>', out); }, "a='x>y' b", ">rest"},
        {"a='x>y", [](auto& in, auto& out) { in.captureToNextUnquotedChar('>', out); }, "a='x", ">y"},
        {"\x1B$B'\x1B(B'>' >", [](auto& in, auto& out) { in.captureToNextUnquotedCharJis('>', out); },
         "\x1B$B'\x1B(B'>' ", ">"},
        {"a(b)c)d", [](auto& in, auto& out) { EXPECT_TRUE(in.captureBalanced('(', ')', 1, out)); }, "a(b)c)", "d"},
        {"a(b", [](auto& in, auto& out) { EXPECT_FALSE(in.captureBalanced('(', ')', 1, out)); }, "a(b", ""},
        {"a\\,b,c", [](auto& in, auto& out) { in.captureToNextCharEscaped(',', out); }, "a\\,b", ",c"},
        {"a\\\\;b\\", [](auto& in, auto& out) { in.captureToNextUnescapedAnyChar(",;", out); }, "a\\\\;b\\", ""},
        {"xx end yy", [](auto& in, auto&) { EXPECT_TRUE(in.seekPastNoCase("END")); }, "", " yy"},
        {"xx end yy", [](auto& in, auto& out) { EXPECT_TRUE(in.seekAndCopyNoCase("END", out)); }, "xx end", " yy"},
        {"ab;c", [](auto& in, auto&) { EXPECT_TRUE(in.seekCharBeforeStop(';', 'c')); }, "", ";c"},
        {"abc;", [](auto& in, auto&) { EXPECT_FALSE(in.seekCharBeforeStop(';', 'c')); }, "", "c;"},
        {" \t42x",
         [](auto& in, auto& out) {
             int value;
             in.skipChars(" \t");
             EXPECT_TRUE(in.captureUnsignedInt(value));
             out.appendInt(value);
         },
         "42", "x"},
    };
    for (const auto& row : cases) {
        ParseEngine in{TextView(row.text)};
        StringBuffer out;
        row.capture(in, out);
        EXPECT_STREQ(out.getString(), row.captured);
        EXPECT_EQ(in.rest(), row.rest);
        in.setString(in.rest());
        EXPECT_EQ(in.rest(), row.rest);
    }
}

TEST(Queue, GivesFirstInFirstOut) {
    _qvQueue<std::unique_ptr<int>> queue;
    queue.push(std::make_unique<int>(1));
    queue.push(std::make_unique<int>(2));
    EXPECT_EQ(*queue.pop(), 1);
    EXPECT_EQ(*queue.pop(), 2);
    EXPECT_EQ(queue.pop(), nullptr);
}

TEST(Format, WritesAndReadsByPattern) {
    StringBuffer text;
    formatToSb(text, "%w-%02w-%02wT%02w:%02w:%02wZ", 2024, 3, 5, 6, 7, 8);
    EXPECT_STREQ(text.getString(), "2024-03-05T06:07:08Z");
    text.weakClear();
    formatToSb(text, "%03d %x %X %2d %5d %3s %", -5, 255, 255u, 12345, 42, "abcdef");
    EXPECT_STREQ(text.getString(), "0-5 ff FF 12 42 abc ");
    char buffer[8];
    formatToBuf(buffer, sizeof buffer, "%s", "abcdefghij");
    EXPECT_STREQ(buffer, "abcdefg");

    int year;
    uint8_t month;
    uint32_t flags;
    EXPECT_EQ(scanString("2024-07 ab  fF", "%4d-%2b %s %x", year, month, text, flags), 4);
    EXPECT_EQ(year, 2024);
    EXPECT_EQ(month, 7);
    EXPECT_STREQ(text.getString(), "ab");
    EXPECT_EQ(flags, 255u);
    EXPECT_EQ(scanString("x12", "%d", year), 0);
}

TEST(Int64Util, FitsNumbers) {
    EXPECT_EQ(Int64Util::parseOctalField("  0000644 "), 420u);
    EXPECT_EQ(Int64Util::clampToUInt32(uint64_t(1) << 32), UINT32_MAX);
    EXPECT_EQ(Int64Util::toInt32OrZero(INT32_MIN), 0);
    EXPECT_EQ(Int64Util::toInt32OrZero(-5), -5);
    const std::pair<const char*, int64_t> numbers[] = {{" -9223372036854775808x", INT64_MIN},
                                                       {"9223372036854775808", INT64_MAX},
                                                       {"+12", 12},
                                                       {"-99999999999999999999", INT64_MIN},
                                                       {"", 0}};
    for (auto [text, value] : numbers) EXPECT_EQ(Int64Util::parseCrt(text), value) << text;
}

}  // namespace
