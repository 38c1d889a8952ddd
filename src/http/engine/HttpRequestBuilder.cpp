/*
 * Writes the lines of an HTTP/1 request header as text, appending to buffers that the caller owns
 * and keeping no state between calls. genStartLine has to come first: it refuses a host with a
 * line end before other lines use that host, and it yields the encoded target that
 * addAuthorization signs. Cookies can be gathered in a buffer of their own, to be placed among the
 * other fields. buildQuickRequest runs the whole sequence for a request without a body. After a
 * step has returned false, what was appended so far is not a complete header and must not be sent.
 */
#include "http/engine/HttpRequestBuilder.h"

#include "core/LogBase.h"
#include "core/ProgressMonitor.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpRequestModel.h"
#include "http/engine/HttpRoute.h"
#include "text/CharsetNames.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

// Turns blanks, control characters and DEL into percent codes, so "a b" becomes "a%20b". Percent
// signs stay as they are, which lets this run over text that is already encoded. Text with nothing
// to replace is left untouched without building a copy.
void encodeBlanksAndControls(StringBuffer& text) {
    if (text.view().find_first_of(' ') == std::string_view::npos && !text.containsCharInRange(0, 31) &&
        !text.containsChar(127))
        return;
    StringBuffer out;
    for (char c : text.view()) {
        // Without the cast, bytes from 128 up would be negative where char is signed, and UTF-8
        // text would be encoded here as if it were control characters.
        if (uint8_t(c) > 32 && c != 127) {
            out.appendChar(uint8_t(c));
        } else {
            out.appendChar('%');
            out.appendHexBytes(&c, 1, false);
        }
    }
    text.takeSb(out);
}

// Encodes the path, its ";" parameters and its query each by different rules, and puts the
// separators back unencoded. For "/a b;v=1;w=2?x=1" the pieces are "/a b", "v=1", "w=2" and "x=1".
// Strict encoding doesn't split off parameters: all that stands before the "?" is encoded as one
// piece.
void encodePath(TextView path, const HttpControl& options, StringBuffer& out) {
    const bool strict = options.strictPathEncoding;
    const size_t question = path.view().find('?');
    const std::string_view before = path.view().substr(0, question);
    // What stands behind a ";" are parameters of the path, as a session's: they keep their "=".
    const size_t parameters = strict ? before.size() : std::min(before.find(';'), before.size());
    StringBuffer start(before.substr(0, parameters));
    strict || question != std::string_view::npos ? start.percentEncodeUrl() : start.percentEncodeUrlPath();
    out.append(start);
    // Each round starts on a ";" and ends on the next one or at the end of the path. A path that
    // ends in ";" gives an empty last parameter, so its ";" is kept.
    for (size_t at = parameters; at < before.size();) {
        const size_t end = std::min(before.find(';', at + 1), before.size());
        StringBuffer parameter(before.substr(at + 1, end - at - 1));
        parameter.percentEncodeUrlPath();
        out.append2(";", parameter);
        at = end;
    }
    if (question == std::string_view::npos) return;
    StringBuffer query(path.view().substr(question + 1));
    // Blanks have to be replaced before a plus is turned into a blank. The other way round, a plus
    // would end up as "%20" too.
    query.replaceAllOccurrences(" ", "%20");
    if (options.keepsPlus && !strict) query.replaceChar('+', ' ');  // which comes out as "+"
    strict ? query.percentEncodeQuery() : query.percentEncodeFormQuery();
    // An empty query still gets its "?", so "/a?" stays distinct from "/a".
    out.append2("?", query);
}

// Adds the parameters of a query to those that OAuth signs. The log gets their names but not their
// values, and parameters without a name are left out.
void addQueryParams(TextView query, std::vector<StringPair>& params, LogBase& log) {
    _qvParamSet parsed;
    parsed.addQueryParams(query, false);
    for (auto& param : parsed) {
        if (param.getKeySb().isEmpty()) continue;
        log.LogDataSb("paramName", param.getKeySb());
        params.push_back(param);
    }
}

}  // namespace

// The length of 3 is needed to search for the NUL as well: made from the bare literal, the view
// would end before it. On a match only the name of the field is logged, not its text.
bool HttpRequestBuilder::isOneLine(TextView text, const char* what, LogBase& log) {
    if (text.view().find_first_of(std::string_view("\r\n\0", 3)) == std::string_view::npos) return true;
    log.LogData("field", what);
    return fail(log, "Refused to send a line end inside a header line.");
}

