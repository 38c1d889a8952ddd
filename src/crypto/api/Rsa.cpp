#include "crypto/api/Rsa.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"
#include "pki/x509/DeviceSigning.h"

namespace quarvel {

// Settings

void ClsRsa::get_Charset(XString& out) const {
    m_settings.read([&](auto& settings) { out.setFromUtf8(settings.charset.getName()); });
}

void ClsRsa::put_Charset(const XString& name) {
    StringBuffer clean(name);
    clean.trim();
    clean.removeCharOccurrences(' ');
    clean.toLowerCase();
    m_settings.change([&](auto& settings) { settings.charset.setByName(clean); });
}

void ClsRsa::get_EncodingMode(XString& out) const {
    m_settings.read([&](auto& settings) { settings.encode.get_EncodingMode(out); });
}

void ClsRsa::put_EncodingMode(const XString& name) {
    m_settings.change([&](auto& settings) { settings.encode.put_EncodingMode(name); });
}

void ClsRsa::getHash(HashChoice Settings::*field, XString& out) const {
    m_settings.read([&](auto& settings) { (settings.*field).getName(out); });
}

void ClsRsa::setHash(HashChoice Settings::*field, const XString& name) {
    m_settings.change([&](auto& settings) { (settings.*field).choose(name, hashNameToIdLenient); });
}

bool ClsRsa::encryptionSettings(RsaSettings& out, LogBase& log) const {
    const Settings settings = m_settings.snapshot();
    out = settings.rsa;
    out.oaepHash = settings.oaepHash.id;
    out.oaepMgfHash = settings.oaepMgfHash.id;
    return !out.oaepPadding ||
           (settings.oaepHash.isKnown("OaepHash", log) && settings.oaepMgfHash.isKnown("OaepMgfHash", log));
}

int ClsRsa::get_NumBits() const {
    CritSecExitor lock(*this);
    return m_key.getModulusBitLen();
}

// Texts and bytes

bool ClsRsa::toBytes(const XString& text, DataBuffer& out, LogBase& log) const {
    return prepInputString(m_settings.read([](auto& settings) { return settings.charset; }), text, out, false, true,
                           log);
}

// A charset may also be an encoding of bytes, such as "hex".
bool ClsRsa::toText(const DataBuffer& bytes, XString& out, LogBase& log) const {
    out.setSecure(true);
    const int codePage = m_settings.read([](auto& settings) { return settings.charset.getCodePage(); });
    if (codePage < 1 || codePage > 99) return bytes.isEmpty() || bytesToTextCp(codePage, bytes, out, log);
    return _clsEncode::encodeById(codePage, bytes.bytes(), out.getUtf8SbRw());
}

bool ClsRsa::encode(const DataBuffer& bytes, XString& out, LogBase& log) const {
    return m_settings.read([](auto& settings) { return settings.encode; }).encodeBinary(bytes, out, false, log);
}

bool ClsRsa::decode(const XString& text, DataBuffer& out, LogBase& log) const {
    auto encoding = m_settings.read([](auto& settings) { return settings.encode; });
    if (!encoding.decodeString(text, out, false, log)) return false;
    // Nothing decrypts to nothing: text in another encoding must not.
    const bool isBlank = text.view().find_first_not_of(" \t\r\n") == std::string_view::npos;
    return !out.isEmpty() || isBlank || fail(log, "The text is not in the encoding that EncodingMode names.");
}

// The key

bool ClsRsa::GenerateKey(int numBits) {
    MethodFrame frame(*this, "GenerateKey");
    constexpr int smallest = 512, largest = 8192;
    frame.log().LogDataLong("numBits", numBits);
    if (numBits < smallest || numBits > largest) {
        frame.log().LogError("RSA key size out of range");
        frame.log().LogDataLong("minKeySize", smallest);
        frame.log().LogDataLong("maxKeySize", largest);
        return frame.finish(false);
    }
    rsa_key key;
    const bool made = Rsa2::rsaGenerateKey(uint32_t(numBits + 7) / 8, 65537, key, frame.log());
    return frame.finish(made && m_key.copyFrom(key));
}

bool ClsRsa::ExportPrivateKey(XString& out) {
    MethodFrame frame(*this, "ExportPrivateKey");
    out.setSecure(true);
    return frame.finish(m_key.toRsaPrivateKeyXml(out.getUtf8SbRw(), frame.log()));
}

bool ClsRsa::ExportPublicKey(XString& out) {
    MethodFrame frame(*this, "ExportPublicKey");
    return frame.finish(m_key.toRsaPublicKeyXml(out.getUtf8SbRw(), frame.log()));
}

Ref<ClsPrivateKey> ClsRsa::ExportPrivateKeyObj() {
    MethodFrame frame(*this, "ExportPrivateKeyObj");
    auto object = ClsPrivateKey::createNewCls();
    DataBuffer der;
    der.setSecure(true);
    const bool done = m_key.toRsaPkcs8PrivateKeyDer(der, frame.log()) && object->loadAnyDer(der, frame.log());
    return frame.finish(done) ? object : nullptr;
}

Ref<ClsPublicKey> ClsRsa::ExportPublicKeyObj() {
    MethodFrame frame(*this, "ExportPublicKeyObj");
    auto object = ClsPublicKey::createNewCls();
    DataBuffer der;
    const bool done = m_key.toRsaPkcs8PublicKeyDer(der, frame.log()) && object->loadAnyDer(der, frame.log());
    return frame.finish(done) ? object : nullptr;
}

bool ClsRsa::importKey(bool isPrivate, const XString& text, LogBase& log) {
    LogContextExitor context(log, "importPrivateKey", isPrivate);
    _qvPublicKey key;
    return key.loadAnyString(isPrivate, text, nullptr, log) && takeKey(key, log);
}

bool ClsRsa::takeKey(const _qvPublicKey& key, LogBase& log) {
    return key.isRsa() ? m_key.copyFrom(*key.rsaKey()) : fail(log, "Was not an RSA key.");
}

bool ClsRsa::ImportPrivateKey(const XString& key) {
    MethodFrame frame(*this, "ImportPrivateKey");
    return frame.finish(importKey(true, key, frame.log()));
}

bool ClsRsa::ImportPublicKey(const XString& key) {
    MethodFrame frame(*this, "ImportPublicKey");
    return frame.finish(importKey(false, key, frame.log()));
}

bool ClsRsa::ImportPrivateKeyObj(ClsPrivateKey& key) {
    MethodFrame frame(*this, "ImportPrivateKeyObj");
    _qvPublicKey copy;
    return frame.finish(key.copyPrivateKeyTo(copy, frame.log()) && takeKey(copy, frame.log()));
}

bool ClsRsa::ImportPublicKeyObj(ClsPublicKey& key) {
    MethodFrame frame(*this, "ImportPublicKeyObj");
    _qvPublicKey copy;
    return frame.finish(key.copyPublicKeyTo(copy, frame.log()) && takeKey(copy, frame.log()));
}

bool ClsRsa::SetX509Cert(ClsCert& cert, bool usePrivateKey) {
    MethodFrame frame(*this, "SetX509Cert");
    LogBase& log = frame.log();
    log.LogDataBool("usePrivateKey", usePrivateKey);
    m_certificate = nullptr;
    const bool hasPrivateKey = !usePrivateKey || cert.hasPrivateKey(log);
    if (!hasPrivateKey) {
        LogContextExitor context(log, "checkIncomingCertForPrivateKey");
        return frame.finish(fail(log, "Incoming certificate does not have a private key."));
    }
    _qvPublicKey copy;
    if (usePrivateKey && cert.isPrivateKeyExportable(log)) {
        const Ref<ClsPrivateKey> key = cert.exportPrivateKey(log);
        if (!key) return frame.finish(fail(log, "Cannot export the cert's private key."));
        return frame.finish(key->copyPrivateKeyTo(copy, log) && takeKey(copy, log));
    }
    // The public key comes along with a private one that stays where it is, or this object would encrypt and check with
    // the key that it had before.
    const Ref<ClsPublicKey> key = cert.exportPublicKey(log);
    if (!key || !key->copyPublicKeyTo(copy, log) || !takeKey(copy, log)) return frame.finish(false);
    if (usePrivateKey) {
        log.LogInfo(
            "The cert's private key is not exportable.  This is not an error (yet).  Will attempt to use "
            "CryptoAPI, ScMinidriver, or Pkcs11 to do the signing.");
        m_certificate = cert.getCertPtr();
    }
    return frame.finish(true);
}

bool ClsRsa::SnkToXml(const XString& path, XString& out) {
    MethodFrame frame(*this, "SnkToXml");
    out.setSecure(true);
    return frame.finish(Rsa2::snkToXml(path, out.getUtf8SbRw(), frame.log()));
}

bool ClsRsa::VerifyPrivateKey(const XString& text) {
    MethodFrame frame(*this, "VerifyPrivateKey");
    _qvPublicKey key;
    if (!key.loadAnyString(true, text, nullptr, frame.log())) return frame.finish(false);
    if (!key.isRsa()) return frame.finish(fail(frame.log(), "Was not an RSA key."));
    return frame.finish(Rsa2::rsaVerifyKey(*key.rsaKey(), frame.log()));
}

// Encryption

bool ClsRsa::encrypt(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) {
    log.LogDataBool("usePrivateKey", usePrivateKey);
    LogContextExitor context(log, "rsaEncryptBytes");
    if (log.isVerbose()) log.LogDataInt64("szInput", int64_t(data.getSize()));
    const auto half = usePrivateKey ? RsaHalf::privateKey : RsaHalf::publicKey;
    RsaSettings settings;
    if (!encryptionSettings(settings, log) || !rsaEncryptMessage(data, m_key, half, out, settings, log)) return false;
    if (log.isVerbose()) log.LogDataInt64("szOutput", int64_t(out.getSize()));
    return true;
}

// What the private half encrypted, the public one decrypts.
bool ClsRsa::decrypt(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) {
    log.LogDataBool("usePrivateKey", usePrivateKey);
    LogContextExitor context(log, "rsaDecryptBytes");
    const auto half = usePrivateKey ? RsaHalf::privateKey : RsaHalf::publicKey;
    RsaSettings settings;
    if (!encryptionSettings(settings, log)) return false;
    if (!m_certificate || !usePrivateKey) return rsaDecryptMessage(data, m_key, half, out, settings, log);
    const auto decryptBlock = [&](const DataBuffer& block, DataBuffer& plain, const RsaEncryption& how) {
        return decryptWithProvider(*m_certificate, block, plain, how, log);
    };
    return rsaDecryptMessage(data, m_key, half, out, settings, log, decryptBlock);
}

bool ClsRsa::EncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out) {
    MethodFrame frame(*this, "EncryptBytes");
    return frame.finish(encrypt(data, usePrivateKey, out, frame.log()));
}

