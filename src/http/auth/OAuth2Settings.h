#pragma once

#include <functional>

#include "core/ParamSet.h"
#include "http/rest/RestExchange.h"
#include "text/UrlObject.h"

namespace quarvel {

// What a sign-in with OAuth 2.0 is made of. A flow keeps the copy that it began with.
struct OAuth2Settings {
    OAuth2Settings() { clientSecret.setSecure(true); }

    StringBuffer authorizationEndpoint, tokenEndpoint;
    StringBuffer clientId, clientSecret;
    StringBuffer scope, resource;
    StringBuffer responseType{"code"}, responseMode;
    bool codeChallenge = false;  // PKCE, RFC 7636
    StringBuffer codeChallengeMethod{"S256"};
    bool includeNonce = false;
    int nonceLength = 4;  // in bytes
    bool useBasicAuth = false;

    // Where the browser comes back to: this address, or a port of this machine
    StringBuffer appCallbackUrl;
    StringBuffer localHost{"localhost"};  // "none": no address is named
    int listenPort = 0, listenPortRangeEnd = 0;
    StringBuffer redirectAllowHtml, redirectDenyHtml;

    _qvParamSet authQueryParams, tokenQueryParams;
    _qvParamSet refreshHeaders;
    StringBuffer options;  // UncommonOptions

    // Some providers want what the standard does not say. They are known by their addresses.
    bool isGoogle() const;
    bool isWix() const;
    bool wantsGet() const;
    enum class Request { codeExchange, refresh };
    bool wantsBasicAuth(Request request) const;
    bool wantsScope(Request request) const;
    bool refreshesWithScope() const;
    bool isWixTokenEndpoint() const;
};

struct OAuth2Tokens {
    OAuth2Tokens() {
        for (StringBuffer* secret : {&accessToken, &refreshToken, &response}) secret->setSecure(true);
    }

    StringBuffer accessToken, refreshToken, tokenType;
    StringBuffer response;  // the whole answer

    // Reads the answer. A refresh token stays until there is a new one: many servers send it only once.
    void readResponse(TextView contentType, LogBase& log);
};

// Connects an exchange to the host of the tokens: by itself, or with what the application has.
using OAuth2Connector =
    std::function<bool(RestExchange& exchange, const UrlObject& endpoint, const SocketParams& io, LogBase& log)>;

}  // namespace quarvel
