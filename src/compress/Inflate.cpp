#include "compress/Inflate.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstring>

#include "core/Adler32.h"
#include "core/Memory.h"
#include "io/DataSource.h"
#include "io/Output.h"
#include "platform/Cpu.h"

namespace quarvel {

namespace {

constexpr size_t usualInput = 32768;
constexpr size_t bufferRoom = 65536;  // decoded between two moves of the window
constexpr unsigned longestUsualMatch = 258;
constexpr size_t copySlack = 32;  // wide copies write a little past their end
constexpr size_t fastRoom = longestUsualMatch + 3;
constexpr ptrdiff_t fastInput = 24;  // what one round of the fast loop may look at

constexpr std::array<uint8_t, 19> codeLengthOrder{16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};

struct Meanings {
    std::array<InflateEntry, 288> literals;
    std::array<InflateEntry, 32> distances;
};

constexpr Meanings makeMeanings(bool deflate64) {
    using namespace inflateEntry;
    Meanings all{};
    for (uint32_t i = 0; i < 256; ++i) all.literals[i] = make(i, 0, literal);
    all.literals[256] = make(endOfBlock, 0, special);
    uint32_t base = 3;
    for (uint32_t i = 0; i < 28; ++i) {
        const uint32_t extra = i < 8 ? 0 : i / 4 - 1;
        all.literals[257 + i] = make(base, extra);
        base += 1u << extra;
    }
    all.literals[285] = deflate64 ? make(3, 16) : make(longestUsualMatch, 0);
    all.literals[286] = all.literals[287] = make(ignoredCode, 0, special);
    base = 1;
    for (uint32_t i = 0; i < 32; ++i) {
        const uint32_t extra = i < 4 ? 0 : i / 2 - 1;
        all.distances[i] = i < 30 || deflate64 ? make(base, extra) : make(ignoredCode, 0, special);
        base += 1u << extra;
    }
    return all;
}

constexpr Meanings meanings[2] = {makeMeanings(false), makeMeanings(true)};

constexpr std::array<InflateEntry, 19> makeCodeLengthMeanings() {
    std::array<InflateEntry, 19> all{};
    for (uint32_t i = 0; i < 19; ++i) all[i] = inflateEntry::make(i, 0);
    return all;
}
constexpr auto codeLengthMeanings = makeCodeLengthMeanings();

inline uint64_t load64(const uint8_t* from) { return readUInt<uint64_t, std::endian::little>(from); }

// Copies a match within the buffer. Up to copySlack bytes behind its end may change.
inline void copyWithin(uint8_t* to, size_t distance, size_t length) {
    const uint8_t* from = to - distance;
    uint8_t* const end = to + length;
    if (distance >= 16) {
        do {
            std::memcpy(to, from, 16);
            to += 16;
            from += 16;
        } while (to < end);
    } else if (distance == 1) {
        std::memset(to, *from, length);
    } else {
        // Each step copies eight bytes of which the first ones, up to the distance, are final.
        const size_t step = std::min<size_t>(distance, 8);
        do {
            std::memcpy(to, from, 8);
            to += step;
            from += step;
        } while (to < end);
    }
}

}  // namespace

// Bits in their order, the least significant first. Above the counted ones there may be some of those that follow.
struct InflateState::BitInput {
    uint64_t bits;
    unsigned count;
    const uint8_t* next;
    const uint8_t* const begin;
    const uint8_t* const end;

