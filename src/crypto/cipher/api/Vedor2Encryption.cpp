// Symmetric encryption in memory, its key, IV, additional data and tag.

#include "api/BinData.h"
#include "api/SecureString.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "crypto/cipher/api/Vedor2.h"
#include "crypto/hash/PasswordKeys.h"
#include "crypto/random/Random.h"

namespace quarvel {

_qvSymSettings ClsVedor2::cipherSettings() const {
    return m_settings.read([](auto& settings) { return _qvSymSettings(settings.cipher); });
}

// The computed tag, and the IV of zeros that stood in for none.
void ClsVedor2::keepFindings(bool encrypting, const _qvSymSettings& from) {
    m_settings.change([&](auto& settings) {
        if (encrypting && from.isGcmOrAead()) settings.cipher.authTag.copyFrom(from.authTag);
        if (!settings.cipher.iv.isEmpty()) return;
        if (from.isGcmOrAead())
            settings.cipher.setIV(DataBuffer(from.wholeIv()));
        else
            settings.cipher.iv.copyFrom(from.iv);
    });
}

bool ClsVedor2::canCrypt(bool encrypting, int cipherId, LogBase& log) const {
    if (cipherId == CipherId::retiredBlowfish) {
        log.LogError("Set CryptAlgorithm to \"blowfish2\" in place of \"blowfish\".");
        return false;
    }
    if (cipherId == CipherId::unknown) {
        log.LogError(
            "CryptAlgorithm is not a cipher that is known. There are aes, chacha20, twofish, blowfish2, 3des, des, "
            "rc2, arc4, pbes1, pbes2, pki and none.");
        log.LogDataX("CryptAlgorithm", setting(&Settings::cipherName));
        return false;
    }
    const bool hasMode = cipherId != CipherId::none && cipherId != CipherId::arc4;
    if (hasMode && cipherSetting(&_qvSymSettings::cipherMode) == CipherMode::unknown) {
        log.LogError("CipherMode is not a mode that is known. There are cbc, ecb, cfb, ofb, ctr, gcm and aead.");
        log.LogDataX("CipherMode", setting(&Settings::unknownMode));
        return false;
    }
    if (encrypting && cipherId != CipherId::none && setting(&Settings::isKeyForReading))
        return fail(log, "The Charset lacks characters of the password: whoever leaves them out has the key.");
    if (cipherId == CipherId::none || m_settings.read([](auto& settings) { return !settings.cipher.key.isEmpty(); }))
        return true;
    return fail(log, "No secret key has been set.  Need a secret key for symmetric encryption algorithms");
}

// A message that begins as those of "openssl enc" do has its salt there, from which the password makes key and IV, for
// that message alone. Without a password of the application's anybody could choose the key by such a beginning.
bool ClsVedor2::checkOpenSslEnc(std::span<const uint8_t>& in, _qvSymSettings& settings, bool& isSalted, LogBase& log) {
    constexpr std::string_view mark = "Salted__";
    constexpr size_t headerSize = 16;
    if (!hasKeyPassword() || in.size() < mark.size() || std::memcmp(in.data(), mark.data(), mark.size())) return true;
    LogContextExitor context(log, "checkOpenSslEnc");
    if (log.isVerbose()) log.LogInfo("Detected openssl Salted__ header.");
    SecretBytes password, key, iv;
    Decryption with = m_decryption.snapshot();
    int hashId;
    if (!chosenHash(hashId, log)) return false;
    if (in.size() < headerSize) {
        log.LogError("Not enough bytes for the salt.");
    } else if (with.password.getSecData(with.protection, password, log)) {
        openSslDeriveKeyIv(hashId, settings.key.getSize(), size_t(get_BlockSize()),
                           in.subspan(mark.size(), headerSize - mark.size()), password.bytes(), key, iv);
        if (log.isVerbose()) log.LogInfo("Generated openssl key/iv from password and salt.");
        settings.key.copyFrom(key);
        settings.setIV(iv);
        in = in.subspan(headerSize);
        return isSalted = true;
    }
    return fail(log, "Unable to decrypt OpenSSL enc encrypted data.");
}

bool ClsVedor2::cryptWhole(bool encrypting, std::span<const uint8_t> in, DataBuffer& out, LogBase& log) {
    const int id = setting(&Settings::cipherId);
    _qvSymSettings settings = cipherSettings();
    bool isSalted = false;
    if ((!encrypting && !checkOpenSslEnc(in, settings, isSalted, log)) || !canCrypt(encrypting, id, log)) return false;
    auto cipher = createNewCrypt(id);
    if (!cipher) return fail(log, "Cannot use the current encryption method.");
    if (log.isVerbose()) log.LogDataLong("keyLength", settings.keyLength);
    const bool done =
        encrypting ? cipher->encryptAll(settings, in, out, log) : cipher->decryptAll(settings, in, out, log);
    if (done && !isSalted) keepFindings(encrypting, settings);
    return done;
}

bool ClsVedor2::cryptPiece(bool encrypting, Message& message, std::span<const uint8_t> in, bool last, DataBuffer& out,
                           LogBase& log) {
    CipherMessage& cipher = message.cipher;
    if (!cipher.isUnderWay(encrypting)) {
        const int id = setting(&Settings::cipherId);
        _qvSymSettings settings = cipherSettings();
        message.isSalted = false;
        if (!encrypting && hasKeyPassword()) {
            constexpr size_t headerSize = 16;
            message.head.append(in);
            if (message.head.getSize() < headerSize && !last) return true;
            in = message.head.bytes();
            if (!checkOpenSslEnc(in, settings, message.isSalted, log)) return false;
        }
        if (!canCrypt(encrypting, id, log) || !cipher.begin(encrypting, id, settings, log)) return false;
    }
    if (!encrypting)
        cipher.authTag() = m_settings.read([](auto& settings) { return DataBuffer(settings.cipher.authTag); });
    const bool done = cipher.add(in, last, out, log);
    message.head.clear();
    if (done && last && !message.isSalted) keepFindings(encrypting, cipher.settings());
    return done;
}

bool ClsVedor2::crypt(bool encrypting, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    out.clear();
    if (!encrypting) out.setSecure(true);
    const int id = setting(&Settings::cipherId);
    if (isEnvelope(id)) return cryptEnvelope(encrypting, id, in, out, log);
    LogContextExitor context(log, encrypting ? "encryptBytesNew" : "decryptBytesNew");
    const bool first = get_FirstChunk(), last = get_LastChunk();
    Message& message = encrypting ? m_encrypting : m_decrypting;
    if (first) message.clear();
    return first && last ? cryptWhole(encrypting, in.bytes(), out, log)
                         : cryptPiece(encrypting, message, in.bytes(), last, out, log);
}

// Never the key, never the data.
void ClsVedor2::cryptDetails(size_t dataSize, LogBase& log) const {
    if (!log.isVerbose()) return;
    LogContextExitor context(log, "cryptDetails");
    const _qvSymSettings cipher = cipherSettings();
    XString mode, encoding;
    get_CipherMode(mode);
    get_EncodingMode(encoding);
    log.LogDataX("algorithm", setting(&Settings::cipherName));
    log.LogDataLong("keyLength", cipher.keyLength);
    log.LogDataLong("paddingScheme", cipher.paddingScheme);
    log.LogDataX("cipherMode", mode);
    log.LogDataX("encodingMode", encoding);
    log.LogData("charset", setting(&Settings::charset).getName());
    log.LogDataInt64("secretKeyLen", int64_t(cipher.key.getSize()));
    log.LogDataHex("iv", cipher.iv.getData(), cipher.iv.getSize());
    log.LogDataInt64("dataNumBytes", int64_t(dataSize));
}

bool ClsVedor2::encryptEncoded(const DataBuffer& in, XString& out, LogBase& log) {
    DataBuffer encrypted;
    if (log.isVerbose()) log.LogDataInt64("szInput", int64_t(in.getSize()));
    cryptDetails(in.getSize(), log);
    if (!encryptBytesNew(in, encrypted, log)) return false;
    if (log.isVerbose()) log.LogDataInt64("szOutput", int64_t(encrypted.getSize()));
    return encode(encrypted, out, log);
}

bool ClsVedor2::decryptEncoded(const XString& in, DataBuffer& out, LogBase& log) {
    DataBuffer encrypted;
    if (!decode(in, encrypted, log)) {
        if (in.getSizeUtf8() < 1000) log.LogDataX("InStr", in);
        return false;
    }
    if (!log.isVerbose()) return decryptBytesNew(encrypted, out, log);
    log.LogDataMax("encodedEncryptedData", in, 256);
    log.LogDataInt64("sizeAfterDecoding", int64_t(encrypted.getSize()));
    cryptDetails(encrypted.getSize(), log);
    if (!decryptBytesNew(encrypted, out, log)) return false;
    log.LogDataInt64("decryptedSizeInBytes", int64_t(out.getSize()));
    log.LogDataLong("codePage", setting(&Settings::charset).getCodePage());
    return true;
}

bool ClsVedor2::EncryptBytes(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "EncryptBytes");
    if (frame.log().isVerbose()) frame.log().LogDataInt64("numBytes", int64_t(data.getSize()));
    return frame.finish(encryptBytesNew(data, out, frame.log()));
}

