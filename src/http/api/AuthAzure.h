#pragma once

#include "core/ClsBase.h"
#include "http/auth/AzureCredentials.h"

namespace quarvel {

// What requests to Azure Storage are signed with. Rest reads it at each request.
class ClsAuthAzureStorage final : public ClsBase {
public:
    AzureStorageCredentials credentials() const { return m_credentials.snapshot(); }

    void get_AccessKey(XString& out) const { get(&AzureStorageCredentials::accessKey, out); }
    void put_AccessKey(const XString& key) { set(&AzureStorageCredentials::accessKey, key); }
    void get_Account(XString& out) const { get(&AzureStorageCredentials::account, out); }
    void put_Account(const XString& name) { set(&AzureStorageCredentials::account, name); }
    void get_Scheme(XString& out) const { get(&AzureStorageCredentials::scheme, out); }
    void put_Scheme(const XString& name) { set(&AzureStorageCredentials::scheme, name); }
    void get_Service(XString& out) const { get(&AzureStorageCredentials::service, out); }
    void put_Service(const XString& name) { set(&AzureStorageCredentials::service, name); }
    void get_XMsVersion(XString& out) const { get(&AzureStorageCredentials::xMsVersion, out); }
    void put_XMsVersion(const XString& version) { set(&AzureStorageCredentials::xMsVersion, version); }

private:
    void get(StringBuffer AzureStorageCredentials::*which, XString& out) const {
        m_credentials.read([&](auto& all) {
            out.setSecure((all.*which).isSecure());
            out.setFromUtf8(all.*which);
        });
    }
    void set(StringBuffer AzureStorageCredentials::*which, TextView value) {
        m_credentials.change([&](auto& all) { (all.*which).setString(value); });
    }

    Guarded<AzureStorageCredentials> m_credentials;
};

// Makes shared access signatures: tokens that open one resource for a while.
class ClsAuthAzureSAS final : public ClsBase {
public:
    AzureSasSettings settings() const { return m_settings.snapshot(); }

    void get_AccessKey(XString& out) const;
    void put_AccessKey(const XString& key);
    void get_StringToSign(XString& out) const;
    void put_StringToSign(const XString& names);

    void Clear();
    bool GenerateToken(XString& out);
    bool SetNonTokenParam(const XString& name, const XString& value);
    bool SetTokenParam(const XString& name, const XString& tokenName, const XString& value);

private:
    Guarded<AzureSasSettings> m_settings;
};

}  // namespace quarvel
