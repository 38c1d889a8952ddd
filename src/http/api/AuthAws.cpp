#include "http/api/AuthAws.h"

#include "core/MethodFrame.h"

namespace quarvel {

void ClsAuthAws::put_SignatureVersion(int version) {
    m_credentials.change([=](auto& all) { all.signatureVersion = version <= 2 ? 2 : 4; });
}

bool ClsAuthAws::GenPresignedUrl(const XString& verb, bool useHttps, const XString& domain, const XString& path,
                                 int numSecondsValid, const XString& awsService, XString& out) {
    MethodFrame frame(*this, "GenPresignedUrl");
    frame.log().LogDataX("domain", domain);
    frame.log().LogDataX("path", path);
    frame.log().LogDataX("awsService", awsService);
    StringBuffer url;
    credentials().signer().presignV4({verb, useHttps, domain, path, numSecondsValid, awsService}, url, frame.log());
    return out.setFromUtf8(url);
}

}  // namespace quarvel
