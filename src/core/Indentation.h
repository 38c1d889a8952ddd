#pragma once

#include <cstddef>

namespace quarvel {

// The blanks before the lines of one document. They end where they make up nearly all of it, since a few bytes can
// open many levels.
class Indentation {
public:
    // How many of them to write behind the bytes that are there
    size_t take(size_t blanks, size_t size) {
        constexpr size_t always = 1'000'000;
        m_isOver |= m_taken > always + size / 10 * 9;
        if (m_isOver) return 0;
        m_taken += blanks;
        return blanks;
    }

private:
    size_t m_taken = 0;
    bool m_isOver = false;
};

}  // namespace quarvel
