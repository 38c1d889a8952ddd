#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class ClsCertChain;
class ClsPrivateKey;
class ClsPublicKey;
class ClsXmlCertVault;

// A certificate, with its private key where that is known, and a store in which its issuers are looked for.
//
// Objects share the certificate itself: a key that one gives to it, the others have too. A load that fails leaves the
// object without a certificate.
class ClsCert final : public ClsBase, public SystemCertsHolder {
public:
    static Ref<ClsCert> createNewCls() { return makeRef<ClsCert>(); }

    size_t getHeapSize() const override { return getStoreHeapSize(); }
    bool toString(XString& out) override;  // PEM

    // For other classes
    // A new object around a certificate, which also joins the object's store; none for none.
    static Ref<ClsCert> createFromCert(Ref<Certificate> certificate, LogBase& log);
    bool injectCert(Ref<Certificate> certificate, LogBase& log);
    Ref<Certificate> getCertPtr() const { return m_certificate.snapshot(); }
    Ref<ClsCert> cloneClsCert(LogBase& log);  // certificate, store and settings are shared
    bool setPrivateKey(ClsPrivateKey& key, LogBase& log);
    Ref<ClsPrivateKey> exportPrivateKey(LogBase& log);
    Ref<ClsPublicKey> exportPublicKey(LogBase& log);
    bool hasPrivateKey(LogBase& log) const;
    bool isPrivateKeyExportable(LogBase& log) const;
    bool verifyPublicMatchesPrivate(LogBase& log) const;
    bool verifyKeyMatches(ClsPublicKey& key, LogBase& log) const;
    Ref<ClsCertChain> getCertChain(bool mustReachRoot, LogBase& log);
    // The new object shares the store that the issuer was found in.
    Ref<ClsCert> findIssuer2(Ref<SystemCerts> store, LogBase& log);
    // A self-issued certificate is its own issuer.
    Ref<Certificate> findIssuerCertificate(Ref<Certificate> certificate, LogBase& log);
    bool getSubjectDnFormatted(int namingMode, bool reversed, XString& out, LogBase& log) const;
    bool getIssuerDnFormatted(int namingMode, bool reversed, XString& out, LogBase& log) const;
    bool getFriendlyName(XString& out, LogBase& log) const;

    // From here on: what JavaScript sees. Texts are empty without a certificate.
    void get_SubjectDN(XString& out) const;
    void get_SubjectCN(XString& out) const;
    void get_SubjectE(XString& out) const;
    void get_IssuerCN(XString& out) const;
    void get_SerialNumber(XString& out) const;
    void get_SerialDecimal(XString& out) const;
    void get_SubjectKeyId(XString& out) const;
    bool get_Revoked() const { return false; }  // known only to the stores of Windows
    void get_SmartCardPin(XString& out) const;
    void put_SmartCardPin(const XBurnAfterUsing& pin);
    bool get_SmartCardNoDialog() const;
    void put_SmartCardNoDialog(bool noDialog);

    bool LoadPem(const XString& text);
    bool LoadBinary(const DataBuffer& bytes);
    // The certificate that has a private key there
    bool LoadPfxData(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool LoadPfxFile(const XString& path, const XBurnAfterUsing& password);
    bool ExportCertDer(DataBuffer& out);
    bool GetEncoded(XString& out);
    Ref<ClsPrivateKey> ExportPrivateKey();
    Ref<ClsPublicKey> ExportPublicKey();
    bool SetPrivateKey(ClsPrivateKey& key);
    bool HasPrivateKey();
    bool HasKeyContainer();
    Ref<ClsCertChain> GetCertChain();
    bool UseCertVault(ClsXmlCertVault& vault);
    bool ToPfx(const XBurnAfterUsing& password, bool includeChain, DataBuffer& out);
    bool LoadFromSmartcard(const XString& modulePath);
    int CheckSmartCardPin();  // 1 right, 0 wrong, -1 unknown

private:
    bool load(const DataBuffer& bytes, LogBase& log);
    bool loadPfx(const DataBuffer& pfx, TextView password, LogBase& log);
    Ref<Certificate> certificateOrFail(LogBase& log) const;
    template <class Read>
    void readText(XString& out, Read read) const;

    struct CardSettings {
        XBurnAfterUsing pin;
        bool noDialog = false;
    };
    Guarded<Ref<Certificate>> m_certificate;
    Guarded<CardSettings> m_card;
};

// From now on, and for the whole process, GetEncoded gives one line.
void setBase64CertNoCrLf();

}  // namespace quarvel
