#include "http/engine/UploadExchange.h"

#include <algorithm>
#include <optional>

#include "compress/GzipStream.h"
#include "core/AccountingPause.h"
#include "core/Ascii.h"
#include "crypto/random/Random.h"
#include "header/FileTypes.h"
#include "http/engine/EarlyAnswer.h"
#include "http/engine/HeaderLog.h"
#include "http/engine/HttpDownload.h"
#include "http/engine/HttpRequestBuilder.h"
#include "http/engine/HttpResult.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"

namespace quarvel {
namespace {

constexpr size_t longestHeader = 1 << 20, longestChunkLine = 16384, receiveSize = 65536;
constexpr size_t sendSize = 1 << 18;

// What stands between double quotes must not end them, nor their line.
void appendQuoted(TextView name, StringBuffer& out) {
    out.appendChar('"');
    for (char c : name.view()) {
        if (c == '"' || c == '\r' || c == '\n')
            out.append(c == '"' ? "%22" : c == '\r' ? "%0D" : "%0A");
        else
            out.appendChar(uint8_t(c));
    }
    out.appendChar('"');
}

void appendTypeOf(TextView fileName, StringBuffer& out) {
    const size_t dot = fileName.view().rfind('.');
    if (dot == std::string_view::npos) return;
    StringBuffer extension(fileName.view().substr(dot + 1)), type;
    extension.toLowerCase();
    contentTypeForExtension(extension, type);
    out.append3("Content-Type: ", type.isEmpty() ? "application/octet-stream" : type.getString(), "\r\n");
}

void appendLogin(TextView field, const XString& login, const XString& password, StringBuffer& out) {
    if (login.isEmpty() || password.isEmpty()) return;
    StringBuffer value;
    basicAuthorization(login, password, value);
    out.append3(field, ": ", value);
    out.appendCrlf();
}

}  // namespace

// The request

bool UploadExchange::buildHeader(StringBuffer& out, LogBase& log) const {
    const auto& request = m_request;
    if (!HttpRequestBuilder::isOneLine(request.path, "Path", log) ||
        !HttpRequestBuilder::isOneLine(request.hostname, "Hostname", log))
        return false;
    out.setSecure(true);
    const HttpRoute server(request.hostname, request.port, request.tls, false);
    out.append("POST ");
    if (!request.proxyDomain.isEmpty()) server.appendSite(out);
    if (request.path.isEmpty() || (!request.proxyDomain.isEmpty() && !request.path.view().starts_with('/')))
        out.appendChar('/');
    out.append2(request.path, " HTTP/1.1\r\nHost: ");
    server.appendHost(out);
    out.append(
        "\r\nAccept: text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8\r\n"
        "Connection: keep-alive\r\n");
    if (request.expect100Continue) out.append("Expect: 100-continue\r\n");
    appendLogin("Authorization", request.login, request.password, out);
    if (!request.proxyDomain.isEmpty())
        appendLogin("Proxy-Authorization", request.proxyLogin, request.proxyPassword, out);
    for (auto& [name, value] : request.customHeaders.entries()) {
        if (value.isEmpty() || (request.expect100Continue && equalIgnoringCase(name, "expect"))) continue;
        if (!HttpRequestBuilder::isOneLine(name, "custom header", log) ||
            !HttpRequestBuilder::isOneLine(value, "custom header", log))
            return false;
        out.append3(name, ": ", value);
        out.appendCrlf();
    }
    out.append3("Content-Type: multipart/form-data; boundary=", m_boundary, "\r\nContent-Length: ");
    out.appendUInt64(m_bodySize);
    out.append("\r\n\r\n");
    return true;
}

// All of the body but the files' bytes, so that its size is known.
bool UploadExchange::prepareBody(LogBase& log) {
    DataBuffer random;
    if (!genRandomBytes(8, random, log)) return false;
    m_boundary.appendCharN('-', 27);
    m_boundary.appendHexBytes(random.getData(), random.getSize(), false);

    for (auto& [name, value] : m_request.params) {
        m_params.append3("--", m_boundary, "\r\nContent-Disposition: form-data; name=");
        appendQuoted(name, m_params);
        m_params.append3("\r\n\r\n", value, "\r\n");
    }
    m_end.append3("--", m_boundary, "--\r\n");
    m_bodySize = m_params.getSize() + m_end.getSize();

    bool allSized = true;
    for (auto& [name, path] : m_request.files) {
        bool ok = false;
        File file{path, FileSys::fileSize64(path, ok, log), {}};
        if (!ok) {  // blanks around a name are hardly meant, yet may be part of it
            file.path.trim2();
            file.size = FileSys::fileSize64(file.path, ok, log);
        }
        if (!ok) {
            log.LogError("Failed to get file size information");
            log.LogDataX("path", path);
            allSized = false;
            continue;
        }
        StringBuffer fileName(path);
        fileName.trim();
        fileName.stripDirectory();
        file.header.append3("--", m_boundary, "\r\nContent-Disposition: form-data; name=");
        appendQuoted(name, file.header);
        file.header.append("; filename=");
        appendQuoted(fileName, file.header);
        file.header.appendCrlf();
        appendTypeOf(fileName, file.header);
        file.header.appendCrlf();
        m_bodySize += file.header.getSize() + file.size + 2;
        m_files.push_back(std::move(file));
    }
    if (allSized) return true;
    XString folder;
    FileSys::getCurrentDir(folder);
    log.LogDataX("currentDir", folder);
    return false;
}

bool UploadExchange::write(TextView bytes, const char* failure, _qvOutput& out, const SocketParams& io, LogBase& log) {
    m_pending.appendStr(bytes);
    return m_pending.getSize() < sendSize || flush(failure, out, io, log);
}

bool UploadExchange::flush(const char* failure, _qvOutput& out, const SocketParams& io, LogBase& log) {
    if (!out.writeDb(m_pending, io, log)) return fail(log, failure);
    m_counts.sent += m_pending.getSize();
    m_pending.clear();
    return true;
}

bool UploadExchange::writeFile(const File& file, _qvOutput& out, const SocketParams& io, LogBase& log) {
    log.LogDataX("sourceFile", file.path);
    _qvFileDataSource source;
    if (!source.openDataSourceFileUtf8(file.path, log)) {
        log.LogDataX("path", file.path);
        return fail(log, "Failed to open file for upload.");
    }
    for (uint64_t rest = file.size; rest;) {
        size_t count = 0;
        bool end = false;
        const size_t wanted = size_t(std::min<uint64_t>(rest, sendSize - m_pending.getSize()));
        uint8_t* const to = m_pending.getAppendPtr(wanted);
        if (!source.readSourceChunk(to, wanted, count, end, io, m_request.idleTimeoutMs, log)) return false;
        if (count == 0) return fail(log, "The file has become shorter since the upload began.");
        m_pending.addToSize(count);
        if (m_pending.getSize() == sendSize && !flush("Failed to send file data.", out, io, log)) return false;
        rest -= count;
    }
    return true;
}

bool UploadExchange::writeBody(_qvOutput& out, const SocketParams& io, LogBase& log) {
    if (!write(m_params, "Failed to write params to output", out, io, log)) return false;
    log.LogDataLong("numFilesToUpload", int64_t(m_files.size()));
    for (const File& file : m_files) {
        if (!write(file.header, "Failed to write to output.", out, io, log) || !writeFile(file, out, io, log) ||
            !write("\r\n", "Failed to write to output..", out, io, log))
            return false;
    }
    return write(m_end, "Failed to write to output...", out, io, log) &&
           flush("Failed to write to output....", out, io, log);
}

bool UploadExchange::uploadOnConnection(_qvOutput& out, Socket2* connection, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "uploadOnConnection");
    m_answer = {};
    StringBuffer header;
    if (!prepareBody(log) || !buildHeader(header, log)) return false;
    m_counts.total = header.getSize() + m_bodySize;
    if (io.monitor()) io.monitor()->progressReset(int64_t(m_counts.total));
    if (log.isVerbose()) logHttpHeader("requestHeader", header, log);
    const bool asksFirst = connection && header.containsNoCase("\r\nExpect: 100-continue");
    m_pending.setSecure(true);  // it holds the login
    constexpr auto failure = "Failed to write HTTP header to output";
    if (!write(header, failure, out, io, log) || (asksFirst && !flush(failure, out, io, log))) {
        log.LogDataLong("headerSize", int64_t(header.getSize()));
        return false;
    }
    if (asksFirst) {
        log.LogInfo("Fetching the 100 Continue response...");
        if (!fetch100Continue(*connection, io, log)) return false;
    }

