#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace quarvel {

// Compressed bytes that are there to be decoded.
struct PpmdInput {
    const uint8_t* next = nullptr;
    const uint8_t* end = nullptr;

    size_t available() const { return size_t(end - next); }
};

// The range that both directions narrow step by step. A carry never happens: when the range gets too small while
// its ends still differ in the top byte, it is cut at the boundary between them.
class PpmdRange {
protected:
    static constexpr uint32_t top = 1u << 24;
    static constexpr uint32_t bottom = 1u << 15;

    // True while the top byte of low is final.
    bool shiftNeeded() {
        if ((m_low ^ (m_low + m_range)) < top) return true;
        if (m_range >= bottom) return false;
        m_range = (0 - m_low) & (bottom - 1);
        return true;
    }

    uint32_t m_low = 0;
    uint32_t m_range = 0xFFFFFFFF;
};

class PpmdRangeEncoder : PpmdRange {
public:
    // Narrows the range to some of its equal parts.
    void encode(uint32_t start, uint32_t size, uint32_t parts, std::vector<uint8_t>& out) {
        if (size == 0 || start + size > parts || parts > m_range) return fail();
        m_range /= parts;
        narrow(start, size, out);
    }
    void encodeBits(uint32_t start, uint32_t size, unsigned bits, std::vector<uint8_t>& out) {
        m_range >>= bits;
        narrow(start, size, out);
    }
    void finish(std::vector<uint8_t>& out) {
        for (int i = 0; i < 4; ++i) shiftOut(out);
    }

    // True when a step could not be coded: a frozen model may count beyond what the range can tell apart.
    bool failed() const { return m_failed; }

private:
    void fail() { m_failed = true; }
    void narrow(uint32_t start, uint32_t size, std::vector<uint8_t>& out) {
        m_low += start * m_range;
        m_range *= size;
        while (shiftNeeded()) shiftOut(out);
    }
    void shiftOut(std::vector<uint8_t>& out) {
        out.push_back(uint8_t(m_low >> 24));
        m_low <<= 8;
        m_range <<= 8;
    }

    bool m_failed = false;
};

// Compares scaled bounds with the code in place of dividing the code: one division a step is enough.
class PpmdRangeDecoder : PpmdRange {
public:
    void start(PpmdInput& in) {
        *this = {};
        for (int i = 0; i < 4; ++i) shiftIn(in);
    }

    // Cuts the range into equal parts and gives the size of one; 0 when that cannot be.
    uint32_t split(uint32_t parts) { return parts ? m_range /= parts : 0; }
    uint32_t splitByBits(unsigned bits) { return m_range >>= bits; }

    // How far the code lies above the start of the range.
    uint32_t code() const { return m_code; }

    // Narrows the range to what the code was found in.
    void take(uint32_t start, uint32_t size, PpmdInput& in) {
        m_low += start;
        m_code -= start;
        m_range = size;
        while (shiftNeeded()) {
            m_range <<= 8;
            m_low <<= 8;
            shiftIn(in);
        }
    }

    // True when bytes were missing. No whole stream has all bits set at its end.
    bool ranOut() const { return m_low + m_code == ~0u; }

private:
    // A missing byte counts as -1: it sets all bits of the code, and every step from there on is an escape.
    void shiftIn(PpmdInput& in) { m_code = in.next != in.end ? m_code << 8 | *in.next++ : ~m_low; }

    uint32_t m_code = 0;
};

}  // namespace quarvel
