#include "net/transport/WakeOnLan.h"

#include "core/DataBuffer.h"
#include "net/names/IpAddress.h"
#include "net/names/NetworkErrors.h"
#include "platform/NetworkSocket.h"

namespace quarvel {

namespace {

constexpr size_t macSize = 6, repeats = 16;

bool broadcast(const DataBuffer& packet, const platform::NetworkAddress& to, LogBase& log) {
    using platform::Socket;
    auto failed = [&](const char* what) {
        logNetworkError(platform::networkError(), log);
        return fail(log, what);
    };
    const std::shared_ptr<Socket> socket = Socket::open(Socket::Kind::udp, false);
    if (!socket || !socket->setOption(Socket::Option::broadcast, 1))
        return failed("Failed to set SO_BROADCAST socket option.");
    if (!socket->bind({})) return failed("Failed to bind socket for Wake on Lan");
    if (!socket->sendTo(to, packet.getData(), packet.getSize())) return failed("Failed to send Wake on Lan");
    log.LogInfo("Sent Wake on Lan.");
    return true;
}

}  // namespace

bool sendWakeOnLan(TextView macAddress, int port, TextView broadcastAddress, TextView password, LogBase& log) {
    LogContextExitor context(log, "sendWakeOnLan");
    DataBuffer mac, packet, secret;
    if (!mac.appendEncoded(macAddress, "hex") || mac.getSize() != macSize) {
        log.LogData("macAddrHex", macAddress);
        return fail(log, "MAC address must be 6 bytes in length");
    }
    packet.appendCharN(0xFF, macSize);
    for (size_t i = 0; i < repeats; ++i) packet.appendDb(mac);
    secret.setSecure(true);
    const bool decoded = password.empty() || secret.appendEncoded(password, "hex");
    if (const size_t size = secret.getSize(); !decoded || (size != 0 && size != 4 && size != 6)) {
        log.LogDataInt64("passwordLen", int64_t(size));
        return fail(log, "The SecureOn password for the Wake-on-LAN should be 0, 4, or 6 bytes.");
    }
    packet.appendDb(secret);
    log.LogData("broadcastIpAddress", broadcastAddress);
    platform::NetworkAddress to;
    if (!parseIpv4(broadcastAddress, to)) return fail(log, "The broadcast address must be an IPv4 address.");
    to.port = uint16_t(port);
    return broadcast(packet, to, log);
}

}  // namespace quarvel
