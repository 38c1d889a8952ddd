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

bool isForm(const MimeHeader& header) {
    StringBuffer type;
    header.getMimeFieldUtf8("Content-Type", type);
    return type.containsNoCase("application/x-www-form-urlencoded");
}

void encodePath(const RestHead& head, RestService::Path form, StringBuffer& out, LogBase& log) {
    StringBuffer path(head.target), query;
    if (form == RestService::Path::noBlanks && path.containsChar(' ')) {
        log.LogInfo("Replacing SPACE chars in URI path with %20");
        path.replaceAllOccurrences(" ", "%20");
    } else if (form == RestService::Path::encoded) {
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
    if (!debugMode || connection()) return to;
    to.port = 443;
    serviceHost(ServiceHost::restDebugHost, to.host);
    return to;
}

bool RestExchange::setHostHeader(LogBase& log) {
    StringBuffer host;
    if (request.header.getMimeFieldUtf8("Host", host) && !host.isEmpty()) return true;
    const RestEndpoint to = destination();
    const bool isIpv6 = to.host.containsChar(':') && !to.host.beginsWith("[");
    host.append3(isIpv6 ? "[" : "", to.host, isIpv6 ? "]" : "");
    if (to.port != 80 && to.port != 443 && to.port != 0) host.append2(":", std::to_string(to.port));
    if (host.isEmpty()) {
        log.LogError("No value for Host header...");
        return fail(log, "Unable to set Host header.");
    }
    request.header.removeMimeField("Host", true);
    request.header.addMimeField("Host", host, true, log);
    log.LogInfo("Updated Host header to last connected host");
    log.LogDataSb("Host", host);
    return true;
}

bool RestExchange::makeStartLine(const RestHead& head, const RestService& service, StringBuffer& out,
                                 LogBase& log) const {
    LogContextExitor context(log, "constructStartLine");
    StringBuffer host;
    request.header.getMimeFieldUtf8("Host", host);
    out.append2(head.verb, " ");
    if (endpoint().viaHttpProxy && !head.tls && !debugMode)
        out.append3("http://", host, head.target.beginsWith("/") ? "" : "/");
    encodePath(head, service.path, out, log);
    if (!HttpRequestBuilder::isOneLine(out, "startLine", log)) return false;
    return out.append(" HTTP/1.1\r\n");
}

bool RestExchange::makeHead(RestHead& head, const RestContent& content, const RestService& service, StringBuffer& out,
                            const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendReqHeader");
    MimeHeader& header = request.header;
    MimeHeader::SkippedFields skips = rulesOf(content.form).skips;
    const bool isEmptyPost =
        content.form == RestForm::none && (head.verb.view() == "POST" || head.verb.view() == "PUT");
    if (isEmptyPost) header.replaceMimeFieldUtf8("Content-Length", "0", log);
    skips.contentLength &= !isEmptyPost;
    skips.contentTransferEncoding |=
        content.isJoinedMultipart || (content.form == RestForm::bytes && service.signsBody);

    // What signers don't see they cannot sign: a type that doesn't go out is away meanwhile.
    StringBuffer type;
    const bool hidesType = content.form == RestForm::none && service.signsBody;
    if (hidesType) {
        header.getMimeFieldUtf8("Content-Type", type);
        header.removeMimeField("Content-Type", true);
    }
    head.skips = skips;
    head.target.setString(head.path);
    if (!isForm(header)) appendQueryParamsToPath(request.queryParams, head.target);
    StringBuffer startLine, fields;
    bool isReady = makeStartLine(head, service, startLine, log);
    if (isReady)
        m_sent.change([&](Sent& sent) {
            sent.startLine = startLine;
            sent.header.clear();
        });
    isReady = isReady && (!signer || signer->signHeader(head, log));
    if (isReady) {
        StringBuffer host, dropbox;
        header.getMimeFieldUtf8("Host", host);
        serviceHost(ServiceHost::dropboxLabel, dropbox);
        if (!dropbox.isEmpty() && host.containsNoCase(dropbox)) header.setAllowEncoding(false);
        header.m_allowHeaderFolding = allowHeaderFolding;
        header.getMimeHeaderHttp2(fields, 0, skips, log);
        m_sent.change([&](Sent& sent) { sent.header = fields; });
    }
    if (!type.isEmpty()) header.appendMimeField("Content-Type", type, log);
    if (!isReady) return false;

    if (io.monitor() && (!m_isFull || percentDoneOnSend) && content.form != RestForm::streamInChunks)
        io.monitor()->progressReset(int64_t(startLine.getSize() + fields.getSize() + 2 + head.bodyLength));
    startLine.append2(fields, "\r\n");
    if (log.isVerbose() && !isConfidential) logHttpHeader("requestHeader", startLine, log);
    if (log.isVerbose() && !content.transcript.isEmpty()) {
        const std::string all = std::string(startLine.view()) + std::string(content.transcript.view());
        logHttpHeader("httpRequest", all, log);
    }
    out.takeSb(startLine);
    return true;
}

}  // namespace quarvel
