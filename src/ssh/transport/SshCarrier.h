#pragma once

#include "net/transport/Carrier.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

// A channel as the lowest layer of a connection: TLS and every protocol stand on it as on TCP. The SSH server connects
// it to the host that it is for.
//
// Others use the SSH connection too. Closing ends the channel alone, and what moves below it is not the caller's: only
// its own data count as his progress.
class SshCarrier final : public Carrier {
public:
    // None when that failed; the log says why. Another thread can give it up (see SshConnection::openChannel).
    static Ref<SshCarrier> connect(const Ref<SshConnection>& connection, TextView host, int port, uint32_t timeoutMs,
                                   const SocketParams& io, LogBase& log, const std::function<bool()>& isGivenUp = {});
    // Over a channel that is open already
    SshCarrier(Ref<SshConnection> connection, Ref<SshChannel> channel);

    // Where the peer has ended its side, io.found.sshChannelEof stands beside closed, or sshChannelClosed where the
    // channel has ended. The loss of the SSH connection is fatal, too.
    bool receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) override;
    bool send(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
              LogBase& log) override;
    bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) override;
    bool holdsReceived() const override;
    bool addWaits(QuarvelFdSet& set, int id, bool forReading) override;
    bool isConnected(LogBase& log) override;
    bool canSend(LogBase& log) override;
    bool sendFinOnly(LogBase& log) override;
    bool close(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) override;
    // The socket under the SSH connection
    QuarvelSocket* tcp() override;

    SshChannel& channel() const { return *m_channel; }

private:
    bool tellEnd(const SocketParams& io, LogBase& log);
    bool feedReceiver(const SocketParams& io, LogBase& log);

    const Ref<SshConnection> m_connection;
    const Ref<SshChannel> m_channel;
    const Ref<Carrier> m_under;  // what carries the SSH connection; none with a script
    std::atomic<bool> m_endWasRead{false};
};

}  // namespace quarvel
