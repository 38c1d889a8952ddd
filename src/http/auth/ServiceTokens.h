#pragma once

#include "crypto/pk/KeyHolder.h"
#include "http/rest/RestExchange.h"

namespace quarvel {

// Access tokens for programs, which no user has to grant: what they are asked for with, and how. The exchange is
// connected to whom the token comes from.

struct AccessToken {
    AccessToken() { text.setSecure(true); }

    StringBuffer text;
    bool valid = false;       // the last request brought it
    int64_t requestedAt = 0;  // in Unix seconds
    int64_t lifetime = 0;     // in seconds
    int getSecondsRemaining() const;
};

// The token of an account. When the program names another account it is gone, and so is one that is still on its way.
class AccountToken {
public:
    AccessToken get() const { return m_token.snapshot(); }
    // The application's own stays.
    void setText(TextView text);
    KeptSettings& keepIn(KeptSettings& kept) const { return kept.keep(m_account); }
    void nameAnother();
    // Before a request for another one. That of an account that the program has named meanwhile stays.
    void clear();
    // What a request has brought. False when the program has named another account meanwhile.
    [[nodiscard]] bool take(AccessToken token, LogBase& log);

private:
    Guarded<AccessToken> m_token;
    bool m_wasObtained = false;      // under its lock
    Setting<uint32_t> m_account{0};  // a task has the number of its own
    std::atomic<uint32_t> m_lastAccount{0};
};

// As a client of a tenant of Azure AD.
struct AzureAdClient {
    AzureAdClient() { clientSecret.setSecure(true); }

    StringBuffer tenantId, clientId, clientSecret, resource;

    bool checkSettings(LogBase& log) const;
    bool requestToken(RestExchange& exchange, AccessToken& token, const SocketParams& io, LogBase& log) const;
};

// What a service account claims, as a token that its key has signed.
struct ServiceClaims {
    StringBuffer issuer, scope, audience, subject;  // the last may be empty
    int64_t issuedAt = 0;                           // in Unix seconds; 0: now
    int seconds = 3600;

    bool sign(const _qvPublicKey& key, StringBuffer& assertion, LogBase& log) const;
};

// As a service account at Google.
struct GoogleAccount {
    GoogleAccount() { jsonKey.setSecure(true); }

    StringBuffer emailAddress;  // where the key does not name it
    StringBuffer subEmailAddress, scope;
    StringBuffer jsonKey;  // the text of the account's key file
    int expireNumSeconds = 3600;
    int64_t issuedAt = 0;  // in Unix seconds; 0: now

    // What the token is asked for with. A key that is given serves in place of the key file.
    bool makeAssertion(const _qvPublicKey* otherKey, StringBuffer& assertion, LogBase& log) const;
};
bool requestGoogleToken(TextView assertion, RestExchange& exchange, AccessToken& token, const SocketParams& io,
                        LogBase& log);

// Replaces the output by the text in quotes that follows "access_token", wherever that stands.
bool findAccessToken(TextView answer, StringBuffer& out, LogBase& log);

}  // namespace quarvel
