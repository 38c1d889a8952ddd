#pragma once

#include "core/ClsBase.h"
#include "crypto/pk/UnshroudedKey.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class ClsCert;
class ClsCertChain;
class ClsJavaKeyStore;
class ClsPfx;
class ClsPrivateKey;

// The private keys and certificates of a PEM text, each in the order in which they stand there.
class ClsPem final : public ClsBase, public SystemCertsHolder {
public:
    static Ref<ClsPem> createNewCls() { return makeRef<ClsPem>(); }

    size_t getHeapSize() const override { return getStoreHeapSize(); }
    bool toString(XString& out) override;  // PEM

    // For other classes
    bool loadPem(TextView text, TextView password, LogBase& log);
    bool loadPrivateKey(int index, _qvPublicKey& out, LogBase& log) const;
    Ref<ClsPrivateKey> getClsPrivateKey(int index, LogBase& log) const;
    Ref<ClsCert> getCert(int index, LogBase& log) const;
    // The key's certificate with its issuers, from this object's certificates.
    Ref<ClsCertChain> getPrivateKeyChain(int index, LogBase& log);
    // These also go to the object's store. A certificate that is there is not added again.
    bool addCertificate(Ref<Certificate> certificate, LogBase& log);
    bool addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log);
    bool toPem(XString& out, LogBase& log) const;

    // From here on: what JavaScript sees.
    int get_NumCerts() const;
    int get_NumPrivateKeys() const;

    bool LoadPem(const XString& text, const XBurnAfterUsing& password);
    bool LoadPemFile(const XString& path, const XBurnAfterUsing& password);
    Ref<ClsCert> GetCert(int index);
    Ref<ClsPrivateKey> GetPrivateKey(int index);
    Ref<ClsJavaKeyStore> ToJks(const XString& alias, const XBurnAfterUsing& password);
    bool ToPem(XString& out);
    Ref<ClsPfx> ToPfx();

private:
    const UnshroudedKey2* keyAt(int index, LogBase& log) const;

    CertificateIndex m_certs;
    std::vector<std::unique_ptr<UnshroudedKey2>> m_keys;
};

}  // namespace quarvel
