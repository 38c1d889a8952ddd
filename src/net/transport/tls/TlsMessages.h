#pragma once

#include <array>
#include <optional>
#include <vector>

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/Ref.h"
#include "core/StringBuffer.h"
#include "net/transport/tls/TlsVersions.h"

namespace quarvel {

class LogBase;
class QuarvelX509;

// The messages of a handshake. Each reads its body, and says in the log what is wrong with one that it cannot read.

enum class TlsMessageType : uint8_t {
    helloRequest = 0,
    clientHello = 1,
    serverHello = 2,
    newSessionTicket = 4,
    encryptedExtensions = 8,
    certificate = 11,
    serverKeyExchange = 12,
    certificateRequest = 13,
    serverHelloDone = 14,
    certificateVerify = 15,
    clientKeyExchange = 16,
    finished = 20,
    certificateUrl = 21,
    certificateStatus = 22,
    messageHash = 254
};
// Others are passed over.
bool isKnownTlsMessage(TlsMessageType type);
// "ClientHello"; the number of one without a name.
StringBuffer tlsMessageName(TlsMessageType type);

// As it came, without its header.
struct TlsHandshakeMessage {
    TlsMessageType type;
    DataBuffer body;
};

// Appends a message whose body a function writes.
template <class Write>
bool writeTlsMessage(TlsMessageType type, DataBuffer& out, Write writeBody) {
    ByteWriter writer(out);
    writer.u8(uint8_t(type));
    writer.prefixed24([&] { writeBody(writer); });
    return writer.isComplete();
}

using TlsRandom = std::array<uint8_t, 32>;

// The numbers of curves in key exchanges.
struct TlsGroup {
    enum : uint16_t { none = 0, secp256k1 = 22, secp256r1 = 23, secp384r1 = 24, secp521r1 = 25, x25519 = 29 };
};
// Null for one without a name.
const char* namedCurveName(uint16_t group);

struct TlsExtension {
    enum : uint16_t {
        serverName = 0,
        statusRequest = 5,
        supportedGroups = 10,
        ecPointFormats = 11,
        signatureAlgorithms = 13,
        alpn = 16,
        padding = 21,
        extendedMasterSecret = 23,
        recordSizeLimit = 28,
        supportedVersions = 43,
        cookie = 44,
        pskKeyExchangeModes = 45,
        keyShare = 51,
        renegotiationInfo = 0xFF01
    };
};

struct TlsClientHello {
    TlsVersion version = TlsVersion::none;
    TlsRandom random = {};
    DataBuffer sessionId, compressionMethods;
    std::vector<uint16_t> cipherSuites;

    // What a client says in the extensions. An empty text leaves its extension out.
    struct Extensions {
        bool tls13 = false, ecc = false;
        StringBuffer sniHostname, alpnProtocols;
        DataBuffer verifyData;  // of the handshake before: this one renegotiates
        uint16_t keyShareGroup = TlsGroup::none;
        DataBuffer keyShare, cookie;  // a cookie comes with a HelloRetryRequest
    } extensions;
    // Appends the whole message.
    bool buildMessage(DataBuffer& out) const;

    // What a server reads of them.
    std::vector<uint16_t> groups;
    std::optional<DataBuffer> renegotiationInfo;

    static constexpr uint16_t renegotiationScsv = 0x00FF;
    bool offers(uint16_t cipherSuite) const;
    bool read(ByteReader in, LogBase& log);

private:
    void writeExtensions(ByteWriter& out) const;
};

struct TlsServerHello {
    TlsVersion version = TlsVersion::none;
    TlsRandom random = {};
    DataBuffer sessionId;
    uint16_t cipherSuite = 0;
    uint8_t compression = 0;

    bool isHelloRetryRequest = false, extendedMasterSecret = false;
    std::optional<DataBuffer> renegotiationInfo;
    uint16_t keyShareGroup = TlsGroup::none, recordSizeLimit = 0;
    DataBuffer keyShare, cookie;

    bool isDowngraded = false;  // the server knows TLS 1.3, and believes that the client does not

    // Only who offered TLS 1.3 may be asked to try again.
    bool read(ByteReader in, bool tls13Offered, LogBase& log);

private:
    bool readExtension(uint16_t type, ByteReader data, LogBase& log);
    bool processKeyShareExtension(ByteReader data, LogBase& log);
};

struct TlsEncryptedExtensions {
    uint16_t recordSizeLimit = 0;
    bool read(ByteReader in, LogBase& log);
};

using TlsCertificateList = std::vector<Ref<const QuarvelX509>>;

struct TlsCertificates {
    TlsCertificateList certificates;
    // Expired authorities are left out: a current one may be at hand.
    bool read(ByteReader in, TlsVersion version, LogBase& log);
};

// The numbers of the signature schemes: up to TLS 1.2 one byte for the digest and one for the algorithm.
struct TlsSignatureScheme {
    uint8_t hash = 0, signature = 0;
};

struct TlsCertificateRequest {
    DataBuffer context;  // TLS 1.3
    std::vector<uint8_t> certificateTypes;
    std::vector<TlsSignatureScheme> schemes;
    std::vector<StringBuffer> authorities;  // names as text
    bool read(ByteReader in, TlsVersion version, LogBase& log);

private:
    bool readNames(ByteReader& in, LogBase& log);
};

struct TlsServerKeyExchange {
    DataBuffer parameters;  // as they are signed
    DataBuffer dhP, dhG, dhYs;
    uint16_t namedCurve = TlsGroup::none;
    DataBuffer ecPoint;
    TlsSignatureScheme scheme;
    DataBuffer signature;
    bool read(ByteReader in, bool ecdhe, TlsVersion version, LogBase& log);

private:
    bool readDhParameters(ByteReader& in, LogBase& log);
    bool readEcParameters(ByteReader& in, LogBase& log);
};

struct TlsCertificateVerify {
    TlsSignatureScheme scheme;
    DataBuffer signature;
    bool read(ByteReader in, TlsVersion version, LogBase& log);
};

// A name for the log, or the number.
void logHelloExtension(uint16_t type, size_t size, LogBase& log);

}  // namespace quarvel
