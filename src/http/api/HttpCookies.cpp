// Http's cookies, and the certificates of servers.

#include "http/api/HttpCall.h"
#include "net/conn/Socket2.h"
#include "pki/api/Cert.h"

namespace quarvel {

void ClsHttp::ClearInMemoryCookies() {
    MethodFrame frame(*this, "ClearInMemoryCookies", MethodFrame::brief);
    option(&HttpControl::memoryCookies)->clear();
}

bool ClsHttp::GetCookieXml(const XString& domain, XString& out) {
    MethodFrame frame(*this, "GetCookieXml");
    const StringBuffer dir = option(&HttpControl::cookieDir);
    frame.log().LogDataX("domain", domain);
    frame.log().LogDataSb("cookieDir", dir);
    return CookieMgr::getCookieText(dir, *option(&HttpControl::memoryCookies), domain, out.getUtf8SbRw(), frame.log());
}

bool ClsHttp::SetCookieXml(const XString& domain, const XString& xml) {
    MethodFrame frame(*this, "SetCookieXml");
    const StringBuffer dir = option(&HttpControl::cookieDir);
    frame.log().LogDataX("domain", domain);
    frame.log().LogDataSb("cookieDir", dir);
    return frame.finish(CookieMgr::setCookieText(dir, *option(&HttpControl::memoryCookies), domain, xml, frame.log()));
}

Ref<Certificate> ClsHttp::Sending::serverCertificate(TextView host, int port, SystemCerts& store) {
    m_log.LogData("domain", host);
    m_log.LogDataLong("port", port);
    ConnectionSettings settings(this->settings);
    settings.tls.requireCertVerify = false;  // it is only looked at, and nothing is sent
    auto connection = makeRef<Socket2>();
    if (!connection->socket2Connect(host, port, true, settings, options.readTimeoutMs, io, m_log)) return nullptr;
    Ref<Certificate> certificate = connection->getRemoteServerCerts(&store, m_log);
    constexpr uint32_t farewellMs = 100;
    connection->sockClose(Socket2::Closing::clean, farewellMs, io.monitor(), m_log);
    if (!certificate) m_log.LogError("No SSL certificate.");
    return certificate;
}

Ref<SystemCerts> ClsHttp::copyOfStore(LogBase& log) const {
    auto copy = makeRef<SystemCerts>();
    copy->mergeSysCerts(*getSystemCerts(), log);
    return copy;
}

Ref<ClsCert> ClsHttp::GetServerSslCert(const XString& domain, int port, ProgressEvent* progress) {
    Call call(*this, "GetServerSslCert", progress);
    Ref<ClsCert> object;
    const Ref<SystemCerts> store = copyOfStore(call.log());
    if (Ref<Certificate> certificate = call.serverCertificate(domain, port, *store)) {
        object = ClsCert::createNewCls();
        object->setSystemCerts(store);
        object->injectCert(std::move(certificate), call.log());
    }
    call.finish(bool(object));
    return object;
}

}  // namespace quarvel