bool ClsRsa::EncryptBytesENC(const DataBuffer& data, bool usePrivateKey, XString& out) {
    MethodFrame frame(*this, "EncryptBytesENC");
    DataBuffer encrypted;
    return frame.finish(encrypt(data, usePrivateKey, encrypted, frame.log()) && encode(encrypted, out, frame.log()));
}

bool ClsRsa::EncryptString(const XString& text, bool usePrivateKey, DataBuffer& out) {
    MethodFrame frame(*this, "EncryptString");
    DataBuffer data;
    return frame.finish(toBytes(text, data, frame.log()) && encrypt(data, usePrivateKey, out, frame.log()));
}

bool ClsRsa::EncryptStringENC(const XString& text, bool usePrivateKey, XString& out) {
    MethodFrame frame(*this, "EncryptStringENC");
    DataBuffer data, encrypted;
    return frame.finish(toBytes(text, data, frame.log()) && encrypt(data, usePrivateKey, encrypted, frame.log()) &&
                        encode(encrypted, out, frame.log()));
}

bool ClsRsa::EncryptBd(ClsBinData& data, bool usePrivateKey) {
    MethodFrame frame(*this, "EncryptBd");
    DataBuffer encrypted;
    const bool done =
        data.read([&](const DataBuffer& bytes) { return encrypt(bytes, usePrivateKey, encrypted, frame.log()); });
    if (done) data.replace(encrypted);
    return frame.finish(done);
}

