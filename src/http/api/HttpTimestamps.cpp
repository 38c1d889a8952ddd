// Time stamps: Http carries requests to authorities, and checks what they say.

#include "api/BinData.h"
#include "http/api/HttpCall.h"
#include "io/DateParser.h"
#include "pki/api/Cert.h"
#include "pki/cms/TimestampClient.h"
#include "pki/cms/Timestamps.h"

namespace quarvel {

class ClsHttp::TimestampSender final : public TimestampClient {
public:
    explicit TimestampSender(ClsHttp& http) : m_http(&http) {}

    bool post(const Request& request, DataBuffer& reply, const _qvIoParams& io, LogBase& log) override {
        Sending sending(*m_http, io.monitor(), log);
        if (!sending.setUrl(request.url)) return false;
        if (request.withLogin) {
            sending.options.login = request.login;
            sending.options.setPassword(request.password, log);
            sending.options.loginHost.clear();
        }
        HttpResult result;
        const Upload body{request.der.bytes(), {}, XString("application/timestamp-query")};
        sending.measure("POST", request.der.getSize());
        return sending.upload("POST", body, reply, result);
    }
    // A copy: what comes with a reply must not vouch for servers.
    Ref<SystemCerts> certificates() override {
        LogNull log;
        return m_http->copyOfStore(log);
    }

private:
    const Ref<ClsHttp> m_http;
};

Ref<TimestampClient> ClsHttp::timestampClient() { return makeRef<TimestampSender>(*this); }

bool ClsHttp::CreateTimestampRequest(const XString& hash, const XString& digest, const XString& policyOid,
                                     bool addNonce, bool requestCert, ClsBinData& out) {
    MethodFrame frame(*this, "CreateTimestampRequest");
    DataBuffer request;
    const bool success = createTimestampRequest({hash, digest, policyOid, addNonce, requestCert}, request, frame.log());
    out.replace(request);
    return frame.finish(success);
}

int ClsHttp::VerifyTimestampReply(ClsBinData& reply, ClsCert& authority) {
    MethodFrame frame(*this, "VerifyTimestampReply");
    const Ref<SystemCerts> store = copyOfStore(frame.log());
    const Ref<Certificate> certificate = authority.getCertPtr();
    if (certificate) {
        store->mergeSysCerts(*authority.getSystemCerts(), frame.log());
        store->addCertificate(certificate, frame.log());
    }
    DataBuffer token;
    const int status = verifyTimestampReply(reply.copy(), *store, certificate.get(), token, frame.log());
    frame.log().LogDataLong("retval", status);
    return status;
}

void ClsHttp::GenTimeStamp(XString& out) {
    MethodFrame frame(*this, "GenTimeStamp", MethodFrame::waiting);
    _qvDateParser::generateCurrentGmtDateRFC822(out.getUtf8SbRw());
}

}  // namespace quarvel
