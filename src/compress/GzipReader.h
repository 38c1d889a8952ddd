#pragma once

#include <functional>
#include <optional>

#include "compress/GzipHeader.h"
#include "io/IoParams.h"

namespace quarvel {

class SourceWindow;
class _qvDataSource;
class _qvOutput;

// Reads gzip files as people have them: behind other bytes, of several members, or under a wrong name in the format
// of compress. What is cut off, or does not match its own checksum and length, fails.
class GzipReader {
public:
    // Asked once, when the first header has been read; null fails.
    using OutputFor = std::function<_qvOutput*(const GzipHeader*)>;

    bool readAll(_qvDataSource& source, const OutputFor& outputFor, const _qvIoParams& io, LogBase& log);
    // Reads the first header and stops.
    bool examine(_qvDataSource& source, const _qvIoParams& io, LogBase& log);

    // Of the last member; none before a header has been read.
    const std::optional<GzipHeader>& header() const { return m_header; }

    // What to say when the data end within this part of a header.
    static const char* missingPart(GzipHeader::Part part);

private:
    enum class Found { gzip, compress, nothing, failure };

    Found findSignature(SourceWindow& window, LogBase& log);
    bool readHeader(SourceWindow& window, GzipHeader& header, LogBase& log);
    bool readData(SourceWindow& window, _qvOutput& output, const _qvIoParams& io, LogBase& log);

    std::optional<GzipHeader> m_header;
    bool m_skipped = false;  // other bytes stand before the signature, since the last good member
};

}  // namespace quarvel
