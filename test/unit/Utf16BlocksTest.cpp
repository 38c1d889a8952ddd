#include "core/Utf16Blocks.h"

#include <gtest/gtest.h>

#include <random>

#include "core/Unicode.h"
#include "text/EncodingConvert.h"

using namespace quarvel;

namespace {

// Text that mixes long runs of one kind with others, damaged here and there.
std::string randomText(std::mt19937& random, bool damaged) {
    static constexpr std::pair<char32_t, char32_t> kinds[] = {
        {0x01, 0x7F}, {0x80, 0x7FF}, {0x800, 0xD7FF}, {0xE000, 0xFFFF}, {0x10000, 0x10FFFF}};
    std::string text;
    while (text.size() < 1500) {
        auto [first, last] = kinds[random() % 5];
        for (unsigned run = random() % 80; run--;) appendUtf8(first + random() % (last - first + 1), text);
    }
    if (damaged)
        for (int i = 0; i < 8; ++i) text[random() % text.size()] = char(random());
    return text;
}

}  // namespace

// The same as one character after the other, whatever stands where.
TEST(Utf16Blocks, AgreeWithSingleCharacters) {
    std::mt19937 random(1);
    for (int round = 0; round < 500; ++round) {
        bool damaged = round % 2;
        std::string text = randomText(random, damaged);
        std::u16string expected;
        bool valid = true;
        for (const char *at = text.data(), *end = at + text.size(); at < end;) {
            const char* from = at;
            char32_t c = nextUtf8(at, end);
            valid &= c != 0xFFFD || at - from == 3;
            if (c >= 0x10000) expected += char16_t(0xD7C0 + (c >> 10));
            expected += char16_t(c >= 0x10000 ? 0xDC00 | (c & 0x3FF) : c);
        }
        ASSERT_EQ(utf8ToUtf16(text), expected);
        ASSERT_EQ(isValidUtf8Text(text), valid);
        if (valid) {
            ASSERT_EQ(utf16ToUtf8(expected), text);
        }
        if (!valid || text.find('\0') != text.npos) continue;

        EncodingConvert converter;
        LogNull log;
        for (int codePage : {1200, 1201, 12001}) {
            DataBuffer there, back;
            ASSERT_TRUE(converter.EncConvert(65001, codePage, text.data(), text.size(), there, log));
            ASSERT_TRUE(converter.EncConvert(codePage, 65001, there.getData(), there.getSize(), back, log));
            ASSERT_EQ(back.text(), text) << codePage;
        }
    }
}
