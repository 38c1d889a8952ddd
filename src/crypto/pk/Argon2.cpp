#include "crypto/pk/Argon2.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/Blake2b.h"

namespace quarvel {

namespace {

constexpr size_t blockWords = 128, blockSize = 8 * blockWords;
constexpr uint32_t slices = 4;

struct Block {
    uint64_t words[blockWords];
};

uint64_t multiplyAdd(uint64_t x, uint64_t y) { return x + y + 2 * uint64_t(uint32_t(x)) * uint32_t(y); }

void mix(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d) {
    a = multiplyAdd(a, b);
    d = std::rotr(d ^ a, 32);
    c = multiplyAdd(c, d);
    b = std::rotr(b ^ c, 24);
    a = multiplyAdd(a, b);
    d = std::rotr(d ^ a, 16);
    c = multiplyAdd(c, d);
    b = std::rotr(b ^ c, 63);
}

// BLAKE2b's round, with multiplications, over sixteen words: pairs that lie "step" pairs apart.
template <size_t step>
void permute(uint64_t* first) {
    const auto word = [first](size_t i) -> uint64_t& { return first[i / 2 * 2 * step + i % 2]; };
    for (size_t i = 0; i < 4; ++i) mix(word(i), word(4 + i), word(8 + i), word(12 + i));
    for (size_t i = 0; i < 4; ++i) mix(word(i), word(4 + (i + 1) % 4), word(8 + (i + 2) % 4), word(12 + (i + 3) % 4));
}

// Xors the compression of two blocks into a third one.
void compressInto(const Block& previous, const Block& reference, Block& out) {
    Block mixed, both;
    for (size_t i = 0; i < blockWords; ++i) both.words[i] = mixed.words[i] = previous.words[i] ^ reference.words[i];
    for (size_t row = 0; row < 8; ++row) permute<1>(mixed.words + 16 * row);
    for (size_t column = 0; column < 8; ++column) permute<8>(mixed.words + 2 * column);
    for (size_t i = 0; i < blockWords; ++i) out.words[i] ^= both.words[i] ^ mixed.words[i];
}

// A digest of any length.
void longHash(std::span<const uint8_t> input, std::span<uint8_t> out) {
    constexpr size_t whole = 64, half = 32;
    SecretBytes message, digest;
    message.appendUint32LE(uint32_t(out.size()));
    message.append(input);
    while (true) {
        digest.clear();
        const size_t size = std::min(out.size(), whole);
        _qvBlake2b::blake2b(message.getData(), message.getSize(), nullptr, 0, size, digest);
        const size_t taken = out.size() > whole ? half : size;
        std::copy_n(digest.getData(), taken, out.begin());
        out = out.subspan(taken);
        if (out.empty()) return;
        message.clear();
        message.appendDb(digest);
    }
}

class Filler {
public:
    Filler(const Argon2Settings& settings, Block* blocks)
        : m_settings(settings),
          m_blocks(blocks),
          m_segment(settings.memoryKb / (slices * settings.lanes)),
          m_lane(slices * m_segment) {}

    size_t blockCount() const { return size_t(m_lane) * m_settings.lanes; }
    Block& block(uint32_t lane, uint32_t index) { return m_blocks[size_t(lane) * m_lane + index]; }
    Block& lastOf(uint32_t lane) { return block(lane, m_lane - 1); }

    void fill() {
        for (uint32_t pass = 0; pass < m_settings.passes; ++pass)
            for (uint32_t slice = 0; slice < slices; ++slice)
                for (uint32_t lane = 0; lane < m_settings.lanes; ++lane) fillSegment(pass, slice, lane);
    }

private:
    void fillSegment(uint32_t pass, uint32_t slice, uint32_t lane) {
        const bool fromInput = m_settings.type == Argon2Settings::argon2i ||
                               (m_settings.type == Argon2Settings::argon2id && pass == 0 && slice < slices / 2);
        Block input = {{pass, lane, slice, blockCount(), m_settings.passes, m_settings.type}}, addresses = {};
        const uint32_t start = pass == 0 && slice == 0 ? 2 : 0;
        for (uint32_t index = start; index < m_segment; ++index) {
            const uint32_t place = slice * m_segment + index;
            const Block& previous = block(lane, place ? place - 1 : m_lane - 1);
            if (fromInput && (index % blockWords == 0 || index == start)) nextAddresses(input, addresses);
            const uint64_t random = fromInput ? addresses.words[index % blockWords] : previous.words[0];
            const uint32_t other = pass == 0 && slice == 0 ? lane : uint32_t((random >> 32) % m_settings.lanes);
            compressInto(previous, block(other, reference(pass, slice, index, other == lane, uint32_t(random))),
                         block(lane, place));
        }
    }

