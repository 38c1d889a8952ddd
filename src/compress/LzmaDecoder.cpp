/*
 * Decodes an LZMA stream: adaptive bits become literals and matches, which go into a ring that is
 * also the dictionary. lzmaDecompress reads the properties, starts the decoder and leaves the loop
 * to decodeAll, which alternates decode, the writing of decoded() and taken(). decode handles the
 * first five bytes, sets the limits of one round and lets run work through the symbols. Registers,
 * state, distances and the rest of a cut match stay in members between rounds, so a round may stop
 * between symbols or inside a copy.
 */
#include "compress/LzmaDecoder.h"

#include <algorithm>
#include <cstring>

#include "compress/SourceWindow.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

using namespace lzma;

namespace {

// The range decoder's registers. Lives in local variables while decoding runs.
struct Bits {
    uint32_t range, code;
    const uint8_t* next;

    // Reads without looking for the end: run lets a symbol start only with reserve bytes ahead or
    // in the last input, and checks the end afterwards. One byte is enough, since the updates keep
    // probabilities between 31 and 2017 of 2048, so that a range of 2^24 shrinks to no less than
    // 8192 * 31, which is above 2^16.
    [[gnu::always_inline]] void normalize() {
        if (range < 1u << 24) {
            range <<= 8;
            code = code << 8 | *next++;
        }
    }

    // For decisions that tend to repeat: worth a guess of the processor.
    [[gnu::always_inline]] bool decide(uint16_t& probability) {
        normalize();
        const uint32_t bound = (range >> probabilityBits) * probability;
        if (code < bound) {
            range = bound;
            probability = uint16_t(probability + (((1u << probabilityBits) - probability) >> moveBits));
            return false;
        }
        range -= bound;
        code -= bound;
        probability = uint16_t(probability - (probability >> moveBits));
        return true;
    }

    // For bits that nobody can guess: no branch depends on them. Appends the bit to symbol.
    [[gnu::always_inline]] void append(uint16_t& probability, uint32_t& symbol) {
        normalize();
        const uint32_t old = probability;
        const uint32_t bound = (range >> probabilityBits) * old;
        const uint32_t zero = 0u - uint32_t(code < bound);  // all ones for a bit of 0
        range = (bound & zero) | ((range - bound) & ~zero);
        code -= bound & ~zero;
        // Moves a 32nd of the way to 2048 for a 0 and to 0 for a 1, where 31 makes up for rounding down.
        const int32_t target = int32_t(31 + (zero & ((1u << probabilityBits) - 31)));
        // From 1024, a 0 leads to 1056 and a 1 to 992, exactly as in decide.
        probability = uint16_t(int32_t(old) + ((target - int32_t(old)) >> moveBits));
        symbol = 2 * symbol + 1 + zero;
    }

    template <unsigned bits>
    [[gnu::always_inline]] uint32_t tree(uint16_t* probabilities) {
        uint32_t symbol = 1;
        for (unsigned i = 0; i < bits; ++i) append(probabilities[symbol], symbol);
        return symbol - (1u << bits);
    }

    // Gives 0 to 271, to which the caller adds minMatch. Two choices select 0 to 7, 8 to 15 or the
    // rest, and only the first two ranges have trees for each position state.
    [[gnu::always_inline]] uint32_t length(LengthProbabilities& p, unsigned positionState) {
        if (!decide(p.choice[0])) return tree<3>(p.low[positionState]);
        if (!decide(p.choice[1])) return 8 + tree<3>(p.middle[positionState]);
        return 16 + tree<8>(p.high);
    }
};

}  // namespace