bool ClsVedor2::EncryptBytesENC(const DataBuffer& data, XString& out) {
    MethodFrame frame(*this, "EncryptBytesENC");
    LogBase& log = frame.log();
    if (log.isVerbose()) log.LogDataInt64("numBytesToEncrypt", int64_t(data.getSize()));
    DataBuffer encrypted;
    const bool done = encryptBytesNew(data, encrypted, log);
    log.LogDataInt64("numEncryptedBytes", int64_t(encrypted.getSize()));
    return frame.finish(done && encode(encrypted, out, log));
}

bool ClsVedor2::EncryptString(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "EncryptString");
    SecretBytes bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && encryptBytesNew(bytes, out, frame.log()));
}

bool ClsVedor2::EncryptStringENC(const XString& text, XString& out) {
    MethodFrame frame(*this, "EncryptStringENC");
    SecretBytes bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && encryptEncoded(bytes, out, frame.log()));
}

bool ClsVedor2::EncryptEncoded(const XString& text, XString& out) {
    MethodFrame frame(*this, "EncryptEncoded");
    SecretBytes bytes;
    return frame.finish(decode(text, bytes, frame.log()) && encryptEncoded(bytes, out, frame.log()));
}

bool ClsVedor2::EncryptBd(ClsBinData& data) {
    MethodFrame frame(*this, "EncryptBd");
    return frame.finish(data.change([&](DataBuffer& bytes) {
        DataBuffer encrypted;
        const bool done = encryptBytesNew(bytes, encrypted, frame.log());
        if (done) bytes.takeDb(encrypted);
        return done;
    }));
}

