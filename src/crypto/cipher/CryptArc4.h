#pragma once

#include "crypto/cipher/Crypt.h"

namespace quarvel {

// RC4. Its state is in the context, and the stream goes on from call to call.
class _qvCryptArc4 final : public _qvCrypt {
public:
    _qvCryptArc4() : _qvCrypt(CipherId::arc4, "arc4", 1, 1) {}

    bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) override;
    bool encryptStream(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) override;
    bool decryptStream(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) override {
        return encryptStream(context, in, out, log);
    }
};

}  // namespace quarvel
