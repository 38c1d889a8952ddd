#pragma once

#include "core/ClsBase.h"
#include "crypto/cipher/CipherChoice.h"
#include "crypto/hash/HashChoice.h"
#include "mail/mime/SharedMime.h"
#include "mail/mime/UnwrapInfo.h"
#include "pki/cms/Cades.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class MimeSealing;

// A message in parts (MIME), or one part of it. Objects that GetPart gives are on the same message: what one changes,
// the others see. A part that was removed is no error: its object then has a new, empty message to itself.
//
// Documents (load and save) are in MimeDocuments.cpp, bodies in MimeBodies.cpp, S/MIME in MimeSigning.cpp.
class ClsMime final : public ClsBase, public SystemCertsHolder {
public:
    ClsMime() : m_message(makeRef<SharedMime>()), m_partId(m_message->root().getObjectId()) {}
    ~ClsMime() override { m_message->heapSize.forget(this); }
    static Ref<ClsMime> createNewCls() { return makeRef<ClsMime>(); }

    bool toString(XString& out) override;
    size_t getHeapSize() const override { return m_message->heapSize.tellTo(this) + getStoreHeapSize(); }

    // For other classes: the part as bytes, appended.
    void getMimeDb(DataBuffer& out, LogBase& log);

    // From here on: what JavaScript sees.

    // Of the part
    void get_Boundary(XString& out);
    void put_Boundary(const XString& value);
    void get_Charset(XString& out);
    void put_Charset(const XString& name);  // an unknown one changes nothing
    void get_ContentType(XString& out);
    void put_ContentType(const XString& type);
    void get_Disposition(XString& out);
    void put_Disposition(const XString& value);
    void get_Encoding(XString& out);
    void put_Encoding(const XString& value);  // the body stays as it is
    void get_Filename(XString& out);
    void put_Filename(const XString& name);
    void get_Micalg(XString& out);
    void put_Micalg(const XString& hashName);  // which also signs from then on
    void get_Name(XString& out);
    void put_Name(const XString& name);
    int get_NumHeaderFields();
    int get_NumParts();
    void get_Protocol(XString& out);
    void put_Protocol(const XString& value);
    bool get_UseMmDescription();
    void put_UseMmDescription(bool use);
    void get_CurrentDateTime(XString& out) const;

    // Of the object
    void get_CmsOptions(XString& out) const;
    void put_CmsOptions(const XString& json);
    int get_NumEncryptCerts() const;
    int get_NumSignerCerts() const;
    void get_OaepHash(XString& out) const;
    void put_OaepHash(const XString& name);
    void get_OaepMgfHash(XString& out) const;
    void put_OaepMgfHash(const XString& name);
    bool get_OaepPadding() const;
    void put_OaepPadding(bool oaep);
    void get_Pkcs7CryptAlg(XString& out) const;
    void put_Pkcs7CryptAlg(const XString& name);
    int get_Pkcs7KeyLength() const;
    void put_Pkcs7KeyLength(int bits);
    void get_SigningAlg(XString& out) const;
    void put_SigningAlg(const XString& name);
    void get_SigningHashAlg(XString& out) const;
    void put_SigningHashAlg(const XString& name);
    bool get_UnwrapExtras() const;
    void put_UnwrapExtras(bool extras);
    bool get_UseXPkcs7() const;
    void put_UseXPkcs7(bool use);

    // Parts
    bool AppendPart(ClsMime& other);  // a copy
    bool AppendPartFromFile(const XString& path);
    bool ConvertToMultipartAlt();
    bool ConvertToMultipartMixed();
    Ref<ClsMime> GetPart(int index);
    bool NewMessageRfc822(ClsMime& other);
    bool NewMultipartAlternative();
    bool NewMultipartMixed();
    bool NewMultipartRelated();
    bool RemovePart(int index);

    // Header fields
    void AddContentLength();
    bool AddHeaderField(const XString& name, const XString& value);
    void GetEntireHead(XString& out);
    bool GetHeaderField(const XString& name, XString& out);
    bool GetHeaderFieldAttribute(const XString& name, const XString& parameter, XString& out);
    void GetHeaderFieldName(int index, XString& out);
    void GetHeaderFieldValue(int index, XString& out);
    void RemoveHeaderField(const XString& name, bool all);
    bool SetHeaderField(const XString& name, const XString& value);

    // Bodies
    bool AsnBodyToXml(XString& out);
    void Convert8Bit();
    bool GetBodyBd(ClsBinData& out);
    bool GetBodyBinary(DataBuffer& out);
    void GetBodyDecoded(XString& out);
    void GetBodyEncoded(XString& out);
    void GetEntireBody(XString& out);
    bool SaveBody(const XString& path);
    void SetBody(const XString& text);
    bool SetBodyFromBinary(const DataBuffer& bytes);
    bool SetBodyFromEncoded(const XString& encoding, const XString& text);
    bool SetBodyFromFile(const XString& path);
    bool SetBodyFromHtml(const XString& html);
    bool SetBodyFromPlainText(const XString& text);
    bool SetBodyFromXml(const XString& xml);
    void UrlEncodeBody(const XString& charset);

    bool IsApplicationData();
    bool IsAttachment();
    bool IsAudio();
    bool IsHtml();
    bool IsImage();
    bool IsMultipart();
    bool IsMultipartAlternative();
    bool IsMultipartMixed();
    bool IsMultipartRelated();
    bool IsPlainText();
    bool IsText();
    bool IsVideo();
    bool IsXml();

