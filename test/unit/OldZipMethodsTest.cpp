#include <map>
#include <numeric>
#include <optional>

#include "CodecSamples.h"
#include "archive/zip/ZipArchive.h"
#include "compress/Implode.h"
#include "compress/Unshrink.h"

// No program writes these methods any more. The encoders here do; that others read their archives shows that the data
// are what the format says.

using namespace quarvel;
using namespace codecs;

namespace {

class BitWriter {
public:
    void put(unsigned value, unsigned count) {
        for (unsigned i = 0; i < count; ++i, m_used = (m_used + 1) % 8) {
            if (m_used == 0) bytes.push_back(0);
            bytes.back() |= uint8_t((value >> i & 1) << m_used);
        }
    }
    Bytes bytes;

private:
    unsigned m_used = 0;
};

// A code given by its lengths: how many values in a row have which length.
class ImplodeCode {
public:
    ImplodeCode(std::initializer_list<std::pair<unsigned, unsigned>> runs) {
        for (auto [count, length] : runs) {
            for (; count > 0; count -= std::min(count, 16u)) {
                m_description.push_back(uint8_t((std::min(count, 16u) - 1) << 4 | (length - 1)));
                m_lengths.insert(m_lengths.end(), std::min(count, 16u), length);
            }
        }
        m_numbers.resize(m_lengths.size());
        unsigned number = 0;  // of 16 bits, counting up from the longest code of the last value
        for (unsigned length = 16; length > 0; --length)
            for (size_t value = m_lengths.size(); value-- > 0;)
                if (m_lengths[value] == length) {
                    m_numbers[value] = number;
                    number += 1u << (16 - length);
                }
    }
    void describe(BitWriter& out) const {
        out.put(unsigned(m_description.size()) - 1, 8);
        for (uint8_t byte : m_description) out.put(byte, 8);
    }
    void put(unsigned value, BitWriter& out) const {
        for (unsigned i = 0; i < m_lengths[value]; ++i) out.put(m_numbers[value] >> (15 - i) & 1, 1);
    }

private:
    Bytes m_description;
    std::vector<unsigned> m_lengths, m_numbers;
};

Bytes implode(const Bytes& data, bool eightK, bool literalTree) {
    const ImplodeCode literals{{64, 10}, {32, 6}, {32, 7}, {64, 9}, {64, 10}};
    const ImplodeCode lengths{{4, 5}, {2, 2}, {16, 9}, {2, 3}, {8, 7}, {32, 10}};
    const ImplodeCode distances{{2, 2}, {2, 3}, {4, 5}, {8, 7}, {16, 9}, {32, 10}};
    const unsigned lowBits = eightK ? 7 : 6, shortest = literalTree ? 3 : 2;
    BitWriter out;
    if (literalTree) literals.describe(out);
    lengths.describe(out);
    distances.describe(out);

    std::map<uint32_t, size_t> seen;
    for (size_t at = 0; at < data.size();) {
        size_t length = 0, distance = 0;
        if (at + 3 <= data.size()) {
            const uint32_t key = data[at] << 16 | data[at + 1] << 8 | data[at + 2];
            if (auto found = seen.find(key); found != seen.end() && at - found->second <= 64u << lowBits) {
                distance = at - found->second;
                while (length < 63 + shortest + 255 && at + length < data.size() &&
                       data[at + length] == data[at + length - distance])
                    ++length;
            }
            seen[key] = at;
        }
        if (length < 3) {
            out.put(1, 1);
            literalTree ? literals.put(data[at], out) : out.put(data[at], 8);
            ++at;
            continue;
        }
        out.put(0, 1);
        out.put(unsigned(distance - 1) & ((1u << lowBits) - 1), lowBits);
        distances.put(unsigned(distance - 1) >> lowBits, out);
        const unsigned value = unsigned(std::min<size_t>(length - shortest, 63));
        lengths.put(value, out);
        if (value == 63) out.put(unsigned(length - shortest - 63), 8);
        at += length;
    }
    return out.bytes;
}

Bytes shrink(const Bytes& data) {
    constexpr unsigned firstCode = 257, codeCount = 8192;
    std::vector<std::optional<std::pair<unsigned, uint8_t>>> entries(codeCount);  // parent and last byte
    std::map<std::pair<unsigned, uint8_t>, unsigned> children;
    BitWriter out;
    unsigned width = 9, newest = 256, previous = 0;
    for (size_t at = 0; at < data.size();) {
        if (at > 0) {
            while (newest + 1 < codeCount && entries[newest + 1]) ++newest;
            if (newest + 1 == codeCount) {
                out.put(256, width);
                out.put(2, width);
                std::vector<bool> isParent(codeCount);
                for (const auto& entry : entries)
                    if (entry) isParent[entry->first] = true;
                for (unsigned code = firstCode; code < codeCount; ++code)
                    if (!isParent[code] && entries[code]) {
                        children.erase(*entries[code]);
                        entries[code].reset();
                    }
                newest = 256;
                while (entries[newest + 1]) ++newest;
            }
        }
        const size_t start = at;
        unsigned code = data[at++];
        for (; at < data.size(); ++at) {
            const auto longer = children.find({code, data[at]});
            if (longer == children.end()) break;
            code = longer->second;
        }
        while (code >= 1u << width) {
            out.put(256, width);
            out.put(1, width++);
        }
        out.put(code, width);
        if (start > 0) {
            const std::pair entry{previous, data[start]};
            entries[++newest] = entry;
            children.insert({entry, newest});
        }
        previous = code;
    }
    return out.bytes;
}

// What our own reader of archives makes of one entry.
Bytes unzip(const Bytes& archive) {
    ZipArchive zip;
    ErrorLog log;
    DataBuffer out;
    OutputDataBuffer output(out);
    if (!zip.openZipFromMemory(archive, {}, log) || !zip.system().entryAt(0)->inflateToOutput(output, {}, log))
        return {};
    return bytesOf(out);
}

}  // namespace

