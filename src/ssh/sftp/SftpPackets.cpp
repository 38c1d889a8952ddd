#include "ssh/sftp/SftpPackets.h"

#include "core/Memory.h"
#include "ssh/transport/SshSessionLog.h"
#include "ssh/transport/UncountedBytes.h"

namespace quarvel {

namespace {

constexpr size_t largestPacket = 4'000'000;
constexpr size_t mostAtOnce = 1 << 20;

}  // namespace

SftpPackets::SftpPackets(Ref<Carrier> carrier, SshSessionLog* sessionLog)
    : m_carrier(std::move(carrier)), m_sessionLog(sessionLog) {}

void SftpPackets::note(const char* prefix, const char* text) const {
    if (m_sessionLog && m_sessionLog->isKept()) m_sessionLog->logToSessionLog(prefix, text);
}

void SftpPackets::close(LogBase& log) {
    if (m_ended.exchange(true)) return;
    const SocketParams io;
    (void)m_carrier->close(pollOnce, true, io, log);
}

bool SftpPackets::failBroken(const char* reason, LogBase& log) {
    note("SFTP! ", reason);
    log.LogError(reason);
    close(log);
    return false;
}

// Requests

DataBuffer& SftpPackets::begin(SftpMessage type) {
    // The frequent ones are not worth a line.
    if (type != SftpMessage::read) note("SFTP> Sending ", fxpMessageTypeName(type));
    m_beginning = m_out.getSize();
    m_out.appendUint32BE(0);
    m_out.appendChar(uint8_t(type));
    if (type != SftpMessage::init) m_out.appendUint32BE(m_nextId);
    return m_out;
}

uint32_t SftpPackets::end() {
    uint8_t* packet = m_out.getData() + m_beginning;
    writeUInt<std::endian::big>(uint32_t(m_out.getSize() - m_beginning - 4), packet);
    return SftpMessage(packet[4]) == SftpMessage::init ? 0 : m_nextId++;
}

void SftpPackets::drop() { m_out.setDataSize(m_beginning); }

bool SftpPackets::flush(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    if (m_out.isEmpty()) return true;
    size_t sent = 0;
    const UncountedBytes uncounted(io);
    const bool success = !m_ended && m_carrier->send(m_out.bytes(), sent, timeoutMs, io, log);
    const bool isCut = sent > 0 && sent < m_out.getSize();
    m_out.clear();
    if (success) return true;
    note("SFTP! ", "Send Failed.");
    // The server would take the next request for the rest of this one.
    if (isCut || io.found.closed || io.found.fatal) close(log);
    return false;
}

// Answers

bool SftpPackets::holdsPacket() const {
    const size_t size = m_in.getSize() - m_read;
    return size >= 4 && size - 4 >= readUInt<uint32_t, std::endian::big>(m_in.getData() + m_read);
}

bool SftpPackets::receive(Packet& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const UncountedBytes uncounted(io);
    while (true) {
        const std::span<const uint8_t> held = std::as_const(m_in).bytes().subspan(m_read);
        const size_t length = held.size() < 4 ? 0 : readUInt<uint32_t, std::endian::big>(held.data());
        if (held.size() >= 4 && length > largestPacket) return failBroken("Invalid FXP message length", log);
        if (held.size() >= 4 && held.size() - 4 >= length) {
            ByteReader packet(held.subspan(4, length));
            uint8_t type = 0;
            out.id = 0;
            const bool isWhole = packet.u8(type) && packet.u32(out.id);
            out.type = SftpMessage(type);
            if (!isWhole && out.type != SftpMessage::version)
                return failBroken("Incoming message size is too small.", log);
            out.fields = packet;
            m_read += 4 + length;
            if (out.type != SftpMessage::data) note("SFTP< Received ", fxpMessageTypeName(out.type));
            if (out.type != SftpMessage::version && int32_t(out.id - m_nextId) >= 0)
                return failBroken("The server answers a request that was never made.", log);
            return true;
        }
        if (m_ended) return fail(log, "The SFTP session has ended.");
        m_in.removeHead(std::exchange(m_read, 0));
        if (!m_carrier->receive(mostAtOnce, m_in, timeoutMs, io, log)) {
            if (io.found.closed || io.found.fatal) close(log);
            return false;
        }
    }
}

bool SftpPackets::await(uint32_t id, Packet& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    while (receive(out, timeoutMs, io, log)) {
        if (out.id == id) return true;
        if (log.isVerbose()) log.LogInfo("Passed over a late answer to an earlier request.");
    }
    return false;
}

}  // namespace quarvel
