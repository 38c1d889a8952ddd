#include "net/transport/tls/TlsMessages.h"

#include <algorithm>

#include "core/LogBase.h"

namespace quarvel {

bool isKnownTlsMessage(TlsMessageType type) {
    const uint8_t number = uint8_t(type);
    return number <= 2 || number == 4 || number == 8 || (number >= 11 && number <= 16) ||
           (number >= 20 && number <= 22);
}

StringBuffer tlsMessageName(TlsMessageType type) {
    static constexpr struct {
        uint8_t code;
        const char* name;
    } names[] = {
        {0, "HelloRequest"},       {1, "ClientHello"},         {2, "ServerHello"},         {3, "HelloVerifyRequest"},
        {4, "NewSessionTicket"},   {5, "EndOfEarlyData"},      {8, "EncryptedExtensions"}, {11, "Certificate"},
        {12, "ServerKeyExchange"}, {13, "CertificateRequest"}, {14, "ServerHelloDone"},    {15, "CertificateVerify"},
        {16, "ClientKeyExchange"}, {20, "Finished"},           {21, "CertificateUrl"},     {22, "CertificateStatus"}};
    StringBuffer out;
    const auto found = std::ranges::find(names, uint8_t(type), [](auto& entry) { return entry.code; });
    if (found != std::end(names))
        out.append(found->name);
    else
        out.appendInt(int(type));
    return out;
}

const char* namedCurveName(uint16_t group) {
    static constexpr const char* names[] = {"sect163k1", "sect163r1", "sect163r2", "sect193r1", "sect193r2",
                                            "sect233k1", "sect233r1", "sect239k1", "sect283k1", "sect283r1",
                                            "sect409k1", "sect409r1", "sect571k1", "sect571r1", "secp160k1",
                                            "secp160r1", "secp160r2", "secp192k1", "secp192r1", "secp224k1",
                                            "secp224r1", "secp256k1", "secp256r1", "secp384r1", "secp521r1"};
    return group >= 1 && group <= std::size(names) ? names[group - 1] : nullptr;
}

// ServerKeyExchange

bool TlsServerKeyExchange::read(ByteReader in, bool ecdhe, TlsVersion version, LogBase& log) {
    const ByteReader::Bytes body = in.rest();
    if (body.size() < 3) return fail(log, "Invalid ServerKeyExchange message");
    if (!(ecdhe ? readEcParameters(in, log) : readDhParameters(in, log))) return false;
    parameters.append(body.first(body.size() - in.left()));
    if (version == TlsVersion::tls12 && !(in.u8(scheme.hash) && in.u8(scheme.signature)))
        return fail(log, "ServerKeyExchange message too short");
    uint16_t size;
    if (!in.u16(size)) return fail(log, "ServerKeyExchange message too short");
    if (size != in.left()) {
        log.LogDataLong("msgLen", int64_t(in.left()));
        log.LogDataLong("sigLen", size);
        return fail(log, ecdhe ? "Invalid ECDHE signature length." : "Invalid signature length.");
    }
    return signature.append(in.rest());
}

bool TlsServerKeyExchange::readDhParameters(ByteReader& in, LogBase& log) {
    for (DataBuffer* number : {&dhP, &dhG, &dhYs}) {
        ByteReader field;
        if (!in.prefixed16(field)) return fail(log, "ServerKeyExchange message too short");
        number->append(field.rest());
    }
    return true;
}

bool TlsServerKeyExchange::readEcParameters(ByteReader& in, LogBase& log) {
    constexpr uint8_t named = 3;
    uint8_t curveType;
    ByteReader point;
    if (!in.u8(curveType) || curveType != named) return fail(log, "Unsupported curve type.");
    if (!in.u16(namedCurve)) return fail(log, "ServerKeyExchange message too short");
    if (namedCurve != TlsGroup::x25519 && namedCurve != TlsGroup::secp256r1 && namedCurve != TlsGroup::secp384r1 &&
        namedCurve != TlsGroup::secp521r1)
        return fail(log, "Unsupported named curve.");
    if (!in.prefixed8(point)) return fail(log, "ServerKeyExchange message too short");
    return ecPoint.append(point.rest());
}

// CertificateVerify

bool TlsCertificateVerify::read(ByteReader in, TlsVersion version, LogBase& log) {
    uint16_t size;
    if (in.atEnd()) return fail(log, "Zero-length CertificateVerify message");
    if (version < TlsVersion::tls12) {
        if (!in.u16(size) || size != in.left())
            return fail(log, "Invalid signature length -- does not match message length + 2.");
    } else {
        if (!in.u8(scheme.hash) || !in.u8(scheme.signature) || !in.u16(size))
            return fail(log, "Certificate verify message too short (a)");
        if (size != in.left()) return fail(log, "Invalid certificate verify signature length.");
    }
    return signature.append(in.rest());
}

}  // namespace quarvel