    std::optional<EarlyAnswer> early;
    if (connection) early.emplace(*connection, io);
    const bool sent = !(early && early->hasRefused()) && writeBody(out, io, log);
    log.LogDataInt64("numBytesSent", int64_t(m_counts.sent));
    const bool isAborted = io.found.aborted || (io.monitor() && io.monitor()->isAborted(log));
    const bool hasAnswer = early && early->handOver();
    if (!sent && isAborted) return fail(log, "Aborted by application");
    if (!connection || (!sent && !hasAnswer)) return sent;
    log.LogInfo(sent ? "Upload sent, fetching HTTP response..."
                     : "The server has answered before it had the whole request.");
    return fetchHttpResponse(*connection, io, log) && sent;
}

// The answer

// Everything up to and with a marker, which must come within so many bytes.
bool UploadExchange::fetchThrough(TextView marker, size_t most, Socket2& connection, StringBuffer& out,
                                  const SocketParams& io, LogBase& log) {
    DataBufferView& held = *connection.rumGetBuffer();
    DataBuffer taken;
    while (!held.takeThrough(marker, taken)) {
        DataBuffer arrived;
        if (held.getViewSize() > most) return fail(log, "The server sends lines without an end.");
        if (!connection.receiveBytes(receiveSize, arrived, m_request.idleTimeoutMs, io, log)) return false;
        held.append(arrived.bytes());
    }
    out.setString(taken.text());
    return true;
}