bool LzmaDecoder::start(const LzmaProperties& properties, uint64_t size) {
    m_sizeKnown = size != unknownSize;
    m_left = size;
    // A known size below the dictionary makes the ring smaller: 8 MiB announced for 1000 bytes
    // give 1000, and a size of 0 gives 1. The unknown size is the largest number and so changes
    // nothing.
    m_dictionary = size_t(std::min<uint64_t>(std::max(properties.dictionary, 4096u), std::max<uint64_t>(size, 1)));
    if (m_dictionary > largestDictionary) return false;
    // The slack within the ring keeps the overshoot of a copy, at most 15 bytes, off the oldest
    // bytes that a distance may still reach. The slack behind the ring takes the overshoot at its
    // end.
    m_ringSize = m_dictionary + slack;
    m_ring = std::make_unique_for_overwrite<uint8_t[]>(m_ringSize + slack);
    m_position = m_taken = 0;
    m_wrapped = m_started = false;

    m_model = std::make_unique_for_overwrite<Probabilities>();
    m_model->reset();
    m_lc = properties.lc;
    // Selects the low lp bits of the position and the top lc bits of the byte before: 0xE0 for lc
    // 3 and lp 0.
    m_literalMask = (0x100u << properties.lp) - (0x100u >> properties.lc);
    m_positionMask = (1u << properties.pb) - 1;
    m_literals.assign(size_t(0x300) << (properties.lc + properties.lp), even);
    m_state = 0;
    std::fill(std::begin(m_distance), std::end(m_distance), 0);
    m_matchLeft = 0;
    m_total = 0;
    return true;
}

// Has to come after the use of decoded(). While decoding runs, the position goes back to 0 only
// here, so what decoded() gives is one unbroken piece.
void LzmaDecoder::taken() {
    if (m_sizeKnown) m_left -= m_position - m_taken;
    if (m_position == m_ringSize) {
        m_position = 0;
        m_wrapped = true;
    }
    m_taken = m_position;
}

auto LzmaDecoder::decode(std::span<const uint8_t>& in, bool lastInput) -> Result {
    if (m_sizeKnown && m_left == 0) return Result::finished;
    const uint8_t* next = in.data();
    const uint8_t* const end = next + in.size();
    if (!m_started) {
        if (in.size() < 5) return lastInput ? Result::damaged : Result::needsInput;
        if (next[0] != 0) return Result::damaged;
        m_range = 0xFFFFFFFF;
        m_code = uint32_t(next[1]) << 24 | next[2] << 16 | next[3] << 8 | next[4];
        next += 5;
        m_started = true;
    }

    const size_t wanted = size_t(std::min<uint64_t>(outputStep, m_left));
    // The ring's end limits a round too: a match is cut there and goes on at the ring's start
    // after taken().
    const size_t limit = std::min(m_ringSize, m_taken + wanted);
    const ptrdiff_t keep = lastInput ? 0 : ptrdiff_t(reserve);
    Stop stop = end - next < keep ? Stop::input : run(next, end - keep, end, limit);
    in = in.subspan(size_t(next - in.data()));

    if (stop == Stop::damaged) return Result::damaged;
    if (stop == Stop::endMark) return m_sizeKnown ? Result::damaged : Result::finished;
    // Stands before the test for full, because reaching the known size stops run in the same way.
    // A match that goes on past that size is damage: with 10 bytes left, a match of 12 leaves 2 in
    // m_matchLeft.
    if (m_sizeKnown && m_position - m_taken == m_left) return m_matchLeft ? Result::damaged : Result::finished;
    if (stop == Stop::full) return Result::outputReady;
    return lastInput ? Result::damaged : Result::needsInput;
}

// Copies what is left of a match, up to the limit; false when its distance reaches before the data.
inline bool LzmaDecoder::copyMatch(size_t limit) {
    const size_t distance = size_t(m_distance[0]) + 1;
    // Until the first wrap only the bytes before the position exist; afterwards a whole dictionary
    // does.
    if (distance > (m_wrapped ? m_dictionary : m_position)) return false;
    uint8_t* const ring = m_ring.get();
    size_t count = std::min<size_t>(m_matchLeft, limit - m_position);
    m_matchLeft -= uint32_t(count);
    m_total += uint32_t(count);

    if (distance > m_position) {  // starts at the far end of the ring
        // With a ring of 4160, position 10 and distance 30, from is 4140: up to 20 bytes come from
        // the ring's end, the position becomes 30, and the rest comes from the ring's start.
        // Source and target may overlap, hence memmove.
        const size_t from = m_position + m_ringSize - distance;
        const size_t run = std::min(count, m_ringSize - from);
        std::memmove(ring + m_position, ring + from, run);
        m_position += run;
        count -= run;
        if (count == 0) return true;
    }
    uint8_t* to = ring + m_position;
    const uint8_t* from = to - distance;
    uint8_t* const end = to + count;
    m_position += count;
    // From a distance of 16 on, a block never reads what it writes itself, though the last one may
    // write up to 15 bytes too many. Shorter distances repeat bytes that this copy has just
    // written, so they need single bytes, or a fill for distance 1.
    if (distance >= 16) {
        for (; to < end; to += 16, from += 16) std::memcpy(to, from, 16);
    } else if (distance == 1) {
        std::memset(to, *from, count);
    } else {
        while (to != end) *to++ = *from++;
    }
    return true;
}

