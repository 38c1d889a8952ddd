#include "net/transport/CarrierReading.h"

namespace quarvel {

namespace {

constexpr size_t longestReply = 1 << 20;

template <class AtEnd>
bool receiveUntil(Carrier& carrier, AtEnd atEnd, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                  LogBase& log) {
    for (const size_t most = out.getSize() + longestReply; out.getSize() < most;) {
        if (!carrier.receive(1, out, timeoutMs, io, log)) return false;
        if (atEnd(out.lastByte())) return true;
    }
    return fail(log, "The reply is too long.");
}

}  // namespace

bool receiveExact(Carrier& carrier, size_t count, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                  LogBase& log) {
    const size_t end = out.getSize() + count;
    while (out.getSize() < end)
        if (!carrier.receive(end - out.getSize(), out, timeoutMs, io, log)) return false;
    return true;
}

bool receiveLine(Carrier& carrier, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    uint8_t before = '\r';
    auto atEnd = [&](uint8_t byte) { return std::exchange(before, byte) == '\r' && byte == '\n'; };
    return receiveUntil(carrier, atEnd, out, timeoutMs, io, log);
}

bool receiveUntilEmptyLine(Carrier& carrier, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                           LogBase& log) {
    bool empty = true;
    auto atEnd = [&](uint8_t byte) {
        if (byte == '\n') return std::exchange(empty, true);
        if (byte != '\r') empty = false;
        return false;
    };
    return receiveUntil(carrier, atEnd, out, timeoutMs, io, log);
}

bool sendAll(Carrier& carrier, TextView text, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    size_t sent = 0;
    return carrier.send({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, sent, timeoutMs, io, log);
}

}  // namespace quarvel
