/*
 * Sends the content of a data source to an open remote file as a run of write requests, with
 * several on the way before the first is answered. writeDataSource makes an Upload, whose loop
 * goes back and forth between sending the next chunk and taking an answer. Both steps share the
 * list of unanswered request ids: sending adds to it, an answer removes from it, and the upload is
 * done once the source has ended and the list is empty. Afterwards the handle's record gets the
 * reached offset and the outcome, after a failure too.
 */
#include <algorithm>
#include <deque>

#include "core/Memory.h"
#include "crypto/pk/SshWire.h"
#include "io/DataSource.h"
#include "ssh/sftp/SftpTransfers.h"

// Writing a remote file with many requests on the way at once.

namespace quarvel {

namespace {

// Servers with small windows choke on large requests.
uint32_t chunkSizeFor(uint32_t wanted, uint32_t window) {
    // A window of 0 sets no cap. With 32'000 wanted, a window of 50'000 gives chunks of 8000, and
    // one of 120'000 leaves the 32'000.
    const uint32_t most = window == 0        ? UINT32_MAX
                          : window < 36'000  ? 3600
                          : window < 80'000  ? 8000
                          : window < 120'000 ? 12'000
                                             : UINT32_MAX;
    return std::min(wanted, most);
}

}  // namespace

class SftpTransfers::Upload {
public:
    Upload(SftpTransfers& transfers, const XString& handle, uint64_t offset, _qvDataSource& source)
        : m_session(transfers.m_session),
          m_settings(transfers.m_settings),
          m_source(source),
          m_io(transfers.m_io),
          m_log(transfers.m_log),
          m_chunkSize(chunkSizeFor(m_settings.uploadChunkSize, m_session.server().windowSize)),
          m_offset(offset) {
        m_handle.appendEncoded(handle, "hex");
    }

    bool run() {
        // At least one request may be on the way, even when the setting is 0; otherwise the loop
        // would wait for an answer to nothing. Once the source has ended, the loop just collects
        // answers.
        while (!m_ended || !m_unanswered.empty()) {
            if (!m_ended && m_unanswered.size() < std::max<uint32_t>(m_settings.sendAheadMaxCount, 1)) {
                if (!sendNext()) return false;
                // A refusal ends it soon.
                while (m_session.packets().holdsPacket())
                    if (!takeAnswer()) return false;
            } else if (!takeAnswer()) {
                return false;
            }
        }
        return true;
    }
    uint64_t offset() const { return m_offset; }

private:
    bool sendNext() {
        SftpPackets& packets = m_session.packets();
        DataBuffer& packet = packets.begin(SftpMessage::write);
        packSshString(m_handle, packet);
        packSshUint64(m_offset, packet);
        // The chunk is read straight into the packet behind a length of 0, which is overwritten
        // when the size is known: if the packet grows by 8004 bytes from lengthAt on, 8000 of them
        // are data.
        const size_t lengthAt = packet.getSize();
        packSshUint32(0, packet);
        const bool isRead = m_source.readSourceToDb(packet, m_ended, m_io, m_chunkSize, m_session.idleTimeoutMs, m_log);
        const size_t size = packet.getSize() - lengthAt - 4;
        if (!isRead || size == 0) packets.drop();
        if (!isRead) {
            noteAbort();
            return fail(m_log, "Failed to get next chunk from data source.");
        }
        if (size == 0) return true;  // the end, or nothing yet
        writeUInt<std::endian::big>(uint32_t(size), packet.getData() + lengthAt);
        m_unanswered.push_back(packets.end());
        if (!packets.flush(m_session.idleTimeoutMs, m_io, m_log))
            return fail(m_log, "Failed to send packet in SFTP file upload.");
        // Counts what was sent, not what was confirmed, so after a refusal the offset can lie
        // beyond what the server has written.
        m_offset += size;
        if (m_settings.byteCount) *m_settings.byteCount += size;
        if (!m_io.monitor()) return true;
        if (m_settings.rate) m_settings.rate->updatePerformance32(size, m_io.monitor());
        if (!m_io.monitor()->consumeProgress(int64_t(size), m_log)) return true;
        noteAbort();
        return fail(m_log, "SFTP upload aborted by application");
    }

    bool takeAnswer() {
        SftpSession::Packet answer;
        if (!m_session.packets().receive(answer, m_session.idleTimeoutMs, m_io, m_log)) {
            m_session.explainFailure(m_io, m_log);
            m_log.LogDataInt64("numStatusMessagesMissing", int64_t(m_unanswered.size()));
            return fail(m_log, "Failed to read packet (write status response) in SFTP file upload");
        }
        // Answers may come in another order than the requests, so the id decides, not the place in
        // the queue.
        const auto asked = std::ranges::find(m_unanswered, answer.id);
        if (asked == m_unanswered.end()) return true;  // a late answer to an earlier call
        if (answer.type != SftpMessage::status) return m_session.failUnexpected(answer, "Unexpected response.", m_log);
        m_unanswered.erase(asked);
        return m_session.takeStatus(answer, "SSH_FXP_WRITE", m_log) == SftpStatus::ok;
    }

    void noteAbort() {
        if (m_io.monitor() && m_io.monitor()->isAborted(m_log)) m_io.found.aborted = true;
    }

    SftpSession& m_session;
    const Settings& m_settings;
    _qvDataSource& m_source;
    const SocketParams& m_io;
    LogBase& m_log;

    const uint32_t m_chunkSize;
    DataBuffer m_handle;
    uint64_t m_offset;
    bool m_ended = false;
    std::deque<uint32_t> m_unanswered;
};

bool SftpTransfers::writeDataSource(const XString& handle, int64_t offset, _qvDataSource& source) {
    const LogContextExitor context(m_log, "writeDataSource");
    if (m_settings.rate) m_settings.rate->beginPerformanceChunk();
    Upload upload(*this, handle, uint64_t(offset), source);
    const bool success = upload.run();
    if (m_settings.rate) m_settings.rate->endPerformanceChunk(m_io.monitor());
    // Also after a failure, since some of the chunks may have been written by then.
    m_session.clearCache();
    m_session.handles.change([&](SftpSession::OpenHandles& all) {
        const auto record = all.find(handle.view());
        if (record == all.end()) return;
        record->second.writePosition = int64_t(upload.offset());
        record->second.lastOpFailed = !success;
    });
    m_log.LogDataInt64("totalNumBytesSent", int64_t(upload.offset()) - offset);
    return success;
}

}  // namespace quarvel