// The checks come before anything is appended, so a refused request leaves target and line as they
// were. The path needs no such check, since its line ends come out as percent codes.
bool HttpRequestBuilder::genStartLine(TextView verb, TextView httpVersion, const HttpRoute& route, TextView path,
                                      TextView extraQuery, StringBuffer& target, StringBuffer& line,
                                      const HttpControl& options, LogBase& log) {
    LogContextExitor context(log, "genStartLine");
    if (!isOneLine(verb, "verb", log) || !isOneLine(httpVersion, "version", log) || !isOneLine(route.host, "host", log))
        return false;
    StringBuffer built;
    // The site is written directly in front of the path for a proxy, so a path such as "a/b" needs
    // a slash or it would run into the host name.
    if (route.asksProxy() && !path.empty() && !path.view().starts_with('/')) built.appendChar('/');
    encodePath(path.empty() ? "/" : path, options, built);
    // The extra query arrives encoded by the caller and doesn't pass through encodePath. "/a?x=1"
    // with "y=2" becomes "/a?x=1&y=2", and "/a" with "y=2" becomes "/a?y=2".
    if (!extraQuery.empty()) {
        if (log.isVerbose()) log.LogInfo("Adding params to the start line...");
        built.append2(built.containsChar('?') ? "&" : "?", extraQuery);
    }
    // Has to follow the joining, so that the extra query is covered too: a blank left in it would
    // end the target early, and a line end would end the start line.
    encodeBlanksAndControls(built);
    // The target is taken before the site is added, so it's the same with and without a proxy.
    target.append(built);
    StringBuffer start;
    start.append2(verb, " ");
    if (route.asksProxy()) route.appendSite(start);
    start.append3(built, " HTTP/", httpVersion);
    log.LogData("startLine", QuarvelUrl::forLog(start));
    return line.append2(start, "\r\n");
}

// Makes no check of its own and counts on genStartLine having refused a host with a line end.
void HttpRequestBuilder::genHostHeader(const HttpRoute& route, StringBuffer& out) {
    out.append("Host: ");
    route.appendHost(out);
    out.appendCrlf();
}

// Adds at most one Cookie line, made by the jar from the host, the path and whether the connection
// uses TLS. Without a cookie directory, or with sending switched off, nothing is looked up.
void HttpRequestBuilder::addCookies(const HttpRoute& route, TextView path, StringBuffer& out,
                                    const HttpControl& options, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "addCookies");
    if (options.cookieDir.isEmpty() || !options.sendCookies) {
        if (log.isVerbose()) log.LogInfo("Not auto-adding cookies.");
        return;
    }
    log.LogInfo("Auto-adding any accumulated cookies.");
    log.LogDataSb("CookieDir", options.cookieDir);
    log.LogDataSb("CookieDomain", route.host);
    auto jar = CookieMgr::loadCookieJar(options.cookieDir, options.memoryCookies.get(), route.host, path, log);
    if (!jar) {
        log.LogInfo("No cookie jar found.");
        return;
    }
    StringBuffer value;
    jar->getCookieHeaderValue(route.host, route.tls, path, value);
    value.trim();
    // A cookie value with a line end doesn't fail the request, which simply goes out without a
    // Cookie line.
    if (value.isEmpty() || !isOneLine(value, "cookie", log)) return;
    if (monitor) monitor->progressInfo("CookieToSend", value.getString());
    out.append3("Cookie: ", value, "\r\n");
}

bool HttpRequestBuilder::addAuthorization(const HttpRoute& route, TextView verb, TextView target, TextView answer,
                                          const _qvHttpRequest* request, StringBuffer& out, const HttpControl& options,
                                          ProgressMonitor* monitor, LogBase& log) {
    // With a request its own header decides. Without one, as from buildQuickRequest, the default
    // headers are what is sent, so they are searched instead.
    const bool isSet =
        request ? request->header.hasField("Authorization") : options.defaultHeaders.hasField("Authorization");
    if (!answer.empty()) {
        if (log.isVerbose()) log.LogInfo("addingAuthorization");
        out.append3("Authorization: ", answer, "\r\n");
    } else if (isSet) {
        // The application's own goes out with the other fields.
    } else if (!options.authToken.isEmpty()) {
        if (!isOneLine(options.authToken, "token", log)) return false;
        out.append3("Authorization: Bearer ", options.authToken, "\r\n");
    } else if (options.authMethod.equals("oauth1")) {
        // The signature has to cover the URL as sent, so it's put together from the site and the
        // encoded target, not from the path the caller gave.
        StringBuffer url, value;
        route.appendSite(url);
        if (!target.view().starts_with('/')) url.appendChar('/');
        url.append(target);
        if (!addOAuth1Header(url, verb, request, value, options, log)) return false;
        out.append3("Authorization: ", value, "\r\n");
    } else {
        addBasicAuthHeader(route, out, options, monitor, log);
    }
    // Reached by each of the branches above unless one has failed, because logging in to the proxy
    // is independent of logging in to the server.
    addBasicProxyAuthHeader(route, out, monitor, log);
    return true;
}