bool ClsVedor2::EncryptSb(ClsStringBuilder& text, ClsBinData& out) {
    MethodFrame frame(*this, "EncryptSb");
    SecretBytes bytes;
    DataBuffer encrypted;
    const bool done = toBytes(text.copy(), bytes, frame.log()) && encryptBytesNew(bytes, encrypted, frame.log());
    out.replace(encrypted);
    return frame.finish(done);
}

bool ClsVedor2::EncryptSecureENC(ClsSecureString& text, XString& out) {
    MethodFrame frame(*this, "EncryptSecureENC");
    XString plain;
    SecretBytes bytes;
    return frame.finish(text.getSecureString(plain, frame.log()) && toBytes(plain, bytes, frame.log()) &&
                        encryptEncoded(bytes, out, frame.log()));
}

bool ClsVedor2::DecryptBytes(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "DecryptBytes");
    return frame.finish(decryptBytesNew(data, out, frame.log()));
}

bool ClsVedor2::DecryptBytesENC(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "DecryptBytesENC");
    return frame.finish(decryptEncoded(text, out, frame.log()));
}

bool ClsVedor2::DecryptString(const DataBuffer& data, XString& out) {
    MethodFrame frame(*this, "DecryptString");
    SecretBytes bytes;
    return frame.finish(decryptBytesNew(data, bytes, frame.log()) && toText(bytes, out, frame.log()));
}

bool ClsVedor2::DecryptStringENC(const XString& text, XString& out) {
    MethodFrame frame(*this, "DecryptStringENC");
    SecretBytes bytes;
    return frame.finish(decryptEncoded(text, bytes, frame.log()) && toText(bytes, out, frame.log()));
}

bool ClsVedor2::DecryptEncoded(const XString& text, XString& out) {
    MethodFrame frame(*this, "DecryptEncoded");
    SecretBytes bytes;
    out.setSecure(true);
    return frame.finish(decryptEncoded(text, bytes, frame.log()) && encode(bytes, out, frame.log()));
}

