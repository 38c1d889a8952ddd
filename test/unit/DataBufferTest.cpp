#include "core/DataBuffer.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <thread>

#include "core/DataBufferView.h"
#include "core/Numbers.h"
#include "core/PtrArray.h"
#include "core/Wildcard.h"

using namespace quarvel;
using namespace std::string_literals;

namespace {

std::string textOf(const DataBuffer& data) { return std::string(data.text()); }

DataBuffer bufferOf(std::string_view text) {
    DataBuffer data;
    data.append(text.data(), text.size());
    return data;
}

// The same random changes on a buffer and on a std::string, with arguments from inside the buffer too.
TEST(DataBuffer, BehavesAsAStringUnderRandomChanges) {
    std::mt19937 random(7);
    auto below = [&](size_t limit) { return size_t(random() % (limit + 1)); };
    for (int round = 0; round < 200; ++round) {
        DataBuffer data, other;
        std::string text;
        const std::string source = "ab\0abcabab\xFF-borrowed bytes that outlive the buffer"s;
        if (round % 3 == 0) {
            data.borrowData(source.data(), source.size());
            text = source;
        }
        data.setSecure(round % 2);
        for (int step = 0; step < 100; ++step) {
            size_t at = below(text.size() + 3), count = below(12);
            std::string piece = source.substr(below(8), count);
            switch (random() % 14) {
                case 0:
                    data.append(piece.data(), piece.size()), text += piece;
                    break;
                case 1:
                    data.appendChar(uint8_t(at)), text += char(at);
                    break;
                case 2:
                    data.appendCharN('x', count), text.append(count, 'x');
                    break;
                case 3:
                    data.insertAt(at, piece.data(), piece.size()), text.insert(std::min(at, text.size()), piece);
                    break;
                case 4:
                    data.removeHead(count), text.erase(0, count);
                    break;
                case 5:
                    EXPECT_TRUE(data.removeChunk(int64_t(at), int64_t(count)));
                    if (at < text.size()) text.erase(at, count);
                    break;
                case 6:
                    data.keepTail(at);
                    if (at && at < text.size()) text.erase(0, text.size() - at);
                    break;
                case 7: {  // its own bytes
                    size_t from = below(text.size()), own = std::min(count, text.size() - from);
                    std::string copy = text.substr(from, own);
                    data.insertAt(at, std::as_const(data).getData() + from, own);
                    text.insert(std::min(at, text.size()), copy);
                    break;
                }
                case 8:
                    data.reverseBytes(), std::reverse(text.begin(), text.end());
                    break;
                case 9: {
                    size_t replaced = 0;
                    for (size_t i = 0; (i = text.find("ab", i)) != text.npos; i += piece.size(), ++replaced)
                        text.replace(i, 2, piece);
                    EXPECT_EQ(data.replaceAllOccurances("ab", 2, piece.data(), piece.size()), replaced);
                    break;
                }
                case 10:
                    data.shorten(count), text.resize(text.size() - std::min(count, text.size()));
                    break;
                case 11:
                    data.minimizeMemory();
                    break;
                case 12:
                    other.clear();
                    other.appendStr("left over");
                    other.takeDb(data);
                    EXPECT_TRUE(data.isEmpty());
                    data.exchangeData(other);
                    EXPECT_TRUE(other.isEmpty());
                    break;
                case 13: {
                    bool found;
                    size_t index = data.findBytesIdx(piece.data(), piece.size(), found, at);
                    size_t expected = at < text.size() ? text.find(piece, at) : text.npos;
                    EXPECT_EQ(found, expected != text.npos);
                    EXPECT_EQ(index, found ? expected : 0);
                    break;
                }
            }
            ASSERT_EQ(textOf(data), text);
        }
        EXPECT_EQ(source.substr(11), "-borrowed bytes that outlive the buffer");
    }
}

// Moving a secure buffer copies and wipes it: one step at a time that would take hours for a long text.
TEST(DataBuffer, GrowsInFewMoves) {
    DataBuffer data;
    data.setSecure(true);
    int moves = 0;
    for (size_t capacity = 0, i = 0; i < 100000; ++i) {
        data.ensureBuffer(data.getSize() + 1);
        data.appendChar('x');
        moves += data.getCapacity() != std::exchange(capacity, data.getCapacity());
    }
    EXPECT_LT(moves, 50);
}

TEST(DataBuffer, RefusesWhatLiesOutside) {
    DataBuffer data = bufferOf("0123456789"), out;
    constexpr size_t huge = SIZE_MAX;
    size_t index = 8;
    uint32_t number = 7;
    EXPECT_FALSE(data.parseUint32(index, true, number));
    EXPECT_EQ(number, 0u);
    EXPECT_FALSE(data.parseBytes(index, huge, out));
    EXPECT_EQ(index, 8u);
    EXPECT_FALSE(data.appendRangeExact(data, 5, huge - 2));
    EXPECT_FALSE(data.appendRange(data, 10, 1));
    uint8_t four[4];
    EXPECT_FALSE(data.copyOut(true, huge, 2, four));
    EXPECT_FALSE(data.removeChunk(-1, 1));
    EXPECT_TRUE(data.copyOut(false, 6, 4, four));
    EXPECT_EQ(std::string_view(reinterpret_cast<char*>(four), 4), "9876");
    index = 4;
    EXPECT_TRUE(data.parseUint32(index, false, number));
    EXPECT_EQ(number, 0x34353637u);
}

TEST(DataBuffer, ChangesBytesInGroups) {
    for (auto [size, expected16, expected32] : {std::tuple{7u, "2143657", "4321765"}, {6u, "214365", "432165"}}) {
        DataBuffer data = bufferOf(std::string_view("1234567", size)), other = bufferOf(data.text());
        data.byteSwap16();
        other.byteSwap32();
        EXPECT_EQ(textOf(data), expected16);
        EXPECT_EQ(textOf(other), expected32);
    }
    DataBuffer a = bufferOf("abc"), b = bufferOf("  !");
    EXPECT_TRUE(b.setXor(a, b));
    EXPECT_EQ(textOf(b), "ABB");
    EXPECT_FALSE(b.setXor(a, bufferOf("x")));

    DataBuffer list;
    EXPECT_TRUE(list.appendDecList("1, 2,\t+255\r\n"));
    EXPECT_EQ(textOf(list), "\x01\x02\xFF");
    for (const char* bad : {"256", "1,x", "4294967297", "-1"}) EXPECT_FALSE(list.appendDecList(bad)) << bad;

    DataBuffer text = bufferOf({"a\0\0\0", 4});
    text.ensureNulTerminated();
    text.ensureNulTerminated();
    EXPECT_EQ(text.getSize(), 2u);
}

TEST(DataBuffer, TellsWhatTextItHolds) {
    const struct {
        std::string_view bytes;
        int codePage;
    } cases[] = {
        {{"\xFF\xFE\0\0\x41\0\0\0", 8}, 12000},
        {{"\xFF\xFE\x41\0", 4}, 1200},
        {{"\x41\0\x42\0", 4}, 1200},
        {{"\0\x41\0\x42", 4}, 1201},
        {{"a log\n\0\0\0\0\0goes on", 18}, -1},
        {"plain", -1},
        {"", -1},
    };
    for (const auto& row : cases) EXPECT_EQ(bufferOf(row.bytes).detectObviousCodePage(), row.codePage);

    StringBuffer charset;
    EXPECT_TRUE(bufferOf("<?xml version='1.0' ENCODING = 'latin1' ?>").getXmlCharset(charset));
    EXPECT_TRUE(charset.equals("latin1"));
    EXPECT_FALSE(bufferOf("<?xml encoding=\"").getXmlCharset(charset));
    EXPECT_FALSE(bufferOf("a\r\nb\r\n").hasBareLineEnding());
    EXPECT_TRUE(bufferOf("a\r\nb\r").hasBareLineEnding());
}

TEST(DataBuffer, CleansTextFromTerminalsAndListings) {
    const struct {
        std::string_view from, to;
    } marks[] = {{"e\xCC\x81", "\xC3\xA9"},
                 {"x\xCC\x81", "x\xCC\x81"},
                 {"A\xCC\x8A", "\xC3\x85"},
                 {"Y\xCC\x88", "\xC5\xB8"},
                 {"ae\xCC\x81\xCC\x81", "a\xC3\xA9\xCC\x81"},
                 {"ne\xCC", "ne\xCC"}};
    for (const auto& row : marks) {
        DataBuffer data = bufferOf(row.from);
        data.composeDiacritics();
        EXPECT_EQ(textOf(data), row.to);
    }
    DataBuffer data = bufferOf("\x1B[1;32mOK\x1B[0m\x1B\x37\x1B[r\x1B[999;999H\x1B[6n\x1B\x38.\x1B[2J");
    data.stripAnsiEscapes();
    EXPECT_EQ(textOf(data), "OK.\x1B[2J");
}

TEST(DataBuffer, ChangesUtf16) {
    DataBuffer data;
    data.append(u"a,b,c", 10);
    EXPECT_EQ(data.replaceAllUtf16(XString(","), XString("; ")), 2u);
    EXPECT_TRUE(data.chopAtLastUtf16(';'));
    EXPECT_EQ(data.getSize(), 10u);
    data.removeUtf16Char(' ');
    data.replaceUtf16Char('b', 0xE9);
    StringBuffer text;
    data.getUtf16AsUtf8Sb(text);
    EXPECT_EQ(text.view(), std::string_view("a;\xC3\xA9\0", 5));
    EXPECT_FALSE(data.chopAtFirstUtf16('x'));
}

TEST(DataBuffer, PadsToWholeBlocks) {
    const struct {
        int scheme;
        size_t blockSize, size;
        std::string_view padding;
    } cases[] = {{0, 16, 13, "\3\3\3"}, {0, 8, 8, "\10\10\10\10\10\10\10\10"},
                 {3, 8, 8, ""},         {3, 8, 6, {"\0\0", 2}},
                 {4, 8, 5, "   "},      {5, 8, 5, ""}};
    for (const auto& row : cases) {
        DataBuffer data = bufferOf(std::string(row.size, 'x'));
        EXPECT_EQ(data.appendPadding(row.scheme, row.blockSize), row.padding.size());
        EXPECT_EQ(data.text().substr(row.size), row.padding);
        data.unpad(row.scheme, row.blockSize);
        EXPECT_EQ(data.getSize(), row.scheme == 0 ? row.size : row.size + row.padding.size());
    }
    DataBuffer data = bufferOf("12345");
    EXPECT_EQ(data.appendPadding(1, 16), 11u);
    EXPECT_EQ(data.lastByte(), 11);
    data.unpad(1, 16);
    EXPECT_EQ(textOf(data), "12345");
    for (std::string_view kept : {std::string_view("x\2\3\3"), std::string_view("\3\3"), std::string_view("x\0", 2)}) {
        data = bufferOf(kept);
        data.unpad(0, 16);
        EXPECT_EQ(data.text(), kept);
    }
    const std::pair<std::string_view, bool> records[] = {
        {"x\2\2\2", true}, {"\1\2\2", false}, {{"\0", 1}, true}, {"\2\2", false}, {"", false}};
    for (auto [record, valid] : records) EXPECT_EQ(bufferOf(record).checkTlsPadding(), valid);
}

TEST(DataBufferView, PassesBytesBetweenThreads) {
    DataBufferView view;
    constexpr uint32_t total = 200'000;
    std::thread producer([&] {
        DataBuffer piece;
        for (uint32_t next = 0; next < total;) {
            piece.clear();
            for (uint32_t end = std::min(total, next + next % 1000 + 1); next < end; ++next) piece.appendUint32LE(next);
            view.appendDb(piece);
        }
    });
    for (uint32_t expected = 0; expected < total; ++expected) {
        uint32_t number;
        while (!view.takeBytes(sizeof number, &number)) std::this_thread::yield();
        ASSERT_EQ(number, expected);
    }
    producer.join();
    view.append("abc", 3);
    view.addToViewIdx(1);
    DataBuffer rest = bufferOf("the rest: ");
    rest.appendViewRemainder(view);
    EXPECT_EQ(textOf(rest), "the rest: bc");
    view.addToViewIdx(SIZE_MAX);
    EXPECT_EQ(view.getViewSize(), 0u);
}

TEST(Memory, MatchesWildcards) {
    const struct {
        const char *text, *pattern;
        bool matches;
    } cases[] = {{"a.txt", "*.txt", true}, {".txt", "*.txt", true},  {"a.txt.bak", "*.txt", false},
                 {"abc", "a*b*c", true},   {"aXbYc", "a*b*c", true}, {"", "**", true},
                 {"x", "", false},         {"", "", true},           {"ab", "ab*b", false},
                 {"abc", "A*", false},     {nullptr, "*", false}};
    for (const auto& row : cases) EXPECT_EQ(matchesWildcard(row.text, row.pattern, true), row.matches) << row.pattern;
    EXPECT_TRUE(matchesWildcard("abc", "A*", false));
}

TEST(Memory, ReadsAndWritesNumbers) {
    size_t consumed;
    EXPECT_EQ(parseDecimalIntEx(" \t-0042x", consumed), -42);
    EXPECT_EQ(consumed, 7u);
    EXPECT_EQ(parseDecimalUIntN("12345", 2, consumed), 12u);
    EXPECT_EQ(parseDecimalUInt("4294967297"), 1u);
    EXPECT_EQ(hexToUInt32("0x1ffffffff"), UINT32_MAX);
    EXPECT_EQ(hexToUInt32N(" 1Fzz", 4, consumed), 0x1Fu);
    EXPECT_EQ(consumed, 5u);
    EXPECT_EQ(octalToUInt32("6448"), 0644u);

    StringBuffer text;
    uint32ToOctal(420, 7, text);
    text.appendChar(' ');
    uint32ToOctal(0, 1, text);
    for (auto [value, decimals] : {std::pair{3.5, 1}, {1.0625, 4}, {-0.25, 2}, {2.5, 2}, {1e20, 0}})
        text.appendChar(' '), doubleToFixed(value, decimals, text);
    EXPECT_STREQ(text.getString(), "0000644 0 3.5 1.0625 -0.25 2.50 100000000000000000000");
}

TEST(PtrArray, KeepsTexts) {
    ExtPtrArraySb texts;
    texts.appendSplitOnSubstring("b--B--a", "--");
    EXPECT_TRUE(texts.containsStringCase("A", true));
    EXPECT_FALSE(texts.containsString("A"));
    EXPECT_TRUE(texts.anyContainsSubstring("b", false));
    texts.sortStrings(false);
    EXPECT_TRUE(texts.moveItem(0, -1));
    XString joined;
    texts.joinToX("+", joined);
    EXPECT_STREQ(joined.getUtf8(), "a+B+b");
    EXPECT_TRUE(texts.popLastToX(joined));
    EXPECT_STREQ(joined.getUtf8(), "b");
    EXPECT_FALSE(texts.getStringX(2, joined));
    EXPECT_TRUE(joined.isEmpty());
}

}  // namespace
