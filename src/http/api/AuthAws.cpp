#include "http/api/AuthAws.h"

#include "core/MethodFrame.h"

namespace quarvel {

void ClsAuthAws::put_SignatureVersion(int version) {
    m_credentials.change([=](auto& all) { all.signatureVersion = version <= 2 ? 2 : 4; });
}

bool ClsAuthAws::GenPresignedUrl(const XString& verb, bool useHttps, const XString& domain, const XString& path,
                                 int numSecondsValid, const XString& awsService, XString& out) {
    MethodFrame frame(*this, "GenPresignedUrl");
    StringBuffer url;
    genPresignedUrl({verb, useHttps, domain, path, numSecondsValid, awsService}, url, credentials(), frame.log());
    return out.setFromUtf8(url);
}

}  // namespace quarvel
