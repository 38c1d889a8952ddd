#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace quarvel {

class LogBase;
class ZeeDeflateState;

// Makes a bare deflate stream (RFC 1951). The caller sets the input and the room for output before each step; a step
// takes from the front of both.
class ZeeStream {
public:
    ZeeStream();
    virtual ~ZeeStream();

    // A level from 0 (only stores) to 9; any other is 6.
    bool init(int level, bool computeAdler);

    std::span<const uint8_t> in;
    std::span<uint8_t> out;

    // Compresses until the input is taken or the output is full. With finish the stream ends, and done tells when all
    // of it is out. False when there is nothing to do, or input for a stream that has ended.
    bool deflateChunk(bool finish, bool& done);
    // Compresses the input so that everything up to here can be decoded, and nothing later refers to it. Goes on while
    // isFlushing().
    bool compressChunkFullFlush(bool storeOnly, LogBase& log);
    bool isFlushing() const { return m_flush != FlushStep::none; }

    // Of all input so far, when it is computed.
    uint32_t adler() const { return m_adler; }

private:
    bool giveOut();

    enum class FlushStep { none, begin, compress, giveOut };

    std::unique_ptr<ZeeDeflateState> m_state;
    FlushStep m_flush = FlushStep::none;
    bool m_storeOnly = false;
    bool m_computeAdler = false, m_ended = false, m_wasFull = false;
    uint32_t m_adler = 1;
};

}  // namespace quarvel
