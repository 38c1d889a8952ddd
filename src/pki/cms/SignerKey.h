#pragma once

#include "crypto/asn1/Asn1.h"
#include "crypto/hash/HashNames.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

// How a signer of CMS messages uses its key.
struct SignerAlgorithm {
    int hashId = HashId::sha256;
    bool pss = false;       // for RSA keys; else PKCS#1 v1.5, where the key may
    bool withNull = true;   // identifiers of digests, and of RSA with one, have NULL for their parameters
    bool plainRsa = false;  // PKCS#1 v1.5 goes by the name of the key alone, whatever the digest
};

// The identifier for a key's signatures; none for a key that CMS signers can't use.
Asn1::Node createSignerAlgId(const _qvPublicKey& key, const SignerAlgorithm& how, LogBase& log);

// The key of one signer: in memory, or on the card or token that keeps it.
class SignerKey {
public:
    explicit SignerKey(const Certificate& certificate) : m_certificate(certificate) {}

    bool find(LogBase& log);
    Asn1::Node createAlgId(const SignerAlgorithm& how, LogBase& log) const {
        return createSignerAlgId(m_key, how, log);
    }
    // EC and DSA keys give DER. The output is replaced.
    bool signHash(const DataBuffer& hash, DataBuffer& signature, const SignerAlgorithm& how, LogBase& log) const;

private:
    bool signInMemory(const DataBuffer& hash, DataBuffer& signature, const SignerAlgorithm& how, LogBase& log) const;
    bool signOnDevice(const DataBuffer& hash, DataBuffer& signature, const SignerAlgorithm& how, LogBase& log) const;

    const Certificate& m_certificate;
    _qvPublicKey m_key;  // the public one when the private one stays elsewhere
};

}  // namespace quarvel
