#pragma once

#include <cstdint>
#include <span>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

// The header of a gzip member (RFC 1952), read from pieces cut anywhere.
class GzipHeader {
public:
    enum class Part { fixed, extraLength, extra, fileName, comment, crc, complete };

    // Takes what belongs to the header from the front of the bytes. False when they are no gzip member; part() then
    // says where they stop being one.
    bool read(std::span<const uint8_t>& bytes);
    Part part() const { return m_part; }
    bool isComplete() const { return m_part == Part::complete; }
    // How many bytes surely still belong to the header.
    size_t needs() const {
        return isComplete() ? 0 : m_part == Part::fileName || m_part == Part::comment ? 1 : m_needs;
    }

    uint32_t length() const { return m_length; }
    std::span<const uint8_t> start() const { return {m_start, sizeof m_start}; }
    bool hasSignature() const { return m_start[0] == 0x1F && m_start[1] == 0x8B; }
    uint8_t method() const { return m_start[2]; }
    uint32_t modifiedAt() const;  // seconds since 1970; 0 when not given
    uint16_t storedCrc() const { return m_crc; }
    bool hasCrc() const { return m_start[3] & 2; }

    DataBuffer extra;
    StringBuffer fileName, comment;  // the bytes as they are

private:
    void enter(Part part);
    bool readName(StringBuffer& name, std::span<const uint8_t>& bytes);

    Part m_part = Part::fixed;
    size_t m_needs = 10;
    DataBuffer m_field;
    uint8_t m_start[10] = {};
    uint16_t m_crc = 0;
    uint32_t m_length = 0;
};

}  // namespace quarvel
