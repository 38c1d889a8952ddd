#pragma once

#include "pki/x509/CertificateIndex.h"

namespace quarvel {

// The vault: certificates with their private keys, kept in an XML file under a master password.
//
//     <certVault>
//       <cert>DER in base64</cert>
//       <key serial="00F312" issuerCN="Example CA">EncryptedPrivateKeyInfo in base64</key>
//     </certVault>
class CertMgr final : public RefCountedObject {
public:
    // A PEM text or the path of a file. Gives the certificate with a private key, else the first one.
    bool importPemFile(TextView textOrPath, TextView password, Ref<Certificate>* primary, LogBase& log);
    // One that is there stays, and takes the private key that it lacked.
    bool addCertificate(Ref<Certificate> certificate, LogBase& log);
    CertificateIndex::List certificates() const;

    // The key of a certificate, by serial number and the issuer's common name.
    bool findPrivateKey(TextView serial, TextView issuerCN, DataBuffer& out, LogBase& log) const;

    // What is loaded joins what is there. A failure changes nothing.
    bool loadXml(TextView path, TextView masterPassword, LogBase& log);
    // Private keys are not written without a master password.
    bool saveXml(TextView path, TextView masterPassword, LogBase& log) const;

private:
    CertificateIndex m_certs;
};

}  // namespace quarvel
