// Http asks responders whether certificates were revoked.

#include "api/BinData.h"
#include "crypto/random/Random.h"
#include "http/api/HttpCall.h"
#include "json/api/JsonObject.h"
#include "pki/x509/Ocsp.h"

namespace quarvel {

bool ClsHttp::CreateOcspRequest(ClsJsonObject& details, ClsBinData& out) {
    MethodFrame frame(*this, "CreateOcspRequest");
    DataBuffer request;
    const bool success = createOcspRequest(details, request, frame.log());
    out.replace(request);
    return frame.finish(success);
}

int ClsHttp::ParseOcspReply(ClsBinData& reply, ClsJsonObject& out) {
    MethodFrame frame(*this, "ParseOcspReply");
    return parseOcspReply(reply.copy(), out, nullptr, frame.log());
}

int ClsHttp::Call::askOcsp(const Certificate& certificate, const Certificate& issuer, TextView url) {
    LogBase& log = this->log();
    DataBuffer random;
    if (!genRandomBytes(16, random, log)) return ocspWorthless;
    const std::span<const uint8_t> nonce = std::as_const(random).bytes();
    const auto details = makeRef<ClsJsonObject>(), reply = makeRef<ClsJsonObject>();
    StringBuffer text;
    describeOcspRequest(certificate, issuer, nonce, *details, log);
    details->emitToSb(text, log);
    log.LogDataSb("sbJson", text);
    DataBuffer request, answer;
    if (!createOcspRequest(*details, request, log)) {
        log.LogError("Failed to create OCSP request.");
        return ocspWorthless;
    }
    // The responder's address comes from a certificate that nobody has checked: it learns nothing of this object.
    forgetSecrets();
    settings.tls.clientChain = nullptr;
    HttpResult result;
    const Upload body{std::as_const(request).bytes(), {}, XString("application/ocsp-request")};
    const bool sent = setExactUrl(url) && upload("POST", body, answer, result);
    if (!sent && !result.isWhole) {
        log.LogError("POST to OCSP URL failed.");
        return ocspWorthless;
    }
    const int status = parseOcspReply(answer, *reply, nullptr, log);
    log.LogDataLong("ocspStatus", status);
    if (status > 0) logOcspStatus(status, log);
    text.clear();
    reply->put_EmitCompact(false);
    reply->emitToSb(text, log);
    log.LogDataSb("sbReplyJson", text);
    if (status < 0) log.LogError("Invalid OCSP reply");
    if (status >= 0 && !reply->hasMember("response.cert[0].status", log))
        log.LogError("Cert status not found in the OCSP reply.");
    if (status != 0) return ocspWorthless;
    const int verdict = checkOcspReply(answer, certificate, issuer, nonce, log);
    log.LogDataLong("certStatus", verdict);
    return verdict;
}

int ClsHttp::OcspCheck(const XString& domain, int port, ProgressEvent* progress) {
    Call call(*this, "OcspCheck", progress);
    LogBase& log = call.log();
    const auto refuse = [&](const char* why) {
        if (why) log.LogError(why);
        call.finish(false);
        return int(ocspWorthless);
    };
    StringBuffer host(domain);
    host.trim();
    for (auto scheme : {"https://", "http://", "wss://", "ws://"}) {
        if (!host.beginsWithNoCase(scheme)) continue;
        log.LogError("The 1st arg SHOULD be a domain.  It should NOT be a URL.");
        log.LogData("arg1", QuarvelUrl::forLog(host));
        UrlObject url;
        if (!url.urlObject_loadUrl(host, log))
            return refuse("Sorry, unable to parse the malformed URL that was passed in arg1.");
        host = url.host;
        log.LogDataSb("extractedDomain", host);
        break;
    }
    const Ref<SystemCerts> store = copyOfStore(log);
    const Ref<Certificate> certificate = call.serverCertificate(host, port, *store);
    if (!certificate) return refuse(nullptr);
    XString subject;
    StringBuffer url;
    certificate->getSubjectDN(subject, log);
    log.LogDataX("serverCertSubjectDN", subject);
    if (!certificate->getOcspUrl(url, log) || url.isEmpty()) return refuse("Cert has no OCSP URL.");
    const bool isOwnIssuer = certificate->isSelfSigned();
    if (isOwnIssuer) log.LogInfo("The server's certificate is self-issued.");
    const Ref<Certificate> issuer = isOwnIssuer ? certificate : store->sysCertsFindIssuer(*certificate, log);
    if (!issuer) return refuse("Failed to get issuer cert.");
    const int verdict = call.askOcsp(*certificate, *issuer, url);
    call.finish(verdict != ocspWorthless);
    return verdict;
}

}  // namespace quarvel
