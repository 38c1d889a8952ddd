// The head of a request: its start line, the host, the signature, the fields.

#include "core/AccountingPause.h"
#include "http/engine/HeaderLog.h"
#include "http/engine/HttpRequestBuilder.h"
#include "http/rest/RestContent.h"
#include "http/rest/RestExchange.h"
#include "http/rest/RestSigner.h"
#include "net/names/ServiceHosts.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

// The path may already carry a query: "/a?x=1" with b = "c d" becomes "/a?x=1&b=c%20d". After a
// "?" at the very end no "&" is added, which also covers the one just appended. Values are
// percent-encoded, keys are copied as they stand, and a parameter without a key is left out.
void appendQueryParamsToPath(const _qvParamSet& params, StringBuffer& path) {
    if (params.getNumParams() == 0) return;
    if (!path.containsChar('?')) path.appendChar('?');
    for (const StringPair& param : params) {
        if (param.getKeySb().isEmpty()) continue;
        if (!path.endsWith("?")) path.appendChar('&');
        StringBuffer value(param.getValueSb());
        value.percentEncodeRfc3986();
        path.append3(param.getKeySb(), "=", value);
    }
}

// Searches within the field, so that a type followed by a charset parameter counts as a form too.
bool isForm(const MimeHeader& header) {
    StringBuffer type;
    header.getMimeFieldUtf8("Content-Type", type);
    return type.containsNoCase("application/x-www-form-urlencoded");
}

// Appends to what is already in out, such as the verb. With asGiven neither branch runs and the
// target passes through unchanged.
void encodePath(const RestHead& head, RestService::Path form, StringBuffer& out, LogBase& log) {
    StringBuffer path(head.target), query;
    if (form == RestService::Path::noBlanks && path.containsChar(' ')) {
        log.LogInfo("Replacing SPACE chars in URI path with %20");
        path.replaceAllOccurrences(" ", "%20");
    } else if (form == RestService::Path::encoded) {
        // Without a "?" find gives npos, which min turns into the size, so that the query stays
        // empty. For "/a b?x=1" mark is 4: "/a b" gets encoded, and "?x=1" is set aside because
        // its parameter values were encoded when they joined the path.
        const size_t mark = std::min(path.view().find('?'), path.getSize());
        query.setString(path.view().substr(mark));
        path.truncateTo(mark);
        path.percentEncodeUrl();
    }
    out.append2(path, query);
}

}  // namespace

// Where the request goes, or would go.
RestEndpoint RestExchange::destination() const {
    RestEndpoint to = endpoint();
    // In debug mode there may be no connection to take a host from. A substitute host and port 443
    // then let the Host field and the signature be made all the same.
    if (!debugMode || connection()) return to;
    to.port = 443;
    serviceHost(ServiceHost::restDebugHost, to.host);
    return to;
}

// Must run before the signer is called and before makeStartLine, which reads tls from the head.
void RestExchange::describeDestination(RestHead& head) const {
    const RestEndpoint to = destination();
    head.host = to.host;
    head.port = to.port;
    head.tls = to.tls;
    head.isPrivate = to.tls || to.inSshTunnel || debugMode;
}

bool RestExchange::setHostHeader(LogBase& log) {
    StringBuffer known, host;
    // What an earlier request put there belongs to its connection.
    const bool isKnown = request.header.getMimeFieldUtf8("Host", known) && !known.isEmpty();
    // A Host that differs from the one remembered here is the caller's own and stays. One that
    // equals it was set by this method and has to follow the connection.
    if (isKnown && !known.equals(m_addedHost)) return true;
    const RestEndpoint to = destination();
    // Colons in a bare IPv6 address would run into the one before the port, so ::1 at port 8080
    // becomes [::1]:8080.
    const bool isIpv6 = to.host.containsChar(':') && !to.host.beginsWith("[");
    host.append3(isIpv6 ? "[" : "", to.host, isIpv6 ? "]" : "");
    if (to.port != 80 && to.port != 443 && to.port != 0) host.append2(":", std::to_string(to.port));
    if (host.isEmpty()) {
        log.LogError("No value for Host header...");
        return fail(log, "Unable to set Host header.");
    }
    if (isKnown && known.equals(host)) return true;
    // Remembered for the next call, which otherwise would take this value for the caller's and
    // keep it after a change of connection.
    m_addedHost = host;
    request.header.removeMimeField("Host", true);
    request.header.addMimeField("Host", host, true, log);
    log.LogInfo("Updated Host header to last connected host");
    log.LogDataSb("Host", host);
    return true;
}

