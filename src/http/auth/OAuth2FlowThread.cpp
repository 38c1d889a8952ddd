#include <algorithm>

#include "core/ProgressMonitor.h"
#include "http/auth/OAuth2Flow.h"
#include "http/engine/HeaderLog.h"

// What the thread of a flow does: it waits for the browser, reads what it brings, and gets the tokens.

namespace quarvel {

namespace {

constexpr uint32_t acceptMs = 500, heartbeatMs = 100;

// The numbers by which sockets tell why they failed
int reasonOf(const SocketFindings& found) {
    if (found.timedOut) return 5;
    if (found.aborted) return 6;
    if (found.errorClass == SocketErrorClass::reset) return 7;
    if (found.errorClass == SocketErrorClass::aborted) return 8;
    return found.fatal ? 9 : found.closed ? 10 : 3;
}

// A start line or a form as the debug file may show it: codes and tokens open doors.
std::string withoutSecrets(std::string_view text) {
    std::string shown;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of("?& "), text.size());
        const std::string_view part = text.substr(0, end);
        const size_t equals = std::min(part.find('='), part.size());
        const StringBuffer name(part.substr(0, equals));
        const bool isSecret = equals < part.size() && (name.containsNoCase("code") || name.containsNoCase("token"));
        shown += isSecret ? part.substr(0, equals + 1) : part;
        if (isSecret) shown += "***";
        shown += text.substr(end, 1);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return shown;
}

// A small icon of nothing, for browsers that want one: headers, then zeros.
std::string makeIcon() {
    constexpr uint8_t headers[62] = {0,  0, 1, 0,  1,  0, 16, 16, 16, 0, 1, 0, 4, 0, 0x28,
                                     1,  0, 0, 22, 0,  0, 0,  // one image
                                     40, 0, 0, 0,  16, 0, 0,  0,  32, 0, 0, 0, 1, 0, 4};
    DataBuffer icon(headers);
    icon.appendCharN(0, 318 - sizeof headers);
    StringBuffer text;
    icon.encodeDB("base64", text);
    std::string lines;
    for (size_t at = 0; at < text.getSize(); at += 76) {
        if (at) lines += "\r\n";
        lines += text.view().substr(at, 76);
    }
    return lines;
}

constexpr const char* defaultAllowPage = "You are signed in. You can close this window.";
constexpr const char* defaultDenyPage = "You are not signed in. You can close this window.";

}  // namespace

// Stops every wait of the thread when the program has cancelled the flow, or has forgotten it.
class OAuth2Flow::Watch final : public ProgressEvent {
public:
    explicit Watch(const OAuth2Flow& flow) : m_flow(flow) {}
    void AbortCheck(bool& abort) override { abort = m_flow.m_cancelled || m_flow.isForgotten(); }

private:
    const OAuth2Flow& m_flow;
};

// The browser's connection. It may send anything, but not endlessly.
class OAuth2Flow::Browser {
public:
    Browser(Ref<Socket2> connection, const SocketParams& io) : m_connection(std::move(connection)), m_io(io) {}
    ~Browser() { m_connection->sockCloseNoLog(Socket2::Closing::quick, 100); }

    // Up to and with the line end
    bool readLine(std::string& out) { return readUntil("\r\n", 0, out); }
    // The rest of the header, which may be the empty line alone
    bool readHeader(std::string& out) {
        return m_received.text().starts_with("\r\n") ? take(2, out) : readUntil("\r\n\r\n", m_lineSize, out);
    }
    bool readBytes(size_t count, std::string& out) {
        while (m_received.getSize() < count)
            if (!receive()) return false;
        return take(count, out);
    }
    bool send(const std::string& text) { return m_connection->sendFewBytes(text, 0, m_io, m_log); }
    bool sentTooMuch() const { return m_sentTooMuch; }

private:
    bool readUntil(std::string_view marker, size_t before, std::string& out) {
        constexpr size_t most = 65536;
        for (size_t at; (at = m_received.text().find(marker)) == std::string_view::npos;) {
            m_sentTooMuch = m_received.getSize() + before > most;
            if (m_sentTooMuch || !receive()) return false;
        }
        return take(m_received.text().find(marker) + marker.size(), out);
    }
    bool receive() { return m_connection->receiveBytes(4096, m_received, 0, m_io, m_log); }
    bool take(size_t count, std::string& out) {
        out = m_received.text().substr(0, count);
        m_received.removeHead(count);
        m_lineSize = count;
        return true;
    }

    const Ref<Socket2> m_connection;
    const SocketParams& m_io;
    LogNull m_log;
    DataBuffer m_received;
    size_t m_lineSize = 0;
    bool m_sentTooMuch = false;
};

void OAuth2Flow::listenForRedirect() {
    m_log.DebugLogLine(
        ".. start of the OAuth2 background thread to wait for the redirect request from the browser on this localhost "
        "..");
    Watch watch(*this);
    ProgressMonitor monitor(&watch, heartbeatMs, 100, 0);
    SocketParams io(&monitor);
    io.logTimeouts = false;
    if (Ref<Socket2> connection = accept(io)) {
        m_log.DebugLogLine(".. received the connection from the localhost browser ..");
        m_state = exchanging;
        StringBuffer code;
        code.setSecure(true);
        if (serve(std::move(connection), code, io)) exchangeCode(code, io);
    }
    m_listener->sockCloseNoLog(Socket2::Closing::quick, 10);
    m_log.DebugLogLine(
        ".. exiting the OAuth2 background thread that waits for the redirect request from the browser on this "
        "localhost ..");
}

