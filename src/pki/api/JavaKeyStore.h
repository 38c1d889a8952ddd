#pragma once

#include "core/ClsBase.h"
#include "pki/api/CertChain.h"
#include "pki/keystores/JavaKeyFile.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsJsonObject;
class ClsPem;
class ClsPfx;
class ClsPrivateKey;
class ClsStringBuilder;
class ClsXmlCertVault;

// A Java key store: private keys with their certificate chains, trusted certificates and secret keys, each under an
// alias.
class ClsJavaKeyStore final : public ClsBase, public SystemCertsHolder {
public:
    static Ref<ClsJavaKeyStore> createNewCls() { return makeRef<ClsJavaKeyStore>(); }

    size_t getHeapSize() const override;

    // For other classes
    bool addPfx(ClsPfx& pfx, const XString& alias, const XString& password, LogBase& log);
    bool addClsPem(ClsPem& pem, const XString& alias, const XString& password, LogBase& log);
    bool addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, const XString& alias, const XString& password,
                        LogBase& log);
    bool addTrustedCert(ClsCert& cert, const XString& alias, LogBase& log);
    Ref<ClsCertChain> getPrivateKeyCertChain(int index, LogBase& log);
    Ref<ClsPrivateKey> getClsPrivateKey(const XString& password, int index, LogBase& log) const;
    Ref<ClsCert> getClsTrustedCert(int index, LogBase& log);

    // From here on: what JavaScript sees.
    int get_NumPrivateKeys() const;
    int get_NumSecretKeys() const;
    int get_NumTrustedCerts() const;
    bool get_RequireCompleteChain() const { return m_requireCompleteChain; }
    void put_RequireCompleteChain(bool require) { m_requireCompleteChain = require; }
    bool get_VerifyKeyedDigest() const { return m_verifyKeyedDigest; }
    void put_VerifyKeyedDigest(bool verify) { m_verifyKeyedDigest = verify; }

    bool AddPfx(ClsPfx& pfx, const XString& alias, const XBurnAfterUsing& password);
    bool AddPrivateKey(ClsCert& cert, const XString& alias, const XBurnAfterUsing& password);
    bool AddSecretKey(const XString& encodedKey, const XString& encoding, const XString& algorithm,
                      const XString& alias, const XBurnAfterUsing& password);
    bool AddTrustedCert(ClsCert& cert, const XString& alias);
    bool ChangePassword(int index, const XBurnAfterUsing& oldPassword, const XBurnAfterUsing& newPassword);
    Ref<ClsCertChain> FindCertChain(const XString& alias, bool caseSensitive);
    Ref<ClsPrivateKey> FindPrivateKey(const XBurnAfterUsing& password, const XString& alias, bool caseSensitive);
    Ref<ClsCert> FindTrustedCert(const XString& alias, bool caseSensitive);
    Ref<ClsCertChain> GetCertChain(int index);
    Ref<ClsPrivateKey> GetPrivateKey(const XBurnAfterUsing& password, int index);
    bool GetPrivateKeyAlias(int index, XString& out);
    bool GetSecretKey(const XBurnAfterUsing& password, int index, const XString& encoding, XString& out);
    bool GetSecretKeyAlias(int index, XString& out);
    Ref<ClsCert> GetTrustedCert(int index);
    bool GetTrustedCertAlias(int index, XString& out);
    bool LoadBd(const XBurnAfterUsing& password, ClsBinData& data);
    bool LoadBinary(const XBurnAfterUsing& password, const DataBuffer& data);
    bool LoadEncoded(const XBurnAfterUsing& password, const XString& text, const XString& encoding);
    bool LoadFile(const XBurnAfterUsing& password, const XString& path);
    bool LoadJwkSet(const XBurnAfterUsing& password, ClsJsonObject& jwkSet);
    bool RemoveEntry(int entryType, int index);
    bool SetAlias(int entryType, int index, const XString& alias);
    bool ToBinary(const XBurnAfterUsing& password, DataBuffer& out);
    bool ToEncodedString(const XBurnAfterUsing& password, const XString& encoding, XString& out);
    bool ToFile(const XBurnAfterUsing& password, const XString& path);
    bool ToJwkSet(const XBurnAfterUsing& password, ClsStringBuilder& jwkSet);
    Ref<ClsPem> ToPem(const XBurnAfterUsing& password);
    Ref<ClsPfx> ToPfx(const XBurnAfterUsing& password);
    bool UseCertVault(ClsXmlCertVault& vault);

private:
    bool load(const DataBuffer& file, const XString& password, LogBase& log);
    // Without an alias the certificate gives one.
    bool addJksPrivateKey(const Ref<Certificate>& certificate, Ref<SystemCerts> store, const XString& alias,
                          const XString& password, LogBase& log);
    bool addKeyEntry(const _qvPublicKey& key, const ClsCertChain::List& chain, const XString& alias,
                     const XString& password, LogBase& log);
    bool addSecretKey(TextView encodedKey, TextView encoding, TextView algorithm, const XString& alias,
                      const XString& password, LogBase& log);
    void addTrustedBySubject(Ref<Certificate> certificate, LogBase& log);  // under its name in lower case
    bool addPemCerts(ClsPem& pem, const XString& alias, LogBase& log);
    bool addJwk(ClsJsonObject& jwk, int index, const XString& password, LogBase& log);
    template <class Visit>
    bool forEachKey(const XString& password, int& numOpened, LogBase& log, Visit visit);
    template <class Change>
    bool changeEntry(int entryType, int index, LogBase& log, Change change);

    JavaKeyFile m_file;
    std::atomic<bool> m_requireCompleteChain{true};
    std::atomic<bool> m_verifyKeyedDigest{true};
};

}  // namespace quarvel
