// Makes the header of a request with a body, and decides what the body is.

#include <algorithm>

#include "core/LogBase.h"
#include "core/ProgressMonitor.h"
#include "header/Boundary.h"
#include "http/engine/HeaderLog.h"
#include "http/engine/HttpBody.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpRequestBuilder.h"
#include "http/engine/HttpRoute.h"
#include "io/FileSys.h"
#include "text/CharsetNames.h"

namespace quarvel {
namespace {

// Read in two places that must agree: prepareParams leaves the parameters out of the body, and
// generateRequestHeader puts them into the target.
bool sendsParamsInPath(const LogBase& log) { return log.options().contains("SendQueryParamsInPath"); }

// The boundary that a multipart type names, else the caller's, else a new one.
StringBuffer boundaryFor(const StringBuffer& contentType, const StringBuffer& preset) {
    // Types other than multipart get an empty boundary. For "multipart/mixed; boundary=abc" the
    // result is "abc", even if the caller has set another one.
    MimeHeader header;
    LogNull log;
    StringBuffer named;
    if (!contentType.beginsWithNoCase("multipart/")) return named;
    header.appendMimeField("Content-Type", contentType, log);
    if (header.getSubFieldUtf8("Content-Type", "boundary", named) && !named.isEmpty()) return named;
    if (!preset.isEmpty()) return preset;
    generateMimeBoundary(named);
    return named;
}

// Appends nothing and succeeds if there is no type. The check at the end covers all of the buffer,
// so it has to be empty on entry: an earlier line in it would make the call fail.
bool genContentTypeHdrLine(const _qvHttpRequest& request, const StringBuffer& type, const StringBuffer& boundary,
                           StringBuffer& out, LogBase& log) {
    if (type.isEmpty()) return true;
    out.append2("Content-Type: ", type);
    if (type.beginsWithNoCase("multipart/")) {
        // A boundary already in the type is kept, and boundaryFor returns that same one for the
        // body, so the two match.
        if (!type.containsNoCase("boundary=")) {
            const char* quote = log.hasOption("BoundaryQuotes") ? "\"" : "";
            out.append("; boundary=");
            out.append3(quote, boundary, quote);
        }
    } else if (request.sendCharset && !request.charset.isEmpty()) {
        out.append2("; charset=", request.charset);
    }
    return HttpRequestBuilder::isOneLine(out, "Content-Type", log) && out.appendCrlf();
}

// Needs at least one item, as a text type takes its body from the first and ignores the rest. With
// no type the parameters are encoded as a form.
void prepareParams(const _qvHttpRequest& request, HttpBody& body, LogBase& log) {
    StringBuffer text;
    if (request.contentType.beginsWith("text/"))
        appendInCharset(request.data.items.front().data.text(), request.charset, text);
    else if (request.contentType.isEmpty() || request.contentType.containsNoCase("urlencoded"))
        request.data.genUrlEncodedParams(request.charset, text);
    else
        request.data.genNameValueParams(request.charset, text);
    if (sendsParamsInPath(log)) text.clear();
    body.setParams(std::move(text));
}

// Chooses the body. One that can't be read fails the request: an empty one would empty the resource.
bool prepareBody(const _qvHttpRequest& request, const StringBuffer& type, const StringBuffer& boundary, HttpBody& body,
                 LogBase& log) {
    const auto& data = request.data;
    // The order decides when several sources are set: parts first, then the body in memory, then
    // the file, and plain parameters last. Items passed over here under a type that isn't
    // multipart are not lost, since generateRequestHeader puts them into the target.
    if (type.beginsWithNoCase("multipart/") && !data.items.empty()) {
        const bool isForm = type.containsNoCase("multipart/form-data");
        return body.setMultipart(data, isForm ? HttpBody::formData : HttpBody::multipart, boundary, request.charset,
                                 log);
    }
    if (!data.body.isEmpty()) {
        body.setMemory(data.body.bytes());
        return true;
    }
    if (!data.bodyFile.isEmpty()) return body.setFile(data, log);
    if (!data.items.empty()) prepareParams(request, body, log);
    return true;
}

void appendLength(uint64_t length, StringBuffer& out) {
    out.append("Content-Length: ");
    out.appendUInt64(length);
    out.appendCrlf();
}

}  // namespace

// Items alone make a body for a POST but not for a GET, while a body in memory counts with any
// verb.
bool _qvHttpRequest::hasMimeBody(LogBase& log) const {
    bool hasItems = !data.items.empty();
    // Their parameters go into the target.
    for (auto verb : {"GET", "HEAD", "DELETE"})
        if (m_verb.equalsNoCase(verb)) hasItems = false;
    if (!data.body.isEmpty() || hasItems) return true;
    if (data.bodyFile.isEmpty()) return false;
    LogContextExitor context(log, "hasMimeBody_fsize");
    bool ok = false;
    // A file whose size can't be read counts as a body, so that prepareBody gets to try it and can
    // fail the request. An empty file counts as none.
    return FileSys::fileSize64(data.bodyFile, ok, log) > 0 || !ok;
}

// Files travel in no other form.
StringBuffer _qvHttpRequest::getBodyType() const {
    // The type is chosen here only if the caller has set neither a type nor a body nor a file. One
    // item without strUtf8 is then enough to make the whole request a multipart form.
    const bool isFree = contentType.isEmpty() && data.body.isEmpty() && data.bodyFile.isEmpty();
    if (isFree && std::ranges::any_of(data.items, [](auto& item) { return !item.strUtf8; }))
        return StringBuffer("multipart/form-data");
    return contentType;
}

// Fills the start line, the target, the header fields and the body separately. With authOnly the
// body is neither prepared nor given a type, while the parameters in the target stay the same.
bool _qvHttpRequest::generateRequestHeader(const HttpRoute& route, bool authOnly, TextView authorization,
                                           RenderedRequest& out, const HttpControl& options, ProgressMonitor* monitor,
                                           LogBase& log) const {
    LogContextExitor context(log, "generateRequestHeader");
    out = RenderedRequest();
    const bool hasBody = hasMimeBody(log);
    const StringBuffer bodyType = getBodyType();

    // Parameters that are not the body go into the target.
    StringBuffer query;
    const bool areParts = hasBody && bodyType.beginsWithNoCase("multipart/");
    // A GET with a=1 has no body, so a=1 goes into the target; a POST with only a=1 carries it in
    // the body. A POST with a body in memory or a file has no room for it there and sends it in
    // the target as well.
    const bool inTarget = !hasBody || !data.body.isEmpty() || !data.bodyFile.isEmpty() || sendsParamsInPath(log);
    if (!data.items.empty() && inTarget && !areParts)
        contentType.containsNoCase("namevalue") ? data.genNameValueParams(charset, query)
                                                : data.genUrlEncodedParams(charset, query);
    if (!HttpRequestBuilder::genStartLine(m_verb, httpVersion, route, m_path, query, out.requestTarget, out.startLine,
                                          options, log))
        return false;

    StringBuffer& text = out.header;
    if (host.isEmpty()) {
        HttpRequestBuilder::genHostHeader(route, text);
    } else {
        if (!HttpRequestBuilder::isOneLine(host, "Host", log)) return false;
        text.append3("Host: ", host, "\r\n");
    }

    StringBuffer cookies, type, length;
    HttpRequestBuilder::addCookies(route, m_path, cookies, options, monitor, log);
    const bool isHead = m_verb.equals("HEAD");
    if (!authOnly && (hasBody || contentTypeForced)) {
        // Made once and handed to both the type line and the body. Two calls could generate two
        // boundaries, and the receiver would not find the parts.
        const StringBuffer partBoundary = boundaryFor(bodyType, boundary);
        if (!genContentTypeHdrLine(*this, bodyType, partBoundary, type, log)) return false;
        // Has to come before the length is written, since that is the size of the body prepared
        // here.
        if (hasBody && !isHead && !prepareBody(*this, bodyType, partBoundary, out.body, log)) return false;
    }
    // Without a body these two say nothing of one.
    const bool tellsLength = !isHead && (!m_verb.equals("GET") || out.body.size);
    if (authOnly ? m_verb.equals("POST") || m_verb.equals("PUT") : tellsLength) appendLength(out.body.size, length);

    MimeHeader fields(header);
    fields.m_allowHeaderFolding = options.allowHeaderFolding;
    fields.getMimeHeaderHttp3(text, 0, cookies, type, length, false, log);
    // Signs the target exactly as genStartLine wrote it, so it can't be moved ahead of that call.
    if (!HttpRequestBuilder::addAuthorization(route, m_verb, out.requestTarget, authorization, this, text, options,
                                              monitor, log))
        return false;
    out.expectsContinue = header.fieldValueMatches("Expect", "*100-continue*", true);
    // Trimming first gives exactly one empty line at the end, however the last field ended. Two
    // would leave a stray line end in front of the body.
    text.trim();
    text.append("\r\n\r\n");
    if (log.isVerbose()) logHttpHeader("finalRequestHdr", text, log);
    return true;
}

// Gives only the stored fields and the Content-Type, without start line, Host, cookies or login.
// To show the same boundary that generateRequestHeader sends, it has to be set in the type or in
// the boundary field, since otherwise one is generated for this call.
void _qvHttpRequest::genHeaderSb(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "genHeaderSb");
    StringBuffer type;
    if (hasMimeBody(log) || contentTypeForced)
        genContentTypeHdrLine(*this, getBodyType(), boundaryFor(getBodyType(), boundary), type, log);
    MimeHeader fields(header);
    fields.getMimeHeaderHttp3(out, 0, {}, type, {}, false, log);
}

}  // namespace quarvel
