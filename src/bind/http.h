#pragma once

#include "api/SecureString.h"
#include "bind/connection.h"
#include "http/api/HttpBase.h"

// The members that the classes share which are HTTP clients, as in bind/connection.h.

namespace quarvel {

// Of every one that fetches pages
inline constexpr Member httpMembers[] = {
    property<&_clsHttp::get_FetchFromCache, &_clsHttp::put_FetchFromCache>("FetchFromCache"),
    property<&_clsHttp::get_FinalRedirectUrl>("FinalRedirectUrl"),
    property<&_clsHttp::get_MaxResponseSize, &_clsHttp::put_MaxResponseSize>("MaxResponseSize"),
    property<&_clsHttp::get_MaxUrlLen, &_clsHttp::put_MaxUrlLen>("MaxUrlLen"),
    property<&_clsHttp::get_HttpProxyHostname, &_clsHttp::put_HttpProxyHostname>("ProxyDomain"),
    property<&_clsHttp::get_HttpProxyUsername, &_clsHttp::put_HttpProxyUsername>("ProxyLogin"),
    property<&_clsHttp::get_HttpProxyPassword, &_clsHttp::put_HttpProxyPassword>("ProxyPassword"),
    property<&_clsHttp::get_HttpProxyPort, &_clsHttp::put_HttpProxyPort>("ProxyPort"),
    property<&_clsHttp::get_ReadTimeout, &_clsHttp::put_ReadTimeout>("ReadTimeout"),
    property<&_clsHttp::get_UpdateCache, &_clsHttp::put_UpdateCache>("UpdateCache"),
    property<&_clsHttp::get_UserAgent, &_clsHttp::put_UserAgent>("UserAgent"),
    property<&_clsHttp::get_WasRedirected>("WasRedirected"),
};

// Of those whose every request the application makes
inline constexpr Member httpRequestMembers[] = {
    secret(property<&_clsHttp::get_AuthToken, &_clsHttp::put_AuthToken>("AuthToken")),
    property<&_clsHttp::get_FollowRedirects, &_clsHttp::put_FollowRedirects>("FollowRedirects"),
    property<&_clsHttp::get_Login, &_clsHttp::put_Login>("Login"),
    property<&_clsHttp::get_LoginDomain, &_clsHttp::put_LoginDomain>("LoginDomain"),
    property<&_clsHttp::get_MimicFireFox, &_clsHttp::put_MimicFireFox>("MimicFireFox"),
    property<&_clsHttp::get_MimicIE, &_clsHttp::put_MimicIE>("MimicIE"),
    property<&_clsHttp::get_NumCacheLevels, &_clsHttp::put_NumCacheLevels>("NumCacheLevels"),
    property<&_clsHttp::get_NumCacheRoots>("NumCacheRoots"),
    property<&_clsHttp::get_Password, &_clsHttp::put_Password>("Password"),
    property<&_clsHttp::get_HttpProxyAuthMethod, &_clsHttp::put_HttpProxyAuthMethod>("ProxyAuthMethod"),
    property<&_clsHttp::get_ProxyDirectTls, &_clsHttp::put_ProxyDirectTls>("ProxyDirectTls"),
    property<&_clsHttp::get_HttpProxyDomain, &_clsHttp::put_HttpProxyDomain>("ProxyLoginDomain"),
    method<&_clsHttp::AddCacheRoot>("AddCacheRoot"),
    method<&_clsHttp::GetCacheRoot>("GetCacheRoot"),
    method<&_clsHttp::SetSecurePassword>("SetSecurePassword"),
};

}  // namespace quarvel