// Reads the Host field, so setHostHeader has to come first.
bool RestExchange::makeStartLine(const RestHead& head, const RestService& service, StringBuffer& out,
                                 LogBase& log) const {
    LogContextExitor context(log, "constructStartLine");
    StringBuffer host;
    request.header.getMimeFieldUtf8("Host", host);
    out.append2(head.verb, " ");
    if (endpoint().viaHttpProxy && !head.tls && !debugMode)
        out.append3("http://", host, head.target.beginsWith("/") ? "" : "/");
    encodePath(head, service.path, out, log);
    // Checked before the line gets its own CR LF, since a line break inside the verb or the target
    // would start a new header line.
    if (!HttpRequestBuilder::isOneLine(out, "startLine", log)) return false;
    return out.append(" HTTP/1.1\r\n");
}

MimeHeader::SkippedFields RestExchange::skippedFields(TextView verb, const RestContent& content,
                                                      const RestService& service, LogBase& log) {
    MimeHeader::SkippedFields skips = rulesOf(content.form).skips;
    if (content.form == RestForm::none) {
        // POST and PUT announce an empty body with a length of 0. For other verbs a length left in
        // the header by an earlier request is held back. The comparison is exact, and sendOnce has
        // upper-cased the verb of a request without a body.
        const bool hasLength = verb.view() == "POST" || verb.view() == "PUT";
        if (hasLength) request.header.replaceMimeFieldUtf8("Content-Length", "0", log);
        skips.contentLength = !hasLength;
        skips.contentType = service.signsBody;
    }
    if (content.form == RestForm::bytes) skips.contentTransferEncoding = content.isJoinedMultipart || service.signsBody;
    // A stream goes out as it is, and who has encoded it before says so.
    StringBuffer compression;
    if (content.form == RestForm::stream) {
        getBodyCompression(request.header, compression, log);
        skips.contentEncoding = !compression.isEmpty();
    }
    return skips;
}

// The order matters: the skipped fields are settled before the signer looks, the target is
// complete before the start line, and the signer adds its fields before the header is rendered.
bool RestExchange::makeHead(RestHead& head, const RestContent& content, const RestService& service, StringBuffer& out,
                            const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendReqHeader");
    MimeHeader& header = request.header;
    head.skips = skippedFields(head.verb, content, service, log);
    // What signers don't see they cannot sign: a type that doesn't go out is away meanwhile, and comes back as the
    // last.
    StringBuffer type;
    if (head.skips.contentType) {
        header.getMimeFieldUtf8("Content-Type", type);
        header.removeMimeField("Content-Type", true);
    }
    head.target.setString(head.path);
    if (!isForm(header))
        appendQueryParamsToPath(request.queryParams, head.target);
    else if (content.form == RestForm::none && request.queryParams.getNumParams())
        log.LogInfo("The query parameters don't go out: the Content-Type says that they are in a body.");
    // The start line is finished by the time signHeader runs, so a signer that changes the target
    // there no longer changes what is sent.
    const bool isSigned = makeStartLine(head, service, out, log) && (!signer || signer->signHeader(head, log));
    StringBuffer fields;
    if (isSigned) renderRequestHeader(head.skips, fields, log);
    // Stands before the return, so that a failed signature doesn't cost the caller the type.
    if (!type.isEmpty()) header.appendMimeField("Content-Type", type, log);
    if (!isSigned) return false;

    m_sent.change([&](Sent& sent) {
        sent.startLine = out;
        sent.header = fields;
    });
    out.append2(fields, "\r\n");
    // The total covers head and body: 300 bytes of head and 1000 of body make 1300. A stream in
    // chunks has no total to count towards.
    if (io.monitor() && (!m_isFull || percentDoneOnSend) && content.form != RestForm::streamInChunks)
        io.monitor()->progressReset(int64_t(out.getSize() + head.bodyLength));
    if (log.isVerbose() && !isConfidential) logHttpHeader("requestHeader", out, log);
    if (log.isVerbose() && !content.transcript.isEmpty())
        logHttpHeader("httpRequest", std::string(out.view()) + std::string(content.transcript.view()), log);
    return true;
}

void RestExchange::renderRequestHeader(const MimeHeader::SkippedFields& skips, StringBuffer& out, LogBase& log) {
    MimeHeader& header = request.header;
    StringBuffer host, dropbox;
    header.getMimeFieldUtf8("Host", host);
    serviceHost(ServiceHost::dropboxLabel, dropbox);
    // The test for an empty label comes first because an empty text could be found in any host.
    // The setting is made on the header itself and outlasts this call.
    if (!dropbox.isEmpty() && host.containsNoCase(dropbox)) header.setAllowEncoding(false);
    header.m_allowHeaderFolding = false;  // HTTP has done away with it (RFC 9112, 5.2), and servers refuse it
    header.getMimeHeaderHttp2(out, 0, skips, log);
}

}  // namespace quarvel
