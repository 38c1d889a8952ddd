#pragma once

#include <functional>
#include <optional>

#include "core/Guarded.h"
#include "http/rest/RestRequest.h"
#include "net/conn/Socket2.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

class RestSigner;

// Where an exchange connects, and connects anew.
struct RestEndpoint {
    StringBuffer host;
    int port = 443;
    bool tls = true;
    bool autoReconnect = false;
    bool viaHttpProxy = false;  // which wants whole URLs of plain requests
    // For a connection that somebody else has made: makes it once more. Else the exchange connects by itself.
    std::function<Ref<Socket2>(const SocketParams&, LogBase&)> reopen;
};

// Takes the bodies of some answers in place of the caller.
class RestBodySink {
public:
    virtual ~RestBodySink() = default;
    virtual bool takes(int status) const = 0;
    // The charset is empty where the answer names none.
    virtual _qvOutput& begin(TextView charset, LogBase& log) = 0;
    virtual bool isClosed() const { return false; }  // whoever reads it wants no more
    virtual bool end(LogBase& log) = 0;              // also after a failure. False when something was lost
};

// An HTTP/1.1 client over one connection, which stays open for the next request:
//
//     RestExchange rest;
//     rest.request.header.replaceMimeFieldUtf8("Accept", "application/json", log);
//     DataBuffer body;
//     if (rest.connect(host, 443, true, true, io, log) && rest.fullRequest("GET", "/items", {}, body, io, log))
//         status = rest.answer().status;
//
// A request that finds its connection closed before the first byte of the answer is sent once more over a new one,
// if the endpoint allows it. One thread makes requests; what is marked so may be called from any other meanwhile.
class RestExchange final {
public:
    struct Answer {
        int status = 0;  // -1 when its header could not be read
        StringBuffer statusText;
        std::optional<MimeHeader> header;
    };
    struct Sent {
        StringBuffer startLine;  // with its line end
        StringBuffer header;     // without the empty line
        DataBuffer captured;     // in debug mode: the whole request
    };

    RestExchange();
    ~RestExchange();

    // Settings of the calls that follow
    ConnectionSettings connectionSettings;
    uint32_t idleTimeoutMs = 30000;  // 0: hours
    bool allowHeaderFolding = true;
    bool streamNonChunked = true;
    bool debugMode = false;          // requests are captured, not sent
    bool percentDoneOnSend = false;  // of a full request
    bool isConfidential = false;     // no log shows the query or a body
    bool encodesPercent = false;     // in the values of forms; else "%" stays as it is
    RestSigner* signer = nullptr;
    RestBodySink* bodySink = nullptr;

    RestRequest request;

    // The connection. The host may begin with "http://" or "https://", which say nothing.
    bool connect(TextView host, int port, bool tls, bool autoReconnect, const SocketParams& io, LogBase& log);
    bool useConnection(Ref<Socket2> connection, const RestEndpoint& endpoint, LogBase& log);
    // From any thread. It ends the call that is at work.
    void disconnect(uint32_t maxWaitMs, ProgressMonitor* monitor, LogBase& log);
    Ref<Socket2> connection() const { return m_connection.snapshot(); }  // from any thread
    const RestEndpoint& endpoint() const { return m_endpoint; }

    // A whole exchange. True when an answer came, whatever its status.
    bool fullRequest(TextView verb, TextView path, const RestBody& body, DataBuffer& out, const SocketParams& io,
                     LogBase& log);

    // The same in steps. Each body is read once, or the next request needs a new connection.
    bool sendRequest(TextView verb, TextView path, const RestBody& body, const SocketParams& io, LogBase& log);
    int readResponseHeader(const SocketParams& io, LogBase& log);  // the status, or -1
    bool readResponseBody(DataBuffer& out, const SocketParams& io, LogBase& log);
    // A Content-Length body goes there as it was sent, compressed or not.
    bool readResponseToSink(RestBodySink& sink, const SocketParams& io, LogBase& log);

    // From any thread: what the last answer said, and what was sent
    Answer answer() const { return m_answer.snapshot(); }
    bool getResponseHeaderField(TextView name, StringBuffer& out) const;  // replaces the output
    uint64_t responseContentLength() const;                               // 0 when it names none
    Sent sent() const { return m_sent.snapshot(); }
    // By the charset that the answer names; appends.
    bool bodyToText(const DataBuffer& body, XString& out, LogBase& log) const;

private:
    Guarded<Ref<Socket2>> m_connection;
    Guarded<Answer> m_answer;
    Guarded<Sent> m_sent;
    RestEndpoint m_endpoint;
    std::unique_ptr<TlsSessionInfo> m_tlsSession;
};

}  // namespace quarvel
