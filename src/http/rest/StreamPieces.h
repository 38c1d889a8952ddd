#pragma once

#include "compress/AnyCodec.h"
#include "http/rest/RestRequest.h"

namespace quarvel {

class SocketParams;

// Reads a stream piece by piece, compressed if wanted: to its end, or this many bytes, and then it is a failure to end
// earlier.
class StreamPieces {
public:
    static constexpr uint64_t toItsEnd = UINT64_MAX;

    // The compression is "gzip", "deflate" or none.
    StreamPieces(RestStream& stream, TextView compression, uint64_t size, uint32_t timeoutMs);
    ~StreamPieces() { m_stream.end(); }
    StreamPieces(const StreamPieces&) = delete;
    StreamPieces& operator=(const StreamPieces&) = delete;

    bool isAtEnd() const { return m_end || m_left == 0; }
    // Replaces the output. A compressor may hold a piece back.
    bool next(DataBuffer& out, const SocketParams& io, LogBase& log);

private:
    RestStream& m_stream;
    uint64_t m_left;
    const bool m_hasSize, m_compresses;
    const uint32_t m_timeoutMs;
    bool m_isFirst = true, m_end = false;
    QuarvelCompress m_codec;
    DataBuffer m_read;
};

}  // namespace quarvel
