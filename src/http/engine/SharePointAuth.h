#pragma once

#include "http/engine/HttpClient.h"

namespace quarvel {

// Signs a user in to a SharePoint Online site: the site names its sign-in endpoint, the online login service gives a
// token for name and password, and the endpoint takes the token and answers with a cookie, which the caller's later
// requests send.
class SharePointAuth {
public:
    struct User {
        TextView name, password;
    };
    // Cookies are switched on in the options, and kept in memory unless there is a place for them; that is to stay.
    bool sharepointAuth(TextView siteUrl, const User& user, HttpClient& client, HttpControl& options,
                        const ConnectionSettings& settings, const SocketParams& io, LogBase& log);

private:
    struct Call {
        const ConnectionSettings& settings;
        const SocketParams& io;
        LogBase& log;
    };
    bool getWwwAuthenticateEndpoint(TextView siteUrl, const Call& call);
    bool getUserRealm(TextView userName, const Call& call);
    bool getBinarySecurityToken(TextView siteUrl, const User& user, const Call& call);
    bool extractBinarySecurityToken(TextView soap, LogBase& log);
    bool getSpOidCrlCookie(TextView siteUrl, HttpClient& client, const HttpControl& options, const Call& call);
    bool post(TextView url, TextView type, TextView text, DataBuffer& answer, const Call& call);

    HttpClient m_client;  // for the login service
    HttpControl m_options;
    StringBuffer m_endpoint, m_realm, m_token;
};

}  // namespace quarvel
