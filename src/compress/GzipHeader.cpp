#include "compress/GzipHeader.h"

#include <algorithm>

#include "core/Memory.h"

namespace quarvel {

uint32_t GzipHeader::modifiedAt() const { return readUInt32(true, m_start + 4); }

// Goes to the next part that the flags announce, from this one on.
void GzipHeader::enter(Part part) {
    const uint8_t flags = m_start[3];
    if (part == Part::extraLength && !(flags & 4)) part = Part::fileName;
    if (part == Part::fileName && !(flags & 8)) part = Part::comment;
    if (part == Part::comment && !(flags & 16)) part = Part::crc;
    if (part == Part::crc && !(flags & 2)) part = Part::complete;
    m_part = part;
    m_needs = 2;
    m_field.clear();
}

bool GzipHeader::readName(StringBuffer& name, std::span<const uint8_t>& bytes) {
    const auto end = std::find(bytes.begin(), bytes.end(), uint8_t(0));
    const auto count = size_t(end - bytes.begin());
    name.append({reinterpret_cast<const char*>(bytes.data()), count});
    const bool ended = end != bytes.end();
    m_length += uint32_t(count + ended);
    bytes = bytes.subspan(count + ended);
    return ended;
}

bool GzipHeader::read(std::span<const uint8_t>& bytes) {
    while (!isComplete() && !bytes.empty()) {
        if (m_part == Part::fileName) {
            if (readName(fileName, bytes)) enter(Part::comment);
            continue;
        }
        if (m_part == Part::comment) {
            if (readName(comment, bytes)) enter(Part::crc);
            continue;
        }
        const size_t count = std::min(m_needs, bytes.size());
        m_field.append(bytes.first(count));
        m_length += uint32_t(count);
        m_needs -= count;
        bytes = bytes.subspan(count);
        if (m_needs > 0) continue;

        const uint8_t* const field = std::as_const(m_field).getData();
        switch (m_part) {
            case Part::fixed:
                std::copy_n(field, sizeof m_start, m_start);
                if (!hasSignature() || method() != 8) return false;
                enter(Part::extraLength);
                break;
            case Part::extraLength: {
                const uint16_t size = readUInt16(true, field);
                enter(size ? Part::extra : Part::fileName);
                if (size) m_needs = size;
                break;
            }
            case Part::extra:
                extra.takeDb(m_field);
                enter(Part::fileName);
                break;
            default:
                m_crc = readUInt16(true, field);
                m_part = Part::complete;
        }
    }
    return true;
}

}  // namespace quarvel
