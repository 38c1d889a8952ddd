#include "net/transport/SocksClient.h"

#include "core/AccountingPause.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "net/names/IpAddress.h"
#include "net/transport/CarrierReading.h"
#include "net/transport/SocketErrors.h"

namespace quarvel {

namespace {

constexpr size_t longestField = 255;  // its length has one byte

// One negotiation over a connection to the proxy.
class Socks {
public:
    Socks(Carrier& carrier, const ConnectionSettings::Socks& settings, uint32_t timeoutMs, const SocketParams& io,
          LogBase& log)
        : m_carrier(carrier), m_settings(settings), m_timeoutMs(timeoutMs), m_io(io), m_log(log) {}

    bool connect4(const platform::NetworkAddress& address, int port);
    bool connect5(TextView host, int port);

private:
    bool send(const DataBuffer& bytes, const char* failure) {
        size_t sent = 0;
        return m_carrier.send(bytes.bytes(), sent, m_timeoutMs, m_io, m_log) || fail(m_log, failure);
    }
    bool receive(size_t count, const char* failure) {
        m_reply.clear();
        return receiveExact(m_carrier, count, m_reply, m_timeoutMs, m_io, m_log) || fail(m_log, failure);
    }
    bool refused(const char* text, const char* tag, int code) {
        m_log.LogError(text);
        m_log.LogDataLong(tag, code);
        return false;
    }
    bool chooseMethod();
    bool login();
    bool readBoundAddress(uint8_t type);

