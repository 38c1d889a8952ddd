#include "compress/Unshrink.h"

#include <algorithm>
#include <array>

#include "core/DataBuffer.h"

namespace quarvel {

namespace {

constexpr unsigned codeCount = 8192, firstWidth = 9, mostWidth = 13;
constexpr unsigned control = 256, widen = 1, clearPart = 2;

class Strings {
public:
    Strings() {
        for (unsigned code = 0; code < codeCount; ++code) {
            m_parent[code] = control;
            m_last[code] = uint8_t(code);
            m_free[code] = code > control;
        }
    }

    bool isFree(unsigned code) const { return m_free[code]; }

    // The string of a code, read from its end; empty when its links go round in a circle.
    std::span<const uint8_t> of(unsigned code) {
        size_t start = m_string.size() - 1;  // leaves a place behind the string
        for (; code > 255; code = m_parent[code]) {
            if (start == 0 || code == control) return {};
            m_string[--start] = m_last[code];
        }
        if (start == 0) return {};
        m_string[--start] = uint8_t(code);
        return std::span(m_string).subspan(start, m_string.size() - 1 - start);
    }
    // The string that of() gave, followed by its own first byte.
    std::span<const uint8_t> extended(std::span<const uint8_t> string) {
        m_string.back() = string.front();
        return {string.data(), string.size() + 1};
    }

    bool add(unsigned parent, uint8_t last) {
        do {
            if (++m_newest == codeCount) return false;
        } while (!m_free[m_newest]);
        m_parent[m_newest] = uint16_t(parent);
        m_last[m_newest] = last;
        m_free[m_newest] = false;
        return true;
    }

    // Frees the codes that no other one builds on.
    void clearLeaves() {
        std::array<bool, codeCount> isParent{};
        for (unsigned code = control + 1; code < codeCount; ++code)
            if (!m_free[code]) isParent[m_parent[code]] = true;
        for (unsigned code = control + 1; code < codeCount; ++code) m_free[code] = !isParent[code];
        m_newest = control;
    }

private:
    std::array<uint16_t, codeCount> m_parent;
    std::array<uint8_t, codeCount> m_last;
    std::array<bool, codeCount> m_free;
    std::array<uint8_t, codeCount + 2> m_string;
    unsigned m_newest = control;
};

}  // namespace

bool Unshrink::unshrink(std::span<const uint8_t> bytes, DataBuffer& out, uint64_t size) {
    Strings strings;
    uint64_t bits = 0;
    unsigned held = 0, width = firstWidth;
    auto take = [&](unsigned& code) {
        for (; held < width && !bytes.empty(); held += 8, bytes = bytes.subspan(1)) bits |= uint64_t(bytes[0]) << held;
        if (held < width) return false;
        code = unsigned(bits) & ((1u << width) - 1);
        bits >>= width;
        held -= width;
        return true;
    };

    unsigned code, previous;
    if (size == 0 || !take(previous)) return true;
    if (previous > 255) return false;
    out.appendChar(uint8_t(previous));
    for (uint64_t left = size - 1; left > 0 && take(code);) {
        if (code == control) {
            if (!take(code)) break;
            if (code == widen && ++width > mostWidth) return false;
            if (code == clearPart) strings.clearLeaves();
            continue;
        }
        const bool isNew = strings.isFree(code);
        auto string = strings.of(isNew ? previous : code);
        if (string.empty()) return false;
        if (isNew) string = strings.extended(string);
        out.append(string.first(size_t(std::min<uint64_t>(string.size(), left))));
        left -= std::min<uint64_t>(string.size(), left);
        if (!strings.add(previous, string.front())) return false;
        previous = code;
    }
    return true;
}

}  // namespace quarvel
