#include "http/api/Url.h"

#include "core/MethodFrame.h"

namespace quarvel {

void ClsUrl::part(StringBuffer UrlObject::*which, XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_url.*which);
}

bool ClsUrl::toString(XString& out) {
    part(&UrlObject::url, out);
    return true;
}

bool ClsUrl::ParseUrl(const XString& url) {
    MethodFrame frame(*this, "ParseUrl");
    return frame.finish(m_url.urlObject_loadUrl(url, frame.log()));
}

void ClsUrl::get_HostType(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_url.ipv6 ? "ipv6" : QuarvelUrl::hasNoLetters(m_url.host) ? "ipv4" : "dns");
}

void ClsUrl::get_Password(XString& out) const {
    out.setSecure(true);
    part(&UrlObject::password, out);
}

void ClsUrl::get_PathWithQueryParams(XString& out) const {
    CritSecExitor lock(this);
    m_url.getPathWithQuery(out.getUtf8SbRw());
}

int ClsUrl::get_Port() const {
    CritSecExitor lock(this);
    return m_url.port;
}

bool ClsUrl::get_Ssl() const {
    CritSecExitor lock(this);
    return m_url.tls;
}

}  // namespace quarvel
