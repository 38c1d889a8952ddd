#pragma once

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/Ref.h"

namespace quarvel {

// Private keys that never leave their token or card. Signers know these two interfaces; the classes that speak to the
// devices implement them. Hashes are numbers (HashId), key types those of the key container.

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

}  // namespace quarvel
