#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsCert;
class ClsJavaKeyStore;

// The root certificates that this process trusts beside the system's. All objects share them, and a change acts at
// once.
class ClsTrustedRoots final : public ClsBase {
public:
    static Ref<ClsTrustedRoots> createNewCls() { return makeRef<ClsTrustedRoots>(); }

    bool get_RejectSelfSignedCerts() const;
    void put_RejectSelfSignedCerts(bool reject);
    bool get_TrustSystemCaRoots() const;
    void put_TrustSystemCaRoots(bool trust);

    bool AddCert(ClsCert& cert);
    // Every certificate of these, or none
    bool AddJavaKeyStore(ClsJavaKeyStore& keyStore);  // its trusted ones
    bool LoadPemFile(const XString& path);
};

}  // namespace quarvel
