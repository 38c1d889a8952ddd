#include <gtest/gtest.h>

#include "core/LogBase.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"
#include "text/Punycode.h"
#include "text/Utf7.h"
#include "text/Uuencode.h"

using namespace quarvel;

namespace {

DataBuffer data(std::string_view text) {
    DataBuffer bytes;
    bytes.appendStr(text);
    return bytes;
}

std::string encoded(const char* mode, const DataBuffer& bytes) {
    _clsEncode encode;
    encode.put_EncodingMode(mode);
    XString out;
    LogNull log;
    return encode.encodeBinary(bytes, out, false, log) ? std::string(out.view()) : "failed";
}

std::string decoded(const char* mode, std::string_view text) {
    _clsEncode encode;
    encode.put_EncodingMode(mode);
    DataBuffer out;
    LogNull log;
    return encode.decodeString(XString(text), out, false, log) ? std::string(out.text()) : "failed";
}

std::string words(std::string_view text) {
    StringBuffer out(text);
    LogNull log;
    ContentCoding::QB_DecodeToUtf8(out, log);
    return std::string(out.view());
}

}  // namespace

TEST(TextEncoding, KnownAnswers) {
    struct Case {
        const char *mode, *text, *encoded;
    } cases[] = {
        {"base64", "foobar", "Zm9vYmFy"},
        {"Base-64", "fooba", "Zm9vYmE="},
        {"base64url", "\xFB\xFF", "-_8"},
        {"modBase64", "\xFB\xFF", "-_8="},
        {"base32", "fooba", "MZXW6YTB"},
        {"base32", "foob", "MZXW6YQ="},
        {"base58", "Hello World!", "2NEpo7TZRRrLZSi2U"},
        {"ascii85", "hello world", "BOu!rD]j7BEbo7"},
        {"eda", "AB", "91M"},
        {"eda", "A", "1M"},
        {"hex", "\x01\xAB", "01AB"},
        {"fingerprint", "\x01\xAB", "01:ab"},
        {"declist", "\x01\xAB", "1,171"},
        {"decimal", "\x01\xAB", "427"},
        {"url", "a b,é", "a%20b%2C%C3%A9"},
        {"url_rfc1738", "a b,(", "a%20b,("},
        {"qp", "a=\xC3\xA9 \r\n.From \r\n--b", "a=3D=C3=A9=20\r\n=2EFrom=20\r\n=2D-b"},
        {"q", "é a,", "=?utf-8?Q?=C3=A9_a=2C?="},
        {"b", "é", "=?utf-8?B?w6k=?="},
        {"json", "a\"\n", "a\\\"\\n"},
        {"uu", "Cat", "begin 644 file.dat\r\n#0V%T\r\n`\r\nend\r\n"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(encoded(c.mode, data(c.text)), c.encoded) << c.mode;
        EXPECT_EQ(decoded(c.mode, c.encoded), c.text) << c.mode;
    }
    EXPECT_EQ(decoded("base64", "Q U\r\nJ*D.=="), "ABC");
    EXPECT_EQ(decoded("base32", "mzxw 6yq"), "foob");
    EXPECT_EQ(decoded("url", "100%+%2g%41"), "100% %2gA");
    EXPECT_EQ(decoded("declist", "1,2,300"), "failed");
    EXPECT_EQ(decoded("hex", "4G"), "failed");
    EXPECT_EQ(decoded("base58", "0"), "failed");
    EXPECT_TRUE(ContentCoding::isBase64Text("Zm9v\r\n YmE="));
    EXPECT_FALSE(ContentCoding::isBase64Text({"Zm\0v", 4}));
    DataBuffer lines;
    ContentCoding::decodeQuotedPrintable("a \nb=\r\nc\r\n", lines, true);
    EXPECT_EQ(lines.text(), "a\nbc\r\n");
}

TEST(TextEncoding, RoundTripsOfAnyLength) {
    DataBuffer bytes;
    uint32_t seed = 1;
    for (int length = 0; length < 300; ++length) {
        for (const char* mode : {"base64", "base64_mime", "base64url", "hex", "base32", "base58", "ascii85", "eda",
                                 "qp", "uu", "decimal"}) {
            if (length == 0 && (!strcmp(mode, "decimal") || !strcmp(mode, "uu") || !strcmp(mode, "qp"))) continue;
            EXPECT_EQ(decoded(mode, encoded(mode, bytes)), std::string(bytes.text())) << mode << length;
        }
        bytes.appendChar(uint8_t((seed = seed * 1103515245 + 12345) >> 16) | (length == 0));
    }
}

TEST(TextEncoding, HeaderWords) {
    struct Case {
        const char *text, *plain;
    } cases[] = {
        {"=?ISO-8859-1?Q?a?=", "a"},
        {"=?ISO-8859-1?Q?a?= b", "a b"},
        {"=?ISO-8859-1?Q?a?=  =?ISO-8859-1?Q?b?=", "ab"},
        {"=?ISO-8859-1?Q?a_b?=", "a b"},
        {"x =?utf-8?B?w6k=?= y", "x é y"},
        {"=?utf-8?B?ww==?= =?UTF-8?B?qQ==?=", "é"},
        {"=?iso-2022-jp?B?GyRCJCIbKEI=?=", "あ"},
        {"=?x-none?Q?Gr=FC=DFe?=", "Grüße"},
        {"=?x-none?B?w6k=?=", "é"},
        {"=?iso-8859-1?Q?Fr\xC3\xB6sch=E4?= =?utf-8?Q?\xC3\x96l=C3=A4?=", "FröschäÖlä"},
        {"a =?b and =?utf-8?Q?cut", "a =?b and =?utf-8?Q?cut"},
    };
    for (auto& c : cases) EXPECT_EQ(words(c.text), c.plain);

    StringBuffer folded;
    LogNull log;
    std::string text = std::string(99, 'a') + "é漢字";
    ContentCoding().encodeRfc2047QFolded(text.data(), text.size(), true, 65001, "utf-8", folded, log);
    EXPECT_TRUE(folded.contains("?=\r\n =?utf-8?Q?"));
    EXPECT_EQ(words(folded.view()), text);

    // What cannot be cut is not lost, and no line end gets through.
    folded.clear();
    ContentCoding().encodeRfc2047BFolded(text.data(), text.size(), true, 709, "asmo-449", folded, log);
    EXPECT_EQ(words(folded.view()), text);
    for (int codePage : {0, 50220}) {
        folded.clear();
        ContentCoding().encodeRfc2047BFolded("\r\n", 2, false, codePage, "iso-2022-jp", folded, log);
        EXPECT_FALSE(folded.contains("\n"));
    }

    StringBuffer value, charset;
    ContentCoding::decodeStarEncoded("us-ascii'en-us'This%20is%20%2A%2A%2Afun%2A%2A%2A", nullptr, value, charset, log);
    EXPECT_EQ(value.view(), "This is ***fun***");
    EXPECT_EQ(charset.view(), "us-ascii");
}

TEST(TextEncoding, FilesInText) {
    const std::string one = encoded("uu", data("first"));
    const std::string prose[] = {"We\r\nbegin 644 tests today.\r\nAll is well.\r\nend\r\n", "and begin 644 b\n",
                                 "begin 644 cut\n%9FER\n`\nend"};
    std::vector<Uu::File> files;
    StringBuffer rest;
    EXPECT_EQ(Uu::uuDecodeAll(prose[0] + one + prose[1] + one + prose[2], files, rest), 2);
    for (auto& file : files) {
        EXPECT_EQ(file.name, "file.dat");
        EXPECT_EQ(file.data.text(), "first");
    }
    EXPECT_EQ(rest.view(), prose[0] + prose[1] + prose[2]);
    // Three zeros, and a line that lost its blanks
    EXPECT_EQ(Uu::uuDecodeAll("begin 600 x\n#\n\nend\n", files, rest), 1);
    EXPECT_EQ(files.back().data.text(), std::string_view("\0\0\0", 3));
    // Ten times the text takes ten times as long.
    std::string many;
    while (many.size() < 4'000'000) many += "begin 644 a\n";
    rest.clear();
    EXPECT_EQ(Uu::uuDecodeAll(many, files, rest), 0);
    EXPECT_EQ(rest.view(), many);
}

TEST(TextEncoding, Punycode) {
    struct Case {
        const char *text, *encoded;
    } cases[] = {{"bücher", "bcher-kva"},
                 {"他们为什么不说中文", "ihqwcrb4cv8a8dqg056pqjye"},
                 {"Pročprostěnemluvíčesky", "Proprostnemluvesky-uyb24dma41a"},
                 {"3年B組金八先生", "3B-ww4c5e180e575a65lsy2b"},
                 {"abc", "abc-"}};
    for (auto& c : cases) {
        XString out, back;
        EXPECT_TRUE(punycodeEncode(c.text, out));
        EXPECT_EQ(out.view(), c.encoded);
        EXPECT_TRUE(punycodeDecode(out, back));
        EXPECT_EQ(back.view(), c.text);
    }
    XString out;
    EXPECT_FALSE(punycodeDecode("a-b!", out));
    EXPECT_FALSE(punycodeDecode("a-9", out));
}

// RFC 3501, section 5.1.3
TEST(TextEncoding, MailboxNames) {
    for (auto [name, encoded] : {std::pair("~peter/mail/台北/日本語", "~peter/mail/&U,BTFw-/&ZeVnLIqe-"),
                                 std::pair("a&b\r\n", "a&-b&AA0ACg-")}) {
        DataBuffer utf16, out, back;
        XString(name).getUtf16Db(false, utf16);
        EXPECT_TRUE(utf16ToModifiedUtf7(utf16, out));
        EXPECT_EQ(out.text(), encoded);
        EXPECT_TRUE(modifiedUtf7ToUtf16(out, back));
        EXPECT_TRUE(back.equals(utf16));
    }
}
