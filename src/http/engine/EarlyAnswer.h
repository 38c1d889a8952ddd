#pragma once

#include "net/conn/Socket2.h"

namespace quarvel {

// Keeps what arrives while the body of a request is being sent. A server may answer before it has all, and whoever
// refuses a request doesn't want the rest of it: then the sending stops.
class EarlyAnswer final : private SocketDataReceiver {
public:
    explicit EarlyAnswer(const SocketParams& io) : m_io(io) { io.receiver = this; }
    ~EarlyAnswer() { m_io.receiver = nullptr; }
    EarlyAnswer(const EarlyAnswer&) = delete;
    EarlyAnswer& operator=(const EarlyAnswer&) = delete;

    // Hands what came to the connection's readers, when all was sent or the sending failed. Whether an answer is there
    // that a failed sending doesn't harm.
    bool handOver(Socket2& connection);

private:
    bool socketDataReceived(std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log) override;

    const SocketParams& m_io;
    DataBuffer m_arrived;
    bool m_refused = false;
};

}  // namespace quarvel