bool UploadExchange::fetch100Continue(Socket2& connection, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "fetch100Continue");
    const AccountingPause pause(io.monitor());
    StringBuffer text;
    if (!fetchThrough("\r\n\r\n", longestHeader, connection, text, io, log))
        return fail(log, "Failed to fetch 100 Continue response.");
    const bool goesOn = text.beginsWithNoCase("HTTP/1.1 100");
    if (!goesOn) log.LogError("Server responded with a failed status for the Continue response.");
    if (!goesOn || log.isVerbose()) logHttpHeader("continueResponse", text, log);
    return goesOn;
}

bool UploadExchange::fetchHttpResponse(Socket2& connection, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "fetchHttpResponse");
    const AccountingPause pause(io.monitor());
    HttpResponseHeader header;
    constexpr int mostInterim = 100;
    for (int interim = 0;; ++interim) {
        StringBuffer& text = m_answer.header;
        text.clear();
        if (!fetchThrough("\r\n\r\n", longestHeader, connection, text, io, log))
            return fail(log, interim ? "Failed to receive after 100 Continue" : "Failed to receive until double-CRLF");
        if (log.isVerbose()) logHttpHeader("responseHeader", text, log);
        if (!header.loadResponseHeader(text, log) || header.statusCode == 0)
            return fail(log, "Received unexpected HTTP response");
        if (header.statusCode >= 200) break;
        if (interim == mostInterim) return fail(log, "The server sends interim answers without an end.");
        log.LogInfo("Processing 100 CONTINUE response..");
    }
    m_answer.status = header.statusCode;
    header.getCharset(m_answer.charset);
    log.LogDataLong("responseStatusCode", header.statusCode);
    if (!fetchResponseData(connection, header, io, log)) return fail(log, "Failed to fetch response data.");

    if (!ungzip(header, log)) return false;
    if (header.statusCode == 200) return true;
    log.LogError("Failed because response status code is not 200");
    log.LogDataLong("responseStatusCode", header.statusCode);
    return false;
}