bool ClsRsa::DecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out) {
    MethodFrame frame(*this, "DecryptBytes");
    return frame.finish(decrypt(data, usePrivateKey, out, frame.log()));
}

bool ClsRsa::DecryptBytesENC(const XString& text, bool usePrivateKey, DataBuffer& out) {
    MethodFrame frame(*this, "DecryptBytesENC");
    DataBuffer data;
    return frame.finish(decode(text, data, frame.log()) && decrypt(data, usePrivateKey, out, frame.log()));
}

bool ClsRsa::DecryptString(const DataBuffer& data, bool usePrivateKey, XString& out) {
    MethodFrame frame(*this, "DecryptString");
    DataBuffer bytes;
    return frame.finish(decrypt(data, usePrivateKey, bytes, frame.log()) && toText(bytes, out, frame.log()));
}

bool ClsRsa::DecryptStringENC(const XString& text, bool usePrivateKey, XString& out) {
    MethodFrame frame(*this, "DecryptStringENC");
    DataBuffer data, bytes;
    return frame.finish(decode(text, data, frame.log()) && decrypt(data, usePrivateKey, bytes, frame.log()) &&
                        toText(bytes, out, frame.log()));
}

bool ClsRsa::DecryptBd(ClsBinData& data, bool usePrivateKey) {
    MethodFrame frame(*this, "DecryptBd");
    DataBuffer bytes;
    const bool done = decrypt(data.copy(), usePrivateKey, bytes, frame.log());
    if (done) data.replace(bytes);
    return frame.finish(done);
}

}  // namespace quarvel
