#pragma once

#include "http/engine/HttpRoad.h"
#include "text/UrlObject.h"

namespace quarvel {

// A request without a body, by its URL.
class QuickAsked final : public HttpAsked {
public:
    QuickAsked(TextView verb, const UrlObject& url) : m_verb(verb), m_url(url) {}

    const StringBuffer& verb() const override { return m_verb; }
    void getUrl(const HttpRoute&, StringBuffer& out) const override { out = m_url.url; }
    bool prepare(const HttpRoute& route, const Pass& pass, RenderedRequest& out, const HttpControl& options,
                 ProgressMonitor* monitor, LogBase& log) override;
    void follow(const UrlObject& url, int status, bool leavesHost, const HttpControl& options) override;

private:
    StringBuffer m_verb;
    UrlObject m_url;
};

// A request of any kind. It stays as it is; redirects change a copy that reads its bytes.
class FullAsked final : public HttpAsked {
public:
    explicit FullAsked(const _qvHttpRequest& request) : m_request(&request) {}

    const StringBuffer& verb() const override { return m_request->getRequestVerb(); }
    void getUrl(const HttpRoute& route, StringBuffer& out) const override;
    bool prepare(const HttpRoute& route, const Pass& pass, RenderedRequest& out, const HttpControl& options,
                 ProgressMonitor* monitor, LogBase& log) override;
    void follow(const UrlObject& url, int status, bool leavesHost, const HttpControl& options) override;

private:
    const _qvHttpRequest* m_request;
    std::unique_ptr<_qvHttpRequest> m_changed;
};

}  // namespace quarvel
