#pragma once

#include "core/ClsBase.h"
#include "http/auth/ServiceTokens.h"

namespace quarvel {

class ClsPfx;
class ClsSocket;

// Gets access tokens from Google for a service account. Rest sends them.
class ClsAuthGoogle final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override;
    void get_AccessToken(XString& out) const;
    void put_AccessToken(const XString& token) { m_token.setText(token); }
    void get_EmailAddress(XString& out) const { get(&GoogleAccount::emailAddress, out); }
    void put_EmailAddress(const XString& address) { set(&GoogleAccount::emailAddress, address); }
    int get_ExpireNumSeconds() const { return m_account.snapshot().expireNumSeconds; }
    void put_ExpireNumSeconds(int seconds);
    int64_t get_Iat() const { return m_account.snapshot().issuedAt; }
    void put_Iat(int64_t unixSeconds);
    void get_JsonKey(XString& out) const { get(&GoogleAccount::jsonKey, out); }
    void put_JsonKey(const XString& text) { set(&GoogleAccount::jsonKey, text); }
    int get_NumSecondsRemaining() const;
    void get_Scope(XString& out) const { get(&GoogleAccount::scope, out); }
    void put_Scope(const XString& scope) { set(&GoogleAccount::scope, scope); }
    void get_SubEmailAddress(XString& out) const { get(&GoogleAccount::subEmailAddress, out); }
    void put_SubEmailAddress(const XString& address) { set(&GoogleAccount::subEmailAddress, address); }
    bool get_Valid() const { return m_token.get().valid; }

    Ref<ClsPfx> GetP12();
    bool SetP12(ClsPfx& key);
    // Over a connection to the host of the tokens.
    bool ObtainAccessToken(ClsSocket& connection, ProgressEvent* progress);

private:
    void get(StringBuffer GoogleAccount::*which, XString& out) const {
        m_account.read([&](auto& all) {
            out.setSecure((all.*which).isSecure());
            out.setFromUtf8(all.*which);
        });
    }
    // Another value names another account, or other rights.
    void set(StringBuffer GoogleAccount::*which, TextView value) {
        const bool isOther = !m_account.read([&](auto& all) { return (all.*which).equals(value); });
        m_account.change([&](auto& all) { (all.*which).setString(value); });
        if (isOther) m_token.nameAnother();
    }

    Guarded<GoogleAccount> m_account;
    AccountToken m_token;
    Guarded<Ref<ClsPfx>> m_p12;
};

}  // namespace quarvel
