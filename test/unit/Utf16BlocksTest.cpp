#include "core/Utf16Blocks.h"

#include <gtest/gtest.h>

#include <random>

#include "core/Unicode.h"
#include "core/Utf16BlocksNative.h"
#include "platform/Cpu.h"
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

void append(std::u16string& text, char32_t c) {
    if (c >= 0x10000) text += char16_t(0xD7C0 + (c >> 10));
    text += char16_t(c >= 0x10000 ? 0xDC00 | (c & 0x3FF) : c);
}

std::u16string toUtf16(const Utf16BlockForms& forms, std::string_view text) {
    std::u16string out;
    auto at = reinterpret_cast<const uint8_t*>(text.data()), end = at + text.size();
    while (at < end) {
        std::vector<uint8_t> bytes(2 * size_t(end - at));
        uint8_t* to = bytes.data();
        forms.utf8ToUtf16(at, end, to, false);
        out.append(reinterpret_cast<const char16_t*>(bytes.data()), size_t(to - bytes.data()) / 2);
        auto one = reinterpret_cast<const char*>(at);
        if (at < end) append(out, nextUtf8(one, reinterpret_cast<const char*>(end)));
        at = reinterpret_cast<const uint8_t*>(one);
    }
    return out;
}

std::string toUtf8(const Utf16BlockForms& forms, std::u16string_view text) {
    std::string out;
    auto at = reinterpret_cast<const uint8_t*>(text.data()), end = at + 2 * text.size();
    while (at < end) {
        std::vector<uint8_t> bytes(2 * size_t(end - at));
        uint8_t* to = bytes.data();
        forms.utf16ToUtf8(at, end, to, false);
        out.append(bytes.data(), to);
        for (int units = 2; units-- && at < end; at += 2) {
            auto unit = *reinterpret_cast<const char16_t*>(at);
            bool pair = (unit & 0xFC00) == 0xD800;
            if (pair) at += 2;
            appendUtf8(
                pair ? 0x10000 + ((unit & 0x3FF) << 10) + (*reinterpret_cast<const char16_t*>(at) & 0x3FF) : unit, out);
        }
    }
    return out;
}

}  // namespace

// The same as one character after the other, whatever stands where.
TEST(Utf16Blocks, AgreeWithSingleCharacters) {
    std::vector<const Utf16BlockForms*> all{&portableUtf16Blocks};
    if (platform::cpu().avx2 && platform::cpu().bmi2) all.push_back(&avx2Utf16Blocks);
    if (platform::cpu().avx512Bytes) all.push_back(&avx512Utf16Blocks);
    std::mt19937 random(1);
    for (int round = 0; round < 400; ++round) {
        std::string text = randomText(random, round % 2);
        std::u16string expected;
        bool valid = true;
        for (const char *at = text.data(), *end = at + text.size(); at < end;) {
            const char* from = at;
            char32_t c = nextUtf8(at, end);
            valid &= c != 0xFFFD || at - from == 3;
            append(expected, c);
        }
        for (auto forms : all) {
            ASSERT_EQ(toUtf16(*forms, text), expected);
            if (valid) {
                ASSERT_EQ(toUtf8(*forms, expected), text);
            }
        }
        ASSERT_EQ(utf8ToUtf16(text), expected);
        ASSERT_EQ(isValidUtf8Text(text), valid);
        if (!valid || text.find('\0') != text.npos) continue;
        ASSERT_EQ(utf16ToUtf8(expected), text);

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
