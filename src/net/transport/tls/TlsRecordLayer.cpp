#include "net/transport/tls/TlsRecordLayer.h"

#include "core/ByteReader.h"
#include "core/Format.h"
#include "net/transport/SocketParams.h"
#include "net/transport/tls/TlsEndpoint.h"
#include "net/transport/tls/TlsLog.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr size_t headerSize = TlsSecurityParams::headerSize;
// No certificate chain comes near it.
constexpr size_t maxMessageSize = 1 << 20;
// In a row. Some senders put an empty record before each with data.
constexpr int mostIdleRecords = 32;

uint32_t atLeastThreeSeconds(uint32_t timeoutMs) { return timeoutMs && timeoutMs < 3000 ? 3000 : timeoutMs; }

void logRecord(TlsContentType type, uint16_t version, size_t size, LogBase& log) {
    static constexpr const char* types[] = {"ChangeCipherSpec", "Alert", "Handshake", "Application"};
    StringBuffer versionName, typeName, line;
    if (version >= 0x0300 && version <= 0x0304)
        versionName.append(tlsVersionName(TlsVersion(version)));
    else
        formatToSb(versionName, "v%d.%d", version >> 8, version & 0xFF);
    if (const unsigned index = unsigned(type) - 20; index < std::size(types))
        typeName.append(types[index]);
    else
        formatToSb(typeName, "ct=%d", int(type));
    formatToSb(line, "%s, %s, sz=%d", versionName, typeName, size);
    log.LogInfo(line);
}

}  // namespace

void TlsRecordLayer::reset() {
    m_version = TlsVersion::none;
    m_established = m_closeNotify = m_holdsData = false;
    m_idleRecords = 0;
    m_record.clear();
    m_partialMessage.clear();
    m_applicationData.clear();
    m_messages.clear();
    m_read = std::make_unique<TlsSecurityParams>();
    CritSecExitor lock(m_writeLock);
    m_write = std::make_unique<TlsSecurityParams>();
    m_out.clear();
    m_holdsRecords = false;
    m_maxPlainText = TlsSecurityParams::maxPlainText;
    m_cutOff = false;
}

TlsHandshakeMessage TlsRecordLayer::dequeueHandshakeMessage() {
    TlsHandshakeMessage message = std::move(m_messages.front());
    m_messages.pop_front();
    return message;
}

void TlsRecordLayer::takeApplicationData(DataBuffer& out) {
    if (out.isEmpty())
        out.exchangeData(m_applicationData);
    else
        out.appendDb(m_applicationData);
    m_applicationData.clear();
    m_holdsData = false;
}

// What a time-out cuts off waits in the record for its rest.
bool TlsRecordLayer::readUpTo(size_t size, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const size_t before = m_record.getSize();
    if (before >= size || m_endpoint.readNBytes(size - before, m_record, timeoutMs, io, log)) return true;
    // Many peers end without a word, but none in the middle of one.
    if (io.found.closed && !m_record.isEmpty()) io.found.fatal = true;
    return false;
}

// A server of another protocol greets in plain text. Its first byte tells, so nobody waits for a record that the next
// ones would announce.
bool TlsRecordLayer::checkHeader(const SocketParams& io, LogBase& log) const {
    const std::span<const uint8_t> header = m_record.bytes();
    const bool known =
        header[0] >= uint8_t(TlsContentType::changeCipherSpec) && header[0] <= uint8_t(TlsContentType::applicationData);
    if (known && (header.size() == 1 || header[1] == 3)) return true;
    if (header[0] & 0x80 && header.size() < headerSize) return true;  // perhaps SSL 2.0
    io.found.fatal = true;
    if (!m_established) io.found.connectFailReason = 102;
    log.LogDataHexDb("received", m_record);
    return fail(log, "The peer speaks no TLS.");
}

bool TlsRecordLayer::readTlsRecord(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const bool begun = readUpTo(1, timeoutMs, io, log);
    if (begun && !checkHeader(io, log)) return false;
    if (!begun || !readUpTo(headerSize, timeoutMs, io, log)) {
        if (io.logTimeouts || !io.found.timedOut) {
            log.LogError("Failed to read beginning of SSL/TLS record.");
            log.LogDataLong("nReadNBytes", int64_t(m_record.getSize()));
            log.LogDataLong("idleTimeoutMs", timeoutMs);
        }
        return false;
    }
    const uint8_t* header = m_record.getData();
    if (header[0] & 0x80 && header[2] == 1) {
        log.LogInfo("Received SSL 2.0 ClientHello.");
        log.LogError("Cannot accept SSL 2.0 connections.");
        sendFatalAlert(TlsAlert::insufficientSecurity, io, log);
        io.found.connectFailReason = 125;
        return false;
    }
    if (!checkHeader(io, log)) return false;
    const size_t size = readUInt16(false, header + 3) & 0x7FFF;
    if (verboseTls() && header[0] != uint8_t(TlsContentType::applicationData))
        logRecord(TlsContentType(header[0]), readUInt16(false, header + 1), size, log);
    if (readUpTo(headerSize + size, timeoutMs, io, log)) return true;
    if (io.logTimeouts || !io.found.timedOut) {
        log.LogError("Failed to read TLS record (2)");
        log.LogDataLong("msgLen", int64_t(size));
        log.LogDataLong("nReadNBytes", int64_t(m_record.getSize() - headerSize));
    }
    return false;
}

