#include "http/rest/StreamPieces.h"

#include "io/DataSource.h"
#include "net/transport/SocketParams.h"

namespace quarvel {

StreamPieces::StreamPieces(RestStream& stream, TextView compression, uint64_t size, uint32_t timeoutMs)
    : m_stream(stream),
      m_left(size),
      m_hasSize(size != toItsEnd),
      m_compresses(!compression.empty()),
      m_timeoutMs(timeoutMs) {
    m_codec.algorithm = compression.view() == "gzip" ? QuarvelCompress::gzip : QuarvelCompress::zlib;
}

bool StreamPieces::next(DataBuffer& out, const SocketParams& io, LogBase& log) {
    out.clear();
    DataBuffer& read = m_compresses ? m_read : out;
    read.clear();
    if (!m_stream.source().readSourceToDb(read, m_end, io, 0, m_timeoutMs, log)) return false;
    if (!m_end && read.isEmpty()) return fail(log, "Received 0 size chunk before end-of-stream.");
    if (m_hasSize) {
        read.shorten(read.getSize() - size_t(std::min<uint64_t>(m_left, read.getSize())));
        m_left -= read.getSize();
        if (m_end && m_left) return fail(log, "The stream ended before its announced length.");
    }
    if (!m_compresses) return true;
    const bool isFirst = std::exchange(m_isFirst, false);
    return (isFirst ? m_codec.beginCompress(read, out, io, log) : m_codec.moreCompress(read, out, io, log)) &&
           (!m_end || m_codec.endCompress(out, io, log));
}

}  // namespace quarvel
