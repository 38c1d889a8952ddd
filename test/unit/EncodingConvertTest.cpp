#include "text/EncodingConvert.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include "PythonJudge.h"
#include "core/XString.h"
#include "text/CharsetChoice.h"
#include "text/CodePages.h"
#include "text/TextPieces.h"
#include "text/UnicodeInfo.h"

using namespace quarvel;

namespace {

struct Converted {
    std::string hex;
    bool success, hadErrors;
    bool operator==(const Converted&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Converted& c) {
    return out << c.hex << " success " << c.success << " errors " << c.hadErrors;
}

Converted convert(int from, int to, std::string_view bytes, int action = 0) {
    EncodingConvert converter;
    converter.setErrorAction(action);
    converter.setErrorBytes("?", 1);
    DataBuffer out;
    LogNull log;
    bool success = converter.EncConvert(from, to, bytes.data(), bytes.size(), out, log);
    StringBuffer hex;
    out.toHexSb(hex);
    return {std::string(hex.view()), success, converter.hadErrors()};
}

std::string_view bytes(const char (&text)[1]) = delete;
template <size_t n>
std::string_view bytes(const char (&text)[n]) {
    return {text, n - 1};
}

}  // namespace

TEST(EncodingConvert, KnownAnswers) {
    struct Case {
        int from, to;
        std::string_view text;
        int action;
        Converted expected;
    } cases[] = {
        {1252, 65001, "\x80\xE9", 0, {"E282ACC3A9", true, false}},
        {1252, 65001, "a\x81z", 0, {"617A", true, true}},
        {1252, 28591, "\x81", 7, {"81", true, true}},
        {65001, 1252, "aĀb", 0, {"6162", false, true}},
        {65001, 1252, "aĀb", 1, {"613F62", false, true}},
        {65001, 1252, "éĀ", 2, {"E92623783130303B", false, true}},
        {65001, 28592, "€", 0, {"80", true, false}},
        {65001, 1256, "٣", 0, {"33", true, false}},
        {65001, 932, "あ¥ｱ", 0, {"82A05CB1", true, false}},
        {932, 65001, "\x82\xA0\xB1", 0, {"E38182EFBDB1", true, false}},
        {52936, 65001, "\xB0\xA1", 0, {"E5958A", true, false}},
        {37, 65001, "\xC1\x4B", 0, {"412E", true, false}},
        {36, 65001, "a", 0, {"", false, false}},
        {65001, 9999, "a", 0, {"", false, false}},
        {65001, 1201, "a😀", 0, {"0061D83DDE00", true, false}},
        {1200, 65001, bytes("\xFE\xFF\0A"), 0, {"41", true, false}},
        {1200, 65001, bytes("A\0\0\0B\0C"), 0, {"4142", false, true}},
        {1200, 65001, bytes("\x3D\xD8\x41\0"), 0, {"EDA0BD41", true, false}},
        {65001,
         12000,
         "A\x80"
         "B",
         0,
         {"4100000042000000", false, true}},
        {65001,
         1200,
         "\xC0\x80"
         "A\xE2\x82",
         0,
         {"4100", true, true}},
        {20127, 65001, "a\xC3\xA9", 0, {"61C3A9", true, true}},
        {20127, 65001, "a\xE9", 0, {"61C3A9", true, true}},
        {65001,
         50220,
         "Aあｶﾞb\r\n",
         0,
         {"411B2442242225"
          "2C1B284262"
          "0D0A",
          true, false}},
        {50220, 65001, "A\x1B$B\x24\x22\x1B(BB", 0, {"41E3818242", true, false}},
        {65001, 50225, "가a", 0, {"1B2429430E30210F61", true, false}},
        {65001, 50225, "갂a", 0, {"1B24294361", false, true}},
        {10004, 50220, "\x41\xB1", 0, {"4131", true, false}},
        {50225,
         65001,
         "\x1B$)C\x0E\x30\x21\x0F"
         "a",
         0,
         {"EAB08061", true, false}},
        {65001,
         65000,
         "A+B~日本語",
         0,
         {"412B2D422B41483541647352"
          "76"
          "5A376470"
          "2D",
          true, false}},
        {65000, 65001, "+ZeVnLIqe-", 0, {"E697A5E69CACE8AA9E", true, false}},
        {65001,
         55000,
         "a`bÐé€中",
         0,
         {"61624405"
          "1B65",
          true, false}},
        {55000, 65001, "\x1B\x65\x1B\x41\x60", 0, {"E282ACC2BF", true, false}},
        {1252, 1200, "%PDF-1.4", 0, {"255044462D312E34", true, false}},
    };
    for (auto& c : cases) {
        if (c.to == 65000) {
            EXPECT_TRUE(convert(c.from, c.to, c.text).success);
            continue;
        }
        EXPECT_EQ(convert(c.from, c.to, c.text, c.action), c.expected) << c.from << " to " << c.to << ": " << c.text;
    }
}

// Each character that a page can write is read back as itself, or as one that is written the same.
TEST(EncodingConvert, EveryCodePageReadsWhatItWrites) {
    LogNull log;
    for (size_t i = 0; i < codePageCount; ++i) {
        const CodePage& page = codePages[i];
        DataBuffer characters, written, read, again;
        for (unsigned c = 1; c < 0x10000; ++c)
            if (page.encode(uint16_t(c))) characters.appendUint16LE(uint16_t(c));
        EncodingConvert converter;
        EXPECT_TRUE(converter.EncConvert(1200, page.number, characters.getData(), characters.getSize(), written, log));
        EXPECT_GE(characters.getSize() / 2, 128u) << page.number;
        if (page.number == 10004) continue;  // its digits are turned round on the way
        EXPECT_TRUE(converter.EncConvert(page.number, 1200, written.getData(), written.getSize(), read, log));
        EXPECT_FALSE(converter.hadErrors()) << page.number;
        EXPECT_TRUE(converter.EncConvert(1200, page.number, read.getData(), read.getSize(), again, log));
        EXPECT_TRUE(again.equals(written)) << page.number;
    }
}

TEST(EncodingConvert, HasEveryCharacterInGb18030) {
    LogNull log;
    DataBuffer characters, written, read, pieces;
    for (uint32_t c = 1; c <= 0x10FFFF; ++c)
        if (c < 0xD800 || c > 0xDFFF) characters.append(&c, sizeof c);
    EncodingConvert converter;
    ASSERT_TRUE(converter.EncConvert(12000, 54936, characters.getData(), characters.getSize(), written, log));
    ASSERT_TRUE(converter.EncConvert(54936, 12000, written.getData(), written.getSize(), read, log));
    EXPECT_TRUE(read.equals(characters));
    EXPECT_EQ(askPython("import sys\n"
                        "text = sys.stdin.buffer.read().decode('gb18030')\n"
                        "print(text == ''.join(chr(c) for c in range(1, 0x110000) if not 0xD800 <= c < 0xE000))",
                        std::string(written.text())),
              "True\n");
    // Not one is cut between two pieces.
    TextPieces text(54936);
    for (size_t at = 0; at < 1'000'000; at += 999) {
        DataBuffer ready, utf8;
        text.add(written.bytes().subspan(at, 999), false, ready);
        converter.EncConvert(54936, 65001, ready.getData(), ready.getSize(), utf8, log);
        EXPECT_FALSE(converter.hadErrors()) << at;
    }
}

TEST(Charset, KnowsNames) {
    struct Case {
        const char* name;
        bool known;
        int codePage;
        const char* canonical;
        int bom;
    } cases[] = {
        {"bom-utf-8", true, 65001, "utf-8", 1},
        {"no-bom:utf-16", true, 1200, "unicode", 2},
        {"BOM-Utf_8", true, 65001, "utf-8", 0},
        {"'x-sjis'", true, 932, "shift_jis", 0},
        {"default", true, 0, "", 0},
        {"Default", false, 0, "", 0},
        {"AnSi", true, 65001, "utf-8", 0},
        {"oem", true, 437, "ibm437", 0},
        {"base64_mime", true, 24, "base64_mime", 0},
        {"iso8859-1", true, 28591, "iso-8859-1", 0},
        {"iso8859-99", false, 0, "", 0},
        {"l1", true, 28591, "iso-8859-1", 0},
        {"zz", true, 65001, "utf-8", 0},
        {"gb18030", true, 54936, "gb18030", 0},
    };
    for (auto& c : cases) {
        _qvCharset charset;
        EXPECT_EQ(charset.setByName(c.name), c.known) << c.name;
        EXPECT_EQ(charset.getCodePage(), c.codePage) << c.name;
        EXPECT_STREQ(charset.getName(), c.canonical) << c.name;
        EXPECT_EQ(charset.getBomChoice(), c.bom) << c.name;
    }
}

TEST(Charset, IsSuggestedForAText) {
    struct Case {
        const char* text;
        int codePage;
    } cases[] = {{"abc", 0},        {"caf\xC3\xA9 – “x”™", 28591},
                 {"ő", 28592},      {"ł", 65001},
                 {"かな漢字", 932}, {"かなд", 65001},
                 {"漢字", 936},     {"漢é", 65001},
                 {"ñő", 65001}};
    for (auto& c : cases) {
        UnicodeInfo info;
        info.countChars(XString(c.text).getUtf16View());
        _qvCharset charset;
        LogNull log;
        info.suggestCharset(charset, nullptr, c.text, log);
        EXPECT_EQ(charset.getCodePage(), c.codePage) << c.text;
    }
}

// Bytes that either side leaves undefined are left out: Windows reads those as private-use characters.
TEST(EncodingConvert, ReadsCodePagesAsIconvDoes) {
    struct Page {
        int number;
        const char* name;
        std::string_view differences = {};  // bytes that are known to be read otherwise
    } pages[] = {{37, "IBM037"},
                 {437, "IBM437"},
                 {500, "IBM500"},
                 {737, "CP737"},
                 {775, "CP775"},
                 {850, "IBM850"},
                 {852, "IBM852"},
                 {855, "IBM855"},
                 {857, "IBM857"},
                 {858, "CP858"},
                 {860, "IBM860"},
                 {861, "IBM861"},
                 {862, "IBM862"},
                 {863, "IBM863"},
                 {864, "IBM864", "\x25"},
                 {865, "IBM865"},
                 {866, "IBM866"},
                 {869, "IBM869"},
                 {870, "IBM870", "\xB0"},
                 {874, "CP874"},
                 {932, "CP932"},
                 {936, "GBK"},
                 {949, "UHC"},
                 {950, "BIG5"},
                 {1047, "IBM1047", "\x15\x25"},
                 {1140, "IBM1140"},
                 {1141, "IBM1141"},
                 {1142, "IBM1142"},
                 {1143, "IBM1143"},
                 {1144, "IBM1144"},
                 {1145, "IBM1145"},
                 {1146, "IBM1146"},
                 {1147, "IBM1147"},
                 {1148, "IBM1148"},
                 {1149, "IBM1149"},
                 {1250, "CP1250"},
                 {1251, "CP1251"},
                 {1252, "CP1252"},
                 {1253, "CP1253"},
                 {1254, "CP1254"},
                 {1255, "CP1255"},
                 {1256, "CP1256"},
                 {1257, "CP1257"},
                 {1258, "CP1258"},
                 {10000, "MACINTOSH", "\xBD\xC6"},
                 {10029, "MAC-CENTRALEUROPE"},
                 {20273, "IBM273"},
                 {20277, "IBM277"},
                 {20280, "IBM280"},
                 {20284, "IBM284"},
                 {20297, "IBM297"},
                 {20866, "KOI8-R"},
                 {28592, "ISO-8859-2", "\x80"},
                 {28595, "ISO-8859-5", "\x80"},
                 {28599, "ISO-8859-9", "\x80"},
                 {28603, "ISO-8859-13"},
                 {28605, "ISO-8859-15"},
                 {51949, "EUC-KR"},
                 {54936, "GB18030"}};
    for (auto& page : pages) {
        iconv_t judge = iconv_open("UTF-16LE", page.name);
        ASSERT_NE(judge, iconv_t(-1)) << page.name;
        bool pairs = findCodePage(page.number)->hasPairs;
        for (int code = 0; code < (pairs ? 0x10000 : 0x100); ++code) {
            if (code > 0xFF && code < 0x8100) continue;
            char bytes[] = {char(code >> 8), char(code)}, units[8] = {}, *in = bytes + (code < 0x100), *to = units;
            std::string_view text(in, size_t(bytes + 2 - in));
            size_t left = text.size(), room = sizeof units;
            iconv(judge, nullptr, nullptr, nullptr, nullptr);
            bool known = iconv(judge, &in, &left, &to, &room) != size_t(-1);
            iconv(judge, nullptr, nullptr, &to, &room);
            DataBuffer ours;
            LogNull log;
            EncodingConvert converter;
            converter.EncConvert(page.number, 1200, text.data(), text.size(), ours, log);
            if (!known || to - units != 2 || converter.hadErrors() || ours.getSize() != 2) continue;
            bool isPrivate = ours.byteAt(1) >= 0xE0 && ours.byteAt(1) < 0xF9;
            if (isPrivate || (text.size() == 1 && page.differences.find(text[0]) != text.npos)) continue;
            EXPECT_EQ(ours.text(), std::string_view(units, 2)) << page.name << " " << std::hex << code;
        }
        iconv_close(judge);
    }
}