    static void nextAddresses(Block& input, Block& addresses) {
        const Block zero = {};
        ++input.words[6];
        Block once = {};
        compressInto(zero, input, once);
        addresses = {};
        compressInto(zero, once, addresses);
    }

    // Which block of its lane a random number means: one that is finished, more often a late one.
    uint32_t reference(uint32_t pass, uint32_t slice, uint32_t index, bool sameLane, uint32_t random) const {
        const uint32_t finished = pass == 0 ? slice * m_segment : m_lane - m_segment;
        const uint32_t area = sameLane ? finished + index - 1 : finished - (index == 0);
        const uint64_t squared = uint64_t(random) * random >> 32;
        const uint32_t relative = area - 1 - uint32_t(area * squared >> 32);
        const uint32_t start = pass == 0 || slice == slices - 1 ? 0 : (slice + 1) * m_segment;
        return (start + relative) % m_lane;
    }

    const Argon2Settings& m_settings;
    Block* const m_blocks;
    const uint32_t m_segment, m_lane;  // their lengths in blocks
};

bool areAllowed(const Argon2Settings& settings, LogBase& log) {
    constexpr uint64_t mostBlocks = 4'194'303, mostWork = 1 << 30;
    const uint64_t memory = settings.memoryKb;
    if (settings.lanes && settings.passes && memory >= 8 * uint64_t(settings.lanes) && memory <= mostBlocks &&
        memory * settings.passes <= mostWork && settings.type <= Argon2Settings::argon2id && settings.tagLength >= 4 &&
        settings.tagLength <= 1024)
        return true;
    log.LogError(memory > mostBlocks ? "Failed to allocated blocks." : "The parameters of Argon2 are out of range.");
    log.LogDataUint32("memoryKb", settings.memoryKb);
    log.LogDataUint32("passes", settings.passes);
    log.LogDataUint32("lanes", settings.lanes);
    return false;
}

}  // namespace

bool argon2(std::span<const uint8_t> password, std::span<const uint8_t> salt, DataBuffer& out,
            const Argon2Settings& settings, LogBase& log) {
    out.secureClear();
    out.setSecure(true);
    if (!areAllowed(settings, log)) return false;
    const size_t count = settings.memoryKb / (slices * settings.lanes) * (slices * settings.lanes);
    const auto release = [count](Block* blocks) {
        wipeMemory(blocks, count * sizeof(Block));
        std::free(blocks);
    };
    const std::unique_ptr<Block, decltype(release)> blocks(static_cast<Block*>(std::calloc(count, sizeof(Block))),
                                                           release);
    if (!blocks) return fail(log, "Failed to allocated blocks.");
    Filler filler(settings, blocks.get());

    SecretBytes start, seed;
    for (uint32_t number : {settings.lanes, settings.tagLength, settings.memoryKb, settings.passes, 0x13u,
                            settings.type, uint32_t(password.size())})
        start.appendUint32LE(number);
    start.append(password);
    start.appendUint32LE(uint32_t(salt.size()));
    start.append(salt);
    start.appendCharN(0, 8);  // neither a secret nor associated data
    _qvBlake2b::blake2b(start.getData(), start.getSize(), nullptr, 0, 64, seed);
    for (uint32_t lane = 0; lane < settings.lanes; ++lane)
        for (uint32_t index = 0; index < 2; ++index) {
            SecretBytes input;
            input.appendDb(seed);
            input.appendUint32LE(index);
            input.appendUint32LE(lane);
            longHash(input.bytes(), {reinterpret_cast<uint8_t*>(&filler.block(lane, index)), blockSize});
        }
    filler.fill();

    Block& last = filler.lastOf(0);
    for (uint32_t lane = 1; lane < settings.lanes; ++lane)
        for (size_t i = 0; i < blockWords; ++i) last.words[i] ^= filler.lastOf(lane).words[i];
    out.appendCharN(0, settings.tagLength);
    longHash({reinterpret_cast<const uint8_t*>(&last), blockSize}, out.bytesRw());
    wipeStack();
    return true;
}

}  // namespace quarvel