    // Documents. Loading MIME gives the object a message of its own.
    Ref<ClsStringArray> ExtractPartsToFiles(const XString& directory);
    void GetMime(XString& out);
    bool GetMimeBd(ClsBinData& out);
    bool GetMimeBytes(DataBuffer& out);
    bool GetMimeSb(ClsStringBuilder& out);
    void GetStructure(const XString& format, XString& out);
    void GetXml(XString& out);
    bool LoadMime(const XString& text);
    bool LoadMimeBd(ClsBinData& data);
    bool LoadMimeBytes(const DataBuffer& bytes);
    bool LoadMimeFile(const XString& path);
    bool LoadMimeSb(ClsStringBuilder& text);
    bool LoadXml(const XString& xml);
    bool LoadXmlFile(const XString& path);
    bool SaveMime(const XString& path);
    bool SaveXml(const XString& path);

    // S/MIME
    bool AddDecryptCert(ClsCert& cert);
    bool AddDetachedSignature(ClsCert& cert);
    bool AddDetachedSignature2(ClsCert& cert, bool transferHeaders);
    bool AddDetachedSignaturePk(ClsCert& cert, ClsPrivateKey& key);
    bool AddDetachedSignaturePk2(ClsCert& cert, ClsPrivateKey& key, bool transferHeaders);
    bool AddEncryptCert(ClsCert& cert);
    bool AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password);
    void ClearEncryptCerts();
    bool ContainsEncryptedParts();
    bool ContainsSignedParts();
    bool ConvertToSigned(ClsCert& cert);
    bool ConvertToSignedPk(ClsCert& cert, ClsPrivateKey& key);
    bool Decrypt();
    bool DecryptUsingCert(ClsCert& cert);
    bool DecryptUsingPfxData(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool DecryptUsingPfxFile(const XString& path, const XBurnAfterUsing& password);
    bool Devedor2(ClsCert& cert, ClsPrivateKey& key);
    bool Encrypt(ClsCert& cert);
    bool EncryptN();
    Ref<ClsCert> FindIssuer(ClsCert& cert);
    Ref<ClsCert> GetEncryptCert(int index);
    bool GetSignatureSigningTimeStr(int index, XString& out);
    Ref<ClsCert> GetSignerCert(int index);
    Ref<ClsCertChain> GetSignerCertChain(int index);
    bool HasSignatureSigningTime(int index);
    bool IsEncrypted();
    bool IsSigned();
    bool SetVerifyCert(ClsCert& cert);
    bool UnwrapSecurity();
    bool UseCertVault(ClsXmlCertVault& vault);
    bool Verify();

private:
    class Addressed;
    ClsMime(Ref<SharedMime> message, uint64_t partId) : m_message(std::move(message)), m_partId(partId) {}

    // What a program sets and no method changes
    struct Settings {
        bool unwrapExtras = true;
        bool xPkcs7 = true;
        HashChoice signingHash{HashId::sha1};
        bool pss = false;
        CipherChoice cipher;
        int keyBits = 128;
        bool oaep = false;
        HashChoice oaepHash{HashId::sha256}, oaepMgfHash{HashId::sha1};
        _clsCades cades;
    };

    template <class T>
    T setting(T Settings::*field) const {
        return m_settings.read([&](auto& settings) { return settings.*field; });
    }
    void startNewMessage();
    template <class Read>
    void readText(XString& out, bool lowerCase, Read read);
    template <class Test>
    bool test(TextView method, Test test);
    bool convertToMultipart(TextView method, bool alternative);
    bool newMultipart(TextView method, void (MimeMessage2::*become)(LogBase&));
    void makeMultipart(LogBase& log);
    bool fillFromFile(MimeMessage2& part, const XString& path, bool isAttachment, LogBase& log);
    bool setTypedBody(TextView method, const XString& text, TextView mediaType);
    void getText(bool skipHeader, XString& out, LogBase& log);
    bool loadText(std::string_view text, LogBase& log);
    bool loadBytes(std::string_view bytes, LogBase& log);
    bool loadXmlText(TextView xml, LogBase& log);

    Ref<Certificate> takeCert(ClsCert& cert, ClsPrivateKey* key, LogBase& log);
    MimeSealing sealing() const;
    bool addDetachedSignature(TextView method, ClsCert& cert, ClsPrivateKey* key, bool transferHeaders);
    bool convertToSigned(TextView method, ClsCert& cert, ClsPrivateKey* key);
    bool encryptFor(const std::vector<Ref<Certificate>>& recipients, LogBase& log);
    bool decryptMime(LogBase& log);
    bool decryptUsingPfx(const DataBuffer& pfx, const XString& password, LogBase& log);
    void beginOwnResults();
    void beginUnwrapping();
    const UnwrapInfo::Signer* signerAt(int index) const;
    StringBuffer signingTimeAt(int index, LogBase& log) const;

    Guarded<Settings> m_settings;
    Ref<SharedMime> m_message;  // never none
    uint64_t m_partId;
    UnwrapInfo m_results;
    bool m_resultsFromUnwrap = false;
    std::vector<Ref<Certificate>> m_verifyCerts;
    std::vector<Ref<Certificate>> m_encryptCerts;
};

}  // namespace quarvel
