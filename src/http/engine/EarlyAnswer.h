#pragma once

#include "net/conn/Socket2.h"

namespace quarvel {

// Keeps what arrives while the body of a request is being sent. A server may answer before it has all, and whoever
// refuses a request doesn't want the rest of it: then the sending stops.
class EarlyAnswer final : private SocketDataReceiver {
public:
    EarlyAnswer(Socket2& connection, const SocketParams& io);
    ~EarlyAnswer() { m_io.receiver = nullptr; }
    EarlyAnswer(const EarlyAnswer&) = delete;
    EarlyAnswer& operator=(const EarlyAnswer&) = delete;

    // Already before the first byte, where the refusal came together with "100 Continue": then nothing is to be sent.
    bool hasRefused() const { return m_refused; }
    // Hands what came to the connection's readers, when all was sent or the sending failed. Whether an answer is there
    // that a failed sending doesn't harm.
    bool handOver();

private:
    bool socketDataReceived(std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log) override;

    void look();

    Socket2& m_connection;
    const SocketParams& m_io;
    DataBuffer m_arrived;
    bool m_refused = false;
};

}  // namespace quarvel