void HttpRequestBuilder::addBasicAuthHeader(const HttpRoute& route, StringBuffer& out, const HttpControl& options,
                                            ProgressMonitor* monitor, LogBase& log) {
    if (options.login.isEmpty() || !options.loginIsFor(route.host)) return;
    // Basic only encodes the password and doesn't encrypt it. With no method chosen, the login is
    // therefore sent over TLS only; over a plain connection "basic" has to be asked for by name.
    if (!options.authMethod.equals("basic") && !(options.authMethod.isEmpty() && route.tls)) return;
    XString password;
    options.getPassword(password, log);
    log.LogInfo("Adding Basic Authentication Header");
    log.LogDataX("login", options.login);
    if (password.isEmpty()) log.LogInfo("Warning: password is empty.");
    if (monitor) monitor->progressInfo("HttpAuth", "Adding Basic Authentication Header");
    StringBuffer value;
    basicAuthorization(options.login, password, value);
    out.append3("Authorization: ", value, "\r\n");
}

void HttpRequestBuilder::addBasicProxyAuthHeader(const HttpRoute& route, StringBuffer& out, ProgressMonitor* monitor,
                                                 LogBase& log) {
    // The route holds the finished value, so nothing is encoded here. Only the login name is
    // logged.
    if (route.proxyAuthorization.isEmpty()) return;
    log.LogInfo("Adding Basic Proxy Authentication Header");
    log.LogDataSb("proxyLogin", route.proxyLogin);
    if (monitor) monitor->progressInfo("HttpAuth", "Adding Proxy Authentication Header");
    out.append3("Proxy-Authorization: ", route.proxyAuthorization, "\r\n");
}

