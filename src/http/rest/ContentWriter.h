#pragma once

#include "io/Output.h"

namespace quarvel {

// Writes a request's body, in the chunks of HTTP/1.1 where its length is not known before. What is small goes out
// together with what follows it.
class ContentWriter {
public:
    ContentWriter(_qvOutput& out, bool inChunks, const _qvIoParams& io, LogBase& log)
        : m_out(out), m_inChunks(inChunks), m_io(io), m_log(log) {}

    bool write(std::span<const uint8_t> bytes);  // no bytes are no chunk
    bool flush();
    bool finish();  // with the last chunk

private:
    _qvOutput& m_out;
    const bool m_inChunks;
    const _qvIoParams& m_io;
    LogBase& m_log;
    DataBuffer m_held;
};

}  // namespace quarvel
