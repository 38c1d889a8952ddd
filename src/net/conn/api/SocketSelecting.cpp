#include <algorithm>

#include "net/conn/api/SocketCall.h"
#include "net/names/DnsCache.h"
#include "net/transport/QuarvelFdSet.h"
#include "text/UrlObject.h"

namespace quarvel {

// Waiting for several sockets or one, names, and a request to begin with

// The members that are ready, by their object ids. None: the time is over. Members without a connection leave the set.
bool ClsSocket::waitForMembers(bool forReading, uint32_t timeoutMs, std::vector<int>& ready, const SocketParams& io,
                               LogBase& log) {
    const std::vector<Ref<ClsSocket>> members = m_set.read([](const Set& set) { return set.members; });
    for (auto& member : members) {
        const Ref<Socket2> connection = forReading ? member->getConnectionRef() : nullptr;
        if (connection && connection->holdsReceived(io, log)) ready.push_back(member->m_objectId);
    }
    if (!ready.empty()) return (log.LogDataInt64("numPreBuffered", int64_t(ready.size())), true);

    const uint32_t start = ProgressMonitor::clock();
    for (uint32_t waited = 0;; waited = ProgressMonitor::clock() - start) {
        QuarvelFdSet sockets;
        for (auto& member : members)
            if (!member->addTo(sockets, forReading)) removeMember(*member);
        if (sockets.getCount() == 0) return fail(log, "No valid sockets in set for select.");
        if (!sockets.fdSetSelect(timeoutMs - std::min(waited, timeoutMs), io, log)) return false;
        if (sockets.getCount() == 0) return true;
        for (size_t i = 0; i < sockets.getCount(); ++i)  // of one member several things may be
            if (const int id = sockets.getIdAt(i); ready.empty() || ready.back() != id) ready.push_back(id);
        // What came for TLS itself, or for others who share the connection below, is no data.
        if (forReading)
            std::erase_if(ready, [&](int id) {
                const auto found = std::ranges::find(members, id, [](auto& each) { return each->m_objectId; });
                const Ref<Socket2> connection = (*found)->getConnectionRef();
                return connection && !connection->waitReadable(pollOnce, io, log);
            });
        if (!ready.empty()) return true;
    }
}

bool ClsSocket::addTo(QuarvelFdSet& sockets, bool forReading) const {
    const Ref<Socket2> connection = getConnectionRef();
    const Ref<Carrier> carrier = connection ? connection->top() : nullptr;
    return carrier && carrier->addWaits(sockets, m_objectId, forReading);
}

int ClsSocket::SelectForReading(int timeoutMs, ProgressEvent* progress) {
    return selectMembers("SelectForReading", &Set::readable, timeoutMs, progress);
}

int ClsSocket::SelectForWriting(int timeoutMs, ProgressEvent* progress) {
    return selectMembers("SelectForWriting", &Set::writable, timeoutMs, progress);
}

int ClsSocket::selectMembers(const char* method, std::vector<int> Set::*result, int timeoutMs,
                             ProgressEvent* progress) {
    PeerCall call(*this, method, progress);
    std::vector<int> ready;
    const bool success =
        waitForMembers(result == &Set::readable, uint32_t(std::max(timeoutMs, 0)), ready, call.io, call.log());
    const int count = success ? int(ready.size()) : -1;
    m_set.change([&](Set& set) { set.*result = std::move(ready); });
    call.log().LogDataLong("numReady", count);
    return count;
}

bool ClsSocket::PollDataAvailable(ProgressEvent* progress) {
    WaitingCall call(*this, "PollDataAvailable", progress);
    LogBase& log = call.log();
    SocketParams io(&call.monitor());
    io.logTimeouts = false;
    const ConnectionUse connection(*this);
    if (!connection) return false;
    if (connection->isListening()) return connection->waitReadable(pollOnce, io, log);
    if (const size_t held = connection->rumGetBuffer()->getViewSize()) {
        if (log.isVerbose()) log.LogDataInt64("numBytesAlreadyBuffered", int64_t(held));
        return true;
    }
    log.LogInfo("Checking to see if data is available on the socket...");
    if (!connection->waitReadable(pollOnce, io, log)) {
        io.logSocketResults("pollSocketForReading", log);
        return false;
    }
    // A connection that has ended is readable too. Only a read tells, unless another thread is at it.
    const Busy reading(m_reading);
    if (!reading) return true;
    DataBuffer arrived;
    if (!connection->receiveBytes(receivePacketSize(), arrived, pollOnce, io, log)) return false;
    connection->addToReceiveBuffer(arrived.bytes());
    return true;
}

int ClsSocket::CheckWriteable(int maxWaitMs, ProgressEvent* progress) {
    PeerCall call(*this, "CheckWriteable", progress);
    const ConnectionUse connection(*this);
    if (!connection) return -1;
    return connection->waitWriteable(maxWaitMs > 0 ? uint32_t(maxWaitMs) : pollOnce, call.io, call.log());
}

bool ClsSocket::DnsLookup(const XString& hostname, int maxWaitMs, XString& out, ProgressEvent* progress) {
    PeerCall call(*this, "DnsLookup", progress);
    const Busy looking(m_looksUp);
    call.log().LogDataX("domain", hostname);
    call.log().LogDataLong("maxWaitMs", maxWaitMs);
    StringBuffer address;
    const bool found =
        QuarvelSocket::dnsLookup(hostname, address, uint32_t(std::max(maxWaitMs, 0)), call.io, call.log());
    out.setFromUtf8(address);
    m_lastMethodFailed = !found;
    return call.finish(found);
}

void ClsSocket::DnsCacheClear() {
    MethodFrame frame(*this, "DnsCacheClear", MethodFrame::brief);
    dnsCacheClear();
}

// The URL must add no line of its own to the header.
bool ClsSocket::BuildHttpGetRequest(const XString& url, XString& out) {
    MethodFrame frame(*this, "BuildHttpGetRequest");
    UrlObject parts;
    const bool valid = parts.urlObject_loadUrl(url, frame.log()) &&
                       std::ranges::none_of(parts.host.view(), [](char c) { return uint8_t(c) <= ' '; });
    m_lastMethodFailed = !valid;
    if (!valid) return frame.finish(false);
    parts.path.percentEncodeUrlPath();
    parts.query.percentEncodeFormQuery();
    StringBuffer path, request("GET ");
    parts.getPathWithQuery(path);
    request.append(path);
    request.append(
        " HTTP/1.1\r\n"
        "Accept: text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8\r\n"
        "Connection: keep-alive\r\n"
        "User-Agent: Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:91.0) Gecko/20100101 Firefox/91.0\r\n"
        "Accept-Language: en-us,en;q=0.5\r\n"
        "Host: ");
    request.append(parts.host);
    request.append("\r\n\r\n");
    return frame.finish(out.takeUtf8Sb(request));
}

void ClsSocket::ResetPerf(bool receiveSide) {
    MethodFrame frame(*this, "ResetPerf", MethodFrame::brief);
    if (const Ref<Socket2> connection = getConnectionRef())
        connection->resetPerformanceMon(receiveSide ? PerformanceMon::receive : PerformanceMon::send);
}

}  // namespace quarvel
