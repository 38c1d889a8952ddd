#include "net/conn/api/SocketCall.h"

#include <algorithm>

namespace quarvel {

bool ClsSocket::Call::fail(FailReason why, TextView text) {
    reason() = why;
    m_socket.m_lastMethodFailed = true;
    return quarvel::fail(log(), text);
}

bool ClsSocket::Call::takeSide() {
    if (!m_busy)
        return fail(busy, m_side == receiving ? "Another thread is already reading this socket."
                                              : "Another thread is already writing this socket.");
    reason() = noReason;
    m_socket.m_lastMethodFailed = false;
    return true;
}

bool ClsSocket::Call::finish(bool success) {
    m_socket.m_lastMethodFailed = !success;
    if (m_busy && reason() == busy) reason() = noReason;  // of a call that was refused meanwhile
    if (!success) {
        if (m_busy && reason() == noReason) reason() = failReasonOf(io);
        if (reason() == noReason) reason() = otherReason;
    }
    return PeerCall::finish(success);
}

bool ClsSocket::Call::finishAndRelease(bool success) {
    if (!success && m_busy) m_socket.releaseIfDisconnected(log());
    return finish(success);
}

bool ClsSocket::Call::receive(size_t most, DataBuffer& out) {
    most = std::min(most, m_socket.receivePacketSize());
    const bool success = connection->receiveBytes(most, out, uint32_t(m_socket.m_maxReadIdleMs), io, log());
    // The keys have changed: the session that was saved cannot be resumed.
    if (std::exchange(io.found.renegotiated, false))
        m_socket.m_destination.change([](Destination& last) { last.session.reset(); });
    return success;
}

bool ClsSocket::Call::takeHeld(size_t most, DataBuffer& out, const char* name) {
    const size_t before = out.getSize();
    DataBufferView& held = *connection->rumGetBuffer();
    held.copyViewData(out, most);
    held.addToViewIdx(out.getSize() - before);
    record(name, out, before);
    return out.getSize() > before;
}

bool ClsSocket::Call::receiveOnce(DataBuffer& out, const char* heldRecord, const char* name) {
    const size_t before = out.getSize();
    if (takeHeld(SIZE_MAX, out, heldRecord)) return true;
    if (!receive(SIZE_MAX, out)) return false;
    record(name, out, before);
    return true;
}

bool ClsSocket::Call::receiveN(uint32_t count, DataBuffer& out) {
    LogContextExitor context(log(), "receiveBytesN");
    if (count == 0) return (log().LogError("The application requested 0 bytes."), true);
    if (log().isVerbose()) {
        log().LogDataUint32("NumBytesToReceive", count);
        log().LogDataInt64("BufferedInSize", int64_t(connection->rumGetBuffer()->getViewSize()));
    }
    // The count is often what a peer said: no more room is made ahead of the data.
    constexpr uint32_t mostAhead = 4 << 20;
    out.ensureBuffer(out.getSize() + std::min(count, mostAhead));
    const size_t start = out.getSize(), end = start + count;
    if (takeHeld(count, out, "ReceiveN0")) {
        monitor().consumeProgressNoAbort(int64_t(out.getSize() - start), log());
        if (out.getSize() == end) log().LogInfo("Data already buffered and ready.");
    }
    while (out.getSize() < end) {
        const size_t before = out.getSize();
        if (!receive(end - before, out)) {
            log().LogError("Failed status...");
            io.logSocketResults("receiveN", log());
            return false;
        }
        record(out.getSize() < end ? "ReceiveN3" : "ReceiveN2", out, before);
    }
    return true;
}

bool ClsSocket::Call::receiveUntilByte(int byte, DataBuffer& out) {
    const uint8_t last = uint8_t(std::clamp(byte, 0, 255));
    const size_t start = out.getSize();
    if (connection->rumGetBuffer()->takeThrough({reinterpret_cast<const char*>(&last), 1}, out)) {
        record("ReceiveUntilByte1", out, start);
        return true;
    }
    takeHeld(SIZE_MAX, out, "ReceiveUntilByte0");
    for (;;) {
        const size_t before = out.getSize();
        if (!receive(SIZE_MAX, out)) return explainFailure();
        const std::span<const uint8_t> arrived = out.bytes().subspan(before);
        const auto found = std::ranges::find(arrived, last);
        if (found == arrived.end()) {
            record("ReceiveUntilByte2", out, before);
            continue;
        }
        const size_t surplus = size_t(arrived.end() - found) - 1;
        connection->addToReceiveBuffer(arrived.last(surplus));
        out.shorten(surplus);
        record("ReceiveUntilByte3", out, before);
        return true;
    }
}

bool ClsSocket::Call::send(std::span<const uint8_t> bytes, const char* name) {
    if (bytes.empty()) return fail(nothingToDo, "Size of data to send is zero.");
    m_socket.record(name, bytes);
    log().LogDataInt64("numBytes", int64_t(bytes.size()));
    return connection->sendManyBytes(bytes, m_socket.sendPacketSize(), uint32_t(m_socket.m_maxSendIdleMs), io, log());
}

bool ClsSocket::Call::sendNumber(const DataBuffer& bytes, const char* name) {
    record(name, bytes);
    return connection->sendFewBytes(bytes.bytes(), uint32_t(m_socket.m_maxSendIdleMs), io, log());
}

}  // namespace quarvel
