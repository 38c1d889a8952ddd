#include <algorithm>

#include "io/PerformanceMon.h"
#include "net/conn/Socket2.h"
#include "net/transport/Turn.h"

namespace quarvel {

namespace {

constexpr uint32_t defaultWaitMs = 30'000;

// A stream that knows nothing of connections gives a monitor alone.
template <class Work>
bool asSocketParams(const _qvIoParams& io, Work work) {
    if (io.isSocketContext()) return work(static_cast<const SocketParams&>(io));
    return work(SocketParams(io.monitor()));
}

}  // namespace

bool Socket2::receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    Turn reading(m_readLock, timeoutMs, io, log);
    if (!reading) return false;
    const Ref<Carrier> carrier = connectedTop(io, log);
    if (!carrier) return false;
    const size_t before = out.getSize();
    const bool success = carrier->receive(most, out, timeoutMs, io, log);
    m_receivedCount += out.getSize() - before;
    return success;
}

bool Socket2::receiveUntilMatchSb(const StringBuffer& marker, StringBuffer& out, uint32_t timeoutMs,
                                  const SocketParams& io, LogBase& log) {
    Turn reading(m_readLock, timeoutMs, io, log);
    if (!reading) return false;
    io.initFlags();
    bool end;
    return rumReceiveUntilMatchSb(*this, marker, out, 2048, timeoutMs, end, io, log);
}

bool Socket2::receiveUntilMatch2(TextView marker, TextView secondMarker, DataBuffer& out, uint32_t timeoutMs,
                                 const SocketParams& io, LogBase& log) {
    if (marker.empty()) return false;
    Turn reading(m_readLock, timeoutMs, io, log);
    if (!reading) return false;
    io.initFlags();
    bool end;
    return rumReceiveUntilMatchDb(*this, marker, secondMarker, out, 65536, timeoutMs, end, io, log);
}

bool Socket2::readToOutput(uint64_t limit, size_t receiveSize, _qvOutput& out, Transfer& transfer,
                           PerformanceMon* performance, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    Turn reading(m_readLock, timeoutMs, io, log);
    if (!reading) return false;
    transfer.writeFailed = false;
    transfer.bytesPerSecond = 0;
    if (!io.monitor()) performance = nullptr;
    if (performance) performance->beginPerformanceChunk();

    const uint32_t start = ProgressMonitor::clock();
    DataBuffer piece;
    uint64_t received = 0;
    bool success = true;
    while (success && (limit == 0 || received < limit)) {
        piece.clear();
        const size_t most = limit ? size_t(std::min<uint64_t>(limit - received, receiveSize)) : receiveSize;
        if (!receiveBytes(most, piece, timeoutMs, io, log)) {
            success = limit == 0 && io.found.closed && !io.found.fatal;
            break;
        }
        received += piece.getSize();
        transfer.total += piece.getSize();
        if (performance) performance->updatePerformance32(piece.getSize(), io.monitor());
        if (const uint32_t elapsed = ProgressMonitor::clock() - start)
            transfer.bytesPerSecond = uint32_t(std::min<uint64_t>(received * 1000 / elapsed, UINT32_MAX));
        if (!out.writeDb(piece, io, log)) {
            transfer.writeFailed = true;
            success = fail(log, "Failed to write what was received.");
        } else if (io.queryAbort(log)) {
            io.found.aborted = true;
            success = fail(log, "socket read aborted by application callback");
        }
    }
    if (performance) performance->endPerformanceChunk(io.monitor());
    return success;
}

bool Socket2::waitReadable(uint32_t waitMs, const SocketParams& io, LogBase& log) {
    if (m_received.getViewSize()) return true;
    const Ref<Carrier> carrier = connectedTop(io, log);
    return carrier && carrier->waitReadable(waitMs, io, log);
}

bool Socket2::holdsReceived(const SocketParams& io, LogBase& log) {
    const Ref<Carrier> carrier = top();
    return m_received.getViewSize() ||
           (carrier && carrier->holdsReceived() && carrier->waitReadable(pollOnce, io, log));
}

void Socket2::addToReceiveBuffer(std::span<const uint8_t> bytes) { m_received.append(bytes); }

void Socket2::takeReceiveBuffer(DataBuffer& out) { m_received.takeAll(out); }

bool Socket2::rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                              LogBase& log) {
    end = false;
    return asSocketParams(io, [&](const SocketParams& params) {
        // No wait for the first byte; what has begun may then be finished.
        if (timeoutMs == 0) {
            const Ref<Carrier> carrier = connectedTop(params, log);
            if (!carrier || !carrier->waitReadable(pollOnce, params, log)) return false;
            timeoutMs = defaultWaitMs;
        }
        const bool success = receiveBytes(receiveSize, out, timeoutMs, params, log);
        end = params.found.sshChannelEof;
        return success;
    });
}

bool Socket2::Source::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                                      uint32_t timeoutMs, LogBase& log) {
    count = 0;
    end = false;
    if (!buffer || size == 0) return false;
    if (const size_t held = std::min(m_connection.m_received.getViewSize(), size)) {
        count = held;
        return m_connection.m_received.takeBytes(held, buffer);
    }
    return asSocketParams(io, [&](const SocketParams& params) {
        DataBuffer arrived;
        if (!m_connection.receiveBytes(size, arrived, timeoutMs, params, log)) {
            end = true;
            // The peer ends a stream by closing.
            if (params.found.closed && !params.found.fatal) return true;
            params.logSocketResults("receiveBytesFailure", log);
            return false;
        }
        count = arrived.getSize();
        std::copy_n(arrived.getData(), count, buffer);
        return true;
    });
}

bool Socket2::Source::endOfStream() {
    LogNull quiet;
    return !m_connection.m_received.getViewSize() && !m_connection.isConnected(quiet);
}

}  // namespace quarvel
