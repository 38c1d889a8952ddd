#pragma once

#include <vector>

#include "core/Ref.h"
#include "crypto/hash/HashNames.h"
#include "io/DataSource.h"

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

// For the option "MsLegacyEncrypt": content is encrypted as the provider prefers it that keeps the first recipient's
// key.
bool chooseLegacyEnvelope(const std::vector<Ref<Certificate>>& recipients, EnvelopeSettings& settings, LogBase& log);

// Everything that the source yields, as enveloped data that each of these certificates' keys opens. They must be RSA
// keys. The output is replaced; a failure leaves it empty.
bool createPkcs7Enveloped(_qvDataSource& content, const std::vector<Ref<Certificate>>& recipients, DataBuffer& out,
                          const EnvelopeSettings& settings, const _qvIoParams& io, LogBase& log);

}  // namespace quarvel
