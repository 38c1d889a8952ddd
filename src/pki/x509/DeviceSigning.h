#pragma once

#include "crypto/pk/RsaEngine.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

// What a key on a card or token is to sign.
struct DeviceSignature {
    bool pss = false;
    int hashId = 0;  // of the digest that is signed; 0 signs the bytes as they are
    TextView cardContext = "rsa_scMinidriver_sign", tokenContext = "rsa_pkcs11_sign";  // in the log
};

// Signs with the private key of a certificate that stays on its card or token, or with its provider, on the way that
// the certificate knows. Signatures by EC and DSA keys come out as r and s behind each other. A PIN that the device
// refuses ends the call: a few wrong ones block a card. The options "NoScMinidriver" and "NoPkcs11" of the object leave
// a way out.
bool signWithDevice(const Certificate& certificate, const DataBuffer& hash, DataBuffer& signature,
                    const DeviceSignature& settings, LogBase& log);

// Decrypts with an RSA key that stays with its provider; cards and tokens only sign. The output is replaced.
bool decryptWithProvider(const Certificate& certificate, const DataBuffer& encrypted, DataBuffer& out,
                         const RsaEncryption& settings, LogBase& log);

// Turns r and s, as a device gives them, into the DER that messages hold.
bool signaturePairToDer(DataBuffer& signature, LogBase& log);

}  // namespace quarvel
