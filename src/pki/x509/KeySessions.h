#pragma once

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/Ref.h"

namespace quarvel {

class Certificate;

// Private keys that are kept elsewhere: on a token or card, which they never leave, or by a provider of the system.
// Signers know these interfaces; the classes that speak to the keepers implement them. Hashes are numbers (HashId), key
// types those of the key container.

class Pkcs11Session : public RefCountedObject {
public:
    virtual bool isUserLoggedIn() const = 0;
    virtual void forgetLogin() = 0;           // a token may end a login by itself
    virtual uint32_t lastResult() const = 0;  // of the device; 0x101 means that nobody is logged in
    static constexpr uint32_t notLoggedIn = 0x101;

    virtual bool pkcs11Login(int userType, TextView pin, bool force, LogBase& log) = 0;

    struct SignSettings {
        int keyType = 1;
        int hashId = 0;
        bool pss = false;
        int pssHashId = 0;
        bool asnEncode = false;  // wrap the hash in a DigestInfo first
    };
    virtual bool pkcs11_sign(uint64_t keyHandle, const DataBuffer& data, DataBuffer& signature,
                             const SignSettings& settings, LogBase& log) = 0;
};

class MinidriverSession : public RefCountedObject {
public:
    virtual bool isPinAuthenticated() const = 0;
    virtual bool mustLoginEveryTime(LogBase& log) const = 0;
    virtual bool multiPinAuthenticate(const XString& pins, LogBase& log) = 0;

    struct SignSettings {
        TextView paddingScheme = "PKCS";  // or "PSS"; for RSA keys
        TextView paddingHash = "none";
        TextView dataHash = "none";  // by which the data are hashed first
    };
    virtual bool scSignData(int containerIndex, bool keyExchange, const DataBuffer& data, DataBuffer& signature,
                            const SignSettings& settings, LogBase& log) = 0;
};

// One key that a provider keeps for the holder of a certificate.
class ProviderKeySession : public RefCountedObject {
public:
    // Whether it is there. From then on it stays, whatever becomes of the provider's own copy.
    virtual bool msHasPrivateKey(LogBase& log) = 0;
    // As PKCS#8, where it may leave. Outputs are replaced.
    virtual bool msCertGetPrivateKeyAsDER(DataBuffer& out, bool& notExportable, LogBase& log) = 0;

    struct SignSettings {
        int hashId = 0;
        bool pss = false;
    };
    // EC keys give r and s behind each other.
    virtual bool msCngSignWithCert(const Certificate& certificate, const DataBuffer& hash, DataBuffer& signature,
                                   const SignSettings& settings, LogBase& log) = 0;
    struct DecryptSettings {
        bool oaep = false;  // else PKCS#1 v1.5
        int hashId = 0;     // of OAEP
        std::span<const uint8_t> label = {};
    };
    virtual bool msCngDecryptWithCert(const Certificate& certificate, const DataBuffer& data, DataBuffer& out,
                                      const DecryptSettings& settings, LogBase& log) = 0;

    // By which its provider would encrypt a message to the certificate's holder: an object identifier.
    virtual bool chooseBestEncryptionAlg(StringBuffer& oid, int& keyBits, LogBase& log) = 0;
};

}  // namespace quarvel
