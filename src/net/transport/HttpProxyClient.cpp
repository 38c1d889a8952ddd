#include "net/transport/HttpProxyClient.h"

#include <algorithm>

#include "core/AccountingPause.h"
#include "core/Ascii.h"
#include "net/logins/NtlmLogin.h"
#include "net/transport/CarrierReading.h"
#include "net/transport/SocketErrors.h"

namespace quarvel {

namespace {

constexpr uint64_t longestBody = 1 << 20;

// What the proxy answered to a CONNECT.
struct Reply {
    StringBuffer header;
    int status = 0;

    bool isSuccess() const { return status >= 200 && status < 300; }
    bool mentions(const char* text) const { return header.view().find(text) != std::string_view::npos; }
    // Some proxies log a machine in, not a connection: after that they want a plain CONNECT.
    bool isOfMachineLogin() const {
        return mentions("WinGate Engine") || mentions("ISA Server requires authorization");
    }
    // The values of all fields of that name
    std::vector<std::string> fields(std::string_view name) const {
        std::vector<std::string> values;
        for (std::string_view rest = header.view(); !rest.empty();) {
            const size_t end = std::min(rest.find('\n'), rest.size());
            const std::string_view line = rest.substr(0, end);
            if (line.size() > name.size() && line[name.size()] == ':' &&
                equalIgnoringCase(line.substr(0, name.size()), name)) {
                StringBuffer value(line.substr(name.size() + 1));
                value.trim();
                values.emplace_back(value.view());
            }
            rest.remove_prefix(std::min(end + 1, rest.size()));
        }
        return values;
    }
    // The rest of the challenge of this scheme; none has no data
    TextView challenge(std::string_view scheme) {
        for (const std::string& value : fields("Proxy-Authenticate")) {
            const size_t end = std::min(value.find(' '), value.size());
            if (!equalIgnoringCase(std::string_view(value).substr(0, end), scheme)) continue;
            m_challenge.setString(std::string_view(value).substr(end));
            m_challenge.trim();
            return m_challenge;
        }
        return nullptr;
    }

private:
    StringBuffer m_challenge;
};

// A header for the log, without what would open the proxy to its reader.
StringBuffer masked(TextView header, const char* field) {
    StringBuffer out;
    for (std::string_view rest = header; !rest.empty();) {
        const size_t end = std::min(rest.find('\n'), rest.size());
        const std::string_view line = rest.substr(0, end), name(field);
        if (equalIgnoringCase(line.substr(0, name.size()), name))
            out.append2(line.substr(0, name.size()), " ****\r\n");
        else
            out.append2(line, "\n");
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    out.trim();
    return out;
}

class ProxyTunnel {
public:
    ProxyTunnel(QuarvelSocket& socket, const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io,
                LogBase& log)
        : m_socket(socket), m_settings(settings), m_timeoutMs(timeoutMs), m_io(io), m_log(log) {}

    bool open(TextView host, int port, bool tls);

private:
    bool openAuthorized(bool tls);
    bool connectToProxy();
    bool exchange(TextView authorization, Reply& reply);
    bool loginByNtlm(bool& ofMachine);
    void addBasic(StringBuffer& authorization) const;
    bool drainBody(const Reply& reply);
    bool drainChunks();
    bool receive(uint64_t count);

    QuarvelSocket& m_socket;
    const ConnectionSettings& m_settings;
    const uint32_t m_timeoutMs;
    const SocketParams& m_io;
    LogBase& m_log;

    StringBuffer m_target;  // the first line, and the fields that every request has
    StringBuffer m_proxyHost, m_method;
    int m_proxyPort = 80;
    uint64_t m_drained = 0;
};

bool ProxyTunnel::open(TextView host, int port, bool tls) {
    LogContextExitor context(m_log, "httpProxyConnect");
    m_io.initFlags();
    const auto& proxy = m_settings.httpProxy;
    m_proxyHost.setString(proxy.hostname);
    m_proxyPort = proxy.port;
    m_method.setString(proxy.authMethod);
    m_method.trim();
    m_log.LogDataSb("proxyHostname", m_proxyHost);
    m_log.LogDataLong("proxyPort", m_proxyPort);
    if (m_method.isEmpty())
        m_log.LogInfo("No proxy authentication method specified.");
    else
        m_log.LogDataSb("proxyAuthMethod", m_method);
    if (!proxy.username.isEmpty()) m_log.LogDataX("proxyUsername", proxy.username);
    if (m_proxyPort == 0 || m_proxyHost.isEmpty()) return fail(m_log, "No HTTP proxy hostname and/or port");

    StringBuffer name(host);
    if (name.containsCharInRange(0, ' ') || name.isEmpty()) return fail(m_log, "Invalid hostname for CONNECT.");
    if (name.containsChar(':') && !name.beginsWith("[")) {
        name.prepend("[");
        name.appendChar(']');
    }
    m_target.append3("CONNECT ", name, ":");
    m_target.appendInt(port);
    m_target.append(" HTTP/1.1\r\nConnection: Keep-Alive\r\nProxy-Connection: Keep-Alive\r\n");
    m_target.append3("Host: ", name, "\r\n");

    const AccountingPause uncounted(m_io.monitor());
    const bool opened = openAuthorized(tls);
    if (!opened) noteConnectFailure(m_io);
    m_log.LogInfo(opened ? "HTTP proxy connect success" : "HTTP proxy connect failed");
    return opened;
}

bool ProxyTunnel::openAuthorized(bool tls) {
    const bool ntlmOnly = m_method.equalsNoCase("ntlm");
    bool ofMachine = false, loggedIn = false;
    if (ntlmOnly && !m_settings.httpProxy.username.isEmpty()) {
        if (!loginByNtlm(ofMachine)) return false;
        if (!ofMachine || !tls) return true;
        loggedIn = true;
    }
    for (bool retried = false;; retried = true) {
        Reply reply;
        StringBuffer authorization;
        authorization.setSecure(true);
        if (!loggedIn && m_method.equalsNoCase("basic")) addBasic(authorization);
        if (!connectToProxy() || !exchange(authorization, reply)) return false;
        if (reply.isSuccess()) return true;
        m_io.found.connectFailed = true;
        m_io.found.connectFailReason = proxyRefused;
        if (reply.status != 407) {
            m_log.LogError("Non-success CONNECT response.");
            m_log.LogData("firstResponseLine", reply.header.view().substr(0, reply.header.view().find('\r')));
            return false;
        }
        m_log.LogInfo("Proxy authentication is required.");
        const bool offersBasic = !reply.challenge("Basic").isNone();
        if (offersBasic) m_log.LogInfo("The server supports the Basic proxy authentication method.");
        if (!reply.challenge("NTLM").isNone())
            m_log.LogInfo("The server supports the NTLM proxy authentication method.");
        if (offersBasic && !ntlmOnly) {
            if (retried) return false;
            m_method.setString("Basic");
            m_log.LogInfo("Re-sending with Basic Authorization header...");
            continue;
        }
        m_log.LogInfo("Re-trying with NTLM proxy authentication...");
        if (!loginByNtlm(ofMachine)) return false;
        if (!tls || retried || !(ofMachine || reply.isOfMachineLogin())) return true;
        loggedIn = true;
    }
}

bool ProxyTunnel::connectToProxy() {
    return m_socket.connectSocket(m_proxyHost, m_proxyPort, m_settings, m_io, m_log) ||
           fail(m_log, "Failed to connect to HTTP proxy server.");
}

void ProxyTunnel::addBasic(StringBuffer& authorization) const {
    const auto& proxy = m_settings.httpProxy;
    if (proxy.username.isEmpty()) return;
    StringBuffer login;
    login.setSecure(true);
    login.append3(proxy.username, ":", proxy.password);
    authorization.append("Basic ");
    authorization.appendBase64(login.getString(), login.getSize());
}

bool ProxyTunnel::exchange(TextView authorization, Reply& reply) {
    StringBuffer request(m_target);
    request.setSecure(true);
    if (!authorization.empty()) request.append3("Proxy-Authorization: ", authorization, "\r\n");
    m_log.LogDataSb("connectRequest", masked(request, "Proxy-Authorization:"));
    request.append("\r\n");
    if (!sendAll(m_socket, request, m_timeoutMs, m_io, m_log)) return fail(m_log, "Failed to send CONNECT request.");
    DataBuffer header;
    if (!receiveUntilEmptyLine(m_socket, header, m_timeoutMs, m_io, m_log)) {
        m_log.LogDataLong("numBytesReceived", int64_t(header.getSize()));
        return fail(m_log, "Failed to read CONNECT response.");
    }
    reply.header.setString(header.text());
    m_io.found.proxyReplyHeader = reply.header;
    m_log.LogDataSb("connectResponseHeader", masked(reply.header, "Proxy-Authenticate:"));
    // "HTTP/1.1 407 Proxy Authentication Required"
    const size_t blank = reply.header.view().find_first_of(" \n");
    if (reply.header.beginsWith("HTTP/") && reply.header.charAt(blank) == ' ')
        reply.status = StringBuffer(reply.header.view().substr(blank)).intValue();
    return true;
}

// The whole login is one connection; when the proxy agrees, it is the tunnel.
bool ProxyTunnel::loginByNtlm(bool& ofMachine) {
    LogContextExitor context(m_log, "proxyConnectNtlm");
    const auto& proxy = m_settings.httpProxy;
    NtlmLogin login(proxy.username, proxy.password, proxy.domain);
    StringBuffer hello("NTLM "), proof("NTLM ");
    proof.setSecure(true);
    Reply challenge, outcome;
    if (!connectToProxy() || !login.genType1Base64(hello, m_log)) return false;
    m_log.LogInfo("Sending CONNECT with NTLM Type1 message to proxy...");
    if (!exchange(hello, challenge)) return false;
    if (challenge.isSuccess()) return true;
    ofMachine = challenge.isOfMachineLogin();
    const TextView type2 = challenge.challenge("NTLM");
    if (type2.empty()) {
        m_io.found.connectFailed = true;
        m_io.found.connectFailReason = proxyRefused;
        return fail(m_log, "Error response from CONNECT request. (2)");
    }
    m_log.LogData("NtlmChallenge", type2);
    if (!login.genType3Base64(type2, proof, m_log)) return fail(m_log, "Failed to generate NTLM Type 3 message.");
    if (!drainBody(challenge)) return false;
    m_log.LogInfo("Sending CONNECT with NTLM Type3 message to proxy...");
    if (!exchange(proof, outcome)) return false;
    if (outcome.isSuccess()) return true;
    m_io.found.connectFailed = true;
    m_io.found.connectFailReason = proxyRefused;
    return false;
}

// Takes what stands between this answer and the next.
bool ProxyTunnel::drainBody(const Reply& reply) {
    for (const std::string& coding : reply.fields("Transfer-Encoding"))
        if (StringBuffer(coding).containsNoCase("chunked")) {
            m_log.LogInfo("Reading chunked HTTP proxy response...");
            return drainChunks() || fail(m_log, "Failed to read chunked response.");
        }
    const auto lengths = reply.fields("Content-Length");
    return lengths.empty() || receive(uint64_t(std::max<int64_t>(StringBuffer(lengths[0]).int64Value(), 0)));
}

bool ProxyTunnel::drainChunks() {
    for (;;) {
        DataBuffer line;
        if (!receiveLine(m_socket, line, m_timeoutMs, m_io, m_log))
            return fail(m_log, "Failed to get chunked HTTP proxy response (1)");
        const uint64_t size = std::strtoull(std::string(line.text()).c_str(), nullptr, 16);
        if (size == 0) break;
        if (!receive(size)) return fail(m_log, "Failed to get chunked HTTP proxy response (2)");
        if (!receive(2)) return fail(m_log, "Failed to get chunked HTTP proxy response (3)");
    }
    for (DataBuffer line; line.getSize() != 2;) {
        line.clear();
        if (!receiveLine(m_socket, line, m_timeoutMs, m_io, m_log)) return false;
    }
    return true;
}

bool ProxyTunnel::receive(uint64_t count) {
    if (count > longestBody - m_drained) return fail(m_log, "The proxy's answer is too long.");
    m_drained += count;
    DataBuffer dropped;
    return receiveExact(m_socket, size_t(count), dropped, m_timeoutMs, m_io, m_log);
}

}  // namespace

bool httpProxyConnect(TextView host, int port, bool tls, QuarvelSocket& socket, const ConnectionSettings& settings,
                      uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return ProxyTunnel(socket, settings, timeoutMs, io, log).open(host, port, tls);
}

}  // namespace quarvel
