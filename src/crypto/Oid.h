#pragma once

#include <algorithm>
#include <cstdint>

#include "core/StringBuffer.h"

namespace quarvel {

// An object identifier, up to ten numbers long.
class Oid {
public:
    static constexpr int maxArcs = 10;

    // Counts beyond 1 to 10 change nothing.
    void setArcs(const uint32_t* arcs, int count) {
        if (count < 1 || count > maxArcs) return;
        std::copy_n(arcs, count, m_arcs);
        m_count = count;
    }
    const uint32_t* getArcs() const { return m_arcs; }
    int count() const { return m_count; }
    void appendDotted(StringBuffer& out) const {
        for (int i = 0; i < m_count; ++i) {
            if (i) out.appendChar('.');
            out.appendUInt32(m_arcs[i]);
        }
    }

private:
    uint32_t m_arcs[maxArcs] = {};
    int m_count = 0;
};

}  // namespace quarvel
