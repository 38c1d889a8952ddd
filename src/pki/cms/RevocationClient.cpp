#include "pki/cms/RevocationClient.h"

#include "crypto/random/Random.h"
#include "json/api/JsonObject.h"
#include "pki/x509/Ocsp.h"

namespace quarvel {

int askOcspResponder(RevocationClient& client, TextView url, const Certificate& certificate, const Certificate& issuer,
                     DataBuffer& reply, const _qvIoParams& io, LogBase& log) {
    reply.clear();
    DataBuffer random, request;
    if (!genRandomBytes(16, random, log)) return ocspWorthless;
    const std::span<const uint8_t> nonce = std::as_const(random).bytes();
    const auto details = makeRef<ClsJsonObject>(), said = makeRef<ClsJsonObject>();
    StringBuffer text;
    describeOcspRequest(certificate, issuer, nonce, *details, log);
    details->emitToSb(text, log);
    log.LogDataSb("sbJson", text);
    if (!createOcspRequest(*details, request, log)) {
        log.LogError("Failed to create OCSP request.");
        return ocspWorthless;
    }
    if (!client.askResponder(url, request, reply, io, log)) {
        log.LogError("POST to OCSP URL failed.");
        return ocspWorthless;
    }
    const int status = parseOcspReply(reply, *said, nullptr, log);
    log.LogDataLong("ocspStatus", status);
    if (status > 0) logOcspStatus(status, log);
    text.clear();
    said->put_EmitCompact(false);
    said->emitToSb(text, log);
    log.LogDataSb("sbReplyJson", text);
    if (status < 0) log.LogError("Invalid OCSP reply");
    if (status >= 0 && !said->hasMember("response.cert[0].status", log))
        log.LogError("Cert status not found in the OCSP reply.");
    if (status != 0) return ocspWorthless;
    const int verdict = checkOcspReply(reply, certificate, issuer, nonce, log);
    log.LogDataLong("certStatus", verdict);
    return verdict;
}

}  // namespace quarvel
