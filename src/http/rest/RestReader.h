#pragma once

#include "net/conn/LoggedSocket2.h"

namespace quarvel {

// Reads answers from a connection: a header, then its body in one of the ways in which bodies come. All that arrives
// goes through the connection's receive buffer, so that nobody loses what another has read ahead.
class RestReader {
public:
    RestReader(Ref<Socket2> connection, uint32_t idleTimeoutMs, const SocketParams& io, LogBase& log);

    // Up to and with the empty line; of a failed read, what there was.
    bool readHeader(DataBuffer& out);

    bool readLength(uint64_t length, _qvOutput& out);
    // Trailers are dropped. A patient reader waits for the next chunk as long as nobody stops it.
    bool readChunks(_qvOutput& out, bool isPatient);
    bool readUntilClosed(_qvOutput& out);

    // One server-sent event, with its empty line. Line ends become CR LF. False when there will be no more.
    bool readEvent(DataBuffer& out);
    // Nothing is wrong: the application wants no more.
    bool wasStopped() const { return m_stopped; }

private:
    bool receiveMore();
    bool isStopped();
    bool waitForData();
    bool readLine(size_t longest, StringBuffer& out);
    bool readLineEnd(int firstError);

    LoggedSocket2 m_socket;
    const uint32_t m_idleTimeoutMs;
    const SocketParams& m_io;
    LogBase& m_log;
    bool m_stopped = false;
    uint32_t m_askedAt = ProgressMonitor::clock();
    // Events: what was received, how much of it was given, and how far the next one was searched for its end
    DataBuffer m_ahead;
    size_t m_taken = 0, m_searched = 0;
};

// The size in a line before a chunk; what follows the digits is passed over. False without a digit, or beyond 64 bits.
bool parseChunkSize(TextView line, uint64_t& size);

}  // namespace quarvel
