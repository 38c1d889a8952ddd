#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/pk/RsaSettings.h"
#include "pki/x509/Certificate.h"
#include "text/CharsetChoice.h"
#include "text/Encode.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsPrivateKey;
class ClsPublicKey;

// RSA with one key, which the object holds. Members in "ENC" have their binary side as text in EncodingMode, those in
// "String" take or give text in Charset, and those in "Bd" work in place.
class ClsRsa final : public ClsBase {
public:
    static Ref<ClsRsa> createNewCls() { return makeRef<ClsRsa>(); }
    // The numbers of a key take about a byte for each of its bits.
    size_t getHeapSize() const override { return size_t(m_key.getModulusBitLen()); }

    // For other classes: signs the digest of data as the members do.
    bool signData(const XString& hashName, const DataBuffer& data, DataBuffer& signature, LogBase& log);

    void get_Charset(XString& out) const;
    void put_Charset(const XString& name);
    void get_EncodingMode(XString& out) const;
    void put_EncodingMode(const XString& name);
    bool get_LittleEndian() const { return setting(&RsaSettings::littleEndian); }
    void put_LittleEndian(bool little) { set(&RsaSettings::littleEndian, little); }
    bool get_NoUnpad() const { return setting(&RsaSettings::noUnpad); }
    void put_NoUnpad(bool noUnpad) { set(&RsaSettings::noUnpad, noUnpad); }
    int get_NumBits() const;
    void get_OaepHash(XString& out) const { getHash(&Settings::oaepHash, out); }
    void put_OaepHash(const XString& name) { setHash(&Settings::oaepHash, name); }
    void get_OaepMgfHash(XString& out) const { getHash(&Settings::oaepMgfHash, out); }
    void put_OaepMgfHash(const XString& name) { setHash(&Settings::oaepMgfHash, name); }
    bool get_OaepPadding() const { return setting(&RsaSettings::oaepPadding); }
    void put_OaepPadding(bool oaep) { set(&RsaSettings::oaepPadding, oaep); }
    int get_PssSaltLen() const { return setting(&RsaSettings::pssSaltLen); }
    void put_PssSaltLen(int length) { set(&RsaSettings::pssSaltLen, length); }

    // The key
    bool GenerateKey(int numBits);
    bool ExportPrivateKey(XString& out);
    bool ExportPublicKey(XString& out);
    Ref<ClsPrivateKey> ExportPrivateKeyObj();
    Ref<ClsPublicKey> ExportPublicKeyObj();
    bool ImportPrivateKey(const XString& key);
    bool ImportPublicKey(const XString& key);
    bool ImportPrivateKeyObj(ClsPrivateKey& key);
    bool ImportPublicKeyObj(ClsPublicKey& key);
    bool SetX509Cert(ClsCert& cert, bool usePrivateKey);
    bool SnkToXml(const XString& path, XString& out);
    bool VerifyPrivateKey(const XString& key);

    // Encryption by the public half of the key, or the private one
    bool EncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
    bool EncryptBytesENC(const DataBuffer& data, bool usePrivateKey, XString& out);
    bool EncryptString(const XString& text, bool usePrivateKey, DataBuffer& out);
    bool EncryptStringENC(const XString& text, bool usePrivateKey, XString& out);
    bool EncryptBd(ClsBinData& data, bool usePrivateKey);
    bool DecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
    bool DecryptBytesENC(const XString& text, bool usePrivateKey, DataBuffer& out);
    bool DecryptString(const DataBuffer& data, bool usePrivateKey, XString& out);
    bool DecryptStringENC(const XString& text, bool usePrivateKey, XString& out);
    bool DecryptBd(ClsBinData& data, bool usePrivateKey);

