#include <deque>

#include "crypto/pk/SshWire.h"
#include "io/Output.h"
#include "ssh/sftp/SftpTransfers.h"

// Reading a remote file with many requests on the way at once.

namespace quarvel {

namespace {

// How much is asked for at once, and how many requests wait for their answers.
struct ReadingPace {
    uint32_t size = 32768;
    size_t requests = 64;
};

ReadingPace paceFor(const SftpSession& session, const LogBase& log) {
    const std::string_view server = session.server().identifier.view();
    const bool isIpswitch = server.starts_with("SSH-2.0-WS_FTP-SSH_8") || server.starts_with("SSH-2.0-WS_FTP-SSH_7");
    const bool isGlobalscape =
        server.starts_with("SSH-2.0-1.8") && server.find("GlobalSCAPE") != std::string_view::npos;
    if (session.isMainframe()) return {32755, 3};
    if (isIpswitch || isGlobalscape) return {7279, 3};
    if (server.starts_with("SSH-2.0-OpenSSH_5.")) return {7279, 12};
    if (server.starts_with("SSH-2.0-Clever_Internet") || log.hasOption("TreadLightly")) return {16371, 3};
    return {};
}

// Servers that tell the end of a file as a failure.
bool failsAtEnd(const SftpSession& session) {
    const StringBuffer& server = session.server().identifier;
    return session.isMainframe() || server.containsNoCase("SSHD-CORE-1") || server.containsNoCase("Cleo VLProxy") ||
           server.containsNoCase("Clever_Internet_Suite") || server.contains("SSH-2.0-1.82_sshlib GlobalSCAPE");
}

}  // namespace

// The pieces of the file that were asked for stand in its order, and each is written when all before it are. What an
// answer lacks is asked for again; an end of the file, or an error, counts when its place is reached.
class SftpTransfers::Download {
public:
    Download(SftpTransfers& transfers, const XString& handle, Reading& reading, _qvOutput& out)
        : m_session(transfers.m_session),
          m_byteCount(transfers.m_settings.byteCount),
          m_reading(reading),
          m_out(out),
          m_io(transfers.m_io),
          m_log(transfers.m_log),
          m_pace(paceFor(m_session, m_log)),
          // Without a size a file may be short, and each request behind its end is in vain.
          m_ahead(reading.size ? m_pace.requests : 2),
          m_next(reading.offset) {
        m_handle.appendEncoded(handle, "hex");
        if (reading.size) m_unasked = *reading.size;
    }

    bool run() {
        if (!askForMore()) return false;
        while (!m_pieces.empty()) {
            SftpSession::Packet answer;
            if (!m_session.packets().receive(answer, m_session.idleTimeoutMs, m_io, m_log))
                return m_session.explainFailure(m_io, m_log);
            const auto piece =
                std::ranges::find_if(m_pieces, [&](const Piece& asked) { return asked.id == answer.id && !asked.end; });
            if (piece == m_pieces.end()) continue;  // a late answer to an earlier call
            if (!take(*piece, answer) || !writeWhatIsDue()) return false;
            if (m_reading.reachedEnd) return true;
            if (!askForMore()) return false;
        }
        return true;
    }

private:
    struct Piece {
        uint32_t id = 0;
        uint64_t offset = 0;  // of what is still to come
        uint32_t missing = 0;
        uint32_t part = 0;  // that came with the last answer
        DataBuffer data;    // what came and is not written
        bool end = false;   // nothing more comes
        uint32_t code = 0;  // why, when it is not complete
    };

    uint64_t wanted() const { return std::min<uint64_t>(m_unasked, m_pace.size); }

    // Several requests go out together, when some have room.
    bool askForMore() {
        if (m_pieces.size() + std::max<size_t>(m_ahead / 8, 1) <= m_ahead) {
            while (m_pieces.size() < m_ahead && wanted() > 0) {
                Piece& piece = m_pieces.emplace_back();
                piece.offset = m_next;
                piece.missing = uint32_t(wanted());
                m_next += piece.missing;
                if (m_reading.size) m_unasked -= piece.missing;
                request(piece);
            }
        }
        return m_session.packets().flush(m_session.idleTimeoutMs, m_io, m_log) ||
               fail(m_log, "Failed to send FXP_READ..");
    }

