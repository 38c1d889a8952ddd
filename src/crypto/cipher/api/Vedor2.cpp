// Settings, and what the other sources share.

#include "crypto/cipher/api/Vedor2.h"

#include "core/MethodFrame.h"

namespace quarvel {

ClsVedor2::ClsVedor2() {
    m_settings.change([](auto& settings) { settings.charset.setByName("utf-8"); });
}

int ClsVedor2::blockSizeOf(int cipherId) {
    switch (cipherId) {
        case CipherId::aes:
        case CipherId::twofish:
            return 16;
        case CipherId::none:
        case CipherId::arc4:
        case CipherId::chacha:
            return 1;
        case CipherId::unknown:
        case CipherId::pki:
        case CipherId::pbes1:
        case CipherId::pbes2:
            return 0;
    }
    return 8;
}

void ClsVedor2::get_Charset(XString& out) const {
    m_settings.read([&](auto& settings) { out.setFromUtf8(settings.charset.getName()); });
}

void ClsVedor2::put_Charset(const XString& name) {
    StringBuffer clean(name);
    clean.trim();
    clean.toLowerCase();
    _qvCharset charset;
    if (clean.equals("ansi") || !charset.setByName(clean) || charset.getCodePage() == 0) charset.setByName("utf-8");
    set(&Settings::charset, charset);
}

void ClsVedor2::get_CipherMode(XString& out) const {
    const int mode = cipherSetting(&_qvSymSettings::cipherMode);
    if (mode == CipherMode::unknown) return getText(&Settings::unknownMode, out);
    out.setFromUtf8(mode == CipherMode::cbc    ? "cbc"
                    : mode == CipherMode::cfb  ? "cfb"
                    : mode == CipherMode::ofb  ? "ofb"
                    : mode == CipherMode::gcm  ? "gcm"
                    : mode == CipherMode::aead ? "aead"
                    : mode == CipherMode::ctr  ? "ctr"
                                               : "ecb");
}

void ClsVedor2::put_CipherMode(const XString& name) {
    StringBuffer mode(name);
    mode.removeCharOccurrences('-');
    mode.removeCharOccurrences(' ');
    mode.trim();
    mode.toLowerCase();
    const int id = mode.beginsWith("cb")    ? int(CipherMode::cbc)
                   : mode.beginsWith("ecb") ? int(CipherMode::ecb)
                   : mode.equals("cfb")     ? int(CipherMode::cfb)
                   : mode.equals("ofb")     ? int(CipherMode::ofb)
                   : mode.equals("gcm")     ? int(CipherMode::gcm)
                   : mode.equals("aead")    ? int(CipherMode::aead)
                   : mode.equals("ctr")     ? int(CipherMode::ctr)
                                            : int(CipherMode::unknown);
    m_settings.change([&](auto& settings) {
        settings.cipher.cipherMode = id;
        settings.unknownMode = name;
    });
}

void ClsVedor2::put_CryptAlgorithm(const XString& name) {
    bool known;
    const int id = cryptAlgorithmNameToId(name, &known);
    StringBuffer clean(name.isEmpty() ? "aes" : name);
    clean.removeCharOccurrences('-');
    clean.trim();
    clean.toLowerCase();
    m_settings.change([&](auto& settings) {
        settings.cipherId = known ? id : int(CipherId::unknown);
        settings.cipherName = name;
        if (known) settings.cipherName.setFromSbUtf8(clean);
    });
}

bool ClsVedor2::chosenHash(int& id, LogBase& log) const {
    const HashChoice hash = setting(&Settings::hash);
    id = hash.id;
    return hash.isKnown("HashAlgorithm", log);
}

void ClsVedor2::get_MacAlgorithm(XString& out) const {
    out.clear();
    macIdToName(setting(&Settings::macId), out.getUtf8SbRw());
}

void ClsVedor2::get_PbesPassword(XString& out) const {
    out.setSecure(true);
    m_settings.read([&](auto& settings) { out.copyFromX(settings.pbesPassword); });
}

void ClsVedor2::put_PbesPassword(const XBurnAfterUsing& password) {
    m_settings.change([&](auto& settings) { settings.pbesPassword.copyFromX(password); });
}

void ClsVedor2::get_IV(DataBuffer& out) const {
    m_settings.read([&](auto& settings) {
        const _qvSymSettings& cipher = settings.cipher;
        out.append(cipher.isGcmOrAead() || settings.cipherId == CipherId::chacha ? cipher.wholeIv()
                                                                                 : cipher.iv.bytes());
    });
}

void ClsVedor2::put_IV(const DataBuffer& iv) {
    m_settings.change([&](auto& settings) { settings.cipher.setIV(iv); });
}

void ClsVedor2::get_Salt(DataBuffer& out) const {
    m_settings.read([&](auto& settings) { out.appendDb(settings.salt); });
}

void ClsVedor2::put_Salt(const DataBuffer& salt) {
    m_settings.change([&](auto& settings) { settings.salt.copyFrom(salt); });
}

void ClsVedor2::get_SecretKey(DataBuffer& out) const {
    out.setSecure(true);
    m_settings.read([&](auto& settings) { out.appendDb(settings.cipher.key); });
}

void ClsVedor2::put_SecretKey(const DataBuffer& key) {
    m_settings.change([&](auto& settings) {
        settings.cipher.key.copyFrom(key);
        settings.isKeyForReading = false;
    });
}

void ClsVedor2::get_SigningAlg(XString& out) const {
    out.setFromUtf8(setting(&Settings::pssSignatures) ? "RSASSA-PSS" : "PKCS1-V1_5");
}

void ClsVedor2::put_SigningAlg(const XString& name) {
    set(&Settings::pssSignatures, name.containsSubstringNoCaseUtf8("pss"));
}

void ClsVedor2::get_EncodingMode(XString& out) const {
    m_settings.read([&](auto& settings) { settings.encode.get_EncodingMode(out); });
}

void ClsVedor2::put_EncodingMode(const XString& name) {
    m_settings.change([&](auto& settings) { settings.encode.put_EncodingMode(name); });
}

void ClsVedor2::get_UuFilename(XString& out) const {
    m_settings.read([&](auto& settings) { settings.encode.get_UuFilename(out); });
}

void ClsVedor2::put_UuFilename(const XString& name) {
    m_settings.change([&](auto& settings) { settings.encode.put_UuFilename(name); });
}

void ClsVedor2::get_UuMode(XString& out) const {
    m_settings.read([&](auto& settings) { settings.encode.get_UuMode(out); });
}

void ClsVedor2::put_UuMode(const XString& mode) {
    m_settings.change([&](auto& settings) { settings.encode.put_UuMode(mode); });
}

bool ClsVedor2::get_CadesEnabled() const {
    return m_settings.read([](auto& settings) { return settings.cades.cadesEnabled; });
}

void ClsVedor2::put_CadesEnabled(bool enabled) {
    m_settings.change([&](auto& settings) { settings.cades.cadesEnabled = enabled; });
}

void ClsVedor2::getCades(XString _clsCades::*field, XString& out) const {
    m_settings.read([&](auto& settings) { out = settings.cades.*field; });
}

void ClsVedor2::setCades(XString _clsCades::*field, const XString& value) {
    m_settings.change([&](auto& settings) { settings.cades.*field = value; });
}

void ClsVedor2::get_CmsOptions(XString& out) const {
    m_settings.read([&](auto& settings) { settings.cades.get_CmsOptions(out); });
}

void ClsVedor2::put_CmsOptions(const XString& json) {
    m_settings.change([&](auto& settings) { settings.cades.put_CmsOptions(json); });
}

// Texts and bytes

bool ClsVedor2::toBytes(const XString& text, DataBuffer& out, LogBase& log) const {
    return prepInputString(setting(&Settings::charset), text, out, false, true, log);
}

// A charset may also be an encoding of bytes, such as "hex". Bytes that the charset cannot read at all are taken as
// they are.
bool ClsVedor2::toText(const DataBuffer& bytes, XString& out, LogBase& log) const {
    out.setSecure(true);
    if (bytes.isEmpty()) return true;
    const size_t before = out.getSizeUtf8();
    bytesToTextCp(setting(&Settings::charset).getCodePage(), bytes, out, log);
    return out.getSizeUtf8() > before || out.appendAnsi(bytes.text());
}

bool ClsVedor2::encode(const DataBuffer& bytes, XString& out, LogBase& log) const {
    return setting(&Settings::encode).encodeBinary(bytes, out, false, log);
}

// Not even a log sees the text, which may be a key.
bool ClsVedor2::decodeWith(_clsEncode& encode, TextView text, DataBuffer& out, LogBase& log) {
    const size_t before = out.getSize();
    const bool isBlank = text.view().find_first_not_of(" \t\r\n") == std::string_view::npos;
    if (encode.decodeString(text, out, true, log) && (isBlank || out.getSize() > before)) return true;
    log.LogError("The text does not conform to its encoding.");
    encode.logEncodingMode(log);
    return false;
}

// Names that a uuencoded text brings are the object's from then on.
bool ClsVedor2::decode(const XString& text, DataBuffer& out, LogBase& log) {
    _clsEncode encode = setting(&Settings::encode);
    if (!encode.decodeString(text, out, false, log) || (out.isEmpty() && !text.isEmpty())) {
        log.LogError("Input string does not conform to EncodingMode");
        encode.logEncodingMode(log);
        return false;
    }
    static const int uu = _clsEncode::encodingIdFromName("uu");
    if (encode.getEncodingId() == uu) keepUuNames(encode);
    return true;
}

bool ClsVedor2::decodeNamed(const XString& text, const XString& encoding, DataBuffer& out, LogBase& log) {
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return decodeWith(encode, text, out, log);
}

bool ClsVedor2::encodeNamed(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return encode.encodeBinary(bytes, out, false, log);
}

// A charset that nobody knows is UTF-8.
bool ClsVedor2::toBytesIn(const XString& name, const XString& text, DataBuffer& out, LogBase& log) {
    _qvCharset charset;
    if (!charset.setByName(name) || charset.getCodePage() == 0) charset.setByName("utf-8");
    return prepInputString(charset, text, out, false, false, log);
}

void ClsVedor2::keepUuNames(const _clsEncode& from) {
    XString name, mode;
    from.get_UuFilename(name);
    from.get_UuMode(mode);
    put_UuFilename(name);
    put_UuMode(mode);
}

}  // namespace quarvel