    Carrier& m_carrier;
    const ConnectionSettings::Socks& m_settings;
    const uint32_t m_timeoutMs;
    const SocketParams& m_io;
    LogBase& m_log;
    DataBuffer m_reply;
};

bool Socks::connect4(const platform::NetworkAddress& address, int port) {
    DataBuffer request;
    ByteWriter out(request);
    out.u8(4);
    out.u8(1);
    out.u16(uint16_t(port));
    out.bytes(std::span(address.bytes).first(4));
    out.text(m_settings.username);
    out.u8(0);
    if (!send(request, "Failed to send connect request to SOCKS4 server.") ||
        !receive(8, "Failed to receive reply to SOCKS4 connect request."))
        return false;
    constexpr uint8_t granted = 0x5A;
    return m_reply.byteAt(1) == granted || refused("SOCKS4 connect request denied.", "resultCode", m_reply.byteAt(1));
}

bool Socks::connect5(TextView host, int port) {
    if (!chooseMethod()) return false;
    DataBuffer request;
    ByteWriter out(request);
    platform::NetworkAddress address;
    out.u8(5);
    out.u8(1);
    out.u8(0);
    if (parseIpv4(host, address)) {
        out.u8(1);
        out.bytes(std::span(address.bytes).first(4));
    } else {
        out.u8(3);
        out.prefixed8([&] { out.text(host); });
    }
    out.u16(uint16_t(port));
    if (!send(request, "Failed to send connection request to SOCKS5 server.") ||
        !receive(4, "Failed to receive response from SOCKS5 server.."))
        return false;
    if (m_reply.byteAt(1) != 0)
        return refused("SOCKS5 server rejected connection request", "status", m_reply.byteAt(1));
    if (m_log.isVerbose()) m_log.LogDataLong("responseAddressType", m_reply.byteAt(3));
    return readBoundAddress(m_reply.byteAt(3));
}

bool Socks::chooseMethod() {
    const bool canLogin = !m_settings.username.isEmpty() && !m_settings.password.isEmpty();
    if (!canLogin) m_log.LogInfo("No SOCKS5 username and/or password, requesting No-Authentication...");
    DataBuffer greeting;
    greeting.appendStr(canLogin ? TextView("\5\2\0\2", 4) : TextView("\5\1\0", 3));
    if (!send(greeting, "Failed to send version identifier to SOCKS5 server.") ||
        !receive(2, "Failed to receive method-select reply from SOCKS5 server."))
        return false;
    const uint8_t method = m_reply.byteAt(1);
    if (method == 2) return login();
    if (method != 0) return refused("No acceptable SOCKS5 methods", "method", method);
    if (m_log.isVerbose()) m_log.LogInfo("SOCKS5 server is allowing no authentication.");
    return true;
}

bool Socks::login() {
    if (m_log.isVerbose()) m_log.LogInfo("SOCKS5 server selected username/password authentication.");
    if (m_settings.username.isEmpty()) return fail(m_log, "SOCKS5 username is empty.");
    if (m_settings.password.isEmpty()) return fail(m_log, "SOCKS5 password is empty.");
    DataBuffer request;
    request.setSecure(true);
    ByteWriter out(request);
    out.u8(1);
    out.prefixed8([&] { out.text(m_settings.username); });
    out.prefixed8([&] { out.text(m_settings.password); });
    if (!send(request, "Failed to send username/password to SOCKS5 server.") ||
        !receive(2, "Failed to receive username/password reply from SOCKS5 server."))
        return false;
    if (m_reply.byteAt(1) == 0) return true;
    m_log.LogError("SOCKS5 server rejected username/password");
    m_log.LogDataX("username", m_settings.username);
    return false;
}

// It is of no use here, and must be read: the destination's bytes follow.
bool Socks::readBoundAddress(uint8_t type) {
    if (type == 3) {
        if (!receive(1, "Failed to receive domain name length from SOCKS5 server.") ||
            !receive(m_reply.byteAt(0), "Failed to receive domain name from SOCKS5 server."))
            return false;
    } else if (type == 1) {
        if (!receive(4, "Failed to receive IPv4 address from SOCKS5 server.")) return false;
    } else if (type == 4) {
        if (!receive(16, "Failed to receive IPv6 address from SOCKS5 server.")) return false;
    } else {
        return fail(m_log, "Invalid response from SOCKS5 server");
    }
    return receive(2, "Failed to receive port reply from SOCKS5 server.");
}

// Connects to the proxy and lets a function talk to it.
template <class Negotiate>
bool throughProxy(int version, QuarvelSocket& socket, const ConnectionSettings& settings, uint32_t timeoutMs,
                  const SocketParams& io, LogBase& log, Negotiate negotiate) {
    const ConnectionSettings::Socks& socks = settings.socks;
    if (!socket.connectSocket(socks.hostname, socks.port, settings, io, log)) {
        log.LogError(version == 4 ? "Failed to connect to SOCKS4 server." : "Failed to connect to SOCKS5 server.");
        log.LogDataX("socksHostname", socks.hostname);
        log.LogDataLong("socksPort", socks.port);
        return false;
    }
    const AccountingPause uncounted(io.monitor());
    Socks conversation(socket, socks, timeoutMs, io, log);
    if (negotiate(conversation)) return true;
    socket.terminateConnection(true, 0, io, log);
    noteConnectFailure(io);
    return false;
}

bool checkSettings(int version, int port, const ConnectionSettings::Socks& socks, const SocketParams& io,
                   LogBase& log) {
    io.initFlags();
    if (socks.port == 0 || socks.hostname.isEmpty())
        return fail(log, version == 4 ? "No SOCKS4 hostname and/or port" : "No SOCKS5 hostname and/or port");
    {
        LogContextExitor context(log, version == 4 ? "SOCKS4" : "SOCKS5");
        log.LogDataX("socksHostname", socks.hostname);
        log.LogDataLong("socksPort", socks.port);
        log.LogDataX("socksUsername", socks.username);
    }
    StringBuffer target(socks.hostname.getUtf8Sb());
    target.appendChar(':');
    target.appendInt(port);
    if (io.monitor()) io.monitor()->progressInfo(version == 4 ? "Socks4Connect" : "Socks5Connect", target.getString());
    if (socks.username.getSizeUtf8() <= longestField && socks.password.getSizeUtf8() <= longestField) return true;
    return fail(log, "A SOCKS username or password has at most 255 bytes.");
}

}  // namespace

bool socks4Connect(TextView host, int port, QuarvelSocket& socket, const ConnectionSettings& settings,
                   uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "socks4Connect");
    if (!checkSettings(4, port, settings.socks, io, log)) return false;
    // This version knows no names.
    StringBuffer text;
    platform::NetworkAddress address;
    if (!QuarvelSocket::dnsLookup(host, text, settings.connectTimeoutMs, io, log)) {
        log.LogError("DNS lookup of target hostname failed. (for SOCKS4)");
        log.LogData("hostname", host);
        io.found.connectFailReason = io.found.aborted    ? connectAborted
                                     : io.found.timedOut ? dnsTimeout
                                                         : dnsLookupFailed;
        return false;
    }
    if (!parseIpv4(text, address)) {
        log.LogError("Invalid SOCKS4 destination IP address");
        log.LogDataSb("ipAddr", text);
        return false;
    }
    return throughProxy(4, socket, settings, timeoutMs, io, log,
                        [&](Socks& proxy) { return proxy.connect4(address, port); });
}

bool socks5Connect(TextView given, int port, QuarvelSocket& socket, const ConnectionSettings& settings,
                   uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "socks5Connect");
    if (!checkSettings(5, port, settings.socks, io, log)) return false;
    StringBuffer host(given);
    host.trim();
    // A name without a dot is one of this machine's net: it resolves what it can, and leaves other names to the proxy.
    if (!host.isEmpty() && !host.containsChar('.')) {
        StringBuffer address;
        SilentLog silent(log);
        if (QuarvelSocket::dnsLookup(host, address, timeoutMs, io, log)) host = address;
    }
    if (host.isEmpty()) return fail(log, "No target hostname for SOCKS5 connection.");
    if (host.getSize() > longestField) return fail(log, "A target hostname for SOCKS5 has at most 255 bytes.");
    const bool numeric = host.view().find_first_not_of("0123456789.") == std::string_view::npos;
    if (numeric && !isDottedIpv4(host)) {
        log.LogError("Invalid SOCKS5 destination IP address");
        log.LogDataSb("ipAddress3", host);
        return false;
    }
    return throughProxy(5, socket, settings, timeoutMs, io, log,
                        [&](Socks& proxy) { return proxy.connect5(host, port); });
}

}  // namespace quarvel
