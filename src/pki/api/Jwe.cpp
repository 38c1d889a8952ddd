#include "pki/api/Jwe.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/pk/Jose.h"

namespace quarvel {

static void copyKey(const ClsBinData& from, DataBuffer& out) {
    from.read([&](const DataBuffer& key) { return out.appendDb(key); });
}

bool ClsJwe::EncryptJwe(const XString& header, ClsBinData& payload, ClsBinData& keyData, XString& out) {
    SecretBytes key;
    copyKey(keyData, key);
    MethodFrame frame(*this, "EncryptJwe");
    StringBuffer token;
    out.clear();
    return frame.finish(payload.read([&](const DataBuffer& bytes) {
        return encryptJwe(header, bytes.bytes(), key.bytes(), token, frame.log());
    }) && out.takeUtf8Sb(token));
}

bool ClsJwe::DecryptJwe(const XString& jwe, ClsBinData& keyData, ClsBinData& payload) {
    SecretBytes key;
    copyKey(keyData, key);
    MethodFrame frame(*this, "DecryptJwe");
    return frame.finish(
        payload.change([&](DataBuffer& out) { return decryptJwe(jwe, key.bytes(), out, frame.log()); }));
}

}  // namespace quarvel