// Decodes symbols until the ring is filled up to the limit or a symbol would start behind lastStart.
auto LzmaDecoder::run(const uint8_t*& next, const uint8_t* lastStart, const uint8_t* end, size_t limit) -> Stop {
    Probabilities& p = *m_model;
    uint16_t* const literals = m_literals.data();
    uint8_t* const ring = m_ring.get();
    Bits bits{m_range, m_code, next};
    unsigned state = m_state;

    // Holds for each break that sets nothing else: those follow a copyMatch whose distance reaches
    // before the data.
    Stop stop = Stop::damaged;
    if (m_matchLeft && !copyMatch(limit)) return stop;
    for (;;) {
        if (m_position >= limit) {
            stop = Stop::full;
            break;
        }
        if (bits.next > lastStart) {
            stop = Stop::input;
            break;
        }
        const unsigned positionState = m_total & m_positionMask;

        if (!bits.decide(p.isMatch[state][positionState])) {
            const size_t position = m_position;
            const unsigned before = position ? ring[position - 1] : m_wrapped ? ring[m_ringSize - 1] : 0;
            // Each context has 0x300 probabilities. With lc 3, lp 0 and 0x61 before, the mask
            // leaves 0x60, the shift makes it 0x300 and the factor 0x900, which is where context 3
            // starts.
            uint16_t* const model = literals + size_t(3) * ((((m_total << 8) + before) & m_literalMask) << m_lc);
            uint32_t symbol = 1;
            if (state < firstMatchState) {
                for (int i = 0; i < 8; ++i) bits.append(model[symbol], symbol);
            } else {
                // What stands at the last distance tells about the literal, as long as their bits agree.
                const size_t distance = size_t(m_distance[0]) + 1;
                uint32_t match = ring[position - distance + (distance > position ? m_ringSize : 0)];
                uint32_t offset = 0x100;
                for (int i = 0; i < 8; ++i) {
                    match <<= 1;
                    const uint32_t bit = match & offset;
                    bits.append(model[offset + bit + symbol], symbol);
                    // offset stays 0x100 while the decoded bit equals that of match. At the first
                    // difference it becomes 0 for good, and the remaining bits use the first 0x100
                    // entries, as after a literal.
                    offset &= bit ^ ((symbol & 1) - 1);
                }
            }
            ring[position] = uint8_t(symbol);
            m_position = position + 1;
            ++m_total;
            state = afterLiteral(state);
            continue;
        }

        uint32_t length;
        if (!bits.decide(p.isRepeat[state])) {
            m_distance[3] = m_distance[2];
            m_distance[2] = m_distance[1];
            m_distance[1] = m_distance[0];
            length = bits.length(p.matchLength, positionState);
            state = afterMatch(state);
            const uint32_t slot = bits.tree<6>(p.slot[std::min(length, lengthClasses - 1)]);
            uint32_t distance = slot;
            if (slot >= firstModelSlot) {
                unsigned lowBits = (slot >> 1) - 1;
                // Slot 10 has 4 low bits and starts at 32, so it covers 32 to 47.
                distance = (2 | (slot & 1)) << lowBits;
                uint32_t symbol = 1;
                if (slot < endModelSlot) {
                    // This offset lays the trees of the slots end to end: slot 4 uses entry 1,
                    // slot 5 entry 2 and slot 6 entries 3 to 5.
                    uint16_t* const model = p.distance + distance - slot;
                    uint32_t low = 0;
                    for (unsigned i = 0; i < lowBits; ++i) {
                        bits.append(model[symbol], symbol);
                        low |= (symbol & 1) << i;
                    }
                    distance += low;
                } else {
                    uint32_t high = 0;
                    // The bits between the slot and the last alignBits have no model: halving the
                    // range makes both values equally likely.
                    for (lowBits -= alignBits; lowBits; --lowBits) {
                        bits.normalize();
                        bits.range >>= 1;
                        const uint32_t zero = 0u - uint32_t(bits.code < bits.range);
                        bits.code -= bits.range & ~zero;
                        high = 2 * high + 1 + zero;
                    }
                    distance += high << alignBits;
                    for (unsigned i = 0; i < alignBits; ++i) {
                        bits.append(p.align[symbol], symbol);
                        distance += (symbol & 1) << i;
                    }
                    if (distance == 0xFFFFFFFF) {
                        // Takes the byte that may still be due, so that the input position ends up
                        // behind the stream.
                        bits.normalize();
                        stop = bits.next > end ? Stop::damaged : Stop::endMark;
                        break;
                    }
                }
            }
            m_distance[0] = distance;
        } else {
            if (!bits.decide(p.notFirstRepeat[state])) {
                if (!bits.decide(p.isLongRepeat[state][positionState])) {
                    state = afterShortRepeat(state);
                    m_matchLeft = 1;
                    if (!copyMatch(limit)) break;
                    continue;
                }
            } else {
                // The chosen distance moves to the front and those before it move back: a, b, c, d
                // become c, a, b, d when the third is repeated.
                uint32_t distance;
                if (!bits.decide(p.notSecondRepeat[state])) {
                    distance = m_distance[1];
                } else {
                    if (!bits.decide(p.notThirdRepeat[state])) {
                        distance = m_distance[2];
                    } else {
                        distance = m_distance[3];
                        m_distance[3] = m_distance[2];
                    }
                    m_distance[2] = m_distance[1];
                }
                m_distance[1] = m_distance[0];
                m_distance[0] = distance;
            }
            length = bits.length(p.repeatLength, positionState);
            state = afterRepeat(state);
        }
        m_matchLeft = length + minMatch;
        // What does not fit below the limit stays in m_matchLeft, and the next run copies it
        // before it decodes anything.
        if (!copyMatch(limit)) break;
    }

    m_state = state;
    m_range = bits.range;
    m_code = bits.code;
    // The last input has run out within a symbol.
    if (bits.next > end) {
        next = end;
        return Stop::damaged;
    }
    next = bits.next;
    return stop;
}