    // Signatures
    bool SignBytes(const DataBuffer& data, const XString& hashName, DataBuffer& out);
    bool SignBytesENC(const DataBuffer& data, const XString& hashName, XString& out);
    bool SignString(const XString& text, const XString& hashName, DataBuffer& out);
    bool SignStringENC(const XString& text, const XString& hashName, XString& out);
    bool SignHash(const DataBuffer& hash, const XString& hashName, DataBuffer& out);
    bool SignHashENC(const XString& hash, const XString& hashName, XString& out);
    bool SignBd(ClsBinData& data, const XString& hashName, ClsBinData& signature);
    bool VerifyBytes(const DataBuffer& data, const XString& hashName, const DataBuffer& signature);
    bool VerifyBytesENC(const DataBuffer& data, const XString& hashName, const XString& signature);
    bool VerifyString(const XString& text, const XString& hashName, const DataBuffer& signature);
    bool VerifyStringENC(const XString& text, const XString& hashName, const XString& signature);
    bool VerifyHash(const DataBuffer& hash, const XString& hashName, const DataBuffer& signature);
    bool VerifyHashENC(const XString& hash, const XString& hashName, const XString& signature);
    bool VerifyBd(ClsBinData& data, const XString& hashName, ClsBinData& signature);

    // Signatures that hold the data themselves, as "openssl rsautl -sign" makes them
    bool OpenSslSignBytes(const DataBuffer& data, DataBuffer& out);
    bool OpenSslSignBytesENC(const DataBuffer& data, XString& out);
    bool OpenSslSignString(const XString& text, DataBuffer& out);
    bool OpenSslSignStringENC(const XString& text, XString& out);
    bool OpenSslSignBd(ClsBinData& data);
    bool OpenSslVerifyBytes(const DataBuffer& signature, DataBuffer& out);
    bool OpenSslVerifyBytesENC(const XString& signature, DataBuffer& out);
    bool OpenSslVerifyString(const DataBuffer& signature, XString& out);
    bool OpenSslVerifyStringENC(const XString& signature, XString& out);
    bool OpenSslVerifyBd(ClsBinData& data);

private:
    struct Settings {
        RsaSettings rsa;  // without the digests for OAEP
        HashChoice oaepHash{HashId::sha1}, oaepMgfHash{HashId::sha1};
        _qvCharset charset;
        _clsEncode encode;
        Settings() { charset.setByName("utf-8"); }
    };
    template <class T>
    T setting(T RsaSettings::*field) const {
        return m_settings.read([&](auto& settings) { return settings.rsa.*field; });
    }
    template <class T>
    void set(T RsaSettings::*field, T value) {
        m_settings.change([&](auto& settings) { settings.rsa.*field = value; });
    }
    void getHash(HashChoice Settings::*field, XString& out) const;
    void setHash(HashChoice Settings::*field, const XString& name);
    RsaSettings rsaSettings() const {
        return m_settings.read([](auto& settings) { return settings.rsa; });
    }
    bool encryptionSettings(RsaSettings& settings, LogBase& log) const;

    bool toBytes(const XString& text, DataBuffer& out, LogBase& log) const;
    bool toText(const DataBuffer& bytes, XString& out, LogBase& log) const;
    bool encode(const DataBuffer& bytes, XString& out, LogBase& log) const;
    bool decode(const XString& text, DataBuffer& out, LogBase& log) const;

    bool importKey(bool isPrivate, const XString& text, LogBase& log);
    bool takeKey(const _qvPublicKey& key, LogBase& log);
    bool encrypt(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log);
    bool decrypt(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log);
    bool signHash(const DataBuffer& hash, int hashId, DataBuffer& out, LogBase& log);
    bool signGivenHash(const DataBuffer& hash, TextView hashName, DataBuffer& out, LogBase& log);
    bool signRaw(const DataBuffer& data, DataBuffer& out, LogBase& log);
    bool unsignRaw(const DataBuffer& signature, DataBuffer& out, LogBase& log);

    Guarded<Settings> m_settings;
    rsa_key m_key;
    Ref<Certificate> m_certificate;  // whose private key stays where it is, and signs for the object
};

}  // namespace quarvel
