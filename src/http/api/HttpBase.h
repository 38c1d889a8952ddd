#pragma once

#include "http/engine/HttpClient.h"
#include "net/transport/api/ConnectionBase.h"

namespace quarvel {

class ClsSecureString;

// The base of the classes that are HTTP clients: Http, Spider, Atom, Rss. It keeps the options of their requests and
// the client that sends them, and has the members that they share (bind/http.h).
class _clsHttp : public _clsTls {
public:
    bool get_AllowGzip() const { return option(&HttpControl::allowGzip); }
    void put_AllowGzip(bool allow) { setOption(&HttpControl::allowGzip, allow); }
    bool get_FollowRedirects() const { return option(&HttpControl::followRedirects); }
    void put_FollowRedirects(bool follow) { setOption(&HttpControl::followRedirects, follow); }
    bool get_KeepResponseBody() const { return option(&HttpControl::keepResponseBody); }
    void put_KeepResponseBody(bool keep) { setOption(&HttpControl::keepResponseBody, keep); }
    int get_MaxResponseSize() const { return int(option(&HttpControl::maxResponseSize)); }
    void put_MaxResponseSize(int size) { setOption(&HttpControl::maxResponseSize, uint64_t(uint32_t(size))); }
    int get_MaxUrlLen() const { return int(option(&HttpControl::maxUrlLen)); }
    void put_MaxUrlLen(int length) { setOption(&HttpControl::maxUrlLen, uint32_t(length)); }
    int get_ReadTimeout() const { return int(option(&HttpControl::readTimeoutMs) / 1000); }
    void put_ReadTimeout(int seconds);

    void get_Login(XString& out) const { text(out, &HttpControl::login); }
    void put_Login(const XString& login);
    void get_LoginDomain(XString& out) const { text(out, &HttpControl::loginDomain); }
    void put_LoginDomain(const XString& domain) { setText(&HttpControl::loginDomain, domain); }
    void get_Password(XString& out) const;
    void put_Password(const XString& password);
    bool SetSecurePassword(ClsSecureString& password);
    void get_AuthToken(XString& out) const { text(out, &HttpControl::authToken); }
    void put_AuthToken(const XString& token);

    void get_UserAgent(XString& out) const { getDefaultHeader("User-Agent", out); }
    virtual void put_UserAgent(const XString& name) { setDefaultHeader("User-Agent", name); }
    bool get_MimicFireFox() const;
    void put_MimicFireFox(bool mimic);
    bool get_MimicIE() const;
    void put_MimicIE(bool mimic);

    bool get_FetchFromCache() const;
    void put_FetchFromCache(bool fetch);
    bool get_UpdateCache() const;
    void put_UpdateCache(bool update);
    int get_NumCacheLevels() const;
    void put_NumCacheLevels(int levels);
    int get_NumCacheRoots() const;
    void AddCacheRoot(const XString& dir);
    bool GetCacheRoot(int index, XString& out);

    bool get_LastFromCache() const;
    bool get_WasRedirected() const;
    void get_FinalRedirectUrl(XString& out) const;

    // An empty value removes the field.
    void setDefaultHeader(TextView name, TextView value);
    void getDefaultHeader(TextView name, XString& out) const;
    void replaceCacheRoots(const XString& dir);
    void disconnectAll(ProgressMonitor* monitor, LogBase& log);

protected:
    // The text requests of these classes, with this object's options and URL variables.
    bool httpRequestStr(TextView verb, const XString& url, XString& body, ProgressMonitor* monitor, LogBase& log);
    bool httpRequestStrRetry(TextView verb, const XString& url, XString& body, ProgressMonitor* monitor, LogBase& log);

    // The options of one request. Credentials in its URL become this object's.
    HttpControl optionsFor(TextView url, LogBase& log);
    void replaceUrlVars(XString& url) const;
    // What a request found: the reason of a failed connect, what a proxy asks for, the TLS version.
    void takeOutcome(const SocketParams& io);

    template <class T>
    T option(T HttpControl::*field) const {
        return m_options.read([&](auto& options) { return options.*field; });
    }
    template <class T>
    void setOption(T HttpControl::*field, T value) {
        m_options.change([&](auto& options) { options.*field = value; });
    }
    template <class T>
    void text(XString& out, T HttpControl::*field) const {
        m_options.read([&](auto& options) { out.setFromUtf8(options.*field); });
    }
    template <class T>
    void setText(T HttpControl::*field, const XString& value) {
        m_options.change([&](auto& options) { options.*field = T(TextView(value)); });
    }

    Guarded<HttpControl> m_options;
    Guarded<_qvHashMap> m_urlVars;
    HttpClient m_client;
};

}  // namespace quarvel
