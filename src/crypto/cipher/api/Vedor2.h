#pragma once

#include <map>

#include "core/ClsBase.h"
#include "core/SecureData.h"
#include "crypto/cipher/CipherChoice.h"
#include "crypto/cipher/CipherMessage.h"
#include "crypto/hash/Digest.h"
#include "crypto/hash/HashChoice.h"
#include "pki/cms/Cades.h"
#include "pki/cms/LastSignerCerts.h"
#include "text/CharsetChoice.h"
#include "text/Encode.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsHttp;
class ClsPrivateKey;
class ClsSecureString;
class ClsStream;
class ClsStringBuilder;
class ClsXmlCertVault;
class _qvDataSource;
class _qvOutput;

// Encryption, digests, MACs, encodings, keys from passwords and CMS signatures under one set of settings.
//
// Members in "ENC" have their binary side as text in EncodingMode, those in "Encoded" both sides; "String" and "Sb"
// take or give text in Charset, "Bd" works in place. The sources are one for each theme, in the order of the members
// here.
class ClsVedor2 final : public ClsBase, public SystemCertsHolder {
public:
    void keepSettings(KeptSettings& kept) const override {
        ClsBase::keepSettings(kept.keep(m_settings, m_encryptCerts, m_signingCerts, m_decryption));
    }
    static Ref<ClsVedor2> createNewCls() { return makeRef<ClsVedor2>(); }
    ClsVedor2();
    size_t getHeapSize() const override { return getStoreHeapSize(); }

