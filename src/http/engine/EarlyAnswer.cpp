#include "http/engine/EarlyAnswer.h"

#include "core/LogBase.h"
#include "http/engine/HttpResult.h"

namespace quarvel {
namespace {

constexpr size_t mostArrivingEarly = 256 << 20;

// The status of the first answer in what arrived, interim ones passed over; 0 while its header is not whole.
int statusIn(std::string_view arrived) {
    for (size_t end; (end = arrived.find("\r\n\r\n")) != arrived.npos; arrived.remove_prefix(end + 4)) {
        HttpResponseHeader header;
        LogNull log;
        if (!header.loadResponseHeader(arrived.substr(0, end + 4), log)) return 0;
        if (header.statusCode >= 200) return header.statusCode;
    }
    return 0;
}

}  // namespace

EarlyAnswer::EarlyAnswer(Socket2& connection, const SocketParams& io) : m_connection(connection), m_io(io) {
    io.receiver = this;
    connection.takeReceiveBuffer(m_arrived);
    look();
}

void EarlyAnswer::look() { m_refused = statusIn(m_arrived.text().substr(0, 65536)) >= 300; }

bool EarlyAnswer::socketDataReceived(std::span<const uint8_t> bytes, const SocketParams&, LogBase& log) {
    if (m_arrived.getSize() + bytes.size() > mostArrivingEarly)
        return fail(log, "The server answers more than can be kept while the request is being sent.");
    m_arrived.append(bytes);
    look();
    return !m_refused;
}

bool EarlyAnswer::handOver() {
    m_io.receiver = nullptr;
    if (m_arrived.isEmpty()) return false;
    m_connection.addToReceiveBuffer(std::as_const(m_arrived).bytes());
    return (m_refused || m_io.found.closed || m_io.found.fatal) && !m_io.found.aborted;
}

}  // namespace quarvel
