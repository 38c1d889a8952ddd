#pragma once

#include "core/DataBufferView.h"
#include "io/IoParams.h"

namespace quarvel {

// Where bytes arrive over time: a connection, a Stream. What was received and not yet asked for waits in its view,
// where the next read of any kind finds it first.
class ReadUntilMatchSrc {
public:
    virtual ~ReadUntilMatchSrc() = default;
    virtual DataBufferView* rumGetBuffer() { return nullptr; }
    // Waits for more bytes and appends what came, about receiveSize at a time. The end flag: there will be no more.
    virtual bool rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end,
                                 const _qvIoParams& io, LogBase& log);
    virtual bool rumIsConnected(LogBase&) { return false; }
};

// A time-out of 0 waits for six hours, this one not at all.
inline constexpr uint32_t rumNoWait = pollOnce;
uint32_t rumTimeout(uint32_t timeoutMs);

// Gives everything up to and with the first match, or with the second where the first is not there. When the data end
// before, or nothing more comes, it fails, and the output holds what was received. The next read sees that again,
// unless the data ended.
[[nodiscard]] bool rumReceiveUntilMatchDb(ReadUntilMatchSrc& source, TextView match, TextView secondMatch,
                                          DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end,
                                          const _qvIoParams& io, LogBase& log);
[[nodiscard]] bool rumReceiveUntilMatchSb(ReadUntilMatchSrc& source, const StringBuffer& match, StringBuffer& out,
                                          size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                                          LogBase& log);

// These append to the output.
[[nodiscard]] bool rumReceiveN(ReadUntilMatchSrc& source, uint64_t count, DataBuffer& out, size_t receiveSize,
                               uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);
// True also when the data end by a time-out.
[[nodiscard]] bool rumReceiveToEnd(ReadUntilMatchSrc& source, DataBuffer& out, size_t receiveSize, uint32_t timeoutMs,
                                   const _qvIoParams& io, LogBase& log);
[[nodiscard]] bool rumReceiveSome(ReadUntilMatchSrc& source, DataBuffer& out, size_t receiveSize, uint32_t timeoutMs,
                                  const _qvIoParams& io, LogBase& log);

}  // namespace quarvel
