#pragma once

#include "core/ClsBase.h"
#include "text/UrlObject.h"

namespace quarvel {

// The parts of a URL.
class ClsUrl final : public ClsBase {
public:
    bool toString(XString& out) override;

    bool ParseUrl(const XString& url);

    void get_Frag(XString& out) const { part(&UrlObject::fragment, out); }
    void get_Host(XString& out) const { part(&UrlObject::host, out); }
    void get_HostType(XString& out) const;  // "dns", "ipv4" or "ipv6"
    void get_Login(XString& out) const { part(&UrlObject::login, out); }
    void get_Password(XString& out) const;
    void get_Path(XString& out) const { part(&UrlObject::path, out); }
    void get_PathWithQueryParams(XString& out) const;
    int get_Port() const;
    void get_Query(XString& out) const { part(&UrlObject::query, out); }
    bool get_Ssl() const;

private:
    void part(StringBuffer UrlObject::*which, XString& out) const;

    UrlObject m_url;
};

}  // namespace quarvel
