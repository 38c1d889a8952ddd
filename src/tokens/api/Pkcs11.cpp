#include "tokens/api/Pkcs11.h"

#include "core/MethodFrame.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/x509/CertificateChoice.h"
#include "tokens/pkcs11/Pkcs11Report.h"

namespace quarvel {

void ClsPkcs11::put_SharedLibPath(const XString& path) {
    m_path.change([&](XString& own) { own.copyFromX(path); });
}

bool ClsPkcs11::loadModule(LogBase& log) {
    const XString path = m_path.snapshot();
    if (m_module && path.equalsX(m_modulePath)) return true;
    unlinkCerts();
    m_session = nullptr;
    m_initialized = false;
    m_module = Pkcs11Module::load(path, log);
    m_modulePath.copyFromX(path);
    return bool(m_module);
}

Ref<TokenSession> ClsPkcs11::session(LogBase& log) {
    if (!loadModule(log)) return nullptr;
    if (!m_session) log.LogError("No PKCS11 session is open.");
    return m_session;
}

bool ClsPkcs11::Initialize() {
    MethodFrame frame(*this, "Initialize");
    if (!loadModule(frame.log())) return frame.finish(false);
    if (m_initialized) {
        frame.log().LogInfo("Already initialized.");
        return frame.finish(true);
    }
    put_VerboseLogging(true);
    m_initialized = m_module->initialize(frame.log());
    return frame.finish(m_initialized);
}

bool ClsPkcs11::Discover(bool onlyWithTokensPresent, ClsJsonObject& json) {
    MethodFrame frame(*this, "Discover");
    json.clearJson();
    const XString path = m_path.snapshot();
    if (path.isEmpty()) {
        frame.log().LogInfo("SharedLibPath is empty, looking for installed modules...");
        reportInstalledModules(json, frame.log());
        return frame.finish(true);
    }
    frame.log().LogDataX("sharedLibPath", path);
    put_VerboseLogging(true);
    return frame.finish(loadModule(frame.log()) && reportModule(*m_module, onlyWithTokensPresent, json, frame.log()));
}

bool ClsPkcs11::OpenSession(int slotId, bool readWrite) {
    MethodFrame frame(*this, "OpenSession");
    if (!loadModule(frame.log())) return frame.finish(false);
    if (m_session) return frame.finish(fail(frame.log(), "PKCS11 session is already open."));
    m_session = TokenSession::open(m_module, slotId, readWrite, frame.log());
    return frame.finish(bool(m_session));
}

bool ClsPkcs11::Login(int userType, const XBurnAfterUsing& pin) {
    MethodFrame frame(*this, "Login");
    const auto token = session(frame.log());
    if (!token || !token->pkcs11Login(userType, pin, false, frame.log())) return frame.finish(false);
    m_certsLoaded = false;  // those that are there don't know of their keys yet
    return frame.finish(true);
}

bool ClsPkcs11::Logout() {
    MethodFrame frame(*this, "Logout");
    const auto token = session(frame.log());
    return frame.finish(token && token->pkcs11Logout(frame.log()));
}

bool ClsPkcs11::CloseSession() {
    MethodFrame frame(*this, "CloseSession");
    const auto token = session(frame.log());
    unlinkCerts();
    if (!token || !token->close(frame.log())) return frame.finish(false);
    m_session = nullptr;
    return frame.finish(true);
}

void ClsPkcs11::setCerts(CertificateIndex::List certs) {
    m_certs = std::move(certs);
    m_numCerts = int(m_certs.size());
}

// Keys are out of reach from now on, also for those who got their certificate here.
void ClsPkcs11::unlinkCerts() {
    const auto unlink = [&](const CertificateIndex::List& certs) {
        for (const auto& certificate : certs)
            if (m_session && certificate->pkcs11Link().session.get() == m_session.get())
                certificate->unlinkPkcs11Session();
    };
    unlink(m_certs);
    unlink(getSystemCerts()->certificates());
    setCerts({});
    m_certsLoaded = false;
}

bool ClsPkcs11::findAllCerts(LogBase& log) {
    m_certsLoaded = false;
    const auto token = session(log);
    CertificateIndex::List certs;
    if (token) m_certsLoaded = token->findAllCerts(certs, log);
    for (const auto& certificate : certs) getSystemCerts()->addCertificate(certificate, log);
    setCerts(std::move(certs));
    return m_certsLoaded;
}

bool ClsPkcs11::FindAllCerts() {
    MethodFrame frame(*this, "FindAllCerts");
    put_VerboseLogging(true);
    return frame.finish(findAllCerts(frame.log()));
}

bool ClsPkcs11::FindCert(const XString& certPart, const XString& partValue, ClsCert& cert) {
    MethodFrame frame(*this, "FindCert_pkcs11");
    if (!m_certsLoaded && !findAllCerts(frame.log())) return frame.finish(false);
    auto found = findCert(m_certs, certPart, partValue, frame.log());
    return frame.finish(found && cert.injectCert(std::move(found), frame.log()) &&
                        cert.mergeSysCerts(*this, frame.log()));
}

bool ClsPkcs11::GetCert(int index, ClsCert& cert) {
    MethodFrame frame(*this, "GetCert_pkcs11");
    if (index < 0 || size_t(index) >= m_certs.size())
        return frame.finish(fail(frame.log(), "Error loading certificate object from DER."));
    cert.injectCert(m_certs[size_t(index)], frame.log());
    cert.setSystemCerts(getSystemCerts());
    return frame.finish(true);
}

}  // namespace quarvel
