#pragma once

#include <vector>

#include "core/Ref.h"
#include "crypto/hash/HashNames.h"
#include "io/DataSource.h"
#include "pki/cms/AlgorithmIdentifier.h"

namespace quarvel {

class Certificate;

// How content is encrypted for the holders of certificates.
struct EnvelopeSettings {
    int cipherId = 2;  // CipherId: AES, the DES family, RC2 or RC4
    int keyBits = 256;
    bool oaep = false;  // else PKCS#1 v1.5
    int oaepHash = HashId::sha1;
    int oaepMgfHash = HashId::sha1;
};

// Everything that the source yields, as enveloped data that each of these certificates' keys opens. They must be RSA
// keys. The output is replaced; a failure leaves it empty.
bool createPkcs7Enveloped(_qvDataSource& content, const std::vector<Ref<Certificate>>& recipients, DataBuffer& out,
                          const EnvelopeSettings& settings, const _qvIoParams& io, LogBase& log);

// Under a password, by a PKCS#12 algorithm or PBES2. A null password is none at all. What such an algorithm encrypted,
// pkcs8_decrypt opens.
bool passwordEncryptData(const DataBuffer& plain, TextView password, DataBuffer& out, const AlgorithmIdentifier& how,
                         LogBase& log);
// The same as a message of type encrypted data.
Asn1::Node createPbeEncryptedData(const DataBuffer& plain, TextView password, const AlgorithmIdentifier& how,
                                  LogBase& log);

}  // namespace quarvel
