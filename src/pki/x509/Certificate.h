#pragma once

#include "crypto/asn1/Asn1.h"
#include "crypto/pk/KeyHolder.h"
#include "pki/x509/KeySessions.h"
#include "pki/x509/X509.h"

namespace quarvel {

// A certificate in use: what it says, its private key where that is known, and the attributes that it came with.
// Threads share it; its own lock guards all that can change.
//
// Texts replace the output, bytes are appended to it; `false` means that there is no such thing.
class Certificate final : public RefCountedObject {
public:
    static Ref<Certificate> createFromDer(std::span<const uint8_t> der, LogBase& log);
    static Ref<Certificate> createFromX509(Ref<const QuarvelX509> x509);

    const Ref<const QuarvelX509>& x509() const { return m_x509; }
    bool getDer(DataBuffer& out) const { return (m_x509->getCertDer(out), true); }
    size_t getDerSize() const { return m_x509->der().size(); }
    void toPem(StringBuffer& out) const;  // appends
    // With all that is known of this one: what others set there stays with them.
    Ref<Certificate> copy(LogBase& log) const;
    void getSha1ThumbprintHex(XString& out, LogBase& log) const;

    // Names, with those of their attributes or as values alone, and single attributes ("CN", "2.5.4.97")
    bool getSubjectDN(XString& out, LogBase& log) const;
    bool getIssuerDN(XString& out, LogBase& log) const;
    bool getSubjectDnValues(XString& out, LogBase& log) const;
    bool getIssuerDnValues(XString& out, LogBase& log) const;
    bool getSubjectPart(TextView name, XString& out, LogBase& log) const;
    bool getIssuerPart(TextView name, XString& out, LogBase& log) const;
    Asn1::Node getIssuerNameAsn() const;  // as it stands in the certificate
    bool isIssuerSelf() const { return m_x509->isIssuerSelf(); }
    bool isSelfSigned() const { return m_x509->isSelfSigned(); }

    enum class Part { issuer, subject, publicKey };
    bool getPartDer(Part part, DataBuffer& out, LogBase& log) const;

    bool getSerialNumber(XString& out, LogBase& log) const;   // hexadecimal
    bool getSerialDecimal(XString& out, LogBase& log) const;  // as an unsigned number
    bool getSubjectKeyIdentifier(XString& out, LogBase& log) const;
    bool getAuthorityKeyIdentifier(XString& out, LogBase& log) const;

    // DNS names, addresses, e-mail addresses and URIs, joined by ","
    bool getSubjectAltNames(XString& out, LogBase& log) const;
    bool getSanRfc822Names(XString& out, LogBase& log) const;
    void getRfc822Name(XString& out) const;  // the first of them
    bool getOcspUrl(StringBuffer& out, LogBase& log) const;
    bool getCrlDistPointUrl(StringBuffer& out, LogBase& log) const;
    // Appends members for a JSON object, without its braces.
    void cert_appendDescriptiveJson(StringBuffer& out, LogBase& log) const;

    // The public key
    bool getCertPublicKey(_qvPublicKey& out, LogBase& log) const;
    bool getPublicKeyDer(DataBuffer& out, LogBase& log) const;
    int getPublicKeyType(int& bits, LogBase& log) const;
    bool getKeyModulus(StringBuffer& out, LogBase& log) const;

    // The private key. One that belongs to another certificate is refused.
    bool setPrivateKey(const _qvPublicKey& key, LogBase& log);
    // What the same certificate came with elsewhere: its key, or the way to one, where none is known here.
    void takeKeyFrom(const Certificate& other, LogBase& log);
    bool hasPrivateKey(LogBase& log) const;
    // Tells whose it is, and warns where there may be no key to sign with.
    void logAsSigner(LogBase& log) const;
    // With a flag for a key that exists and stays where it is.
    bool getPrivateKeyDer(DataBuffer& out, bool* notExportable, LogBase& log) const;
    bool privateKeyNotExportable() const;
    bool copyPrivateKeyTo(_qvPublicKey& out, LogBase& log) const;

    // Touched under the certificate's lock.
    SafeBagAttributes& bagAttributes() { return m_attributes; }
    const SafeBagAttributes& bagAttributes() const { return m_attributes; }

    // A key on a token or card. The links are copies: what they name stays alive with them.
    struct Pkcs11Link {
        Ref<Pkcs11Session> session;
        int keyType = 0;
        int keyBits = 0;
        uint64_t keyHandle = 0;
    };
    struct MinidriverLink {
        Ref<MinidriverSession> session;
        int containerIndex = 0;
        bool keyExchange = false;
    };
    void linkToPkcs11Session(Pkcs11Link link);
    void unlinkPkcs11Session();
    void linkScMinidriver(MinidriverLink link);
    Pkcs11Link pkcs11Link() const;
    MinidriverLink minidriverLink() const;
    // A key that a provider of the system keeps. Where it may leave, it counts as this certificate's own.
    void linkToProvider(Ref<ProviderKeySession> key);
    Ref<ProviderKeySession> providerKey() const;

    bool getSmartCardPin(XString& out, LogBase& log) const;
    void setSmartCardPin(TextView pin);
    bool smartCardNoDialog() const;
    void setSmartCardNoDialog(bool noDialog);

private:
    bool exportFromProvider(_qvPublicKey& out, LogBase& log) const;

    explicit Certificate(Ref<const QuarvelX509> x509) : m_x509(std::move(x509)) { m_pin.setSecure(true); }

    const Ref<const QuarvelX509> m_x509;
    _qvPublicKey m_privateKey;
    SafeBagAttributes m_attributes;
    Pkcs11Link m_token;
    MinidriverLink m_card;
    Ref<ProviderKeySession> m_provider;
    XString m_pin;
    bool m_noDialog = false;
};

}  // namespace quarvel
