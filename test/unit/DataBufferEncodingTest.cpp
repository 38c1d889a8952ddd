#include <gtest/gtest.h>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/XString.h"

using namespace quarvel;
using namespace std::string_view_literals;

namespace {

DataBuffer bufferOf(std::string_view text) {
    DataBuffer data;
    data.appendStr(text);
    return data;
}

TEST(DataBufferEncoding, EncodesAndDecodesByName) {
    const struct {
        const char* name;
        std::string_view bytes, text;
        bool decodes = true;
    } cases[] = {
        {"BASE64", "abc", "YWJj"},
        {"base64url", "\xFB\xFF", "-_8"},
        {"modBase64", "\xFB\xFF", "-_8="},
        {"fingerprint", "\xAB\xCD", "ab:cd"},
        {" hex ", "\xAB\xCD", "ABCD"},
        {"hex-lower", "\xAB\xCD", "abcd"},
        {"declist", "\xAB\xCD", "171,205"},
        {"decimal", "\1\0"sv, "256"},
        {"base32", "abc", "MFRGG==="},
        {"base58", "\0\0\0\1"sv, "1112"},
        {"ascii85", "\0\0\0\0"sv, "z"},
        {"url", "a b,c", "a%20b,c"},
        {"url_rfc3986", "a b,c", "a%20b%2Cc"},
        {"json", "a\n\"", "a\\n\\\""},
        {"eda", "AB", "91M"},
        {"b", "\xC3\xA9", "=?utf-8?B?w6k=?="},
        {"uu", "abc", "begin 644 file.dat\r\n#86)C\r\n`\r\nend\r\n"},
        {"qp-20", "0123456789012345678901234", "0123456789012345678=\r\n901234", false},
        {"ansi", "abc", "abc"},
    };
    for (const auto& row : cases) {
        StringBuffer out;
        EXPECT_TRUE(DataBuffer::encodeByName(row.name, row.bytes.data(), row.bytes.size(), out)) << row.name;
        EXPECT_EQ(out.view(), row.text) << row.name;
        if (!row.decodes) continue;
        DataBuffer back = bufferOf("kept ");
        EXPECT_TRUE(back.appendEncoded(row.text, row.name)) << row.name;
        EXPECT_EQ(back.text().substr(5), row.bytes) << row.name;
    }
    StringBuffer out("old");
    EXPECT_FALSE(DataBuffer::encodeByName("no such name", "a", 1, out));
    EXPECT_TRUE(out.isEmpty());
    DataBuffer data;
    EXPECT_FALSE(data.appendEncoded("abc", "no such name"));
    EXPECT_FALSE(data.appendEncoded("4x", "hex"));
    EXPECT_TRUE(data.appendEncoded("\xC3\xA9", "ISO-8859-1"));
    EXPECT_EQ(data.text(), "\xE9");
}

TEST(DataBufferEncoding, MakesXmlUtf8) {
    const struct {
        std::string_view from, to;
    } cases[] = {
        {"<?xml version='1.0' encoding = \"ISO-8859-1\" ?><a>\xE9</a>",
         "<?xml version='1.0' encoding = \"ISO-8859-1\" ?><a>\xC3\xA9</a>"},
        {"<?xml encoding='utf-16'?><a/>", "<?xml encoding='utf-16'?><a/>"},
        {"<?xml encoding='utf-32'?><a/>", "<?xml encoding='utf-32'?><a/>"},
        {"<?xml encoding='utf-7'?><!--+AC0ALQA+-<a/>-->", "<?xml encoding='utf-7'?><!--+AC0ALQA+-<a/>-->"},
        {"<?xml encoding='ibm500'?><a/>", "<?xml encoding='ibm500'?><a/>"},
        {"\xEF\xBB\xBF<a/>", "<a/>"},
        {"\xFF\xFE<\0a\0/\0>\0"sv, "<a/>"},
        {"\0<\0a\0/\0>"sv, "<a/>"},
        {"<\0\0\0a\0\0\0/\0\0\0>\0\0\0"sv, "<a/>"},
        {"\0\0\xFE\xFF\0\0\0<\0\0\0a"sv, "<a"},
        {"<a>\xE9</a>", "<a>\xE9</a>"},
        {"<!--<?xml encoding='ISO-8859-1'?>--><a>\xC3\xA9</a>", "<!--<?xml encoding='ISO-8859-1'?>--><a>\xC3\xA9</a>"},
    };
    LogNull log;
    for (const auto& row : cases) {
        DataBuffer data = bufferOf(row.from);
        EXPECT_TRUE(data.convertXmlToUtf8(log));
        EXPECT_EQ(data.text(), row.to);
    }
    EXPECT_FALSE(DataBuffer().convertXmlToUtf8(log));
}

TEST(DataBufferEncoding, TellsUtf8FromADeclaredCharset) {
    DataBuffer japanese = bufferOf("\x83\x65\x83\x58\x83\x67");  // Shift_JIS
    EXPECT_FALSE(japanese.looksLikeUtf8NotCodePage(932));
    EXPECT_FALSE(bufferOf("caf\xC3\xA9").looksLikeUtf8NotCodePage(28591));
    EXPECT_TRUE(bufferOf("caf\xC3\xA9").looksLikeUtf8NotCodePage(20127));
    XString text;
    EXPECT_TRUE(japanese.decodeToXString("shift_jis", text));
    EXPECT_STREQ(text.getUtf8(), "\xE3\x83\x86\xE3\x82\xB9\xE3\x83\x88");
}

}  // namespace
