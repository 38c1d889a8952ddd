#include <algorithm>

#include "compress/Deflate.h"
#include "io/Buffered.h"
#include "io/PerformanceMon.h"
#include "net/conn/Socket2.h"
#include "net/transport/Turn.h"

namespace quarvel {

namespace {

// A send that this long was not enough for is given one more chance with the rest.
bool deservesAnotherChance(uint32_t timeoutMs) { return timeoutMs > 0 && timeoutMs < 1500; }

void logPartialSend(size_t sent, size_t count, LogBase& log) {
    log.LogError("Timeout after partial send.");
    log.LogDataInt64("numBytesSent", int64_t(sent));
    log.LogDataInt64("numBytesUnsent", int64_t(count - sent));
}

std::span<const uint8_t> bytesOf(TextView text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

}  // namespace

bool Socket2::sendBytes2(std::span<const uint8_t> bytes, size_t pieceSize, size_t& sent, uint32_t timeoutMs,
                         const SocketParams& io, LogBase& log) {
    sent = 0;
    Turn writing(m_writeLock, timeoutMs, io, log);
    if (!writing) return false;
    const Ref<Carrier> carrier = connectedTop(io, log);
    if (!carrier) return false;
    if (pieceSize == 0 || isTls()) pieceSize = SIZE_MAX;  // TLS has records
    while (sent < bytes.size()) {
        size_t went = 0;
        const auto piece = bytes.subspan(sent, std::min(pieceSize, bytes.size() - sent));
        const bool success = carrier->send(piece, went, timeoutMs, io, log);
        sent += went;
        if (!success) return false;
    }
    if (!io.monitor() || !io.monitor()->abortCheck(log)) return true;
    io.found.aborted = true;
    return fail(log, "Socket SendBytes2 aborted by application.");
}

bool Socket2::sendStringSb(TextView text, size_t pieceSize, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    size_t sent;
    return sendBytes2(bytesOf(text), pieceSize, sent, timeoutMs, io, log);
}

bool Socket2::sendFewBytes(std::span<const uint8_t> bytes, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    constexpr uint32_t shortest = 3000;
    size_t sent;
    if (sendBytes2(bytes, 2048, sent, timeoutMs ? std::max(timeoutMs, shortest) : 0, io, log)) return true;
    if (sent < bytes.size()) {
        log.LogError("Did not send all of the bytes.");
        log.LogDataInt64("numBytesToSend", int64_t(bytes.size()));
        log.LogDataInt64("numActuallySent", int64_t(sent));
    }
    return false;
}

bool Socket2::sendFewBytes(TextView text, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return sendFewBytes(bytesOf(text), timeoutMs, io, log);
}

bool Socket2::sendManyBytes(std::span<const uint8_t> bytes, size_t pieceSize, uint32_t timeoutMs,
                            const SocketParams& io, LogBase& log) {
    size_t sent;
    if (sendBytes2(bytes, pieceSize, sent, timeoutMs, io, log)) return true;
    if (sent && io.hasOnlyTimedOut()) logPartialSend(sent, bytes.size(), log);
    return false;
}

// One piece of a stream, which a short time-out must not cut in the middle.
bool Socket2::sendPiece(std::span<const uint8_t> bytes, size_t pieceSize, uint32_t timeoutMs, const SocketParams& io,
                        LogBase& log) {
    size_t sent, rest;
    if (sendBytes2(bytes, pieceSize, sent, timeoutMs, io, log)) return true;
    if (!sent || !io.hasOnlyTimedOut()) return false;
    logPartialSend(sent, bytes.size(), log);
    return deservesAnotherChance(timeoutMs) && sent < bytes.size() &&
           sendBytes2(bytes.subspan(sent), 2048, rest, timeoutMs, io, log);
}

bool Socket2::sendOnSocketFromSource(_qvDataSource& source, SourceSend& send, uint32_t timeoutMs,
                                     const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendOnSocketFromSource");
    ProgressMonitor* const monitor = io.monitor();
    PerformanceMon* const performance = monitor ? send.performance : nullptr;
    const Reporter report = [&](const char* what) {
        if (send.reportProgress && monitor) monitor->progressInfo("SendOnSocketFromSource", what);
    };
    if (performance) performance->beginPerformanceChunk();
    const bool success = sendAll(source, send, performance, report, timeoutMs, io, log);
    if (performance) performance->endPerformanceChunk(monitor);
    if (success) report("Finished, success=1");
    return success;
}

bool Socket2::sendAll(_qvDataSource& source, SourceSend& send, PerformanceMon* performance, const Reporter& report,
                      uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    constexpr size_t smallest = 4000, usual = 65535, largest = 2'000'000, kept = 16;
    DataBuffer buffer;
    const size_t size = send.bufferSize ? std::clamp(send.bufferSize, smallest, largest) : usual;
    uint8_t* const bytes = buffer.getAppendPtr(size);
    send.bytesPerSecond = 0;
    const uint32_t start = ProgressMonitor::clock();
    uint64_t sentHere = 0;

    for (bool end = false; !end;) {
        size_t count = 0;
        if (!source.readSource(bytes, size, count, end, io, timeoutMs, log)) {
            report("Finished, success=0");
            return false;
        }
        if (count) {
            report((std::to_string(count) + " bytes").c_str());
            const std::span<const uint8_t> piece(bytes, count);
            if (!sendPiece(piece, 0, timeoutMs, io, log)) {
                report("Failed.");
                return fail(log, "Failed to send on socket from source.");
            }
            if (performance) performance->updatePerformance32(count, io.monitor());
            if (send.lastBytes) {
                send.lastBytes->clear();
                send.lastBytes->append(piece.last(std::min(count, kept)));
            }
            sentHere += count;
            send.total += count;
            send.percentDone = send.expectedTotal ? uint32_t(double(send.total) * 100 / double(send.expectedTotal)) : 0;
            if (const uint32_t elapsed = ProgressMonitor::clock() - start)
                send.bytesPerSecond = uint32_t(std::min<uint64_t>(sentHere * 1000 / elapsed, UINT32_MAX));
        }
        if (io.monitor() && io.monitor()->abortCheck(log)) {
            io.found.aborted = true;
            report("Aborted by application callback.");
            return fail(log, "Socket send aborted by heartbeat callback");
        }
        if (count && send.callback && !send.callback->pieceSent(io, log)) return false;
    }
    return true;
}

bool Socket2::sendZlibOnSocketFromSource(_qvDataSource& source, const SocketParams& io, LogBase& log) {
    BufferedOutput buffered;
    buffered.setOutput(&m_output);
    if (!deflateFromSource(source, buffered, DeflateForm::zlib, 6, io, log))
        return fail(log, "deflateFromSource failed.");
    return buffered.flush(io, log);
}

bool Socket2::Output::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    const std::span<const uint8_t> all(static_cast<const uint8_t*>(bytes), count);
    const uint32_t timeoutMs = m_connection.getIdleTimeoutMs();
    if (io.isSocketContext())
        return m_connection.sendPiece(all, 0, timeoutMs, static_cast<const SocketParams&>(io), log);
    return m_connection.sendPiece(all, 0, timeoutMs, SocketParams(io.monitor()), log);
}

}  // namespace quarvel