TlsRecordLayer::Arrival TlsRecordLayer::readIncomingMessages(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    if (!readTlsRecord(timeoutMs, io, log)) return Arrival::failure;
    auto type = TlsContentType(*m_record.getData());
    // TLS 1.3 has no such message. Those that still come are for boxes on the way, and outside the encryption.
    const bool ignored = type == TlsContentType::changeCipherSpec && m_version == TlsVersion::tls13;
    m_plain.clear();
    const bool readable = ignored || m_read->decryptRecord(m_record.bytes(), type, m_plain, log);
    m_record.clear();
    if (!readable) return refuse(TlsAlert::badRecordMac, io, log);
    m_idleRecords = ignored || m_plain.isEmpty() || type == TlsContentType::alert ? m_idleRecords + 1 : 0;
    if (m_idleRecords > mostIdleRecords) {
        log.LogError("The peer sends nothing but empty records and warnings.");
        return refuse(TlsAlert::unexpectedMessage, io, log);
    }
    if (ignored) return Arrival::other;
    return processTlsRecord(type, m_plain, io, log);
}

TlsRecordLayer::Arrival TlsRecordLayer::processTlsRecord(TlsContentType type, DataBuffer& plain, const SocketParams& io,
                                                         LogBase& log) {
    switch (type) {
        case TlsContentType::changeCipherSpec:
            if (plain.getSize() == 1) return Arrival::changeCipherSpec;
            log.LogError("Unexpected messages size when processing ChangeCipherSpec.");
            break;
        case TlsContentType::alert:
            return processAlert(plain.bytes(), io, log);
        case TlsContentType::handshake:
            return processHandshakeRecord(plain.bytes(), io, log);
        case TlsContentType::applicationData:
            if (!m_established) {
                log.LogError("Received application data before the end of the handshake.");
                break;
            }
            if (m_applicationData.isEmpty())
                m_applicationData.exchangeData(plain);
            else
                m_applicationData.appendDb(plain);
            m_holdsData = !m_applicationData.isEmpty();
            return Arrival::applicationData;
        default:
            log.LogError("Invalid TLS record type.");
    }
    return refuse(TlsAlert::unexpectedMessage, io, log);
}

TlsRecordLayer::Arrival TlsRecordLayer::processAlert(Bytes alert, const SocketParams& io, LogBase& log) {
    if (alert.size() < 2) {
        log.LogError("TLS alert too short.");
        return refuse(TlsAlert::decodeError, io, log);
    }
    const auto level = TlsAlertLevel(alert[0]);
    const auto description = TlsAlert(alert[1]);
    logTlsAlert(level, description, log);
    if (description == TlsAlert::closeNotify) io.found.closeNotify = m_closeNotify = true;
    if (level != TlsAlertLevel::fatal) {
        if (description == TlsAlert::noRenegotiation) return Arrival::noRenegotiation;
        return m_closeNotify ? Arrival::closeNotify : Arrival::other;
    }
    if (m_endpoint.isConnected(log)) log.LogInfo("Closing connection in response to fatal SSL/TLS alert.");
    m_endpoint.closeEndpoint(300, false, io, log);
    return Arrival::fatalAlert;
}

TlsRecordLayer::Arrival TlsRecordLayer::processHandshakeRecord(Bytes fragment, const SocketParams& io, LogBase& log) {
    m_partialMessage.append(fragment);
    ByteReader in(m_partialMessage.bytes());
    for (;;) {
        uint8_t type;
        uint32_t size;
        ByteReader start = in;
        if (!start.u8(type) || !start.u24(size)) break;
        if (size > maxMessageSize) {
            log.LogError("Handshake message too long.");
            log.LogDataLong("msgLen", size);
            return refuse(TlsAlert::illegalParameter, io, log);
        }
        Bytes body;
        if (!start.bytes(size, body)) break;
        in = start;
        const auto messageType = TlsMessageType(type);
        if (body.empty() && messageType != TlsMessageType::helloRequest &&
            messageType != TlsMessageType::serverHelloDone) {
            log.LogError("Empty handshake message.");
            log.LogDataLong("EmptyMessageType", type);
            return Arrival::failure;
        }
        logTls(log, "handshakeMessageType", tlsMessageName(messageType));
        m_messages.push_back({messageType, {}});
        m_messages.back().body.append(body);
    }
    m_partialMessage.removeHead(m_partialMessage.getSize() - in.left());
    return Arrival::handshake;
}