bool ClsVedor2::DecryptBd(ClsBinData& data) {
    MethodFrame frame(*this, "DecryptBd");
    return frame.finish(data.change([&](DataBuffer& bytes) {
        DataBuffer decrypted;
        const bool done = decryptBytesNew(bytes, decrypted, frame.log());
        if (done) bytes.takeDb(decrypted);
        return done;
    }));
}

bool ClsVedor2::DecryptSb(ClsBinData& data, ClsStringBuilder& out) {
    MethodFrame frame(*this, "DecryptSb");
    XString text;
    DataBuffer decrypted;
    const bool done = data.read([&](const DataBuffer& bytes) {
        return decryptBytesNew(bytes, decrypted, frame.log());
    }) && toText(decrypted, text, frame.log());
    if (done) data.replace(decrypted);
    return frame.finish(done && out.append(text));
}

bool ClsVedor2::DecryptSecureENC(const XString& text, ClsSecureString& out) {
    MethodFrame frame(*this, "DecryptSecureENC");
    SecretBytes bytes;
    XString plain;
    return frame.finish(decryptEncoded(text, bytes, frame.log()) && toText(bytes, plain, frame.log()) &&
                        out.appendStr(plain, frame.log()));
}

// Key, IV, salt, additional data, tag

void ClsVedor2::SetEncodedKey(const XBurnAfterUsing& text, const XString& encoding) {
    MethodFrame frame(*this, "SetEncodedKey", MethodFrame::brief);
    SecretBytes key;
    const bool isSet = decodeNamed(text, encoding, key, frame.log()) && !key.isEmpty();
    put_LastMethodSuccess(isSet);
    if (!isSet) {
        frame.log().LogError("Key not set, no data provided.");
        return;
    }
    const int bits = int(key.getSize() * 8);
    frame.log().LogDataLong("keyLengthInBits", bits);
    m_settings.change([&](auto& settings) {
        settings.cipher.keyLength = bits;
        settings.cipher.key.takeDb(key);
        settings.isKeyForReading = false;
    });
}

bool ClsVedor2::GetEncodedKey(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncodedKey", MethodFrame::brief);
    out.setSecure(true);
    SecretBytes key;
    get_SecretKey(key);
    return encodeNamed(key, encoding, out, frame.log());
}

void ClsVedor2::SetEncodedIV(const XString& text, const XString& encoding) {
    MethodFrame frame(*this, "SetEncodedIV", MethodFrame::brief);
    DataBuffer iv;
    const bool done = decodeNamed(text, encoding, iv, frame.log());
    if (done) put_IV(iv);
    put_LastMethodSuccess(done);
}

bool ClsVedor2::GetEncodedIV(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncodedIV", MethodFrame::brief);
    const _qvSymSettings cipher = cipherSettings();
    DataBuffer iv(cipher.wholeIv());
    if (!cipher.isGcmOrAead()) iv.setDataSize(std::min(iv.getSize(), ivSize()));
    return encodeNamed(iv, encoding, out, frame.log());
}

size_t ClsVedor2::ivSize() const {
    constexpr size_t chachaNonce = 12;
    return setting(&Settings::cipherId) == CipherId::chacha ? chachaNonce : size_t(get_BlockSize());
}

void ClsVedor2::RandomizeIV() {
    MethodFrame frame(*this, "RandomizeIV", MethodFrame::brief);
    DataBuffer iv;
    if (genRandomBytes(ivSize(), iv, frame.log())) put_IV(iv);
}

void ClsVedor2::RandomizeKey() {
    MethodFrame frame(*this, "RandomizeKey", MethodFrame::brief);
    const int bits = get_KeyLength();
    SecretBytes key;
    if (bits < 0) frame.log().LogError("KeyLength is negative.");
    if (bits >= 0 && genRandomBytes(size_t(bits) / 8, key, frame.log())) put_SecretKey(key);
}

void ClsVedor2::SetEncodedSalt(const XString& text, const XString& encoding) {
    MethodFrame frame(*this, "SetEncodedSalt", MethodFrame::brief);
    DataBuffer salt;
    const bool done = decodeNamed(text, encoding, salt, frame.log());
    if (done) put_Salt(salt);
    put_LastMethodSuccess(done);
}

