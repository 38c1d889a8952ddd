#pragma once

#include "core/Crc32.h"
#include "io/Output.h"

namespace quarvel {

// Passes on what a gzip member gives and sums it up for its trailer.
class SummedOutput final : public _qvOutput {
public:
    explicit SummedOutput(_qvOutput& next) : m_next(next) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        crc = crc32(crc, bytes, count);
        return m_next.writeBytes(bytes, count, io, log);
    }
    uint32_t crc = 0;

private:
    _qvOutput& m_next;
};

}  // namespace quarvel