TEST(Implode, ReadsWhatOtherProgramsRead) {
    const Bytes data = sample(500'000);
    Folder folder;
    for (unsigned flags : {0u, 2u, 4u, 6u}) {
        SCOPED_TRACE(flags);
        const Bytes packed = implode(data, flags & 2, flags & 4);
        folder.write("a.zip", zipOf(data, packed, 6, flags));
        EXPECT_TRUE(folder.run("unzip -t a.zip"));
        EXPECT_TRUE(unzip(folder.read("a.zip")) == data);

        Implode decoder;
        DataBuffer out;
        ErrorLog log;
        decoder.setInput(packed, data.size());
        EXPECT_TRUE(decoder.decompress(flags & 2, flags & 4, out, log));
        EXPECT_TRUE(bytesOf(out) == data);
        expectSurvival(
            packed,
            [&](const Bytes& damaged) {
                out.clear();
                decoder.setInput(damaged);
                decoder.decompress(flags & 2, flags & 4, out, log);
            },
            60);
    }
}

TEST(Implode, FillsWithZerosBeforeTheStart) {
    BitWriter out;
    const ImplodeCode code{{64, 6}};
    code.describe(out);
    code.describe(out);
    out.put(1, 1);
    out.put('a', 8);
    out.put(0, 1);
    out.put(2, 6);  // three back
    code.put(0, out);
    code.put(6, out);  // eight bytes
    Implode decoder;
    DataBuffer result;
    ErrorLog log;
    decoder.setInput(out.bytes, 9);
    EXPECT_TRUE(decoder.decompress(false, false, result, log));
    EXPECT_EQ(bytesOf(result), (Bytes{'a', 0, 0, 'a', 0, 0, 'a', 0, 0}));

    decoder.setInput(std::span(out.bytes).first(2));
    EXPECT_FALSE(decoder.decompress(false, false, result, log));
    EXPECT_EQ(log.error, "(Implode) Loading of LengthTree failed.");
}

TEST(Unshrink, ReadsWhatOtherProgramsRead) {
    Folder folder;
    for (size_t size : {1, 2, 300, 600'000}) {
        SCOPED_TRACE(size);
        const Bytes data = sample(size), packed = shrink(data);
        folder.write("a.zip", zipOf(data, packed, 1));
        EXPECT_TRUE(folder.run("unzip -t a.zip"));
        EXPECT_TRUE(unzip(folder.read("a.zip")) == data);
        DataBuffer out;
        EXPECT_TRUE(Unshrink().unshrink(packed, out, data.size()));
        EXPECT_TRUE(bytesOf(out) == data);
        expectSurvival(packed, [&](const Bytes& damaged) {
            out.clear();
            Unshrink().unshrink(damaged, out);
        });
    }
}