    // Settings
    int get_BCryptWorkFactor() const { return setting(&Settings::bcryptCost); }
    void put_BCryptWorkFactor(int cost) { set(&Settings::bcryptCost, std::clamp(cost, 4, 31)); }
    int get_BlockSize() const { return blockSizeOf(setting(&Settings::cipherId)); }
    void get_Charset(XString& out) const;
    void put_Charset(const XString& name);
    void get_CipherMode(XString& out) const;
    void put_CipherMode(const XString& name);
    void get_CryptAlgorithm(XString& out) const { getText(&Settings::cipherName, out); }
    void put_CryptAlgorithm(const XString& name);
    void get_EncodingMode(XString& out) const;
    void put_EncodingMode(const XString& name);
    bool get_FirstChunk() const { return setting(&Settings::firstChunk); }
    void put_FirstChunk(bool first) { set(&Settings::firstChunk, first); }
    void get_HashAlgorithm(XString& out) const { getChoice(&Settings::hash, out); }
    void put_HashAlgorithm(const XString& name) { choose(&Settings::hash, name); }
    int get_HavalRounds() const { return setting(&Settings::havalPasses); }
    void put_HavalRounds(int passes) { set(&Settings::havalPasses, std::clamp(passes, 3, 5)); }
    bool get_IncludeCertChain() const { return setting(&Settings::includeCertChain); }
    void put_IncludeCertChain(bool include) { set(&Settings::includeCertChain, include); }
    int get_InitialCount() const { return cipherSetting(&_qvSymSettings::initialCount); }
    void put_InitialCount(uint32_t count) { setCipher(&_qvSymSettings::initialCount, int(count)); }
    int get_IterationCount() const { return setting(&Settings::iterationCount); }
    void put_IterationCount(int count) { set(&Settings::iterationCount, std::max(count, 1)); }
    void get_IV(DataBuffer& out) const;
    void put_IV(const DataBuffer& iv);
    int get_KeyLength() const { return cipherSetting(&_qvSymSettings::keyLength); }
    void put_KeyLength(int bits) { setCipher(&_qvSymSettings::keyLength, bits); }
    bool get_LastChunk() const { return setting(&Settings::lastChunk); }
    void put_LastChunk(bool last) { set(&Settings::lastChunk, last); }
    void get_MacAlgorithm(XString& out) const;
    void put_MacAlgorithm(const XString& name) { set(&Settings::macId, macNameToId(name)); }
    void get_OaepHash(XString& out) const { getChoice(&Settings::oaepHash, out); }
    void put_OaepHash(const XString& name) { choose(&Settings::oaepHash, name); }
    void get_OaepMgfHash(XString& out) const { getChoice(&Settings::oaepMgfHash, out); }
    void put_OaepMgfHash(const XString& name) { choose(&Settings::oaepMgfHash, name); }
    bool get_OaepPadding() const { return setting(&Settings::oaepPadding); }
    void put_OaepPadding(bool oaep) { set(&Settings::oaepPadding, oaep); }
    int get_PaddingScheme() const { return cipherSetting(&_qvSymSettings::paddingScheme); }
    void put_PaddingScheme(int scheme) { setCipher(&_qvSymSettings::paddingScheme, scheme); }
    void get_PbesAlgorithm(XString& out) const { getText(&Settings::pbesAlgorithm, out); }
    void put_PbesAlgorithm(const XString& name) { set(&Settings::pbesAlgorithm, name); }
    void get_PbesPassword(XString& out) const;
    void put_PbesPassword(const XBurnAfterUsing& password);
    void get_Pkcs7CryptAlg(XString& out) const { getChoice(&Settings::pkcs7Cipher, out); }
    void put_Pkcs7CryptAlg(const XString& name) { choose(&Settings::pkcs7Cipher, name); }
    int get_Rc2EffectiveKeyLength() const { return cipherSetting(&_qvSymSettings::rc2EffectiveKeyLength); }
    void put_Rc2EffectiveKeyLength(int bits) { setCipher(&_qvSymSettings::rc2EffectiveKeyLength, bits); }
    void get_Salt(DataBuffer& out) const;
    void put_Salt(const DataBuffer& salt);
    void get_SecretKey(DataBuffer& out) const;
    void put_SecretKey(const DataBuffer& key);
    void get_SigningAlg(XString& out) const;
    void put_SigningAlg(const XString& name);
    void get_UuFilename(XString& out) const;
    void put_UuFilename(const XString& name);
    void get_UuMode(XString& out) const;
    void put_UuMode(const XString& mode);
    // Those of signatures: see Cades.h
    bool get_CadesEnabled() const;
    void put_CadesEnabled(bool enabled);
    void get_CadesSigPolicyHash(XString& out) const { getCades(&_clsCades::sigPolicyHash, out); }
    void put_CadesSigPolicyHash(const XString& hash) { setCades(&_clsCades::sigPolicyHash, hash); }
    void get_CadesSigPolicyId(XString& out) const { getCades(&_clsCades::sigPolicyId, out); }
    void put_CadesSigPolicyId(const XString& id) { setCades(&_clsCades::sigPolicyId, id); }
    void get_CadesSigPolicyUri(XString& out) const { getCades(&_clsCades::sigPolicyUri, out); }
    void put_CadesSigPolicyUri(const XString& uri) { setCades(&_clsCades::sigPolicyUri, uri); }
    void get_SigningAttributes(XString& out) const { getCades(&_clsCades::signingAttributes, out); }
    void put_SigningAttributes(const XString& json) { setCades(&_clsCades::signingAttributes, json); }
    void get_CmsOptions(XString& out) const;
    void put_CmsOptions(const XString& json);

    // Encryption. With FirstChunk and LastChunk both set, each call is a message of its own.
    bool EncryptBytes(const DataBuffer& data, DataBuffer& out);
    bool EncryptBytesENC(const DataBuffer& data, XString& out);
    bool EncryptString(const XString& text, DataBuffer& out);
    bool EncryptStringENC(const XString& text, XString& out);
    bool EncryptEncoded(const XString& text, XString& out);
    bool EncryptBd(ClsBinData& data);
    bool EncryptSb(ClsStringBuilder& text, ClsBinData& out);
    bool EncryptSecureENC(ClsSecureString& text, XString& out);
    bool DecryptBytes(const DataBuffer& data, DataBuffer& out);
    bool DecryptBytesENC(const XString& text, DataBuffer& out);
    bool DecryptString(const DataBuffer& data, XString& out);
    bool DecryptStringENC(const XString& text, XString& out);
    bool DecryptEncoded(const XString& text, XString& out);
    bool DecryptBd(ClsBinData& data);
    bool DecryptSb(ClsBinData& data, ClsStringBuilder& out);
    bool DecryptSecureENC(const XString& text, ClsSecureString& out);

