#pragma once

#include "io/Output.h"

namespace quarvel {

// Writes a request: its head, and its body in the chunks of HTTP/1.1 where its length is not known before. What is
// small goes out together with what follows it.
class ContentWriter {
public:
    // The head is no part of the chunks.
    ContentWriter(TextView head, _qvOutput& out, bool inChunks, const _qvIoParams& io, LogBase& log)
        : m_out(out), m_inChunks(inChunks), m_io(io), m_log(log) {
        m_held.appendStr(head);
    }

    bool write(std::span<const uint8_t> bytes);  // no bytes are no chunk
    bool flush();
    bool finish();  // with the last chunk
    bool hasSent() const { return m_sent; }

private:
    _qvOutput& m_out;
    const bool m_inChunks;
    const _qvIoParams& m_io;
    LogBase& m_log;
    DataBuffer m_held;
    bool m_sent = false;
};

}  // namespace quarvel
