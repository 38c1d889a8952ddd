#pragma once

#include "http/auth/OAuth2Settings.h"

namespace quarvel {

// Asks for a new access token. True when there is one, else the text says why not.
bool refreshAccessToken(const OAuth2Settings& settings, OAuth2Tokens& tokens, StringBuffer& failureInfo,
                        const OAuth2Connector& connect, const SocketParams& io, LogBase& log);

// What the browser brought, and what it must fit.
struct OAuth2Grant {
    OAuth2Grant() {
        for (StringBuffer* secret : {&code, &codeVerifier}) secret->setSecure(true);
    }

    StringBuffer code;
    StringBuffer redirectUri;   // as the sign-in named it
    StringBuffer codeVerifier;  // empty without PKCE
};
// Nobody reads a log here: what was sent, and why it failed, goes into the text, secrets apart. True when the server
// answered with success.
bool exchangeCodeForToken(const OAuth2Settings& settings, const OAuth2Grant& grant, OAuth2Tokens& tokens,
                          StringBuffer& failureInfo, const OAuth2Connector& connect, const SocketParams& io);

}  // namespace quarvel
