// Http asks responders whether certificates were revoked.

#include "api/BinData.h"
#include "http/api/HttpCall.h"
#include "json/api/JsonObject.h"
#include "pki/cms/RevocationClient.h"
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

class ClsHttp::RevocationSender final : public RevocationClient {
public:
    explicit RevocationSender(ClsHttp& http) : m_http(&http) {}

    bool askResponder(TextView url, const DataBuffer& request, DataBuffer& reply, const _qvIoParams& io,
                      LogBase& log) override {
        Sending sending(*m_http, io.monitor(), log);
        HttpResult result;
        const Upload body{request.bytes(), {}, XString("application/ocsp-request")};
        return prepare(sending, url, log) && (sending.upload("POST", body, reply, result) || result.isWhole);
    }
    bool fetchCrl(TextView url, DataBuffer& crl, const _qvIoParams& io, LogBase& log) override {
        Sending sending(*m_http, io.monitor(), log);
        HttpResult result;
        const bool success =
            prepare(sending, url, log) && sending.quickRequestDb("GET", crl, result) && sending.judgeFile(result);
        if (!success) crl.clear();
        return success;
    }

private:
    static bool prepare(Sending& sending, TextView url, LogBase& log) {
        sending.forgetSecrets();
        sending.settings.tls.clientChain = nullptr;
        sending.options.opensPackedFiles = false;
        const StringBuffer address(url);
        const bool isHttp = address.beginsWithNoCase("http://") || address.beginsWithNoCase("https://");
        return (isHttp || fail(log, "The address in the certificate is not one of HTTP.")) && sending.setExactUrl(url);
    }

    const Ref<ClsHttp> m_http;
};

Ref<RevocationClient> ClsHttp::revocationClient() { return makeRef<RevocationSender>(*this); }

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
    DataBuffer reply;
    const int verdict = askOcspResponder(*revocationClient(), url, *certificate, *issuer, reply, call.io, log);
    call.finish(verdict != ocspWorthless);
    return verdict;
}

}  // namespace quarvel
