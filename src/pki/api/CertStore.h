#pragma once

#include "core/ClsBase.h"
#include "pki/x509/CertificateStore.h"

namespace quarvel {

class ClsCert;

// A store of certificates: one that CreateCS opened, or those on a smart card.
class ClsCertStore final : public ClsBase {
public:
    static Ref<ClsCertStore> createNewCls() { return makeRef<ClsCertStore>(); }
    static Ref<ClsCertStore> createFromStore(std::unique_ptr<CertificateStore> store);  // none for none
    // The user's own store, whose certificates know the keys that the system keeps for them.
    static Ref<ClsCertStore> openCurrentUserStore(bool readOnly, LogBase& log);

    int get_NumCerts() const { return m_numCerts; }

    bool OpenSmartcard(const XString& modulePath);  // or nothing, for that of the first card
    bool GetCert(int index, ClsCert& cert);
    bool FindCert(const XString& certPart, const XString& partValue, ClsCert& cert);
    bool AddCert(ClsCert& cert);
    bool RemoveCert(ClsCert& cert);

private:
    bool hasStore(LogBase& log) const;
    void setStore(std::unique_ptr<CertificateStore> store);
    template <class Change>
    bool changeBy(ClsCert& cert, LogBase& log, Change change);

    std::unique_ptr<CertificateStore> m_store;
    bool m_isOfUser = false;
    std::atomic<int> m_numCerts{0};
};

}  // namespace quarvel
