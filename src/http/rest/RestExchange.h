#pragma once

#include "http/engine/HttpResult.h"
#include "http/rest/RestConnection.h"
#include "http/rest/RestRequest.h"

namespace quarvel {

class ContentWriter;
class RestContent;
class RestReader;
class RestSigner;
struct RestHead;
struct RestService;

// Takes the body of an answer in place of the caller's buffer.
class RestBodySink {
public:
    virtual ~RestBodySink() = default;
    virtual bool takes(int status) const = 0;
    // The charset is empty where the answer names none.
    virtual _qvOutput& begin(TextView charset, LogBase& log) = 0;
    virtual bool isClosed() const { return false; }  // whoever reads it wants no more
    // Also after a failure, when the body isn't whole. False when something was lost.
    virtual bool end(bool isWhole, LogBase& log) = 0;
};

// An HTTP/1.1 client over one connection, which stays open for the next request:
//
//     RestExchange rest;
//     rest.request.header.replaceMimeFieldUtf8("Accept", "application/json", log);
//     DataBuffer body;
//     if (rest.connect(host, 443, true, true, io, log) && rest.fullRequest("GET", "/items", {}, body, io, log))
//         status = rest.status();
//
// A request that finds its connection closed before the first byte of the answer is sent once more over a new one, if
// the endpoint allows it. One thread makes requests; what is marked so may be called from any other meanwhile.
class RestExchange final {
public:
    struct Answer {
        int status = 0;  // -1 when its header could not be read
        StringBuffer statusText;
        bool hasHeader = false;
        HttpResponseHeader header;
    };
    struct Sent {
        StringBuffer startLine;  // with its line end
        StringBuffer header;     // without the empty line
        DataBuffer captured;     // in debug mode: the whole request
    };

    // Settings of the calls that follow
    ConnectionSettings connectionSettings;
    uint32_t idleTimeoutMs = 30000;  // 0: hours
    bool allowHeaderFolding = true;  // of the parts' fields
    bool streamNonChunked = true;
    bool debugMode = false;              // requests are captured, not sent
    bool percentDoneOnSend = false;      // of a full request
    bool isConfidential = false;         // no log shows the query or a body
    bool encodesPercent = false;         // in the values of forms; else "%" stays as it is
    uint64_t mostInMemory = 0xFFFFFFFF;  // of a body
    RestSigner* signer = nullptr;
    RestBodySink* bodySink = nullptr;  // of full requests

    RestRequest request;

    // The connection. The host may begin with "http://" or "https://", which say nothing.
    bool connect(TextView host, int port, bool tls, bool autoReconnect, const SocketParams& io, LogBase& log);
    bool useConnection(Ref<Socket2> connection, const RestEndpoint& endpoint, LogBase& log);
    // From any thread; the last one ends the call that is at work.
    RestEndpoint endpoint() const { return m_connection.endpoint(); }
    Ref<Socket2> connection() const { return m_connection.get(); }
    void disconnect(uint32_t maxWaitMs, ProgressMonitor* monitor, LogBase& log);

    // A whole exchange. True when an answer came, whatever its status. The output is replaced.
    bool fullRequest(TextView verb, TextView path, const RestBody& body, DataBuffer& out, const SocketParams& io,
                     LogBase& log);

    // The same in steps. Each body is read once, or the next request needs a new connection.
    bool sendRequest(TextView verb, TextView path, const RestBody& body, const SocketParams& io, LogBase& log);
    int readResponseHeader(const SocketParams& io, LogBase& log);  // the status, or -1
    bool readResponseBody(DataBuffer& out, const SocketParams& io, LogBase& log);
    // A body with a Content-Length goes there as it was sent, compressed or not.
    bool readResponseToSink(RestBodySink& sink, const SocketParams& io, LogBase& log);

    // From any thread: what the last answer said, and what was sent
    const Guarded<Answer>& answer() const { return m_answer; }
    int status() const;
    bool getResponseHeaderField(TextView name, StringBuffer& out) const;  // replaces the output
    uint64_t responseContentLength() const;                               // 0 when it names none
    const Guarded<Sent>& sent() const { return m_sent; }
    // By the charset that the answer names; appends.
    bool bodyToText(const DataBuffer& body, XString& out, LogBase& log) const;

private:
    enum class Outcome : uint8_t { done, failed, lost };  // lost: the connection was closed before anything came of it

    // Sending
    Outcome sendOnce(TextView verb, TextView path, const RestBody& body, bool again, const SocketParams& io,
                     LogBase& log);
    bool makeContent(const RestBody& body, bool again, const RestService& service, RestContent& content,
                     const SocketParams& io, LogBase& log);
    bool makeMultipart(bool again, RestContent& content, LogBase& log);
    bool makeStream(RestStream& stream, const RestService& service, RestContent& content, const SocketParams& io,
                    LogBase& log);
    void makeDigest(const RestService& service, RestContent& content) const;
    MimeHeader::SkippedFields skippedFields(TextView verb, const RestContent& content, const RestService& service,
                                            LogBase& log);
    void renderRequestHeader(const MimeHeader::SkippedFields& skips, StringBuffer& out, LogBase& log);
    bool makeHead(RestHead& head, const RestContent& content, const RestService& service, StringBuffer& out,
                  const SocketParams& io, LogBase& log);
    bool makeStartLine(const RestHead& head, const RestService& service, StringBuffer& out, LogBase& log) const;
    RestEndpoint destination() const;
    void describeDestination(RestHead& head) const;
    bool setHostHeader(LogBase& log);
    bool asksToContinue(LogBase& log) const;
    Outcome waitForContinue(const SocketParams& io, LogBase& log);
    bool writeContent(const RestContent& content, ContentWriter& writer, const SocketParams& io, LogBase& log) const;
    Outcome sendContent(TextView head, const RestContent& content, const SocketParams& io, LogBase& log);
    // Closes the connection, and says whether it was that already.
    Outcome failToSend(TextView reason, const SocketParams& io, LogBase& log);
    bool mayRepeat() const { return endpoint().autoReconnect && !m_connection.wasEnded(); }

    // Reading
    enum class BodyForm : uint8_t { none, length, chunks, events, untilClosed, unannounced };
    bool sendAndRead(TextView verb, TextView path, const RestBody& body, DataBuffer& out, const SocketParams& io,
                     LogBase& log);
    void forgetAnswer();
    Outcome readAnswerHeader(bool awaitsContinue, const SocketParams& io, LogBase& log);
    bool loadAnswer(TextView text, LogBase& log);
    BodyForm bodyForm() const;
    bool isEventStream() const;
    bool readBody(_qvOutput& out, RestBodySink* sink, const SocketParams& io, LogBase& log);
    bool readEvents(RestReader& reader, _qvOutput& out, RestBodySink* sink, const SocketParams& io, LogBase& log);
    bool inflate(DataBuffer& body, const SocketParams& io, LogBase& log) const;
    void finishAnswer(const SocketParams& io, LogBase& log);

    RestConnection m_connection;
    Guarded<Answer> m_answer;
    Guarded<Sent> m_sent;
    StringBuffer m_addedHost;  // the last one that nobody else had set
    int m_repeatNumber = 0;    // of the step that failed, for the log
    bool m_isFull = false;     // a full request is at work
    bool m_isHead = false;     // the last one was a HEAD
};

}  // namespace quarvel