    void request(Piece& piece) {
        DataBuffer& packet = m_session.packets().begin(SftpMessage::read);
        packSshString(m_handle, packet);
        packSshUint64(piece.offset, packet);
        packSshUint32(piece.missing, packet);
        piece.id = m_session.packets().end();
    }

    bool take(Piece& piece, SftpSession::Packet& answer) {
        if (answer.type == SftpMessage::status) {
            const uint32_t code = ByteReader(answer.fields).u32(piece.code) ? piece.code : SftpStatus::failure;
            const bool isEnd = code == SftpStatus::eof || (code == SftpStatus::failure && failsAtEnd(m_session));
            piece.code = isEnd ? SftpStatus::eof : m_session.takeStatus(answer, "SSH_FXP_READ", m_log);
            if (piece.code == SftpStatus::ok) return fail(m_log, "The server says OK and sends no data.");
            return piece.end = true;
        }
        ByteReader data;
        if (answer.type != SftpMessage::data) return m_session.failUnexpected(answer, "Unexpected FXP message.", m_log);
        if (!answer.fields.prefixed32(data)) return fail(m_log, "Failed to parse FXP message data length.");
        const size_t size = data.left();
        const bool isFree = m_session.isMainframe();
        if (size > piece.missing && !isFree) {
            m_log.LogDataUint32("numBytesRequested", piece.missing);
            m_log.LogDataInt64("fxpMsgDataLen", int64_t(size));
            return fail(m_log, "The server sent more bytes than were requested.");
        }
        uint8_t saysEnd = 0;
        const bool isEnd = size == 0 || (answer.fields.u8(saysEnd) && saysEnd != 0);
        m_ahead = std::min(m_ahead * 2, m_pace.requests);
        // It gave less before, and there was more: from now on it is asked for less.
        if (piece.part && size) m_pace.size = std::min(m_pace.size, std::max<uint32_t>(piece.part, 4096));
        piece.part = uint32_t(size);
        piece.missing -= uint32_t(std::min<size_t>(size, piece.missing));
        piece.offset += size;
        if (&piece == &m_pieces.front() && piece.data.isEmpty()) {
            if (!write(data.rest())) return false;
        } else {
            piece.data.append(data.rest());
        }
        if (isEnd) piece.code = SftpStatus::eof;
        piece.end = isEnd || isFree || piece.missing == 0;
        if (!piece.end) request(piece);
        return true;
    }

    bool writeWhatIsDue() {
        while (!m_pieces.empty()) {
            Piece& piece = m_pieces.front();
            if (!piece.data.isEmpty() && !write(piece.data.bytes())) return false;
            piece.data.clear();
            if (!piece.end) return true;
            if (piece.code == SftpStatus::eof) return m_reading.reachedEnd = true;
            if (piece.code != SftpStatus::ok) return fail(m_log, "The server refused to read the file.");
            m_pieces.pop_front();
        }
        return true;
    }

    bool write(std::span<const uint8_t> bytes) {
        if (!m_out.writeBytes(bytes.data(), bytes.size(), m_io, m_log)) {
            if (m_io.monitor() && m_io.monitor()->isAborted(m_log)) m_io.found.aborted = true;
            return false;
        }
        m_reading.delivered += bytes.size();
        if (m_byteCount) *m_byteCount += bytes.size();
        return true;
    }

    SftpSession& m_session;
    std::atomic<uint64_t>* const m_byteCount;
    Reading& m_reading;
    _qvOutput& m_out;
    const SocketParams& m_io;
    LogBase& m_log;

    ReadingPace m_pace;
    size_t m_ahead;
    DataBuffer m_handle;
    uint64_t m_next;
    uint64_t m_unasked = UINT64_MAX;
    std::deque<Piece> m_pieces;
};

bool SftpTransfers::read(const XString& handle, Reading& reading, _qvOutput& out) {
    const LogContextExitor context(m_log, "downloadLoop");
    reading.delivered = 0;
    reading.reachedEnd = false;
    if (reading.size && *reading.size == 0) return true;
    out.throughput.monitor = m_settings.rate;
    out.resetTotals(m_io.monitor());
    const bool success = Download(*this, handle, reading, out).run();
    out.endPerformanceChunk(m_io.monitor());
    return success;
}

}  // namespace quarvel
