#pragma once

#include <array>

#include "core/ByteReader.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/StringBuffer.h"

namespace quarvel {

// The greeting of a SOCKS4 or SOCKS5 client, as its server takes it (RFC 1928 and 1929). It waits for nothing: give it
// what has arrived, and send what it answers, until it knows where the client wants to go.
//
//     switch (socks.proceed(arrived, answers, log)) {
//         case SocksProxyServer::Outcome::requested: socks.answer(isConnected, answers); …
class SocksProxyServer {
public:
    // Whom it lets in; without both, everybody.
    SocksProxyServer(const XString& username, const XString& password);

    enum class Outcome { unfinished, requested, refused };
    // Takes whole messages off the input's head, and appends to the answers. Behind a request the input may have what
    // the client says to its destination.
    Outcome proceed(DataBuffer& in, DataBuffer& answers, LogBase& log);
    // The last answer: whether the client gets there.
    void answer(bool isGranted, DataBuffer& answers) const;

    const StringBuffer& host() const { return m_host; }
    int port() const { return m_port; }

private:
    enum class Step { version, methods, login, request, done };
    enum class Read { whole, incomplete, refused };
    Read readVersion(ByteReader& in, LogBase& log);
    Read readSocks4(ByteReader& in, DataBuffer& answers, LogBase& log);
    Read readMethods(ByteReader& in, DataBuffer& answers, LogBase& log);
    Read readLogin(ByteReader& in, DataBuffer& answers, LogBase& log);
    Read readRequest(ByteReader& in, LogBase& log);
    bool admits(std::string_view username, std::string_view password, LogBase& log) const;
    void setIpAddress(std::span<const uint8_t> address, LogBase& log);

    StringBuffer m_username, m_password;
    Step m_step = Step::version;
    bool m_isSocks4 = false;
    StringBuffer m_host;
    int m_port = 0;
    DataBuffer m_destination;  // as the client wrote it: the answer repeats it
};

}  // namespace quarvel
