#include <algorithm>
#include <cstring>

#include "core/PtrArray.h"
#include "net/transport/tls/TlsCipherSuites.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsMessages.h"

namespace quarvel {

namespace {

// In the place of a ServerHello's random: SHA-256 of "HelloRetryRequest".
constexpr TlsRandom retryMark = {0xCF, 0x21, 0xAD, 0x74, 0xE5, 0x9A, 0x61, 0x11, 0xBE, 0x1D, 0x8C,
                                 0x02, 0x1E, 0x65, 0xB8, 0x91, 0xC2, 0xA2, 0x11, 0x16, 0x7A, 0xBB,
                                 0x8C, 0x5E, 0x07, 0x9E, 0x09, 0xE2, 0xC8, 0xA8, 0x33, 0x9C};
// At the end of the random of a server that knows TLS 1.3 and was made to speak an older version.
constexpr char downgradeMark[] = "DOWNGRD";

bool readInto(ByteReader& in, size_t count, DataBuffer& out) {
    ByteReader::Bytes bytes;
    if (!in.bytes(count, bytes)) return false;
    out.clear();
    return out.append(bytes);
}

bool readRandom(ByteReader& in, TlsRandom& out) {
    ByteReader::Bytes bytes;
    if (!in.bytes(out.size(), bytes)) return false;
    std::ranges::copy(bytes, out.begin());
    return true;
}

// The extension is there even when what it says makes no sense: then it fits no handshake before.
std::optional<DataBuffer> readRenegotiationInfo(ByteReader data, LogBase& log) {
    std::optional<DataBuffer> out(std::in_place);
    ByteReader verifyData;
    if (data.atEnd()) return out;
    if (!data.prefixed8(verifyData) || !data.atEnd())
        log.LogError("Error in renegotiate extension data.");
    else
        out->append(verifyData.rest());
    return out;
}

template <class Write>
void writeExtension(uint16_t type, ByteWriter& out, Write write) {
    out.u16(type);
    out.prefixed16(write);
}

void writeNumbers(std::initializer_list<uint16_t> numbers, ByteWriter& out) {
    for (const uint16_t number : numbers) out.u16(number);
}

}  // namespace

void logHelloExtension(uint16_t type, size_t size, LogBase& log) {
    static constexpr struct {
        uint16_t type;
        const char* name;
    } names[] = {{0, "server_name"},
                 {5, "status_request"},
                 {10, "elliptic_curves"},
                 {11, "ec_point_formats"},
                 {13, "signature_algorithms"},
                 {21, "padding"},
                 {23, "extended_master_secret"},
                 {28, "record_size_limit"},
                 {35, "SessionTicket"},
                 {43, "supported_versions"},
                 {45, "psk_key_exchange_modes"},
                 {51, "key_share"},
                 {13172, "next_protocol_negotiation"},
                 {65281, "renegotiation_info"}};
    const auto found = std::ranges::find(names, type, [](auto& entry) { return entry.type; });
    if (found != std::end(names))
        log.LogData("HelloExtension", found->name);
    else
        log.LogDataLong("HelloExtension", type);
    log.LogDataLong("HelloExtensionLen", int64_t(size));
}

// ClientHello

bool TlsClientHello::buildMessage(DataBuffer& out) const {
    const size_t before = out.getSize();
    return writeTlsMessage(TlsMessageType::clientHello, out, [&](ByteWriter& body) {
        body.u16(uint16_t(version));
        body.bytes(random);
        body.prefixed8([&] { body.bytes(sessionId.bytes()); });
        body.prefixed16([&] {
            for (const uint16_t suite : cipherSuites) body.u16(suite);
        });
        body.prefixed8([&] { body.bytes(compressionMethods.bytes()); });
        body.prefixed16([&] {
            writeExtensions(body);
            // Some old devices hang on a ClientHello of 256 to 511 bytes.
            constexpr size_t unpadded = 508;
            const size_t size = out.getSize() - before;
            if (size <= unpadded)
                writeExtension(TlsExtension::padding, body, [&] { out.appendCharN(0, unpadded - size); });
        });
    });
}

void TlsClientHello::writeExtensions(ByteWriter& out) const {
    const Extensions& with = extensions;
    if (with.tls13)
        writeExtension(TlsExtension::supportedVersions, out, [&] {
            out.prefixed8([&] { writeNumbers({0x0304, 0x0303, 0x0302, 0x0301}, out); });
        });
    if (version >= TlsVersion::tls12)
        writeExtension(TlsExtension::signatureAlgorithms, out, [&] {
            out.prefixed16([&] {
                writeNumbers({0x0401, 0x0501, 0x0601, 0x0804, 0x0805, 0x0806, 0x0201, 0x0403, 0x0503, 0x0603, 0x0203},
                             out);
            });
        });
    if (with.tls13)
        writeExtension(TlsExtension::keyShare, out, [&] {
            out.prefixed16([&] {
                out.u16(with.keyShareGroup);
                out.prefixed16([&] { out.bytes(with.keyShare.bytes()); });
            });
        });
    if (with.ecc || with.tls13)
        writeExtension(TlsExtension::supportedGroups, out, [&] {
            out.prefixed16([&] {
                writeNumbers({TlsGroup::x25519, TlsGroup::secp256r1, TlsGroup::secp384r1, TlsGroup::secp521r1}, out);
            });
        });
    if (!with.sniHostname.isEmpty())
        writeExtension(TlsExtension::serverName, out, [&] {
            out.prefixed16([&] {
                out.u8(0);  // a host's name
                out.prefixed16([&] { out.text(with.sniHostname); });
            });
        });
    writeExtension(TlsExtension::extendedMasterSecret, out, [] {});
    writeExtension(TlsExtension::renegotiationInfo, out,
                   [&] { out.prefixed8([&] { out.bytes(with.verifyData.bytes()); }); });
    if (with.ecc) writeExtension(TlsExtension::ecPointFormats, out, [&] { out.prefixed8([&] { out.u8(0); }); });
    if (!with.alpnProtocols.isEmpty())
        writeExtension(TlsExtension::alpn, out, [&] {
            out.prefixed16([&] {
                ExtPtrArraySb names;
                with.alpnProtocols.splitAndTrim(names, ',', false, false);
                for (const auto& name : names) out.prefixed8([&] { out.text(*name); });
            });
        });
    if (!with.tls13)
        writeExtension(TlsExtension::statusRequest, out, [&] {
            out.u8(1);  // OCSP, by any responder, with no extensions
            out.u32(0);
        });
    if (with.tls13) writeExtension(TlsExtension::pskKeyExchangeModes, out, [&] { out.prefixed8([&] { out.u8(1); }); });
    writeExtension(TlsExtension::recordSizeLimit, out, [&] { out.u16(16385); });
    if (!with.cookie.isEmpty())
        writeExtension(TlsExtension::cookie, out, [&] { out.prefixed16([&] { out.bytes(with.cookie.bytes()); }); });
}

bool TlsClientHello::offers(uint16_t cipherSuite) const {
    return std::ranges::find(cipherSuites, cipherSuite) != cipherSuites.end();
}

bool TlsClientHello::read(ByteReader in, LogBase& log) {
    uint16_t wireVersion, number;
    if (in.atEnd()) return fail(log, "Zero-length ClientHello");
    if (!in.u16(wireVersion) || !readRandom(in, random)) return fail(log, "ClientHello too short (1).");
    version = TlsVersion(wireVersion);
    ByteReader session, suites, compression, block, data;
    if (in.atEnd()) return fail(log, "ClientHello too short (2).");
    if (!in.prefixed8(session) || session.left() > 32) return fail(log, "ClientHello too short (3).");
    if (in.left() < 2) return fail(log, "ClientHello too short (4).");
    if (!in.prefixed16(suites)) return fail(log, "ClientHello too short (5).");
    if (!in.prefixed8(compression)) return fail(log, "ClientHello too short (6).");
    sessionId.append(session.rest());
    compressionMethods.append(compression.rest());
    while (suites.u16(number)) {
        cipherSuites.push_back(number);
        const TlsCipherSuite* known = findCipherSuiteById(number);
        if (known) logTls(log, "cipherSuite", known->name);
        if (number == renegotiationScsv) logTls(log, "Client sent TLS_EMPTY_RENEGOTIATION_INFO_SCSV");
    }

    if (in.left() < 3) return true;
    if (!in.prefixed16(block)) return fail(log, "ClientHello extensions length too long.");
    if (block.left() < 4) return fail(log, "ClientHello extensions length too short.");
    while (block.left() > 3) {
        uint16_t type;
        if (!block.u16(type) || !block.prefixed16(data))
            return fail(log, "Specific ClientHello extension length too long.");
        if (log.isVerbose()) logHelloExtension(type, data.left(), log);
        if (type == TlsExtension::renegotiationInfo) renegotiationInfo = readRenegotiationInfo(data, log);
        ByteReader list;
        if (type == TlsExtension::supportedGroups && data.prefixed16(list))
            while (list.u16(number)) groups.push_back(number);
    }
    return true;
}

// ServerHello

bool TlsServerHello::read(ByteReader in, bool tls13Offered, LogBase& log) {
    uint16_t wireVersion;
    if (in.atEnd()) return fail(log, "Zero-length ServerHello");
    if (!in.u16(wireVersion) || !readRandom(in, random)) return fail(log, "ServerHello too short (1).");
    version = TlsVersion(wireVersion);
    isHelloRetryRequest = tls13Offered && random == retryMark;
    isDowngraded = std::memcmp(&random[24], downgradeMark, 7) == 0 && random[31] <= 1;
    if (isDowngraded && random[31] == 0) log.LogInfo("TLS 1.3 server is negotiating TLS 1.1 or below...");

    ByteReader session, block, data;
    if (in.atEnd()) return fail(log, "ServerHello too short (2).");
    if (!in.prefixed8(session) || session.left() > 32) return fail(log, "ServerHello too short (3).");
    if (!in.u16(cipherSuite) || !in.u8(compression)) return fail(log, "ServerHello too short (4).");
    sessionId.append(session.rest());
    if (in.atEnd()) return true;
    if (in.left() < 3) return fail(log, "ServerHello too long.");
    if (!in.prefixed16(block)) return fail(log, "ServerHello extensions length too long.");
    if (block.left() < 4) return fail(log, "ServerHello extensions length too short.");
    while (block.left() > 3) {
        uint16_t type;
        if (!block.u16(type) || !block.prefixed16(data))
            return fail(log, "Specific ServerHello extension length too long.");
        if (verboseTls()) logHelloExtension(type, data.left(), log);
        if (!readExtension(type, data, log)) return false;
    }
    return (block.atEnd() && in.atEnd()) || fail(log, "ServerHello too long.");
}

bool TlsServerHello::readExtension(uint16_t type, ByteReader data, LogBase& log) {
    uint16_t number;
    ByteReader field;
    switch (type) {
        case TlsExtension::extendedMasterSecret:
            extendedMasterSecret = true;
            break;
        case TlsExtension::renegotiationInfo:
            renegotiationInfo = readRenegotiationInfo(data, log);
            break;
        case TlsExtension::supportedVersions:
            if (data.u16(number)) version = TlsVersion(number);
            break;
        case TlsExtension::recordSizeLimit:
            if (data.u16(number)) recordSizeLimit = number;
            break;
        case TlsExtension::cookie:
            if (data.prefixed16(field)) cookie.append(field.rest());
            break;
        case TlsExtension::keyShare:
            return processKeyShareExtension(data, log) || fail(log, "Invalid key_share extension");
    }
    return true;
}

bool TlsServerHello::processKeyShareExtension(ByteReader data, LogBase& log) {
    if (!data.u16(keyShareGroup)) return false;
    if (log.isVerbose()) log.LogDataLong("keyShareGroup", keyShareGroup);
    if (keyShareGroup != TlsGroup::x25519 && keyShareGroup != TlsGroup::secp256r1 &&
        keyShareGroup != TlsGroup::secp384r1 && keyShareGroup != TlsGroup::secp521r1) {
        log.LogDataLong("serverRequestedKeyShareGroup", keyShareGroup);
        return fail(log, "Unexpected key_share group");
    }
    if (isHelloRetryRequest) return true;
    uint16_t size;
    if (!data.u16(size)) return fail(log, "key_share extension remaining msgLen too small.");
    return readInto(data, size, keyShare);
}

bool TlsEncryptedExtensions::read(ByteReader in, LogBase& log) {
    ByteReader block, data;
    uint16_t type, limit;
    if (in.left() < 2) return fail(log, "Invalid EncrytpedExtensions handshake message.");
    if (!in.prefixed16(block)) return fail(log, "Incomplete EncrytpedExtensions handshake message.");
    while (block.u16(type) && block.prefixed16(data))
        if (type == TlsExtension::recordSizeLimit && data.u16(limit)) recordSizeLimit = limit;
    return true;
}

}  // namespace quarvel