namespace {

// The numbers under which failures are logged.
enum LzmaError { none = 0, badData = 1, readError = 8, writeError = 9, aborted = 13 };

LzmaError decodeAll(LzmaDecoder& decoder, SourceWindow& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    auto stopped = [&] { return io.monitor() && io.monitor()->isAborted(log); };
    for (;;) {
        auto unread = in.unread();
        const auto result = decoder.decode(unread, in.ended());
        in.keep(unread);
        const auto decoded = decoder.decoded();
        // Writing comes before the look at the result, so the data ahead of damage still reach the
        // output.
        if (!out.writeBytes(decoded.data(), decoded.size(), io, log)) return stopped() ? aborted : writeError;
        decoder.taken();
        if (stopped()) return aborted;
        if (result == LzmaDecoder::Result::finished) return none;
        if (result == LzmaDecoder::Result::damaged) return badData;
        if (result == LzmaDecoder::Result::needsInput && !in.readMore()) return stopped() ? aborted : readError;
    }
}

}  // namespace

bool lzmaDecompress(_qvOutput& out, _qvDataSource& source, uint64_t size, const _qvIoParams& io, LogBase& log) {
    SourceWindow in(source, io, log);
    while (in.unread().size() < LzmaProperties::size && !in.ended() && in.readMore()) {
    }
    const auto header = in.unread();
    if (header.size() < LzmaProperties::size) {
        log.LogError("Failed to read LZMA properties bytes.");
        return false;
    }
    LzmaProperties properties;
    LzmaDecoder decoder;
    // A dictionary above the largest one ends here as well, under the same message as properties
    // that do not exist.
    if (!properties.read(header.first<LzmaProperties::size>()) || !decoder.start(properties, size)) {
        log.LogError("Failed to allocate for LZMA decoding.");
        return false;
    }
    in.keep(header.subspan(LzmaProperties::size));

    const LzmaError error = decodeAll(decoder, in, out, io, log);
    if (error == aborted)
        log.LogError("Aborted by application callback.");
    else if (error != none)
        log.LogDataLong("LzmaError", error);
    return error == none;
}

}  // namespace quarvel
