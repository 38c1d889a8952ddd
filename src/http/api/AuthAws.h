#pragma once

#include "core/ClsBase.h"
#include "http/auth/AwsCredentials.h"

namespace quarvel {

// What requests to Amazon Web Services are signed with. Rest reads it at each request.
class ClsAuthAws final : public ClsBase {
public:
    // For other classes
    AwsCredentials credentials() const { return m_credentials.snapshot(); }

    void get_AccessKey(XString& out) const { get(&AwsCredentials::accessKey, out); }
    void put_AccessKey(const XString& key) { set(&AwsCredentials::accessKey, key); }
    void get_CanonicalizedResourceV2(XString& out) const { get(&AwsCredentials::canonicalizedResourceV2, out); }
    void put_CanonicalizedResourceV2(const XString& text) { set(&AwsCredentials::canonicalizedResourceV2, text); }
    void get_PrecomputedMd5(XString& out) const { get(&AwsCredentials::precomputedMd5, out); }
    void put_PrecomputedMd5(const XString& digest) { set(&AwsCredentials::precomputedMd5, digest); }
    void get_PrecomputedSha256(XString& out) const { get(&AwsCredentials::precomputedSha256, out); }
    void put_PrecomputedSha256(const XString& digest) { set(&AwsCredentials::precomputedSha256, digest); }
    void get_Region(XString& out) const { get(&AwsCredentials::region, out); }
    void put_Region(const XString& region) { set(&AwsCredentials::region, region); }
    void get_SecretKey(XString& out) const { get(&AwsCredentials::secretKey, out); }
    void put_SecretKey(const XBurnAfterUsing& key) { set(&AwsCredentials::secretKey, key); }
    void get_ServiceName(XString& out) const { get(&AwsCredentials::serviceName, out); }
    void put_ServiceName(const XString& name) { set(&AwsCredentials::serviceName, name); }
    int get_SignatureVersion() const { return credentials().signatureVersion; }
    void put_SignatureVersion(int version);

    bool GenPresignedUrl(const XString& verb, bool useHttps, const XString& domain, const XString& path,
                         int numSecondsValid, const XString& awsService, XString& out);

private:
    void get(StringBuffer AwsCredentials::*which, XString& out) const {
        m_credentials.read([&](auto& all) {
            out.setSecure((all.*which).isSecure());
            out.setFromUtf8(all.*which);
        });
    }
    void set(StringBuffer AwsCredentials::*which, TextView value) {
        m_credentials.change([&](auto& all) { (all.*which).setString(value); });
    }

    Guarded<AwsCredentials> m_credentials;
};

}  // namespace quarvel