// What cannot be inflated stays as it came.
bool UploadExchange::ungzip(const HttpResponseHeader& header, LogBase& log) {
    DataBuffer& body = m_answer.body;
    if (body.getSize() < 11 || !body.beginsWith("\x1F\x8B", 2)) return true;
    DataBuffer inflated;
    HttpMemoryTarget target(inflated, m_request.mostInMemory);
    _qvOutput& output = *target.begin(header, log);
    GzipDecoder decoder;
    auto rest = std::as_const(body).bytes();
    if (decoder.decode(rest, output, nullptr, log) && decoder.isIntact()) body.takeDb(inflated);
    return !output.hasFailed();
}

bool UploadExchange::fetchResponseData(Socket2& connection, const HttpResponseHeader& header, const SocketParams& io,
                                       LogBase& log) {
    LogContextExitor context(log, "fetchResponseData");
    using ReadN = LoggedSocket2::ReadN;
    const uint32_t timeoutMs = m_request.idleTimeoutMs;
    HttpMemoryTarget target(m_answer.body, m_request.mostInMemory);
    _qvOutput& body = *target.begin(header, log);
    LoggedSocket2 reader;
    reader.setSocket2(Ref<Socket2>(&connection));
    if (header.listHas("Transfer-Encoding", "chunked")) {
        if (log.isVerbose()) log.LogInfo("Reading chunked response...");
        return fetchChunks(connection, reader, body, io, log);
    }
    // A server that stays connected says by its silence that this was all.
    if (!header.hasContentLength)
        return reader.readNToOutput(UINT64_MAX, body, ReadN::upToClose, timeoutMs, io, log) || io.hasOnlyTimedOut() ||
               fail(log, "Failed to read response data");
    if (header.contentLength == 0) return true;
    log.LogDataInt64("contentLength", int64_t(header.contentLength));
    if (header.contentLength > m_request.mostInMemory) return fail(log, "Response is too large for memory.");
    if (reader.readNToOutput(header.contentLength, body, ReadN::all, timeoutMs, io, log)) return true;
    logHttpHeader("responseHeader", m_answer.header, log);
    return fail(log, "Failed to read response data.");
}

bool UploadExchange::fetchChunks(Socket2& connection, LoggedSocket2& reader, _qvOutput& body, const SocketParams& io,
                                 LogBase& log) {
    const uint32_t timeoutMs = m_request.idleTimeoutMs;
    for (StringBuffer line;;) {
        if (!fetchThrough("\r\n", longestChunkLine, connection, line, io, log))
            return fail(log, "Failed to response chunk size");
        uint64_t size = 0;
        size_t digits = 0;
        for (int value; (value = hexValue(line.charAt(digits))) >= 0; ++digits) {
            if (size >> 60) return fail(log, "Failed to response chunk size");
            size = size << 4 | uint64_t(value);
        }
        if (digits == 0) return fail(log, "Failed to response chunk size");
        if (size == 0) break;
        if (!reader.readNToOutput(size, body, LoggedSocket2::ReadN::all, timeoutMs, io, log))
            return fail(log, "Failed to get chunked response data");
        DataBuffer lineEnd;
        if (!rumReceiveN(connection, 2, lineEnd, receiveSize, timeoutMs, io, log))
            return fail(log, "Failed to get CRLF in chunked response data");
    }
    // What follows says nothing that is needed, and the answer is whole without it.
    StringBuffer trailer;
    for (size_t size = 0; size < longestHeader; size += trailer.getSize())
        if (!fetchThrough("\r\n", longestChunkLine, connection, trailer, io, log) || trailer.equals("\r\n")) break;
    return true;
}

}  // namespace quarvel
