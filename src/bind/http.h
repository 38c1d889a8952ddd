#pragma once

#include "api/SecureString.h"
#include "bind/connection.h"
#include "http/api/HttpBase.h"

// The members that the classes share which are HTTP clients, as in bind/connection.h.

namespace quarvel {

// Of every one that fetches pages
inline constexpr Member httpMembers[] = {
    // Answers from the folders of AddCacheRoot, or the CacheDir of a Spider, where they have the page and it is still
    // fresh.
    property<&_clsHttp::get_FetchFromCache, &_clsHttp::put_FetchFromCache>("FetchFromCache"),
    // Where the last request ended after its redirects.
    property<&_clsHttp::get_FinalRedirectUrl>("FinalRedirectUrl"),
    // Bytes. What is larger fails. 0: no limit, so that an answer without an end takes up to 4 GB of memory. Set it
    // where strangers answer. A Spider has 300,000 at first.
    property<&_clsHttp::get_MaxResponseSize, &_clsHttp::put_MaxResponseSize>("MaxResponseSize"),
    // A longer URL fails. 2,000 at first, 300 for a Spider.
    property<&_clsHttp::get_MaxUrlLen, &_clsHttp::put_MaxUrlLen>("MaxUrlLen"),
    // An HTTP proxy through which requests go: its name or address. Empty: none.
    property<&_clsHttp::get_HttpProxyHostname, &_clsHttp::put_HttpProxyHostname>("ProxyDomain"),
    property<&_clsHttp::get_HttpProxyUsername, &_clsHttp::put_HttpProxyUsername>("ProxyLogin"),
    property<&_clsHttp::get_HttpProxyPassword, &_clsHttp::put_HttpProxyPassword>("ProxyPassword"),
    // 80 at first.
    property<&_clsHttp::get_HttpProxyPort, &_clsHttp::put_HttpProxyPort>("ProxyPort"),
    // Seconds to wait for the next bytes, not for the whole answer.
    property<&_clsHttp::get_ReadTimeout, &_clsHttp::put_ReadTimeout>("ReadTimeout"),
    // Keeps answers in the folders of AddCacheRoot, or the CacheDir of a Spider, for whoever asks next. Those to
    // requests with a login, a cookie or a header field of your own (such as X-Api-Key) are kept for nobody.
    property<&_clsHttp::get_UpdateCache, &_clsHttp::put_UpdateCache>("UpdateCache"),
    property<&_clsHttp::get_UserAgent, &_clsHttp::put_UserAgent>("UserAgent"),
    property<&_clsHttp::get_WasRedirected>("WasRedirected"),
};

// Of those whose every request the application makes
inline constexpr Member httpRequestMembers[] = {
    // Goes out as "Authorization: Bearer …", in place of Login and Password.
    secret(property<&_clsHttp::get_AuthToken, &_clsHttp::put_AuthToken>("AuthToken")),
    property<&_clsHttp::get_FollowRedirects, &_clsHttp::put_FollowRedirects>("FollowRedirects"),
    // The user, with Password. They go out at once over TLS. Over plain HTTP they do so with BasicAuth alone; otherwise
    // they wait for a server that asks in a way that shows the password to nobody. Those in a URL go to its host alone.
    property<&_clsHttp::get_Login, &_clsHttp::put_Login>("Login"),
    // The user's domain, for NTLM.
    property<&_clsHttp::get_LoginDomain, &_clsHttp::put_LoginDomain>("LoginDomain"),
    // Sends the header fields that this browser sends, for sites that turn programs away.
    property<&_clsHttp::get_MimicFireFox, &_clsHttp::put_MimicFireFox>("MimicFireFox"),
    // Sends the header fields that this browser sends, for sites that turn programs away.
    property<&_clsHttp::get_MimicIE, &_clsHttp::put_MimicIE>("MimicIE"),
    // 0 to 2: folders within folders, for caches of many thousands of pages.
    property<&_clsHttp::get_NumCacheLevels, &_clsHttp::put_NumCacheLevels>("NumCacheLevels"),
    property<&_clsHttp::get_NumCacheRoots>("NumCacheRoots"),
    property<&_clsHttp::get_Password, &_clsHttp::put_Password>("Password"),
    // "Basic" or "NTLM". Empty: the proxy wants no login.
    property<&_clsHttp::get_HttpProxyAuthMethod, &_clsHttp::put_HttpProxyAuthMethod>("ProxyAuthMethod"),
    // Speaks TLS with the proxy itself.
    property<&_clsHttp::get_ProxyDirectTls, &_clsHttp::put_ProxyDirectTls>("ProxyDirectTls"),
    // The user's domain at the proxy, for NTLM.
    property<&_clsHttp::get_HttpProxyDomain, &_clsHttp::put_HttpProxyDomain>("ProxyLoginDomain"),
    // A folder in which pages are kept. Several share the load, as on several disks.
    method<&_clsHttp::AddCacheRoot>("AddCacheRoot"),
    // The first folder is 0.
    method<&_clsHttp::GetCacheRoot>("GetCacheRoot"),
    // Sets Password without a copy of it in JavaScript.
    method<&_clsHttp::SetSecurePassword>("SetSecurePassword"),
};

}  // namespace quarvel
