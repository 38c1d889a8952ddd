#pragma once

#include <atomic>
#include <vector>

#include "core/HashMap.h"
#include "http/engine/HttpRoute.h"

namespace quarvel {

class HttpResponseHeader;
class LoggedSocket2;
class Socket2;
class _qvOutput;

// Files and form fields that go to a web server in one POST, as a browser's form sends them.
struct UploadRequest {
    struct Part {
        XString name;
        XString value;  // of a file its path
    };

    XString hostname, path, login;
    XBurnAfterUsing password;
    int port = 80;
    bool tls = false;
    XString proxyDomain, proxyLogin;  // an HTTP proxy, which is asked without a tunnel
    XBurnAfterUsing proxyPassword;
    int proxyPort = 80;
    bool expect100Continue = true;  // asks the server first whether it wants the body
    uint32_t idleTimeoutMs = 30000;
    uint64_t mostInMemory = 0xFFFFFFFF;  // of the answer's body
    TextMap<StringBuffer> customHeaders;
    std::vector<Part> params, files;
};

struct UploadAnswer {
    int status = 0;
    StringBuffer header;   // with its empty line
    StringBuffer charset;  // of the body, where one is named
    DataBuffer body;
};

// One upload over a connection that is open. Files are never held in memory, and what goes out is exactly what the
// header announces.
class UploadExchange {
public:
    // In bytes of the whole request. Others may read them meanwhile.
    struct Counts {
        std::atomic<uint64_t> total{0}, sent{0};
    };

    UploadExchange(const UploadRequest& request, Counts& counts, UploadAnswer& answer)
        : m_request(request), m_counts(counts), m_answer(answer) {}

    // Writes the request and reads the answer, which must be a 200. Without a connection to read from, the request is
    // all.
    bool uploadOnConnection(_qvOutput& out, Socket2* connection, const SocketParams& io, LogBase& log);

private:
    struct File {
        XString path;
        uint64_t size;
        StringBuffer header;
    };

    bool prepareBody(LogBase& log);
    bool buildHeader(StringBuffer& out, LogBase& log) const;
    bool write(TextView bytes, const char* failure, _qvOutput& out, const SocketParams& io, LogBase& log);
    bool flush(const char* failure, _qvOutput& out, const SocketParams& io, LogBase& log);
    bool writeBody(_qvOutput& out, const SocketParams& io, LogBase& log);
    bool writeFile(const File& file, _qvOutput& out, const SocketParams& io, LogBase& log);

    bool fetch100Continue(Socket2& connection, const SocketParams& io, LogBase& log);
    bool fetchHttpResponse(Socket2& connection, const SocketParams& io, LogBase& log);
    bool fetchResponseData(Socket2& connection, const HttpResponseHeader& header, const SocketParams& io, LogBase& log);
    bool fetchChunks(Socket2& connection, LoggedSocket2& reader, _qvOutput& body, const SocketParams& io, LogBase& log);
    bool ungzip(const HttpResponseHeader& header, LogBase& log);
    bool fetchThrough(TextView marker, size_t most, Socket2& connection, StringBuffer& out, const SocketParams& io,
                      LogBase& log);

    const UploadRequest& m_request;
    Counts& m_counts;
    UploadAnswer& m_answer;
    StringBuffer m_boundary, m_params, m_end;
    std::vector<File> m_files;
    uint64_t m_bodySize = 0;
    DataBuffer m_pending;  // goes out when it is full: the network would hold back many small pieces
};

}  // namespace quarvel
