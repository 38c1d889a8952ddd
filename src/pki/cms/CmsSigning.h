#pragma once

#include "crypto/hash/HashNames.h"
#include "io/DataSource.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class _clsCades;

struct CmsSigning {
    bool detached = true;  // else the signature carries the content
    bool pss = false;      // for RSA keys; else PKCS#1 v1.5
    int hashId = HashId::sha256;
    bool embedChain = true;  // else each signer's certificate alone
    bool includeRoot = true;
};

// Signs all that the source delivers, once for each certificate, with its private key or on the device that has it. The
// output is replaced by a ContentInfo with SignedData (RFC 5652), and empty when one of the signers fails. Chains are
// looked for in the store.
bool createPkcs7Signature(_qvDataSource& content, const CertificateIndex::List& signers, SystemCerts& store,
                          DataBuffer& out, const CmsSigning& settings, const _clsCades& options, const _qvIoParams& io,
                          LogBase& log);

}  // namespace quarvel
