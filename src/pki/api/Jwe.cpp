#include "pki/api/Jwe.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/pk/Jose.h"

namespace quarvel {

static void copyKey(ClsBinData& from, DataBuffer& out) {
    CritSecExitor lock(from);
    out.appendDb(from.data());
}

bool ClsJwe::EncryptJwe(const XString& header, ClsBinData& payload, ClsBinData& keyData, XString& out) {
    SecretBytes key;
    copyKey(keyData, key);
    CritSecPairExitor locks(*this, payload);
    MethodFrame frame(*this, "EncryptJwe");
    StringBuffer token;
    out.clear();
    return frame.finish(encryptJwe(header, payload.data().bytes(), key.bytes(), token, frame.log()) &&
                        out.takeUtf8Sb(token));
}

bool ClsJwe::DecryptJwe(const XString& jwe, ClsBinData& keyData, ClsBinData& payload) {
    SecretBytes key;
    copyKey(keyData, key);
    CritSecPairExitor locks(*this, payload);
    MethodFrame frame(*this, "DecryptJwe");
    return frame.finish(decryptJwe(jwe, key.bytes(), payload.data(), frame.log()));
}

}  // namespace quarvel