    // Its key, IV, salt, additional data and tag
    void SetEncodedKey(const XBurnAfterUsing& text, const XString& encoding);
    bool GetEncodedKey(const XString& encoding, XString& out);
    void SetEncodedIV(const XString& text, const XString& encoding);
    bool GetEncodedIV(const XString& encoding, XString& out);
    void RandomizeIV();
    void RandomizeKey();
    void SetEncodedSalt(const XString& text, const XString& encoding);
    bool GetEncodedSalt(const XString& encoding, XString& out);
    bool SetEncodedAad(const XString& text, const XString& encoding);
    bool GetEncodedAad(const XString& encoding, XString& out);
    bool SetEncodedAuthTag(const XString& text, const XString& encoding);
    bool GetEncodedAuthTag(const XString& encoding, XString& out);
    bool GenerateSecretKey(const XBurnAfterUsing& password, DataBuffer& out);
    bool GenEncodedSecretKey(const XBurnAfterUsing& password, const XString& encoding, XString& out);
    void SetSecretKeyViaPassword(const XBurnAfterUsing& password);

    // Files and streams, whatever their size
    bool QvEncryptFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool QvDecryptFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool EncryptStream(ClsStream& stream, ProgressEvent* progress);
    bool DecryptStream(ClsStream& stream, ProgressEvent* progress);

    // Digests
    bool HashBytes(const DataBuffer& data, DataBuffer& out);
    bool HashBytesENC(const DataBuffer& data, XString& out);
    bool HashString(const XString& text, DataBuffer& out);
    bool HashStringENC(const XString& text, XString& out);
    bool HashBdENC(ClsBinData& data, XString& out);
    bool HashFile(const XString& path, DataBuffer& out, ProgressEvent* progress);
    bool HashFileENC(const XString& path, XString& out, ProgressEvent* progress);
    bool HashBeginBytes(const DataBuffer& data);
    bool HashBeginString(const XString& text);
    bool HashMoreBytes(const DataBuffer& data);
    bool HashMoreString(const XString& text);
    bool HashFinal(DataBuffer& out);
    bool HashFinalENC(XString& out);

    // MACs
    bool MacBytes(const DataBuffer& data, DataBuffer& out);
    bool MacBytesENC(const DataBuffer& data, XString& out);
    bool MacString(const XString& text, DataBuffer& out);
    bool MacStringENC(const XString& text, XString& out);
    bool MacBdENC(ClsBinData& data, XString& out);
    bool SetMacKeyBytes(const DataBuffer& key);
    bool SetMacKeyEncoded(const XBurnAfterUsing& key, const XString& encoding);
    bool SetMacKeyString(const XBurnAfterUsing& key);

