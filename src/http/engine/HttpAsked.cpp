#include "http/engine/HttpAsked.h"

namespace quarvel {

bool QuickAsked::prepare(const HttpRoute& route, const Pass& pass, RenderedRequest& out, const HttpControl& options,
                         ProgressMonitor* monitor, LogBase& log) {
    return HttpRequestBuilder::buildQuickRequest(route, m_verb, m_url, pass.answer, pass.validators, out.requestTarget,
                                                 out.startLine, options, monitor, log);
}

void QuickAsked::follow(const UrlObject& url, int status, bool, const HttpControl&) {
    m_url = url;
    if (status == 303) m_verb.setString("GET");
}

void FullAsked::getUrl(const HttpRoute& route, StringBuffer& out) const {
    out.clear();
    route.appendSite(out);
    out.append(m_request->getPath());
}

bool FullAsked::prepare(const HttpRoute& route, const Pass& pass, RenderedRequest& out, const HttpControl& options,
                        ProgressMonitor* monitor, LogBase& log) {
    return m_request->generateRequestHeader(route, pass.authOnly, pass.answer, out, options, monitor, log);
}

void FullAsked::follow(const UrlObject& url, int status, bool leavesHost, const HttpControl& options) {
    if (!m_changed) {
        m_changed = m_request->lend();
        m_request = m_changed.get();
    }
    StringBuffer path;
    url.getPathWithQuery(path);
    m_changed->setPath(path);
    if (leavesHost) {
        m_changed->host.clear();
        for (auto name : {"Authorization", "Cookie"}) m_changed->header.removeMimeField(name, true);
    }
    const bool asked = m_changed->getRequestVerb().equalsNoCase("GET");
    const bool asksOnly = status == 303 || (status == 302 && options.redirectVerb.equals("GET") && !asked);
    if (asksOnly) m_changed->setRequestVerb("GET");
    if (status == 302 && !options.redirectVerb.isEmpty()) m_changed->setRequestVerb(options.redirectVerb);
    if (asked) m_changed->data.items.clear();  // the new URL has its own parameters
    const bool hasBody = !m_changed->data.body.isEmpty() || !m_changed->data.bodyFile.isEmpty();
    if (!asksOnly && (!asked || hasBody)) return;
    m_changed->data = HttpRequestData();
    m_changed->contentType.clear();
    m_changed->contentTypeForced = false;
    for (auto name : {"Content-MD5", "Content-Encoding", "Expect"}) m_changed->header.removeMimeField(name, true);
}

}  // namespace quarvel