bool HttpRequestBuilder::addOAuth1Header(TextView url, TextView verb, const _qvHttpRequest* request, StringBuffer& out,
                                         const HttpControl& options, LogBase& log) {
    LogContextExitor context(log, "addOAuth1Header");
    // Works on a copy, so the timestamp, nonce and signature of one request don't stay in the
    // options for the next.
    OAuth1Params oauth = options.oauth1;
    if (!oauth.genTimestamp() || !oauth.genNonce(20, log)) return false;
    for (auto [tag, value] : {std::pair{"oauth_timestamp", &oauth.timestamp},
                              {"oauth_nonce", &oauth.nonce},
                              {"consumerKey", &oauth.consumerKey},
                              {"realm", &oauth.realm},
                              {"oauth_verifier", &oauth.verifier}})
        if (!value->isEmpty()) log.LogDataSb(tag, *value);
    if (oauth.callback.isEmpty()) oauth.callback.setString("oob");
    if (oauth.signatureMethod.isEmpty()) oauth.signatureMethod.setString("HMAC-SHA1");
    log.LogData("fullUrl", QuarvelUrl::forLog(url));
    // The callback matters only while there is no token yet. Clearing it keeps it out of both the
    // signature and the header, and this must come after the default "oob" is set.
    if (!oauth.token.isEmpty()) oauth.callback.clear();

    std::vector<StringPair> params;
    UrlObject parts;
    QuarvelUrl::crackUrl(url, parts);
    {
        LogContextExitor query(log, "uriQueryParams");
        addQueryParams(parts.query, params, log);
    }
    // Form fields are signed along with the query, while bodies of other types are not. Without a
    // request only the query and OAuth's own parameters count.
    if (request && request->contentType.equalsNoCase("application/x-www-form-urlencoded")) {
        LogContextExitor body(log, "entityBodyParams");
        if (request->data.items.empty()) log.LogInfo("No HTTP request entity-body params...");
        for (auto& item : request->data.items) {
            if (item.name.isEmpty()) continue;
            log.LogDataX("paramName", item.name);
            params.emplace_back(item.name, item.data.text());
        }
    } else if (request) {
        log.LogInfo("Request is not application/x-www-form-urlencoded");
    }
    // Holds pointers, so the two loops over it see the fields as they are at that moment. The
    // first skips the signature, which has just been cleared and can't sign itself; the second
    // runs after signing and writes it out.
    const std::pair<const char*, const StringBuffer*> own[] = {{"oauth_callback", &oauth.callback},
                                                               {"oauth_consumer_key", &oauth.consumerKey},
                                                               {"oauth_nonce", &oauth.nonce},
                                                               {"oauth_signature", &oauth.signature},
                                                               {"oauth_signature_method", &oauth.signatureMethod},
                                                               {"oauth_timestamp", &oauth.timestamp},
                                                               {"oauth_token", &oauth.token},
                                                               {"oauth_verifier", &oauth.verifier}};
    oauth.signature.clear();
    for (auto [name, value] : own)
        if (!value->isEmpty()) params.emplace_back(name, *value);
    params.emplace_back("oauth_version", "1.0");
    // Has to come after the last parameter is added, since the server sorts the same full set to
    // check the signature.
    OAuth1Params::encodeAndSort(params);

    StringBuffer normalized;
    OAuth1Params::joinParams(params, normalized);
    oauth.method.setString(verb);
    if (!QuarvelUrl::oauthBaseUrl(url, oauth.url)) return fail(log, "Failed to get base string URI");
    oauth.makeBaseString(normalized, log);
    if (!oauth.signBaseString("RSA-SHA1", log)) return false;

    out.append("OAuth ");
    // Skips empty values and ends each entry with a comma, which is why oauth_version, always
    // present, is written last without one. The realm is sent but isn't in the signed list, as
    // OAuth 1.0a requires.
    const auto add = [&](TextView name, const StringBuffer& value) {
        if (value.isEmpty()) return;
        out.append2(name, "=\"");
        ContentCoding::urlEncodeRfc3986(value.getString(), value.getSize(), out);
        out.append("\", ");
    };
    add("realm", oauth.realm);
    for (auto [name, value] : own) add(name, *value);
    return out.append("oauth_version=\"1.0\"");
}

bool HttpRequestBuilder::buildQuickRequest(const HttpRoute& route, TextView verb, const UrlObject& url, TextView answer,
                                           const Validators* validators, StringBuffer& target, StringBuffer& out,
                                           const HttpControl& options, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "buildQuickRequest");
    StringBuffer path, cookies;
    target.clear();
    out.clear();
    url.getPathWithQuery(path);
    if (!genStartLine(verb, "1.1", route, path, {}, target, out, options, log)) return false;
    if (options.addHostHeader) genHostHeader(route, out);
    addCookies(route, url.path, cookies, options, monitor, log);

    // A copy, since fields may be removed from it for this request only. When resuming, a default
    // Range has to go because the line written below takes its place.
    MimeHeader fields(options.defaultHeaders);
    fields.m_allowHeaderFolding = options.allowHeaderFolding;
    // What is sent compressed can't be joined to what is there.
    if (options.resumePoint)
        for (auto name : {"Accept-Encoding", "Range"}) fields.removeMimeField(name, true);
    fields.getMimeHeaderHttp1(verb, cookies, out, codepage::utf8, {.gzip = options.allowGzip && !options.resumePoint},
                              log);

    // The ETag is preferred, and the date is sent only if there is none.
    if (validators && !validators->etag.isEmpty()) {
        if (!isOneLine(validators->etag, "ETag", log)) return false;
        out.append3("If-None-Match: ", validators->etag, "\r\n");
    } else if (validators && !validators->modifiedSince.isEmpty()) {
        out.append3("If-Modified-Since: ", validators->modifiedSince, "\r\n");
    }
    // A resume point of 500 gives "bytes=500-", which asks for all from the 501st byte on. Zero
    // means a full download and adds no line.
    if (options.resumePoint) {
        out.append("Range: bytes=");
        out.appendUInt64(options.resumePoint);
        out.append("-\r\n");
    }
    // The final line end makes the empty line that closes the header, so nothing may be appended
    // after it.
    return addAuthorization(route, verb, target, answer, nullptr, out, options, monitor, log) && out.appendCrlf();
}

}  // namespace quarvel
