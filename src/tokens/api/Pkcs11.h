#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "pki/x509/SystemCerts.h"
#include "tokens/pkcs11/TokenSession.h"

namespace quarvel {

class ClsCert;
class ClsJsonObject;

// A token or card through its maker's module. Certificates that it gave sign also when this object is gone.
class ClsPkcs11 final : public ClsBase, public SystemCertsHolder {
public:
    static Ref<ClsPkcs11> createNewCls() { return makeRef<ClsPkcs11>(); }

    void get_SharedLibPath(XString& out) const { out = m_path.snapshot(); }
    void put_SharedLibPath(const XString& path);
    int get_NumCerts() const { return m_numCerts; }

    bool Initialize();
    bool Discover(bool onlyWithTokensPresent, ClsJsonObject& json);
    bool OpenSession(int slotId, bool readWrite);
    bool Login(int userType, const XBurnAfterUsing& pin);
    bool Logout();
    bool CloseSession();
    bool FindAllCerts();
    bool FindCert(const XString& certPart, const XString& partValue, ClsCert& cert);
    bool GetCert(int index, ClsCert& cert);

private:
    bool loadModule(LogBase& log);
    Ref<TokenSession> session(LogBase& log);
    bool findAllCerts(LogBase& log);
    void setCerts(CertificateIndex::List certs);
    void unlinkCerts();

    Guarded<XString> m_path;

    // Of one module; another path starts afresh.
    Ref<Pkcs11Module> m_module;
    XString m_modulePath;
    bool m_initialized = false;
    Ref<TokenSession> m_session;
    CertificateIndex::List m_certs;
    std::atomic<int> m_numCerts{0};
    bool m_certsLoaded = false;
};

}  // namespace quarvel
