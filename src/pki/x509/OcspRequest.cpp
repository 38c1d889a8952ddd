#include "core/LogBase.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "json/api/JsonObject.h"
#include "pki/x509/Ocsp.h"

namespace quarvel {
namespace {

constexpr const char* nonceOid = "1.3.6.1.5.5.7.48.1.2";
constexpr const char* acceptableResponsesOid = "1.3.6.1.5.5.7.48.1.4";
constexpr uint8_t basicResponses[] = {0x30, 0x0B, 0x06, 0x09, 0x2B, 6, 1, 5, 5, 7, 0x30, 1, 1};

using Bytes = std::span<const uint8_t>;

StringBuffer sha1Text(Bytes bytes) {
    DataBuffer digest;
    doHashToDb(bytes.data(), bytes.size(), digest, HashId::sha1);
    StringBuffer text;
    text.appendBase64(digest.getData(), digest.getSize());
    return text;
}

Asn1::Node sequenceOf(Asn1::Node first, Asn1::Node second) {
    auto sequence = Asn1::newSequence();
    sequence->appendPart(std::move(first));
    sequence->appendPart(std::move(second));
    return sequence;
}

Asn1::Node tagged(uint32_t tag, Asn1::Node content) {
    auto outer = Asn1::newContextConstructed(tag);
    outer->appendPart(std::move(content));
    return outer;
}

// A Request for the certificate at an index of the description; none where something is missing.
Asn1::Node certRequest(ClsJsonObject& details, int index, LogBase& log) {
    const auto read = [&](const char* name, StringBuffer& out) {
        StringBuffer path("request[");
        path.appendInt(index);
        path.append2("].cert.", name);
        return details.getStringOf(path, out, log) && !out.isEmpty();
    };
    StringBuffer hash, oid;
    if (!read("hashAlg", hash)) hash.setString("sha1");
    int hashId;
    if (!findHash(hash, hashId, log)) return nullptr;
    if (!hashAlgToOid(hashId, oid)) hashAlgToOid(HashId::sha1, oid);
    auto id = Asn1::newSequence();
    id->appendPart(sequenceOf(Asn1::newOid(oid), Asn1::newNull()));
    for (auto [name, encoding] :
         {std::pair{"issuerNameHash", "base64"}, {"issuerKeyHash", "base64"}, {"serialNumber", "hex"}}) {
        StringBuffer text;
        DataBuffer value;
        if (!read(name, text) || !value.appendEncoded(text, encoding) || value.isEmpty()) {
            log.LogError(std::string("No request[i].cert.") + name);
            return nullptr;
        }
        const Bytes bytes = std::as_const(value).bytes();
        id->appendPart(encoding[0] == 'h' ? Asn1::newUnsignedInteger(bytes) : Asn1::newOctetString(bytes));
    }
    auto request = Asn1::newSequence();
    request->appendPart(std::move(id));
    return request;
}

}  // namespace

void describeOcspRequest(const Certificate& certificate, const Certificate& issuer, Bytes nonce, ClsJsonObject& out,
                         LogBase& log) {
    StringBuffer text, serial;
    text.appendBase64(nonce.data(), nonce.size());
    const Bytes number = certificate.x509()->serialNumber();
    DataBuffer::encodeByName("hex", number.data(), number.size(), serial);
    if (!nonce.empty()) out.updateString("extensions.ocspNonce", text, log);
    out.updateString("request[0].cert.hashAlg", "sha1", log);
    out.updateString("request[0].cert.issuerNameHash", sha1Text(certificate.x509()->issuer().der()), log);
    out.updateString("request[0].cert.issuerKeyHash", sha1Text(issuer.x509()->publicKeyBits()), log);
    out.updateString("request[0].cert.serialNumber", serial, log);
}

bool createOcspRequest(ClsJsonObject& details, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createOcspRequest");
    out.clear();
    const int count = details.sizeOfArray("request", log);
    log.LogDataLong("numRequests", count);
    auto requests = Asn1::newSequence();
    for (int i = 0; i < count; ++i) {
        auto request = certRequest(details, i, log);
        if (!request) return fail(log, "Invalid JSON.");
        requests->appendPart(std::move(request));
    }
    auto extensions = Asn1::newSequence();
    extensions->appendPart(sequenceOf(Asn1::newOid(acceptableResponsesOid), Asn1::newOctetString(basicResponses)));
    StringBuffer nonce;
    if (details.getStringOf("extensions.ocspNonce", nonce, log) && !nonce.isEmpty()) {
        log.LogDataSb("ocspNonce", nonce);
        DataBuffer bytes;
        bytes.appendEncoded(nonce, "base64");
        extensions->appendPart(sequenceOf(Asn1::newOid(nonceOid), Asn1::newOctetString(std::as_const(bytes).bytes())));
    }
    auto body = Asn1::newSequence();
    body->appendPart(tagged(0, Asn1::newInteger(0)));
    body->appendPart(std::move(requests));
    body->appendPart(tagged(2, std::move(extensions)));
    auto request = Asn1::newSequence();
    request->appendPart(std::move(body));
    return request->EncodeToDer(out, log);
}

void logOcspStatus(int status, LogBase& log) {
    static constexpr const char* texts[] = {"OCSP status 0:  Successful - Response has valid confirmations.",
                                            "OCSP_status 1:  Malformed request - Illegal confirmation request.",
                                            "OCSP_status 2:  Internal error - Internal error in issuer.",
                                            "OCSP_status 3:  Try later -  Try again later.",
                                            "OCSP_status 4:  Not used - This value is never returned.",
                                            "OCSP_status 5:  Sig required - Must sign the request.",
                                            "OCSP_status 6:  Unauthorized - Request unauthorized."};
    const bool isKnown = status >= 0 && status < int(std::size(texts));
    log.LogInfo(isKnown ? texts[status] : "The response does not contain a valid OCSP reply.");
}

}  // namespace quarvel
