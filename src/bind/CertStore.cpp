#include "pki/api/CertStore.h"

#include "bind/binding.h"
#include "pki/api/Cert.h"

namespace quarvel {

// Certificates that a program keeps, without their private keys: the methods of CreateCS open one.
static constexpr Member members[] = {
    property<&ClsCertStore::get_NumCerts>("NumCerts"),
    // Its private key stays behind. A file is written at once, and other processes wait meanwhile; the empty file
    // beside it, with ".lock" behind its name, is for that and stays. True also for a certificate that is there
    // already.
    method<&ClsCertStore::AddCert>("AddCert"),
    // Loads cert with the first one whose part is exactly this. certPart is "CN", "Serial", "SubjectDN_withTags"
    // ("C=DE, O=Example, CN=Ann"), "SubjectDN" (the same without tags: "DE, Example, Ann") or "IssuerCN" (the serial
    // number and the issuer: "0A1F:Example CA"). "PrivateKey" finds the first one with a private key, whatever the
    // value. Any other name means "CN". When none fits, cert stays what it was.
    method<&ClsCertStore::FindCert>("FindCert"),
    // Loads cert. The first index is 0.
    method<&ClsCertStore::GetCert>("GetCert"),
    // Shows the certificates on a card; '' means the first card in a reader, else see Cert.LoadFromSmartcard, which
    // also gets the private key. They can't be changed.
    method<&ClsCertStore::OpenSmartcard>("OpenSmartcard"),
    // A file is written at once. False when the certificate is not there.
    method<&ClsCertStore::RemoveCert>("RemoveCert"),
};

extern constinit const ClassBinding certStoreBinding = classBinding<ClsCertStore>("CertStore", members);

}  // namespace quarvel
