#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "pki/x509/CertMgr.h"

namespace quarvel {

class ClsPfx;

// Certificates and their private keys in one file, the keys under a master password.
class ClsXmlCertVault final : public ClsBase {
public:
    static Ref<ClsXmlCertVault> createNewCls() { return makeRef<ClsXmlCertVault>(); }

    CertMgr& getCertMgr() { return *m_vault; }

    void get_MasterPassword(XString& out) const;
    void put_MasterPassword(const XBurnAfterUsing& password);

    bool AddPfx(ClsPfx& pfx);
    bool AddPemFile(const XString& path, const XBurnAfterUsing& password);
    bool LoadXmlFile(const XString& path);  // joins what is there
    bool SaveXmlFile(const XString& path);

private:
    const Ref<CertMgr> m_vault = makeRef<CertMgr>();
    Guarded<XBurnAfterUsing> m_masterPassword;
    XString m_unreadPath;  // of a file that could not be loaded: it may have keys that are nowhere else
};

}  // namespace quarvel