Ref<Socket2> OAuth2Flow::accept(const SocketParams& io) {
    LogNull quiet;
    for (;;) {
        io.initFlags();
        Ref<Socket2> connection = m_listener->acceptNextConnectionHB(false, m_listening, acceptMs, io, quiet);
        const bool mayGoOn = !m_cancelled && !isForgotten();
        if (connection && mayGoOn) {
            // One browser is enough.
            m_listener->sockCloseNoLog(Socket2::Closing::quick, 100);
            return connection;
        }
        if (mayGoOn && io.found.timedOut) continue;
        fail("Socket accept failed, reason = ", reasonOf(io.found));
        return {};
    }
}

// Reads the redirect and answers it. True with a code that the provider sent for this flow.
bool OAuth2Flow::serve(Ref<Socket2> connection, StringBuffer& code, const SocketParams& io) {
    Browser browser(std::move(connection), io);
    const auto failWith = [&](const char* reason) {
        if (browser.sentTooMuch())
            fail("The browser's request is too long.");
        else
            fail(reason, reasonOf(io.found));
        return false;
    };
    const auto answer = [&](const char* tag, const std::string& fields, std::string_view body) {
        m_log.DebugLogData(tag, fields);
        return browser.send("HTTP/1.1 200 OK\r\n" + fields + "Content-Length: " + std::to_string(body.size()) +
                            "\r\n\r\n" + std::string(body));
    };
    std::string startLine, header;
    for (;;) {
        if (!browser.readLine(startLine)) return failWith("Socket read start line failed, reason = ");
        m_log.DebugLogData("receivedStartLine", withoutSecrets(startLine));
        if (!browser.readHeader(header)) return failWith("Socket read request header failed, reason = ");
        logHttpHeader("receivedRequestHeader", withoutSecrets(header), m_log);
        if (!startLine.starts_with("GET /favicon.ico")) break;
        m_log.DebugLogLine(
            "Received a GET /favicon.ico, will respond with 200 response and will read the next incoming request..");
        if (!answer("sendingFavIconResponse",
                    "Content-Type: image/x-icon\r\nConnection: Keep-Alive\r\nContent-Transfer-Encoding: base64\r\n",
                    makeIcon()))
            return failWith("Socket send response header failed, reason = ");
    }

    std::string query;
    if (startLine.starts_with("POST")) {
        if (!readForm(browser, header, query)) return failWith("Socket read request body failed, reason = ");
    } else if (const size_t mark = startLine.find('?'); mark != startLine.npos) {
        query = startLine.substr(mark + 1, startLine.find_first_of(" #\r", mark) - mark - 1);
    }
    const bool isOurs = readRedirect(query, code);
    const bool hasCode = !code.isEmpty();
    const StringBuffer& page = hasCode && isOurs ? m_settings.redirectAllowHtml : m_settings.redirectDenyHtml;
    const std::string_view plain = hasCode && isOurs ? defaultAllowPage : defaultDenyPage;
    if (!answer("sendingResponseHeader", "Content-Type: text/html\r\nConnection: close\r\n",
                page.isEmpty() ? plain : page.view()))
        return failWith("Socket send response header failed, reason = ");
    if (!hasCode) {
        m_log.DebugLogLine(".. the user denied authorization ..");
        m_state = denied;
        return false;
    }
    if (!isOurs) fail("The redirect's state does not match.");
    return isOurs;
}

// A provider may let the browser post its answer. Without a length in reason there is none.
bool OAuth2Flow::readForm(Browser& browser, const std::string& header, std::string& form) {
    constexpr size_t longest = 19999;
    const std::string fields = "\n" + header;
    const std::string_view name = "\ncontent-length:";
    const auto found = std::search(fields.begin(), fields.end(), name.begin(), name.end(),
                                   [](char a, char b) { return a == b || (a | 0x20) == b; });
    if (found == fields.end()) {
        m_log.DebugLogLine("No Content-Length header found.");
        return true;
    }
    const size_t length = size_t(std::strtoul(&*found + name.size(), nullptr, 10));
    m_log.DebugLogData("ContentLength", std::to_string(length));
    if (length == 0 || length > longest) return true;
    if (!browser.readBytes(length, form)) return false;
    m_log.DebugLogData("request_body", withoutSecrets(form));
    return true;
}

// Whether the answer belongs to this flow: anybody could send the browser here with a code of his own.
bool OAuth2Flow::readRedirect(const std::string& query, StringBuffer& code) {
    _qvParamSet params;
    params.addQueryParams(query, false);
    m_findings.change([&](auto& findings) { findings.redirectParams = std::move(params); });
    XString value, state;
    value.setSecure(true);
    getRedirectParam("code", value);
    getRedirectParam("state", state);
    code = value.getUtf8Sb();
    if (code.isEmpty()) m_log.DebugLogLine(".. did not find the \"code\" query parameter in the Start Line ..");
    return state.getUtf8Sb().equals(m_stateValue);
}

void OAuth2Flow::exchangeCode(const StringBuffer& code, const SocketParams& io) {
    m_log.DebugLogLine(".. the user granted authorization, exchanging the \"code\" for an access token ..");
    OAuth2Grant grant;
    grant.code = code;
    grant.redirectUri = m_redirectUri;
    grant.codeVerifier = m_codeVerifier;
    OAuth2Tokens tokens;
    StringBuffer notes;
    const bool success = exchangeCodeForToken(m_settings, grant, tokens, notes, m_connect, io);
    m_findings.change([&](auto& findings) {
        findings.failureInfo = notes;
        findings.tokens = std::move(tokens);
        findings.hasTokens = true;
    });
    m_state = success ? succeeded : failed;  // last: who sees it reads the rest
}

}  // namespace quarvel