bool ClsVedor2::GetEncodedSalt(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncodedSalt", MethodFrame::brief);
    return encodeNamed(setting(&Settings::salt), encoding, out, frame.log());
}

bool ClsVedor2::setEncoded(TextView method, DataBuffer _qvSymSettings::*field, const XString& text,
                           const XString& encoding) {
    MethodFrame frame(*this, method);
    DataBuffer bytes;
    const bool done = decodeNamed(text, encoding, bytes, frame.log());
    m_settings.change([&](auto& settings) { (settings.cipher.*field).takeDb(bytes); });
    return frame.finish(done);
}

bool ClsVedor2::getEncoded(TextView method, DataBuffer _qvSymSettings::*field, const XString& encoding, XString& out) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    return encodeNamed(cipherSettings().*field, encoding, out, frame.log());
}

bool ClsVedor2::SetEncodedAad(const XString& text, const XString& encoding) {
    return setEncoded("SetEncodedAad", &_qvSymSettings::aad, text, encoding);
}
bool ClsVedor2::GetEncodedAad(const XString& encoding, XString& out) {
    return getEncoded("GetEncodedAad", &_qvSymSettings::aad, encoding, out);
}
bool ClsVedor2::SetEncodedAuthTag(const XString& text, const XString& encoding) {
    return setEncoded("SetEncodedAuthTag", &_qvSymSettings::authTag, text, encoding);
}
bool ClsVedor2::GetEncodedAuthTag(const XString& encoding, XString& out) {
    return getEncoded("GetEncodedAuthTag", &_qvSymSettings::authTag, encoding, out);
}

// Keys that other programs make from the same password in this way: quick to try out.
bool ClsVedor2::generateSecretKey(const XString& password, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "generateSecretKey");
    const _qvCharset charset = setting(&Settings::charset);
    const int bits = get_KeyLength();
    log.LogDataLong("charsetCodePage", charset.getCodePage());
    md5KeyMaterialFromXString(password, charset, out);
    log.LogDataInt64("numKeyMaterialBytes", int64_t(out.getSize()));
    log.LogDataLong("desiredKeyLengthInBits", bits);
    if (bits < 0) return fail(log, "KeyLength is negative.");
    out.setDataSize(std::min(out.getSize(), size_t(bits) / 8));
    return true;
}

// Else whoever leaves out what the charset lacks has the key, too.
bool ClsVedor2::fitsCharset(const XString& password, LogBase& log) const {
    SecretBytes bytes;
    return toBytes(password, bytes, log) ||
           fail(log, "What was encrypted under this password can still be decrypted after SetSecretKeyViaPassword.");
}

bool ClsVedor2::GenerateSecretKey(const XBurnAfterUsing& password, DataBuffer& out) {
    MethodFrame frame(*this, "GenerateSecretKey");
    return frame.finish(fitsCharset(password, frame.log()) && generateSecretKey(password, out, frame.log()));
}

bool ClsVedor2::GenEncodedSecretKey(const XBurnAfterUsing& password, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GenEncodedSecretKey");
    StringBuffer name(encoding);
    name.trim();
    if (name.equalsNoCase("ansi") || name.equalsNoCase("ascii")) {
        frame.log().LogError("Cannot use ansi/ascii for encoding binary bytes.");
        frame.log().LogInfo(
            "Choose a different encoding, such as base64 or hex, that is capable of encoding all byte values as "
            "printable chars.");
        return frame.finish(false);
    }
    out.setSecure(true);
    SecretBytes key;
    return frame.finish(fitsCharset(password, frame.log()) && generateSecretKey(password, key, frame.log()) &&
                        encodeNamed(key, encoding, out, frame.log()));
}

void ClsVedor2::SetSecretKeyViaPassword(const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "SetSecretKeyViaPassword");
    SecretBytes key;
    const bool fits = fitsCharset(password, frame.log());
    const bool isMade = generateSecretKey(password, key, frame.log());
    const bool isSet = m_decryption.change([&](Decryption& with) {
        return with.hasPassword = isMade && with.password.setSecString(with.protection, password, frame.log());
    });
    if (isSet) {
        put_SecretKey(key);
        // What others have encrypted without the characters that the charset lacks can still be read.
        set(&Settings::isKeyForReading, !fits);
    }
    put_LastMethodSuccess(frame.finish(isSet && fits));
}

}  // namespace quarvel
