#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "core/DataBuffer.h"
#include "io/DataSource.h"
#include "io/Output.h"

// Data to compress, programs that judge the result, and zip archives around it.
namespace codecs {

using Bytes = std::vector<uint8_t>;

// Words in changing order, tables of numbers, noise and runs, always the same for one size.
inline Bytes sample(size_t size, unsigned seed = 1) {
    static const char* const words[] = {"the ",   "compressed ", "stream ", "of ",   "a ",       "file ", "holds ",
                                        "every ", "byte, ",      "so ",     "that ", "nothing ", "is ",   "lost.\n"};
    std::mt19937 random(seed);
    Bytes data;
    while (data.size() < size) {
        const unsigned kind = random() % 16, length = 200 + random() % 4000;
        for (unsigned i = 0; i < length; ++i) {
            if (kind < 10) {
                const std::string word = words[random() % std::size(words)];
                data.insert(data.end(), word.begin(), word.end());
            } else if (kind < 13) {
                for (unsigned byte : {i & 0xFF, i >> 8, unsigned(random() % 4), 0u}) data.push_back(uint8_t(byte));
            } else {
                data.push_back(kind == 13 ? uint8_t(0) : uint8_t(random()));
            }
        }
    }
    data.resize(size);
    return data;
}

// A folder for one test.
class Folder {
public:
    Folder() {
        std::string name = (std::filesystem::temp_directory_path() / "codecs-XXXXXX").string();
        if (!mkdtemp(name.data())) std::abort();
        m_path = name;
    }
    ~Folder() { std::filesystem::remove_all(m_path); }
    std::string operator/(const std::string& name) const { return m_path + "/" + name; }

    void write(const std::string& name, const Bytes& data) const {
        std::ofstream(*this / name, std::ios::binary)
            .write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
    }
    Bytes read(const std::string& name) const {
        std::ifstream in(*this / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }
    // Runs a command in this folder; true when it succeeds.
    bool run(const std::string& command) const {
        return std::system(("cd '" + m_path + "' && (" + command + ") >/dev/null 2>&1").c_str()) == 0;
    }

private:
    std::string m_path;
};

inline uint32_t crc32(const Bytes& data) {
    uint32_t crc = ~0u;
    for (uint8_t byte : data) {
        crc ^= byte;
        for (int i = 0; i < 8; ++i) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

// An archive of one entry, "data", whose compressed bytes are given.
inline Bytes zipOf(const Bytes& plain, const Bytes& packed, unsigned method, unsigned flags = 0) {
    Bytes out;
    auto put = [&](uint32_t value, int size) {
        for (int i = 0; i < size; ++i) out.push_back(uint8_t(value >> (8 * i)));
    };
    auto putCommon = [&] {
        put(20, 2);
        put(flags, 2);
        put(method, 2);
        put(0x00210000, 4);
        put(crc32(plain), 4);
        put(uint32_t(packed.size()), 4);
        put(uint32_t(plain.size()), 4);
        put(4, 2);
        put(0, 2);
    };
    const std::string name = "data";
    put(0x04034B50, 4);
    putCommon();
    out.insert(out.end(), name.begin(), name.end());
    out.insert(out.end(), packed.begin(), packed.end());
    const uint32_t directory = uint32_t(out.size());
    put(0x02014B50, 4);
    put(20, 2);
    putCommon();
    for (int i = 0; i < 14; ++i) out.push_back(0);
    out.insert(out.end(), name.begin(), name.end());
    const uint32_t directorySize = uint32_t(out.size()) - directory;
    put(0x06054B50, 4);
    put(0, 4);
    put(1, 2);
    put(1, 2);
    put(directorySize, 4);
    put(directory, 4);
    put(0, 2);
    return out;
}

// The compressed bytes of an archive's first entry.
inline Bytes unzipped(const Bytes& zip) {
    auto number = [&](size_t at, int size) {
        uint32_t value = 0;
        for (int i = size; i-- > 0;) value = value << 8 | zip.at(at + size_t(i));
        return value;
    };
    size_t directory = zip.size() - 4;
    while (number(directory, 4) != 0x02014B50) --directory;
    const size_t start = 30 + number(26, 2) + number(28, 2);
    return {zip.begin() + ptrdiff_t(start), zip.begin() + ptrdiff_t(start + number(directory + 20, 4))};
}

// Brings data in pieces of changing size, and now and then nothing yet.
class ChoppySource final : public quarvel::_qvDataSource {
public:
    explicit ChoppySource(const Bytes& data, size_t most = 700) : m_data(data), m_most(most) {}
    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const quarvel::_qvIoParams&, uint32_t,
                         quarvel::LogBase&) override {
        count = std::min({size, m_random() % (m_most + 1), m_data.size() - m_at});
        std::copy_n(m_data.begin() + ptrdiff_t(m_at), count, buffer);
        m_at += count;
        end = count == 0 && m_at == m_data.size();
        m_ended = end;
        return true;
    }
    bool endOfStream() override { return m_ended; }

private:
    const Bytes& m_data;
    size_t m_most, m_at = 0;
    bool m_ended = false;
    std::mt19937 m_random;
};

inline Bytes bytesOf(const quarvel::DataBuffer& data) { return {data.getData(), data.getData() + data.getSize()}; }

// Keeps the last error.
class ErrorLog final : public quarvel::LogBase {
public:
    void LogError(quarvel::TextView text) override { error = std::string(text); }
    std::string error;
};

// Feeds a decoder what damaged and hostile data look like: cut, altered and random bytes.
template <class Decode>
void expectSurvival(const Bytes& valid, Decode decode, unsigned rounds = 300) {
    std::mt19937 random(7);
    for (unsigned round = 0; round < rounds; ++round) {
        Bytes data = valid;
        const size_t kept = random() % 4 == 0 ? random() % (data.size() + 1) : data.size();
        data.resize(kept);
        for (unsigned i = random() % 12; i > 0 && !data.empty(); --i) {
            const size_t at = random() % (random() % 2 ? data.size() : std::min<size_t>(data.size(), 40));
            data[at] = uint8_t(random());
        }
        if (random() % 8 == 0)
            for (uint8_t& byte : data) byte = uint8_t(random());
        decode(data);
    }
}

}  // namespace codecs
