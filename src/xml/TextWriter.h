#pragma once

#include <cstring>

#include "core/StringBuffer.h"

namespace quarvel {

// Appends many short texts to a buffer, which is not to be used before this ends.
class TextWriter {
public:
    explicit TextWriter(StringBuffer& out) : m_store(out.store()) { makeRoom(0); }
    ~TextWriter() { m_store.setSize(size()); }
    TextWriter(const TextWriter&) = delete;
    TextWriter& operator=(const TextWriter&) = delete;

    void put(std::string_view text) {
        if (text.size() > size_t(m_end - m_at)) makeRoom(text.size());
        std::memcpy(m_at, text.data(), text.size());
        m_at += text.size();
    }
    void put(char c) {
        if (m_at == m_end) makeRoom(1);
        *m_at++ = uint8_t(c);
    }
    void putBlanks(size_t count) {
        if (count > size_t(m_end - m_at)) makeRoom(count);
        std::memset(m_at, ' ', count);
        m_at += count;
    }

    size_t size() const { return size_t(m_at - m_store.data()); }

private:
    void makeRoom(size_t count) {
        if (m_at) m_store.setSize(size());
        m_at = m_store.makeRoom(count + 64);
        m_end = m_store.data() + m_store.capacity();
    }

    ByteStore& m_store;
    uint8_t* m_at = nullptr;
    uint8_t* m_end = nullptr;
};

}  // namespace quarvel
