#include "mail/pop3/DottedText.h"

#include <cstring>

namespace quarvel {

// A dot tells something only at the start of a line, and what it is the next two bytes say. They may still be to come.
bool DottedText::readOn(DataBuffer& behind) {
    uint8_t* const text = m_text.getData();
    const size_t size = m_text.getSize();
    size_t from = m_done;  // what is to be moved to the end of what is done
    const auto keepUpTo = [&](size_t to) {
        if (m_done != from) memmove(text + m_done, text + from, to - from);
        m_done += to - from;
        from = to;
    };
    while (from < size) {
        const void* found = memchr(text + from, '.', size - from);
        if (!found) break;
        const size_t dot = size_t(static_cast<const uint8_t*>(found) - text);
        keepUpTo(dot);
        const uint8_t next = dot + 1 < size ? text[dot + 1] : 0;
        if (m_done == 0 || text[m_done - 1] == '\n') {
            const bool isWhole = dot + 1 < size && (next != '\r' || dot + 2 < size);
            if (!isWhole) {
                memmove(text + m_done, text + dot, size - dot);
                m_text.setDataSize(m_done + (size - dot));
                return false;
            }
            if (next == '\r' && text[dot + 2] == '\n') {
                behind.append(text + dot + 3, size - dot - 3);
                m_text.setDataSize(m_done);
                return true;
            }
            if (next == '.') ++from;
        }
        keepUpTo(from + 1);
    }
    keepUpTo(size);
    m_text.setDataSize(m_done);
    return false;
}

}  // namespace quarvel
