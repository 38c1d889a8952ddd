#include "crypto/pk/KeyFileCipher.h"

#include "core/XString.h"
#include "crypto/cipher/Crypt.h"

namespace quarvel {

bool KeyFileCipher::crypt(bool encrypting, const DataBuffer& in, DataBuffer& out, LogBase& log) const {
    auto cipher = createNewCrypt(cipherId);
    _qvSymSettings settings;
    settings.cipherMode = mode;
    settings.setKeyLength(int(key.size() * 8), cipherId);
    settings.key.append(key);
    settings.setIvBytes(iv.data(), iv.size());
    out.secureClear();
    out.setSecure(true);
    _qvCryptContext context;
    if (mode != CipherMode::ctr && in.getSize() % cipher->blockSize)
        return fail(log, "The encrypted data are no whole blocks.");
    return cipher->beginMessage(encrypting, settings, context, log) &&
           (encrypting ? cipher->encryptSegment(context, settings, in.bytes(), out, log)
                       : cipher->decryptSegment(context, settings, in.bytes(), out, log));
}

bool tryTextForms(TextView password, const std::function<bool(TextView bytes)>& open) {
    if (open(password)) return true;
    XString text;
    text.setSecure(true);
    text.setFromUtf8(password);
    if (text.is7bit()) return false;
    SecretBytes converted;
    return text.getConverted(1252, converted) && open(converted.text());
}

}  // namespace quarvel
