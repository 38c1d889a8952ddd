#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "pki/keystores/Pkcs12.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class ClsCert;
class ClsCertChain;
class ClsJavaKeyStore;
class ClsPem;
class ClsPrivateKey;
class ClsXmlCertVault;

// A PKCS#12 file: private keys with their certificates, under one password.
class ClsPfx final : public ClsBase, public SystemCertsHolder {
public:
    static Ref<ClsPfx> createNewCls() { return makeRef<ClsPfx>(); }

    size_t getHeapSize() const override;

    // For other classes
    bool loadPfx(const DataBuffer& pfx, TextView password, LogBase& log);
    bool loadClsPem(ClsPem& pem, LogBase& log);
    bool pfxToDb(const XString& password, DataBuffer& out, LogBase& log) const;
    // The certificate must have its private key.
    bool addCert(ClsCert& cert, bool includeChain, bool mustReachRoot, LogBase& log);
    bool addPfxPrivateKey(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log);
    bool addTrustedCert(Ref<Certificate> certificate, LogBase& log);  // without a key
    Ref<ClsCert> getCert(int index, LogBase& log);
    Ref<ClsPrivateKey> pfxGetPrivateKey(int index, LogBase& log) const;
    Pkcs12::Certs certificates() const;  // each with its private key where that is here

    // From here on: what JavaScript sees.
    void get_AlgorithmId(XString& out) const;
    void put_AlgorithmId(const XString& name);
    void get_Pbes2CryptAlg(XString& out) const;
    void put_Pbes2CryptAlg(const XString& name);
    void get_Pbes2HmacAlg(XString& out) const;
    void put_Pbes2HmacAlg(const XString& name);
    int get_NumCerts() const;
    int get_NumPrivateKeys() const;

    bool AddCert(ClsCert& cert, bool includeChain);
    bool AddPrivateKey(ClsPrivateKey& key, ClsCertChain& chain);
    Ref<ClsCert> FindCertByLocalKeyId(const XString& localKeyId, const XString& encoding);
    Ref<ClsCert> GetCert(int index);
    Ref<ClsPrivateKey> GetPrivateKey(int index);
    bool GetSafeBagAttr(bool forPrivateKey, int index, const XString& name, XString& out);
    bool SetSafeBagAttr(bool forPrivateKey, int index, const XString& name, const XString& value,
                        const XString& encoding);
    bool ImportToWindows(bool exportable, bool userProtected, bool machineKeyset, bool allowOverwriteKey,
                         bool allowExport, const XString& leafStore, const XString& intermediateStore,
                         const XString& rootStore, const XString& extraOptions);
    bool LoadPem(const XString& pem, const XBurnAfterUsing& password);
    bool LoadPfxBytes(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool LoadPfxEncoded(const XString& text, const XString& encoding, const XBurnAfterUsing& password);
    bool LoadPfxFile(const XString& path, const XBurnAfterUsing& password);
    bool ToBinary(const XBurnAfterUsing& password, DataBuffer& out);
    bool ToEncodedString(const XBurnAfterUsing& password, const XString& encoding, XString& out);
    bool ToFile(const XBurnAfterUsing& password, const XString& path);
    Ref<ClsJavaKeyStore> ToJavaKeyStore(const XString& alias, const XBurnAfterUsing& password);
    bool ToPem(XString& out);
    bool ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                 const XBurnAfterUsing& password, XString& out);
    bool UseCertVault(ClsXmlCertVault& vault);

private:
    struct PemOptions;

    bool addWithChain(std::unique_ptr<UnshroudedKey2> key, const Pkcs12::Certs& chain, LogBase& log);
    void shareCerts(LogBase& log);
    bool toPem(const PemOptions& options, XString& out, LogBase& log) const;
    bool writePemKeys(const PemOptions& options, StringBuffer& out, LogBase& log) const;
    void writePemCerts(const PemOptions& options, StringBuffer& out, LogBase& log) const;

    Pkcs12 m_content;
    Guarded<Pkcs12Algorithms> m_algorithms;  // as the last file had them, and as the next one will
};

}  // namespace quarvel
