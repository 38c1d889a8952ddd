#pragma once

#include "core/ClsBase.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class ClsCert;
class ClsJsonObject;

// A certificate with its issuers, each behind the one that it issued.
class ClsCertChain final : public ClsBase, public SystemCertsHolder {
public:
    using List = CertificateIndex::List;

    static Ref<ClsCertChain> createNewCls() { return makeRef<ClsCertChain>(); }

    size_t getHeapSize() const override { return getStoreHeapSize(); }

    // For other classes
    // The new object shares the store.
    static Ref<ClsCertChain> constructCertChain(Ref<Certificate> certificate, Ref<SystemCerts> store,
                                                bool mustReachRoot, bool includeRoot, LogBase& log);
    void copyChain(const List& list);              // the chain becomes the list
    void copyToChain(List& list) const;            // the list becomes the chain
    Ref<Certificate> getCertPtr(int index) const;  // none outside
    Ref<ClsCert> getCertInChain(int index, LogBase& log);
    bool getCertBinary(int index, DataBuffer& out) const;  // appends
    // The base64 texts of an "x5c" array; without one the chain is empty.
    bool loadX5C(ClsJsonObject& json, LogBase& log);
    bool verifyCertSignatures(bool expiredOnesFail, LogBase& log) const;
    bool isRootTrusted(LogBase& log) const;

    // From here on: what JavaScript sees.
    int get_NumCerts() const;
    bool get_ReachesRoot() const;

    Ref<ClsCert> GetCert(int index);
    bool LoadX5C(ClsJsonObject& json);
    bool VerifyCertSignatures();  // false also for an expired certificate
    bool IsRootTrusted();

private:
    List m_chain;
};

}  // namespace quarvel