    // Encodings, check sums, compression, files. Those without a result of their own, and CrcFile, give what they can,
    // and LastMethodSuccess tells whether that is all.
    bool Encode(const DataBuffer& bytes, const XString& encoding, XString& out);
    bool EncodeString(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool EncodeInt(int64_t value, int numBytes, bool littleEndian, const XString& encoding, XString& out);
    bool Decode(TextView text, const XString& encoding, DataBuffer& out);
    void DecodeString(const XString& text, const XString& charset, const XString& encoding, XString& out);
    void ReEncode(const XString& text, const XString& fromEncoding, const XString& toEncoding, XString& out);
    bool BytesToString(const DataBuffer& bytes, const XString& charset, XString& out);
    bool StringToBytes(const XString& text, const XString& charset, DataBuffer& out);
    bool GenRandomBytesENC(int numBytes, XString& out);
    bool GenerateUuid(XString& out);
    uint32_t CrcBytes(const XString& algorithm, const DataBuffer& data);
    uint32_t CrcFile(const XString& algorithm, const XString& path, ProgressEvent* progress);
    bool CompressBytes(const DataBuffer& data, DataBuffer& out);
    bool CompressBytesENC(const DataBuffer& data, XString& out);
    bool CompressString(const XString& text, DataBuffer& out);
    bool CompressStringENC(const XString& text, XString& out);
    bool InflateBytes(const DataBuffer& data, DataBuffer& out);
    bool InflateBytesENC(const XString& text, DataBuffer& out);
    void InflateString(const DataBuffer& data, XString& out);
    void InflateStringENC(const XString& text, XString& out);
    bool ReadFile(const XString& path, DataBuffer& out);
    bool WriteFile(const XString& path, const DataBuffer& bytes);
    bool ByteSwap4321(const DataBuffer& data, DataBuffer& out);
    bool TrimEndingWith(const XString& text, const XString& ending, XString& out);

    // Keys from passwords, password hashes, one-time codes
    bool BCryptHash(const XBurnAfterUsing& password, XString& out);
    bool BCryptVerify(const XBurnAfterUsing& password, const XString& hash);
    bool Pbkdf1(const XBurnAfterUsing& password, const XString& charset, const XString& hashName, const XString& salt,
                int iterations, int numBits, const XString& encoding, XString& out);
    bool Pbkdf2(const XBurnAfterUsing& password, const XString& charset, const XString& hashName, const XString& salt,
                int iterations, int numBits, const XString& encoding, XString& out);
    bool Hotp(const XBurnAfterUsing& secret, const XString& secretEncoding, const XString& counterHex, int numDigits,
              int truncationOffset, const XString& hashName, XString& out);
    bool Totp(const XBurnAfterUsing& secret, const XString& secretEncoding, const XString& t0, const XString& time,
              int timeStep, int numDigits, int truncationOffset, const XString& hashName, XString& out);

    // Encryption for the holders of certificates, MySQL's, and that of keys
    void AddEncryptCert(ClsCert& cert);
    bool SetEncryptCert(ClsCert& cert);
    void ClearEncryptCerts();
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key);
    Ref<ClsCert> GetDecryptCert();
    bool AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password);
    bool MySqlAesEncrypt(const XString& text, const XBurnAfterUsing& password, XString& out);
    bool MySqlAesDecrypt(const XString& hex, const XBurnAfterUsing& password, XString& out);
    bool AesKeyWrap(const XBurnAfterUsing& wrappingKey, const XBurnAfterUsing& key, const XString& encoding,
                    XString& out);
    bool AesKeyUnwrap(const XBurnAfterUsing& wrappingKey, const XString& wrapped, const XString& encoding,
                      XString& out);

    // Signing
    bool SignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool SignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool SignString(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool SignStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool SignSbENC(ClsStringBuilder& text, XString& out, ProgressEvent* progress);
    bool SignBdENC(ClsBinData& data, XString& out, ProgressEvent* progress);
    bool OpaqueSignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool OpaqueSignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress);
    bool OpaqueSignString(const XString& text, DataBuffer& out, ProgressEvent* progress);
    bool OpaqueSignStringENC(const XString& text, XString& out, ProgressEvent* progress);
    bool OpaqueSignBd(ClsBinData& data, ProgressEvent* progress);
    bool CreateDetachedSignature(const XString& inPath, const XString& signaturePath);
    bool CreateP7S(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool CreateP7M(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool AddSigningCert(ClsCert& cert);
    bool SetSigningCert(ClsCert& cert);
    bool SetSigningCert2(ClsCert& cert, ClsPrivateKey& key);
    void ClearSigningCerts();
    void SetTsaHttpObj(ClsHttp& http);
    bool UseCertVault(ClsXmlCertVault& vault);

    // Checking
    bool VerifyBytes(const DataBuffer& data, const DataBuffer& signature);
    bool VerifyBytesENC(const DataBuffer& data, const XString& signature);
    bool VerifyString(const XString& text, const DataBuffer& signature);
    bool VerifyStringENC(const XString& text, const XString& signature);
    bool VerifySbENC(ClsStringBuilder& text, const XString& signature);
    bool VerifyBdENC(ClsBinData& data, const XString& signature);
    bool VerifyDetachedSignature(const XString& inPath, const XString& signaturePath);
    bool VerifyP7S(const XString& inPath, const XString& signaturePath);
    bool OpaqueVerifyBytes(const DataBuffer& signature, DataBuffer& out);
    bool OpaqueVerifyBytesENC(const XString& signature, DataBuffer& out);
    bool OpaqueVerifyString(const DataBuffer& signature, XString& out);
    bool OpaqueVerifyStringENC(const XString& signature, XString& out);
    bool OpaqueVerifyBd(ClsBinData& data);
    bool VerifyP7M(const XString& path, const XString& outPath);
    bool SetVerifyCert(ClsCert& cert);

    // Who signed what was checked last
    int get_NumSignerCerts() const;
    Ref<ClsCert> GetSignerCert(int index);
    Ref<ClsCert> GetLastCert();
    Ref<ClsCertChain> GetSignerCertChain(int index);
    bool GetSignatureSigningTimeStr(int index, XString& out);
    bool HasSignatureSigningTime(int index);
    bool GetSignedAttributes(int signerIndex, ClsBinData& signature, ClsStringBuilder& out);

private:
    struct Settings {
        _qvSymSettings cipher;
        bool isKeyForReading = false;  // the charset lacked characters of its password
        XString unknownMode;           // where cipher.cipherMode is unknown
        int cipherId = CipherId::aes;
        XString cipherName{"aes"};  // as it was given
        bool firstChunk = true, lastChunk = true;

        _qvCharset charset;
        _clsEncode encode;

        HashChoice hash{HashId::sha1};
        int havalPasses = 3;
        int macId = MacId::hmac;
        int bcryptCost = 10;

        XString pbesAlgorithm{"des"};
        XBurnAfterUsing pbesPassword;
        DataBuffer salt;
        int iterationCount = 1024;

        CipherChoice pkcs7Cipher;
        bool oaepPadding = false;
        HashChoice oaepHash{HashId::sha256}, oaepMgfHash{HashId::sha1};

        bool pssSignatures = false;
        bool includeCertChain = true;
        _clsCades cades;
    };
    template <class T>
    T setting(T Settings::*field) const {
        return m_settings.read([&](auto& settings) { return T(settings.*field); });
    }
    template <class T, class Value>
    void set(T Settings::*field, const Value& value) {
        m_settings.change([&](auto& settings) { settings.*field = value; });
    }
    template <class T>
    T cipherSetting(T _qvSymSettings::*field) const {
        return m_settings.read([&](auto& settings) { return settings.cipher.*field; });
    }
    template <class T>
    void setCipher(T _qvSymSettings::*field, T value) {
        m_settings.change([&](auto& settings) { settings.cipher.*field = value; });
    }
    void getText(XString Settings::*field, XString& out) const { out = setting(field); }
    template <class T>
    void getChoice(T Settings::*field, XString& out) const {
        setting(field).getName(out);
    }
    template <class T>
    void choose(T Settings::*field, const XString& name) {
        m_settings.change([&](auto& settings) { (settings.*field).choose(name); });
    }
    bool chosenHash(int& id, LogBase& log) const;
    void getCades(XString _clsCades::*field, XString& out) const;
    void setCades(XString _clsCades::*field, const XString& value);
    static int blockSizeOf(int cipherId);

    // Texts and bytes
    bool toBytes(const XString& text, DataBuffer& out, LogBase& log) const;
    bool toText(const DataBuffer& bytes, XString& out, LogBase& log) const;
    bool encode(const DataBuffer& bytes, XString& out, LogBase& log) const;
    bool decode(const XString& text, DataBuffer& out, LogBase& log);
    void keepUuNames(const _clsEncode& from);
    _clsEncode encoderOf(const XString& encoding) const;
    // By an encoding's name; one that nobody knows is base64. Decoding appends.
    static bool decodeNamed(const XString& text, const XString& encoding, DataBuffer& out, LogBase& log);
    static bool decodeWith(_clsEncode& encode, TextView text, DataBuffer& out, LogBase& log);  // appends
    static bool encodeNamed(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log);
    static bool toBytesIn(const XString& charset, const XString& text, DataBuffer& out, LogBase& log);

    // Encryption. A message in pieces keeps the first bytes until it is clear whether openssl wrote them.
    struct Message {
        CipherMessage cipher;
        SecretBytes head;
        bool isSalted = false;  // it has a key and an IV of its own
        void clear() { (cipher.clear(), head.clear()); }
    };
    bool encryptBytesNew(const DataBuffer& in, DataBuffer& out, LogBase& log) { return crypt(true, in, out, log); }
    bool decryptBytesNew(const DataBuffer& in, DataBuffer& out, LogBase& log) { return crypt(false, in, out, log); }
    bool crypt(bool encrypting, const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool cryptWhole(bool encrypting, std::span<const uint8_t> in, DataBuffer& out, LogBase& log);
    bool cryptPiece(bool encrypting, Message& message, std::span<const uint8_t> in, bool last, DataBuffer& out,
                    LogBase& log);
    // Under a password or for certificates, where there are no pieces.
    static bool isEnvelope(int cipherId);
    bool cryptEnvelope(bool encrypting, int cipherId, const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool encryptEncoded(const DataBuffer& in, XString& out, LogBase& log);
    bool decryptEncoded(const XString& in, DataBuffer& out, LogBase& log);
    bool canCrypt(bool encrypting, int cipherId, LogBase& log) const;
    bool hasKeyPassword() const {
        return m_decryption.read([](auto& with) { return with.hasPassword; });
    }
    bool checkOpenSslEnc(std::span<const uint8_t>& in, _qvSymSettings& settings, bool& isSalted, LogBase& log);
    _qvSymSettings cipherSettings() const;
    size_t ivSize() const;  // of a new one
    bool setEncoded(TextView method, DataBuffer _qvSymSettings::*field, const XString& text, const XString& encoding);
    bool getEncoded(TextView method, DataBuffer _qvSymSettings::*field, const XString& encoding, XString& out);
    void keepFindings(bool encrypting, const _qvSymSettings& from);
    void cryptDetails(size_t dataSize, LogBase& log) const;
    bool fitsCharset(const XString& password, LogBase& log) const;
    bool generateSecretKey(const XString& password, DataBuffer& out, LogBase& log) const;

    bool cryptFile(bool encrypting, const XString& inPath, const XString& outPath, ProgressMonitor& monitor,
                   LogBase& log);
    bool decryptWithPassword(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool cryptStream(bool encrypting, ClsStream& stream, ProgressEvent* progress, LogBase& log);

    bool encryptPki(const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool decryptPkcs7(const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool setDecryptCert(ClsCert& cert, ClsPrivateKey* key, LogBase& log);
    Ref<Certificate> takeCert(ClsCert& cert, LogBase& log);
    Ref<ClsCert> withStore(Ref<ClsCert> cert) const;
    bool cryptPbes(bool encrypting, bool pbes2, const DataBuffer& in, DataBuffer& out, LogBase& log);

    std::unique_ptr<Digest> newDigest(LogBase& log) const;
    bool hash(const DataBuffer& data, DataBuffer& out, LogBase& log) const;
    bool hashFile(const XString& path, DataBuffer& out, ProgressEvent* progress, LogBase& log) const;
    std::unique_ptr<Digest>& digestUnderWay(int hashId);
    bool hashMore(bool anew, const DataBuffer& data, LogBase& log);
    bool hashFinal(DataBuffer& out, LogBase& log);
    bool mac(const DataBuffer& data, DataBuffer& out, LogBase& log) const;
    bool hotp(const XString& secret, const XString& secretEncoding, const XString& counterHex, int numDigits,
              int truncationOffset, const XString& hashName, XString& out, LogBase& log) const;

    // What is signed or checked: bytes in memory, or a file.
    struct Content {
        const DataBuffer* bytes = nullptr;
        const XString* path = nullptr;
    };
    bool sign(bool detached, const Content& content, DataBuffer& out, ProgressEvent* progress, LogBase& log);
    bool signText(TextView method, bool detached, const XString& text, XString& out, ProgressEvent* progress);
    bool addSigningCert(ClsCert& cert, LogBase& log);
    bool verifyOpaqueSignature(const DataBuffer& signature, DataBuffer& out, LogBase& log);
    bool verifyDetachedSignature2(const Content& content, const DataBuffer& signature, LogBase& log);
    bool verifyText(TextView method, const XString& text, const XString& signature);
    bool decodePem(const XString& text, DataBuffer& out, LogBase& log);

    // What opens messages, besides the secret key
    struct Decryption {
        DataBuffer protection;  // under which the secrets stay enciphered
        qvSecureString password;
        bool hasPassword = false;
        Ref<Certificate> certificate;
        qvSecureData key;
        Decryption() { protection.setSecure(true); }
    };

    Guarded<Settings> m_settings;
    Guarded<CertificateIndex::List> m_encryptCerts, m_signingCerts;
    Guarded<Decryption> m_decryption;

    // From here on under the object's lock
    Message m_encrypting, m_decrypting;  // that FirstChunk began
    SecretBytes m_macKey;
    bool m_hasUnreadMacKey = false;
    std::map<int, std::unique_ptr<Digest>> m_digests;  // that HashBegin… started

    CertificateIndex::List m_verifyCerts;
    Ref<Certificate> m_lastDecryptCert;

    Guarded<_clsLastSignerCerts> m_lastSigners;
};

}  // namespace quarvel
