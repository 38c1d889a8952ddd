#pragma once

#include "http/engine/HttpClient.h"
#include "net/transport/api/ConnectionBase.h"

namespace quarvel {

class ClsSecureString;

// The base of the classes that are HTTP clients: Http, Spider, Atom, Rss. It keeps the options of their requests and
// the client that sends them, and has the members that they share (bind/http.h).
//
// A method that sends a request takes a copy of the options first, and changes that copy as it needs:
//
//     WaitingCall call(*this, "QuickGetStr", progress);
//     return call.finish(httpRequestStrRetry("GET", url, out, &call.monitor(), call.log()));
class _clsHttp : public _clsTls {
public:
    void keepSettings(KeptSettings& kept) const override { _clsTls::keepSettings(kept.keep(m_options, m_urlVars)); }
    _clsHttp() { put_HttpProxyForHttp(true); }

    int64_t get_MaxResponseSize() const { return int64_t(option(&HttpControl::maxResponseSize)); }
    void put_MaxResponseSize(int64_t size) { setOption(&HttpControl::maxResponseSize, uint64_t(size)); }
    int get_MaxUrlLen() const { return int(option(&HttpControl::maxUrlLen)); }
    void put_MaxUrlLen(int length) { setOption(&HttpControl::maxUrlLen, uint32_t(length)); }
    int get_ReadTimeout() const { return int(option(&HttpControl::readTimeoutMs) / 1000); }  // in seconds
    void put_ReadTimeout(int seconds);
    bool get_FollowRedirects() const { return option(&HttpControl::followRedirects); }
    void put_FollowRedirects(bool follow) { setOption(&HttpControl::followRedirects, follow); }

    void get_Login(XString& out) const { getText(&HttpControl::login, out); }
    void put_Login(const XString& login);
    void get_LoginDomain(XString& out) const { getText(&HttpControl::loginDomain, out); }
    void put_LoginDomain(const XString& domain) { setOption(&HttpControl::loginDomain, domain); }
    void get_Password(XString& out) const;
    void put_Password(const XBurnAfterUsing& password);
    bool SetSecurePassword(ClsSecureString& password);
    void get_AuthToken(XString& out) const { getText(&HttpControl::authToken, out); }
    void put_AuthToken(const XString& token);

    void get_UserAgent(XString& out) const { getDefaultHeader("User-Agent", out); }
    virtual void put_UserAgent(const XString& name) { setDefaultHeader("User-Agent", name); }
    bool get_MimicFireFox() const;
    void put_MimicFireFox(bool mimic);
    bool get_MimicIE() const;
    void put_MimicIE(bool mimic);

    bool get_ProxyDirectTls() const { return get(&HttpProxy::directTls); }
    void put_ProxyDirectTls(bool direct) { set(&HttpProxy::directTls, direct); }

    bool get_FetchFromCache() const;
    void put_FetchFromCache(bool fetch);
    bool get_UpdateCache() const;
    void put_UpdateCache(bool update);
    int get_NumCacheLevels() const { return cache()->getLevel(); }
    void put_NumCacheLevels(int levels) { cache()->setLevel(levels); }
    int get_NumCacheRoots() const { return cache()->getNumRoots(); }
    void AddCacheRoot(const XString& dir);
    bool GetCacheRoot(int index, XString& out);
    void replaceCacheRoots(const XString& dir);

    // Of the last request
    bool get_LastFromCache() const;
    bool get_WasRedirected() const;
    void get_FinalRedirectUrl(XString& out) const;

    // The fields that go with every request. An empty value removes them.
    void setDefaultHeader(TextView name, TextView value);
    void getDefaultHeader(TextView name, XString& out) const;

    void put_BandwidthThrottleUp(int bytesPerSecond) override;
    void put_BandwidthThrottleDown(int bytesPerSecond) override;
    // With the TLS sessions that were kept
    void closeAllConnections() override;
    void disconnectAll(ProgressMonitor* monitor, LogBase& log) { m_client.disconnectAll(monitor, log); }

protected:
    // The text requests of these classes, with this object's options and URL variables.
    bool httpRequestStr(TextView verb, const XString& url, XString& body, ProgressMonitor* monitor, LogBase& log);
    bool httpRequestStrRetry(TextView verb, const XString& url, XString& body, ProgressMonitor* monitor, LogBase& log);

    // The options of one request. Credentials in its URL become this object's, for that URL's host.
    HttpControl optionsFor(TextView url, LogBase& log);
    // "{$name}" becomes the variable's value, or nothing.
    void replaceUrlVars(XString& url) const;
    void logSessionLog(LogBase& log) const;

    template <class T>
    T option(T HttpControl::*field) const {
        return m_options.read([&](auto& options) { return options.*field; });
    }
    template <class T, class Value>
    void setOption(T HttpControl::*field, const Value& value) {
        m_options.change([&](auto& options) { options.*field = value; });
    }
    void getText(XString HttpControl::*field, XString& out) const {
        m_options.read([&](auto& options) { out = options.*field; });
    }
    Ref<DiskCache> cache() const { return option(&HttpControl::cache); }

    Guarded<HttpControl> m_options;
    Guarded<_qvHashMap> m_urlVars;
    HttpClient m_client;

private:
    template <class Send>
    bool sendStr(const XString& url, ProgressMonitor* monitor, LogBase& log, Send send);
};

}  // namespace quarvel
