#pragma once

#include "core/ClsBase.h"
#include "http/auth/ServiceTokens.h"

namespace quarvel {

class ClsSocket;

// Gets access tokens from Azure AD for a program of its own. Rest sends them.
class ClsAuthAzureAD final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override { ClsBase::keepSettings(kept.keep(m_client)); }
    void get_AccessToken(XString& out) const;
    void put_AccessToken(const XString& token);
    void get_ClientId(XString& out) const { get(&AzureAdClient::clientId, out); }
    void put_ClientId(const XString& id) { set(&AzureAdClient::clientId, id); }
    void get_ClientSecret(XString& out) const { get(&AzureAdClient::clientSecret, out); }
    void put_ClientSecret(const XBurnAfterUsing& secret) { set(&AzureAdClient::clientSecret, secret); }
    int get_NumSecondsRemaining() const { return m_token.snapshot().getSecondsRemaining(); }
    void get_Resource(XString& out) const { get(&AzureAdClient::resource, out); }
    void put_Resource(const XString& uri) { set(&AzureAdClient::resource, uri); }
    void get_TenantId(XString& out) const { get(&AzureAdClient::tenantId, out); }
    void put_TenantId(const XString& id) { set(&AzureAdClient::tenantId, id); }
    bool get_Valid() const { return m_token.snapshot().valid; }

    // Over a connection to the sign-in host.
    bool ObtainAccessToken(ClsSocket& connection, ProgressEvent* progress);

private:
    void get(StringBuffer AzureAdClient::*which, XString& out) const {
        m_client.read([&](auto& all) { out.setFromUtf8(all.*which); });
    }
    void set(StringBuffer AzureAdClient::*which, TextView value) {
        m_client.change([&](auto& all) { (all.*which).setString(value); });
    }

    Guarded<AzureAdClient> m_client;
    Guarded<AccessToken> m_token;
};

}  // namespace quarvel