void TlsRecordLayer::activateWriteParams(std::unique_ptr<TlsSecurityParams> params) {
    CritSecExitor lock(m_writeLock);
    m_write = std::move(params);
}

bool TlsRecordLayer::sendRecord(TlsContentType type, Bytes data, uint32_t timeoutMs, const SocketParams& io,
                                LogBase& log) {
    CritSecExitor lock(m_writeLock);
    if (m_cutOff) return fail(log, "An earlier TLS message was sent in part, nothing can follow it.");
    const TlsVersion version = m_version;
    if (!m_write->encryptRecord(type, version == TlsVersion::none ? TlsVersion::tls10 : version, data, m_out, log))
        return false;
    return m_holdsRecords || sendOut(!m_write->chainsRecords(), timeoutMs, io, log);
}

bool TlsRecordLayer::releaseRecords(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    CritSecExitor lock(m_writeLock);
    m_holdsRecords = false;
    return m_out.isEmpty() || sendOut(false, atLeastThreeSeconds(timeoutMs), io, log);
}

bool TlsRecordLayer::sendOut(bool canTakeBack, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    size_t sent = 0;
    const size_t size = m_out.getSize();
    const bool success = m_endpoint.sendBytes(m_out.bytes(), sent, timeoutMs, io, log);
    m_out.clear();
    if (success) return true;
    if (sent == 0 && canTakeBack) {
        m_write->takeBack();
        return fail(log, "Failed to send TLS message.");
    }
    m_cutOff = true;
    log.LogDataLong("tlsRecSize", int64_t(size));
    log.LogDataLong("numBytesSent", int64_t(sent));
    log.LogDataLong("idleTimeoutMs", timeoutMs);
    return fail(log, "Failed to send entire TLS message.");
}

bool TlsRecordLayer::sendRecords(TlsContentType type, Bytes data, uint32_t timeoutMs, const SocketParams& io,
                                 LogBase& log) {
    while (!data.empty()) {
        const Bytes next = data.first(std::min(data.size(), m_maxPlainText));
        if (!sendRecord(type, next, timeoutMs, io, log)) return false;
        data = data.subspan(next.size());
    }
    return true;
}

bool TlsRecordLayer::sendApplicationData(Bytes data, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return sendRecords(TlsContentType::applicationData, data, timeoutMs, io, log);
}

bool TlsRecordLayer::sendHandshakeMessages(Bytes messages, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return sendRecords(TlsContentType::handshake, messages, atLeastThreeSeconds(timeoutMs), io, log);
}

bool TlsRecordLayer::sendChangeCipherSpec(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    static constexpr uint8_t change[] = {1};
    return sendRecord(TlsContentType::changeCipherSpec, change, atLeastThreeSeconds(timeoutMs), io, log);
}

bool TlsRecordLayer::sendAlert(TlsAlertLevel level, TlsAlert description, uint32_t timeoutMs, const SocketParams& io,
                               LogBase& log) {
    if (verboseTls()) logTlsAlert(level, description, log);
    const uint8_t alert[] = {uint8_t(level), uint8_t(description)};
    return sendRecord(TlsContentType::alert, alert, atLeastThreeSeconds(timeoutMs), io, log);
}

bool TlsRecordLayer::sendCloseNotify(uint32_t limitMs, const SocketParams& io, LogBase& log) {
    constexpr uint32_t step = 5;
    constexpr uint8_t alert[] = {uint8_t(TlsAlertLevel::warning), uint8_t(TlsAlert::closeNotify)};
    uint32_t left = std::max(limitMs, 1u);
    while (!m_writeLock.tryEnterCriticalSection()) {
        if (left <= step) return fail(log, "Another thread is stuck in sending.");
        platform::sleepMs(step);
        left -= step;
    }
    const bool sent = sendRecord(TlsContentType::alert, alert, left, io, log);
    m_writeLock.leaveCriticalSection();
    return sent;
}

bool TlsRecordLayer::sendFatalAlert(TlsAlert description, const SocketParams& io, LogBase& log) {
    // Behind a thread that is stuck in the middle of a record no alert can go out.
    if (m_writeLock.tryEnterCriticalSection()) {
        m_endpoint.setTcpNoDelay(true, log);
        m_holdsRecords = false;
        sendAlert(TlsAlertLevel::fatal, description, 300, io, log);
        m_writeLock.leaveCriticalSection();
    }
    if (m_endpoint.isConnected(log)) log.LogInfo("Closing connection after sending fatal TLS alert.");
    m_endpoint.closeEndpoint(300, false, io, log);
    return false;
}

}  // namespace quarvel