    void refillFast() {
        bits |= load64(next) << count;
        next += (63 - count) >> 3;
        count |= 56;
    }
    // Makes sure of up to 56 bits, if the input has them.
    bool have(unsigned wanted) {
        if (count >= wanted) return true;
        if (end - next >= 8)
            refillFast();
        else
            for (; count <= 55 && next < end; count += 8) bits |= uint64_t(*next++) << count;
        return count >= wanted;
    }
    void drop(unsigned taken) {
        bits >>= taken;
        count -= taken;
    }
    uint32_t take(unsigned wanted) {
        const auto value = uint32_t(bits & ((uint64_t(1) << wanted) - 1));
        drop(wanted);
        return value;
    }
    void alignToByte() { drop(count & 7); }
    // Gives whole bytes back that came from this chunk.
    void giveBack() {
        const auto whole = std::min<size_t>(count >> 3, size_t(next - begin));
        next -= whole;
        count -= unsigned(8 * whole);
        bits &= (uint64_t(1) << count) - 1;
    }
};

struct InflateState::Tables {
    InflateTable<7, 19, 7> codeLengths;
    InflateTable<11, 288> literals;
    InflateTable<9, 32> distances;
};

InflateState::InflateState(bool zlib, bool deflate64)
    : m_zlib(zlib), m_deflate64(deflate64), m_state(zlib ? State::zlibHeader : State::blockHeader) {}

InflateState::~InflateState() = default;

// Blocks and their codes

bool InflateState::readBlockHeader(BitInput& in, Error& error) {
    if (m_finalBlock) {
        in.alignToByte();
        m_state = m_zlib ? State::trailer : State::finished;
        return true;
    }
    if (!in.have(3)) return false;
    m_finalBlock = in.take(1);
    switch (in.take(2)) {
        case 0:
            in.alignToByte();
            m_state = State::storedLength;
            break;
        case 1: {
            static const auto fixed = [] {
                std::array<uint8_t, 288> lengths;
                for (size_t i = 0; i < 288; ++i) lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
                std::array<uint8_t, 32> distanceLengths;
                distanceLengths.fill(5);
                auto tables = std::make_unique<Tables[]>(2);
                for (int i = 0; i < 2; ++i) {
                    tables[i].literals.build(lengths, meanings[i].literals.data());
                    tables[i].distances.build(distanceLengths, meanings[i].distances.data());
                }
                return tables.release();  // stays, for threads that outlive the end of main
            }();
            m_tables = &fixed[m_deflate64];
            m_state = State::symbols;
            break;
        }
        case 2:
            m_state = State::dynamicHeader;
            break;
        default:
            error = Error::reservedBlock;
    }
    return true;
}

// The lengths of the block's codes, themselves in a code.
bool InflateState::readCodeLengths(BitInput& in, Error& error) {
    const unsigned all = m_literalCodes + m_distanceCodes;
    while (m_lengthIndex < all) {
        in.have(14);
        const InflateEntry entry = m_dynamic->codeLengths.root(in.bits);
        const unsigned bits = inflateEntry::bits(entry);
        const uint32_t symbol = inflateEntry::value(entry);
        if (in.count < bits) return false;
        if (entry & inflateEntry::special) return (error = Error::codeLengthCode, true);
        if (symbol < 16) {
            in.drop(bits);
            m_lengths[m_lengthIndex++] = uint8_t(symbol);
            continue;
        }
        const unsigned extraBits = symbol == 16 ? 2 : symbol == 17 ? 3 : 7;
        if (in.count < bits + extraBits) return false;
        in.drop(bits);
        const unsigned repeats = (symbol == 18 ? 11 : 3) + in.take(extraBits);
        const uint8_t value = symbol == 16 && m_lengthIndex > 0 ? m_lengths[m_lengthIndex - 1] : 0;
        const unsigned end = std::min(m_lengthIndex + repeats, all);
        while (m_lengthIndex < end) m_lengths[m_lengthIndex++] = value;
    }
    const std::span<const uint8_t> lengths(m_lengths);
    if (!m_dynamic->literals.build(lengths.first(m_literalCodes), meanings[m_deflate64].literals.data()))
        error = Error::literalCode;
    else if (!m_dynamic->distances.build(lengths.subspan(m_literalCodes, m_distanceCodes),
                                         meanings[m_deflate64].distances.data()))
        error = Error::distanceCode;
    m_tables = m_dynamic.get();
    m_state = State::symbols;
    return true;
}

// Symbols, where input or room are short

bool InflateState::readSymbol(BitInput& in, Error& error) {
    using namespace inflateEntry;
    in.have(31);
    InflateEntry entry = m_tables->literals.root(in.bits);
    unsigned before = 0;
    if ((entry & link) == link) {
        before = bits(entry);
        entry = m_tables->literals.follow(entry, in.bits >> before);
    }
    if (in.count < before + bits(entry)) return false;
    in.drop(before);
    if (entry & literal) {
        in.drop(bits(entry));
        m_buffer[m_position++] = uint8_t(value(entry));
    } else if (entry & special) {
        in.drop(bits(entry));
        if (value(entry) == endOfBlock) m_state = State::blockHeader;
        if (value(entry) == unknownCode) error = Error::literalCode;
    } else {
        in.drop(codeBits(entry));
        m_matchLength = value(entry) + in.take(bits(entry) - codeBits(entry));
        m_state = State::distance;
    }
    return true;
}

bool InflateState::readDistance(BitInput& in, Error& error) {
    using namespace inflateEntry;
    in.have(29);
    InflateEntry entry = m_tables->distances.root(in.bits);
    unsigned before = 0;
    if ((entry & link) == link) {
        before = bits(entry);
        entry = m_tables->distances.follow(entry, in.bits >> before);
    }
    if (in.count < before + bits(entry)) return false;
    if (entry & special) {
        error = value(entry) == unknownCode ? Error::distanceCode : Error::distanceUnknown;
        return true;
    }
    in.drop(before + codeBits(entry));
    m_distance = value(entry) + in.take(bits(entry) - codeBits(entry));
    if (m_distance > m_position) error = Error::distanceTooFar;
    m_state = State::copy;
    return true;
}

void InflateState::copyMatch() {
    const size_t window = m_deflate64 ? 65536 : 32768;
    const size_t count = std::min<size_t>(m_matchLength, window + bufferRoom - m_position);
    copyWithin(m_buffer.get() + m_position, m_distance, count);
    m_position += count;
    m_matchLength -= uint32_t(count);
    if (m_matchLength == 0) m_state = State::symbols;
}

void InflateState::copyStored(BitInput& in) {
    in.giveBack();
    const size_t window = m_deflate64 ? 65536 : 32768;
    while (in.count > 0 && m_storedLeft > 0 && m_position < window + bufferRoom) {
        m_buffer[m_position++] = uint8_t(in.take(8));
        --m_storedLeft;
    }
    if (in.count > 0) return;
    const size_t count = std::min({size_t(m_storedLeft), size_t(in.end - in.next), window + bufferRoom - m_position});
    std::memcpy(m_buffer.get() + m_position, in.next, count);
    in.next += count;
    m_position += count;
    m_storedLeft -= uint32_t(count);
}

// Symbols, where there is plenty of both

[[gnu::always_inline]] inline InflateState::Error InflateState::decodeFast(BitInput& input) {
    using namespace inflateEntry;
    const Tables& tables = *m_tables;
    uint8_t* const buffer = m_buffer.get();
    uint8_t* out = buffer + m_position;
    uint8_t* const outEnd = buffer + (m_deflate64 ? 65536 : 32768) + bufferRoom - fastRoom;
    const uint8_t* const inEnd = input.end - fastInput;
    BitInput in = input;
    Error error = Error::none;

    while (in.next <= inEnd && out <= outEnd) {
        in.refillFast();
        InflateEntry entry = tables.literals.root(in.bits);
        if (entry & literal) {
            in.drop(bits(entry));
            *out++ = uint8_t(value(entry));
            entry = tables.literals.root(in.bits);
            if (entry & literal) {
                in.drop(bits(entry));
                *out++ = uint8_t(value(entry));
                entry = tables.literals.root(in.bits);
            }
        }
        if (entry & special) {
            if ((entry & link) == link) {
                in.drop(bits(entry));
                entry = tables.literals.follow(entry, in.bits);
            }
            if (entry & special) {
                in.drop(bits(entry));
                if (value(entry) == ignoredCode) continue;
                if (value(entry) == unknownCode) error = Error::literalCode;
                m_state = State::blockHeader;
                break;
            }
        }
        if (entry & literal) {
            in.drop(bits(entry));
            *out++ = uint8_t(value(entry));
            continue;
        }
        const uint64_t lengthBits = in.bits;
        in.drop(bits(entry));
        const uint32_t length =
            value(entry) + uint32_t((lengthBits & ((uint64_t(1) << bits(entry)) - 1)) >> codeBits(entry));

        in.refillFast();
        entry = tables.distances.root(in.bits);
        if (entry & special) {
            if ((entry & link) == link) {
                in.drop(bits(entry));
                entry = tables.distances.follow(entry, in.bits);
            }
            if (entry & special) {
                error = value(entry) == unknownCode ? Error::distanceCode : Error::distanceUnknown;
                break;
            }
        }
        const uint64_t distanceBits = in.bits;
        in.drop(bits(entry));
        const uint32_t distance =
            value(entry) + uint32_t((distanceBits & ((uint64_t(1) << bits(entry)) - 1)) >> codeBits(entry));
        if (distance > size_t(out - buffer)) {
            error = Error::distanceTooFar;
            break;
        }
        if (length > longestUsualMatch) {  // Deflate64 alone has these
            m_matchLength = length;
            m_distance = distance;
            m_state = State::copy;
            break;
        }
        copyWithin(out, distance, length);
        out += length;
    }
    m_position = size_t(out - buffer);
    input.bits = in.bits;
    input.count = in.count;
    input.next = in.next;
    input.giveBack();
    return error;
}

InflateState::Error InflateState::decodeFastPlain(BitInput& in) { return decodeFast(in); }

#ifdef __x86_64__
// The same code with the shifts that take any register for their count.
__attribute__((target("bmi2"))) InflateState::Error InflateState::decodeFastNative(BitInput& in) {
    return decodeFast(in);
}
#else
InflateState::Error InflateState::decodeFastNative(BitInput& in) { return decodeFast(in); }
#endif

// Output

bool InflateState::passOn(_qvOutput& output, const _qvIoParams& io, LogBase& log) {
    const size_t from = m_passedOn;
    m_passedOn = m_position;
    if (m_zlib) m_adler = adler32(m_adler, m_buffer.get() + from, m_position - from);
    return output.writeBytes(m_buffer.get() + from, m_position - from, io, log);
}

bool InflateState::makeRoom(_qvOutput& output, const _qvIoParams& io, LogBase& log) {
    const size_t window = m_deflate64 ? 65536 : 32768;
    if (m_position + fastRoom <= window + bufferRoom) return true;
    if (!passOn(output, io, log)) return false;
    std::memmove(m_buffer.get(), m_buffer.get() + m_position - window, window);
    m_position = m_passedOn = window;
    return true;
}

InflateState::Error InflateState::decode(BitInput& in, _qvOutput& output, const _qvIoParams& io, LogBase& log) {
    for (Error error = Error::none; error == Error::none;) {
        switch (m_state) {
            case State::zlibHeader: {
                if (!in.have(16)) return error;
                const uint32_t cmf = in.take(8), flags = in.take(8);
                if ((cmf & 15) != 8 || cmf >> 4 > 7 || (flags & 0x20) || (cmf << 8 | flags) % 31) {
                    const uint8_t header[] = {uint8_t(cmf), uint8_t(flags)};
                    log.LogDataHex("zlib_header", header, 2);
                    return Error::zlibHeader;
                }
                m_state = State::blockHeader;
                break;
            }
            case State::blockHeader:
                if (!readBlockHeader(in, error)) return error;
                break;
            case State::dynamicHeader:
                if (!in.have(14)) return error;
                m_literalCodes = 257 + in.take(5);
                m_distanceCodes = 1 + in.take(5);
                m_codeLengthCodes = 4 + in.take(4);
                m_lengthIndex = 0;
                m_lengths.fill(0);
                if (!m_dynamic) m_dynamic = std::make_unique_for_overwrite<Tables>();
                m_state = State::codeLengthLengths;
                break;
            case State::codeLengthLengths:
                for (; m_lengthIndex < m_codeLengthCodes; ++m_lengthIndex) {
                    if (!in.have(3)) return error;
                    m_lengths[codeLengthOrder[m_lengthIndex]] = uint8_t(in.take(3));
                }
                if (!m_dynamic->codeLengths.build(std::span(m_lengths).first(19), codeLengthMeanings.data()))
                    return Error::codeLengthCode;
                m_lengthIndex = 0;
                m_state = State::codeLengths;
                break;
            case State::codeLengths:
                if (!readCodeLengths(in, error)) return error;
                break;
            case State::symbols:
                if (!makeRoom(output, io, log)) return Error::writeAfterSymbol;
                if (in.end - in.next >= fastInput) {
                    error = platform::cpu().bmi2 ? decodeFastNative(in) : decodeFastPlain(in);
                    if (m_state != State::symbols || error != Error::none) break;
                    if (!makeRoom(output, io, log)) return Error::writeAfterSymbol;
                }
                if (!readSymbol(in, error)) return error;
                break;
            case State::distance:
                if (!readDistance(in, error)) return error;
                break;
            case State::copy:
                if (!makeRoom(output, io, log)) return Error::writeInMatch;
                copyMatch();
                break;
            case State::storedLength: {
                if (!in.have(32)) return error;
                m_storedLeft = in.take(16);
                if (in.take(16) != (m_storedLeft ^ 0xFFFF)) return Error::storedLength;
                m_state = State::storedCopy;
                break;
            }
            case State::storedCopy:
                if (!makeRoom(output, io, log)) return Error::writeInStored;
                copyStored(in);
                if (m_storedLeft == 0)
                    m_state = State::blockHeader;
                else if (in.next == in.end)
                    return error;
                break;
            case State::trailer:
                if (!in.have(32)) return error;
                m_receivedAdler = __builtin_bswap32(in.take(32));
                m_state = State::finished;
                break;
            case State::finished:
                return error;
        }
        if (error != Error::none) return error;
    }
    return Error::none;
}

bool InflateState::inflateBlock(std::span<const uint8_t> input, size_t& unconsumed, _qvOutput& output,
                                const _qvIoParams& io, LogBase& log) {
    const size_t window = m_deflate64 ? 65536 : 32768;
    if (!m_buffer) m_buffer = std::make_unique_for_overwrite<uint8_t[]>(window + bufferRoom + copySlack);

    BitInput in{m_bits, m_bitCount, input.data(), input.data(), input.data() + input.size()};
    if (m_error == Error::none) m_error = decode(in, output, io, log);
    if (isFinished()) {
        in.giveBack();
        in.count = 0;
    }
    unconsumed = size_t(in.end - in.next);
    m_bitCount = in.count;
    m_bits = in.bits & ((uint64_t(1) << in.count) - 1);

    const bool written = passOn(output, io, log);
    if (m_error != Error::none) {
        log.LogDataLong("decodeErrNum", int(m_error));
        log.LogError("inflate decode error.");
        return false;
    }
    if (!written) log.LogError("Failed to flush to output.");
    return written;
}

bool InflateState::inflateSource(_qvDataSource& source, size_t bufferSize, _qvOutput& output, const _qvIoParams& io,
                                 uint32_t timeoutMs, LogBase& log) {
    LogContextExitor context(log, "inflateSource");
    const size_t size = bufferSize ? std::clamp<size_t>(bufferSize, 256, 262144) : usualInput;
    const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(size);
    auto lastData = std::chrono::steady_clock::now();
    for (bool end = source.endOfStream(); !end && !isFinished();) {
        size_t count = 0;
        if (!source.readSource(buffer.get(), size, count, end, io, timeoutMs, log)) {
            log.LogError("Data source read failed.");
            return false;
        }
        const auto now = std::chrono::steady_clock::now();
        if (count) lastData = now;
        if (io.checkAborted(log)) {
            log.LogError("Inflate aborted by application.");
            return false;
        }
        if (count == 0 && !end && timeoutMs && now - lastData > std::chrono::milliseconds(timeoutMs)) {
            log.LogError("Data source read failed.");
            return false;
        }
        size_t unconsumed = 0;
        if (!inflateBlock({buffer.get(), count}, unconsumed, output, io, log)) {
            log.LogError("inflateBlock failed.");
            return false;
        }
        // A source that cannot go back, a connection say, holds nothing but this stream.
        if (unconsumed) source.seekRelative(-int64_t(unconsumed), log);
    }
    return true;
}

}  // namespace quarvel
