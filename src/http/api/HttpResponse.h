#pragma once

#include <mutex>

#include "core/ClsBase.h"
#include "http/engine/Cookie.h"
#include "http/engine/HttpResult.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;

// What a server answered. Http fills it before anybody else sees it; from then on it never changes.
class ClsHttpResponse final : public ClsBase {
public:
    static Ref<ClsHttpResponse> createNewCls() { return makeRef<ClsHttpResponse>(); }
    size_t getHeapSize() const override { return m_body.getCapacity(); }

    // To fill it
    HttpResult& getHttpResult() { return m_result; }
    DataBuffer& getBodyDb() { return m_body; }
    void setDomain(TextView host) { m_domain.setFromUtf8(host); }
    void setDomainFromUrl(TextView url, LogBase& log);

    void get_Body(DataBuffer& out) const { out.appendDb(m_body); }
    void get_BodyQP(XString& out) const;
    void get_BodyStr(XString& out);
    void get_Charset(XString& out) const;
    int64_t get_ContentLength() const { return int64_t(m_result.response.contentLength); }
    void get_DateStr(XString& out) const;
    void get_Domain(XString& out) const { out = m_domain; }
    void get_FinalRedirectUrl(XString& out) const { out.setFromUtf8(m_result.finalRedirectUrl); }
    void get_FullMime(XString& out);
    void get_Header(XString& out) const;
    int get_NumCookies();
    int get_NumHeaderFields() const { return m_result.response.fields.getNumFields(); }
    int get_StatusCode() const { return m_result.status(); }
    void get_StatusLine(XString& out) const { out.setFromUtf8(m_result.response.statusLine); }
    void get_StatusText(XString& out) const { out.setFromUtf8(m_result.response.statusText); }

    bool GetBodyBd(ClsBinData& out);
    bool GetBodySb(ClsStringBuilder& out);
    bool GetCookieDomain(int index, XString& out);
    bool GetCookieExpiresStr(int index, XString& out);
    bool GetCookieName(int index, XString& out);
    bool GetCookiePath(int index, XString& out);
    bool GetCookieValue(int index, XString& out);
    bool GetHeaderField(const XString& name, XString& out);
    bool GetHeaderFieldAttr(const XString& name, const XString& attribute, XString& out);
    bool GetHeaderName(int index, XString& out);
    bool GetHeaderValue(int index, XString& out);
    bool SaveBodyBinary(const XString& path);
    bool SaveBodyText(bool crlf, const XString& path);
    bool UrlEncParamValue(const XString& encodedParams, const XString& name, XString& out);

    // The body as text.
    void appendBodyUtf8(StringBuffer& out, LogBase& log) const;

private:
    const std::vector<_qvCookie>& checkFetchCookies(LogBase& log);
    bool cookieText(int index, StringBuffer _qvCookie::*field, XString& out, LogBase& log);

    HttpResult m_result;
    DataBuffer m_body;
    XString m_domain;
    std::once_flag m_cookiesGathered;
    std::vector<_qvCookie> m_cookies;
};

}  // namespace quarvel
