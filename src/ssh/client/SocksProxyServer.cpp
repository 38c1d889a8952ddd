#include "ssh/client/SocksProxyServer.h"

#include "core/Format.h"
#include "core/XString.h"

namespace quarvel {

namespace {

enum Method : uint8_t { noAuthentication = 0, gssapi = 1, usernamePassword = 2, noneAcceptable = 0xFF };
enum AddressType : uint8_t { ipv4 = 1, domain = 3, ipv6 = 4 };
constexpr uint8_t socks4Granted = 0x5A, socks4Rejected = 0x5B, loginFailed = 0xFF;
constexpr uint8_t notAllowed = 7;  // as SOCKS5 says it: also when there is no way to the destination
constexpr size_t longestUser = 255;

std::string_view textOf(ByteReader field) { return {reinterpret_cast<const char*>(field.rest().data()), field.left()}; }

// Takes the same time wherever the two differ.
bool isSame(std::string_view given, std::string_view wanted) {
    uint8_t difference = given.size() != wanted.size();
    for (size_t i = 0; i < given.size(); ++i)
        difference |= uint8_t(given[i] ^ (wanted.empty() ? 0 : wanted[i % wanted.size()]));
    return difference == 0;
}

}  // namespace

SocksProxyServer::SocksProxyServer(const XString& username, const XString& password)
    : m_username(username), m_password(password) {
    m_password.setSecure(true);
}

SocksProxyServer::Outcome SocksProxyServer::proceed(DataBuffer& in, DataBuffer& answers, LogBase& log) {
    while (m_step != Step::done) {
        ByteReader reader(in.bytes());
        Read result = Read::refused;
        switch (m_step) {
            case Step::version:
                result = readVersion(reader, log);
                break;
            case Step::methods:
                result = m_isSocks4 ? readSocks4(reader, answers, log) : readMethods(reader, answers, log);
                break;
            case Step::login:
                result = readLogin(reader, answers, log);
                break;
            default:
                result = readRequest(reader, log);
        }
        if (result == Read::incomplete) return Outcome::unfinished;
        in.removeHead(in.getSize() - reader.left());
        if (result == Read::refused) return Outcome::refused;
    }
    return Outcome::requested;
}

SocksProxyServer::Read SocksProxyServer::readVersion(ByteReader& in, LogBase& log) {
    uint8_t version;
    if (!in.u8(version)) return Read::incomplete;
    if (version != 4 && version != 5) {
        log.LogError("Invalid data on SOCKS4 connection (1st two bytes)");
        return Read::refused;
    }
    m_isSocks4 = version == 4;
    log.LogInfo(m_isSocks4 ? "Received SOCKS4 connect request" : "Received SOCKS5 connect request");
    m_step = Step::methods;
    return Read::whole;
}

void SocksProxyServer::setIpAddress(std::span<const uint8_t> address, LogBase& log) {
    m_host.clear();
    formatToSb(m_host, "%b.%b.%b.%b", address[0], address[1], address[2], address[3]);
    log.LogDataSb("destIP", m_host);
}

// All in one message, and no password.
SocksProxyServer::Read SocksProxyServer::readSocks4(ByteReader& in, DataBuffer& answers, LogBase& log) {
    ByteReader ahead(in);
    ByteReader::Bytes destination;
    std::string_view user;
    if (!ahead.skip(1) || !ahead.bytes(6, destination)) return Read::incomplete;
    const size_t userSize = ahead.left();
    const bool isWhole = ahead.untilZero(user);
    if (isWhole ? user.size() > longestUser : userSize > longestUser) {
        log.LogError("The user ID of the SOCKS4 client is too long.");
        return Read::refused;
    }
    if (!isWhole) return Read::incomplete;
    in = ahead;
    m_destination.append(destination);
    m_port = destination[0] << 8 | destination[1];
    log.LogDataLong("destPort", m_port);
    setIpAddress(destination.subspan(2), log);
    log.LogData("userID", user);
    m_step = Step::done;
    if (m_password.isEmpty() && (m_username.isEmpty() || admits(user, {}, log))) return Read::whole;
    if (!m_password.isEmpty()) log.LogError("A SOCKS4 client has no password.");
    answer(false, answers);
    return Read::refused;
}

SocksProxyServer::Read SocksProxyServer::readMethods(ByteReader& in, DataBuffer& answers, LogBase& log) {
    ByteReader methods;
    if (!in.prefixed8(methods)) return Read::incomplete;
    if (methods.atEnd()) {
        log.LogError("Number of SOCKS5 authentication methods = 0");
        return Read::refused;
    }
    bool offers[256] = {};
    {
        const LogContextExitor context(log, "ClientSupportedAuthMethods");
        for (const uint8_t method : methods.rest()) {
            offers[method] = true;
            switch (method) {
                case noAuthentication:
                    log.LogInfo("No authentication");
                    break;
                case gssapi:
                    log.LogInfo("GSSAPI");
                    break;
                case usernamePassword:
                    log.LogInfo("Username/Password");
                    break;
                default:
                    log.LogDataLong("method", method);
            }
        }
    }
    const bool isOpen = m_username.isEmpty() && m_password.isEmpty();
    const uint8_t chosen = isOpen && offers[noAuthentication] ? noAuthentication
                           : offers[usernamePassword]         ? usernamePassword
                                                              : noneAcceptable;
    answers.appendTwoBytes(5, chosen);
    if (chosen == noneAcceptable) {
        log.LogError("No authentication methods match what is supported by this SOCKS5 server.");
        return Read::refused;
    }
    if (chosen == noAuthentication) log.LogInfo("No SOCKS5 authentication necessary.");
    m_step = chosen == noAuthentication ? Step::request : Step::login;
    return Read::whole;
}

SocksProxyServer::Read SocksProxyServer::readLogin(ByteReader& in, DataBuffer& answers, LogBase& log) {
    ByteReader ahead(in), username, password;
    if (!ahead.skip(1) || !ahead.prefixed8(username) || !ahead.prefixed8(password)) return Read::incomplete;
    in = ahead;
    const bool isAdmitted = admits(textOf(username), textOf(password), log);
    answers.appendTwoBytes(1, isAdmitted ? 0 : loginFailed);
    m_step = Step::request;
    return isAdmitted ? Read::whole : Read::refused;
}

bool SocksProxyServer::admits(std::string_view username, std::string_view password, LogBase& log) const {
    log.LogData("socksLogin", username);
    if (!m_username.isEmpty() && username != m_username.view()) {
        log.LogData("rejectedSocksUsername", username);
        return false;
    }
    if (isSame(password, m_password.view())) return true;
    log.LogData("rejectedSocksPassword", "****");
    return false;
}

SocksProxyServer::Read SocksProxyServer::readRequest(ByteReader& in, LogBase& log) {
    const auto refuse = [&](const char* why) {
        log.LogError(why);
        return Read::refused;
    };
    ByteReader ahead(in), name;
    uint8_t version, command, type;
    if (!ahead.u8(version) || !ahead.u8(command) || !ahead.skip(1) || !ahead.u8(type)) return Read::incomplete;
    if (version != 5) return refuse("1st byte of SOCKS5 connect request must be 0x05.");
    if (command != 1) return refuse("The SOCKS5 proxy server says that UDP and TCP/IP port binding not yet supported.");
    if (type == ipv6) return refuse("The SOCKS5 proxy server says it does not support IPv6 addresses.");
    if (type != ipv4 && type != domain) {
        log.LogDataLong("requestType", type);
        return refuse("Unrecognized address type in SOCKS5 connect request.");
    }
    const ByteReader::Bytes destination = ahead.rest();
    ByteReader::Bytes address;
    uint16_t port;
    if (!(type == ipv4 ? ahead.bytes(4, address) : ahead.prefixed8(name)) || !ahead.u16(port)) return Read::incomplete;
    m_destination.appendChar(type);
    m_destination.append(destination.first(destination.size() - ahead.left()));
    if (type == ipv4) {
        setIpAddress(address, log);
    } else {
        m_host.setString(textOf(name));
        log.LogDataSb("destDomain", m_host);
    }
    m_port = port;
    log.LogDataLong("destPort", m_port);
    in = ahead;
    m_step = Step::done;
    return Read::whole;
}

void SocksProxyServer::answer(bool isGranted, DataBuffer& answers) const {
    if (m_isSocks4) {
        answers.appendTwoBytes(0, isGranted ? socks4Granted : socks4Rejected);
    } else {
        answers.appendTwoBytes(5, isGranted ? 0 : notAllowed);
        answers.appendChar(0);
    }
    answers.appendDb(m_destination);
}

}  // namespace quarvel
