#pragma once

#include "core/ClsBase.h"
#include "http/auth/ServiceTokens.h"

namespace quarvel {

class ClsSocket;

// Gets access tokens from Azure AD for a program of its own. Rest sends them.
class ClsAuthAzureAD final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override { ClsBase::keepSettings(m_token.keepIn(kept.keep(m_client))); }
    void get_AccessToken(XString& out) const;
    void put_AccessToken(const XString& token) { m_token.setText(token); }
    void get_ClientId(XString& out) const { get(&AzureAdClient::clientId, out); }
    void put_ClientId(const XString& id) { set(&AzureAdClient::clientId, id); }
    void get_ClientSecret(XString& out) const { get(&AzureAdClient::clientSecret, out); }
    void put_ClientSecret(const XBurnAfterUsing& secret) { set(&AzureAdClient::clientSecret, secret); }
    int get_NumSecondsRemaining() const { return m_token.get().getSecondsRemaining(); }
    void get_Resource(XString& out) const { get(&AzureAdClient::resource, out); }
    void put_Resource(const XString& uri) { set(&AzureAdClient::resource, uri); }
    void get_TenantId(XString& out) const { get(&AzureAdClient::tenantId, out); }
    void put_TenantId(const XString& id) { set(&AzureAdClient::tenantId, id); }
    bool get_Valid() const { return m_token.get().valid; }

    // Over a connection to the sign-in host.
    bool ObtainAccessToken(ClsSocket& connection, ProgressEvent* progress);

private:
    void get(StringBuffer AzureAdClient::*which, XString& out) const {
        m_client.read([&](auto& all) { out.setFromUtf8(all.*which); });
    }
    // Another value names another account.
    void set(StringBuffer AzureAdClient::*which, TextView value) {
        const bool isOther = !m_client.read([&](auto& all) { return (all.*which).equals(value); });
        m_client.change([&](auto& all) { (all.*which).setString(value); });
        if (isOther && which != &AzureAdClient::clientSecret) m_token.nameAnother();
    }

    Guarded<AzureAdClient> m_client;
    AccountToken m_token;
};

}  // namespace quarvel
