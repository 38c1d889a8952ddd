#pragma once

#include <optional>

#include "core/ClsBase.h"
#include "crypto/cipher/CipherChoice.h"
#include "crypto/hash/HashChoice.h"
#include "mail/email/Email2.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsDateTime;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class MimeSealing;

// A mail, as programs write and read it. The mail itself is an Email2; beside it are the settings that matter when it
// is sent, and the texts that are then replaced for each recipient. Both outlive a mail that another one takes the
// place of.
//
// The members are in sources by theme: EmailFields.cpp has header, sender, recipients and date, EmailBodyTexts.cpp the
// texts, EmailDocuments.cpp loads and saves, EmailAnswers.cpp has answers and reports, EmailWords.cpp the texts to
// replace. What a mail carries is in EmailAttachedFiles.cpp and its neighbours, S/MIME in EmailSigning.cpp.
class ClsEmail final : public ClsBase, public SystemCertsHolder {
public:
    ClsEmail() : ClsEmail(nullptr) {}
    static Ref<ClsEmail> createNewCls() { return makeRef<ClsEmail>(); }
    // With default settings. None: a new mail.
    static Ref<ClsEmail> wrapEmail2(Email2::Mail mail) { return Ref<ClsEmail>::adopt(new ClsEmail(std::move(mail))); }

    bool toString(XString& out) override;
    size_t getHeapSize() const override;
    void put_UncommonOptions(const XString& options) override;

    // For other classes. None of these clears the log, and each has the object's lock for itself alone.

    void keepSettings(KeptSettings& kept) const override;
    // What is sent: the mail itself, or for a task a copy that was made with the task.
    Ref<ClsEmail> asSent();

    // There always is a mail. Whoever uses it holds the object's lock as long: CritSecExitor lock(email);
    Email2& getEmail2() {
        forgetFindings();
        return *m_mail;
    }
    bool getHeaderField(TextView name, StringBuffer& out);  // replaces; encoded words stay
    bool hasHeaderField(TextView name);
    // Of the mail that was sent, unless this object has another one by now.
    void renewMessageId(TextView before, TextView id, LogBase& log);
    // Replaces the field, or adds it. "Content-Transfer-Encoding" is the encoding of the texts.
    void setHeaderFieldUtf8(TextView name, TextView value, LogBase& log);
    void removeHeaderField(TextView name);  // all of that name

    // Who sends it: the addresses have their texts replaced. So has the copy.
    bool hasReplacePatterns() const;
    Email2::Mail cloneWithReplacements(LogBase& log);
    void getAllRecipientAddresses(ExtPtrArraySb& out);
    void getSmtpReversePath(StringBuffer& out, LogBase& log);
    size_t estimateSendSize();
    MimeSealing sealing() const;       // as its settings say it shall be signed and encrypted
    Ref<ClsEmail> cloneEmail() const;  // with all settings

    // Loading. The keys open signed and encrypted mails; without any these stay closed. What cannot be read leaves the
    // mail as it was. NUL bytes in a header become spaces when the options of the log's owner have "RemoveHdrNulls".
    bool loadEml2(const XString& path, SystemCerts* keys, LogBase& log);
    bool setFromMimeBytes(DataBuffer& mime, TextView charset, SystemCerts* keys, LogBase& log);  // may change the bytes
    bool setFromMimeText(TextView mime, SystemCerts* keys, LogBase& log);
    // From a server: private fields in it go, unless they are our own.
    bool loadDb(const DataBuffer& mime, SystemCerts* keys, LogBase& log, bool isForeign = true);
    bool setFromMimeMessage2(MimeMessage2::Part mime, LogBase& log);  // with the object's own keys
    bool loadEmailXmlText(TextView xml, LogBase& log);

    // Writing; appends. Fields with the prefix stay here. Bytes that are no text are base64 in the string.
    void getMimeText(StringBuffer& out, TextView skippedPrefix, LogBase& log);
    bool getMimeBinary(DataBuffer& out, LogBase& log);  // without the address for bounces
    bool getEmailAsXml(bool withDeclaration, StringBuffer& out, LogBase& log);

    // Attachments, numbered from 0. Outputs are replaced.
    bool fetchAttachmentData(int index, DataBuffer& out, StringBuffer& contentType, LogBase& log);
    bool attachmentFilename(int index, XString& out, LogBase& log);
    int64_t attachmentSize(int index, LogBase& log);  // -1: none
    bool attachmentText(int index, const XString& charset, bool crlf, XString& out, LogBase& log);
    bool saveAttachedFile(int index, const XString& directory, LogBase& log);

    // From here on: what JavaScript sees.

    void Clear();
    Ref<ClsEmail> Clone();

    // Header
    void get_BounceAddress(XString& out);
    void put_BounceAddress(const XString& address);
    void get_EmailDateStr(XString& out);
    void put_EmailDateStr(const XString& rfc822);
    void get_FileDistList(XString& out);
    void put_FileDistList(const XString& path);
    void get_From(XString& out);
    void put_From(const XString& text);
    void get_FromAddress(XString& out);
    void put_FromAddress(const XString& address);
    void get_FromName(XString& out);
    void put_FromName(const XString& name);
    void get_Header(XString& out);
    void get_LocalDateStr(XString& out);
    void put_LocalDateStr(const XString& rfc822) { put_EmailDateStr(rfc822); }
    void get_Mailer(XString& out);
    void put_Mailer(const XString& name);
    int get_NumBcc();
    int get_NumCC();
    int get_NumDaysOld();
    int get_NumHeaderFields();
    int get_NumTo();
    bool get_PrependHeaders() const;
    void put_PrependHeaders(bool prepend);
    void get_ReplyTo(XString& out);
    void put_ReplyTo(const XString& text);
    bool get_ReturnReceipt();
    void put_ReturnReceipt(bool wanted);
    void get_Sender(XString& out);
    void put_Sender(const XString& address) { put_BounceAddress(address); }
    void get_Subject(XString& out);
    void put_Subject(const XString& text);
    void get_Uidl(XString& out);

    bool AddBcc(const XString& name, const XString& address);
    bool AddCC(const XString& name, const XString& address);
    void AddHeaderField2(const XString& name, const XString& value);
    bool AddHeaderField(const XString& name, const XString& value);
    bool AddMultipleBcc(const XString& list);
    bool AddMultipleCC(const XString& list);
    bool AddMultipleTo(const XString& list);
    bool AddTo(const XString& name, const XString& address);
    void ClearBcc();
    void ClearCC();
    void ClearTo();
    bool GetBcc(int index, XString& out);
    void GetBccAddr(int index, XString& out);
    void GetBccName(int index, XString& out);
    bool GetCC(int index, XString& out);
    void GetCcAddr(int index, XString& out);
    void GetCcName(int index, XString& out);
    Ref<ClsDateTime> GetDt();
    bool GetHeaderField(const XString& name, XString& out);
    void GetHeaderFieldName(int index, XString& out);
    void GetHeaderFieldValue(int index, XString& out);
    int64_t GetImapUid();
    bool GetMbHeaderField(const XString& name, const XString& charset, DataBuffer& out);
    bool GetTo(int index, XString& out);
    void GetToAddr(int index, XString& out);
    void GetToName(int index, XString& out);
    bool HasHeaderMatching(const XString& name, const XString& pattern, bool caseSensitive);
    void RemoveHeaderField(const XString& name);
    bool SetDt(ClsDateTime& date);
    bool UidlEquals(ClsEmail& other);

    // Texts
    void get_Body(XString& out);
    void put_Body(const XString& text);
    void get_Charset(XString& out);
    void put_Charset(const XString& name);
    void get_Language(XString& out);
    int get_NumAlternatives();
    void get_PreferredCharset(XString& out);
    void put_PreferredCharset(const XString& name);

    bool AddHtmlAlternativeBody(const XString& html);
    bool AddiCalendarAlternativeBody(const XString& body, const XString& method);
    bool AddPlainTextAlternativeBody(const XString& text);
    void AppendToBody(const XString& text);
    bool GetAltHeaderField(int index, const XString& name, XString& out);
    bool GetAlternativeBody(int index, XString& out);
    bool GetAlternativeBodyBd(int index, ClsBinData& out);
    bool GetAlternativeBodyByContentType(const XString& contentType, XString& out);
    bool GetAlternativeContentType(int index, XString& out);
    bool GetHtmlBody(XString& out);
    bool GetMbHtmlBody(const XString& charset, DataBuffer& out);
    bool GetMbPlainTextBody(const XString& charset, DataBuffer& out);
    bool GetNthBinaryPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                                DataBuffer& out);
    bool GetNthTextPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                              XString& out);
    int GetNumPartsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments);
    bool GetPlainTextBody(XString& out);
    bool HasHtmlBody();
    bool HasPlainTextBody();
    void RemoveHtmlAlternative();
    void RemovePlainTextAlternative();
    bool SetBinaryBody(const DataBuffer& data, const XString& contentType, const XString& disposition,
                       const XString& filename);
    void SetEdifactBody(const XString& message, const XString& name, const XString& filename, const XString& charset);
    void SetHtmlBody(const XString& html);
    bool SetMbHtmlBody(const XString& charset, const DataBuffer& bytes);
    bool SetMbPlainTextBody(const XString& charset, const DataBuffer& bytes);
    void SetTextBody(const XString& text, const XString& contentType);

    // Documents
    int64_t get_Size();

    bool ApplyFixups(const XString& fixups);
    void GetMime(XString& out);
    bool GetMimeBd(ClsBinData& out);
    bool GetMimeBinary(DataBuffer& out);
    bool GetMimeSb(ClsStringBuilder& out);
    void GetXml(XString& out);
    bool LoadEml(const XString& pathOrMime);
    bool LoadXml(const XString& path);
    bool LoadXmlString(const XString& xml);
    bool SaveEml(const XString& path);
    bool SaveXml(const XString& path);
    bool SetFromMimeBd(ClsBinData& mime);  // and leaves it empty
    bool SetFromMimeBytes(const DataBuffer& mime);
    bool SetFromMimeBytes2(const DataBuffer& mime, const XString& charset);
    bool SetFromMimeSb(ClsStringBuilder& mime);
    bool SetFromMimeText(const XString& mime);
    bool SetFromXmlText(const XString& xml);

    // Words, patterns and what belongs to no other theme
    int get_NumReplacePatterns() const;

    void BEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out);
    void BEncodeString(const XString& text, const XString& charset, XString& out);
    void ComputeGlobalKey2(const XString& encoding, bool fold, XString& out);
    void GenerateFilename(XString& out);
    Ref<ClsStringArray> GetLinkedDomains();
    bool GetReplacePattern(int index, XString& out);
    bool GetReplaceString(int index, XString& out);
    bool GetReplaceString2(const XString& pattern, XString& out);
    void QEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out);
    void QEncodeString(const XString& text, const XString& charset, XString& out);
    void RemoveAttachmentPaths();
    bool SetReplacePattern(const XString& pattern, const XString& replacement);
    void UnSpamify();

    // Attachments
    int get_NumAttachments();
    bool get_OverwriteExisting() const;
    void put_OverwriteExisting(bool overwrite);

    bool AddAttachmentBd(const XString& filename, ClsBinData& data, const XString& contentType);
    void AddAttachmentHeader(int index, const XString& name, const XString& value);
    bool AddDataAttachment(const XString& filename, const DataBuffer& data);
    bool AddDataAttachment2(const XString& filename, const DataBuffer& data, const XString& contentType);
    bool AddFileAttachment(const XString& path, XString& contentType);
    bool AddFileAttachment2(const XString& path, const XString& contentType);
    bool AddStringAttachment(const XString& filename, const XString& text);
    bool AddStringAttachment2(const XString& filename, const XString& text, const XString& charset);
    void DropAttachments();
    bool DropSingleAttachment(int index);
    bool GetAttachmentAttr(int index, const XString& fieldName, const XString& attribute, XString& out);
    bool GetAttachmentBd(int index, ClsBinData& out);
    bool GetAttachmentContentID(int index, XString& out);
    bool GetAttachmentContentType(int index, XString& out);
    bool GetAttachmentData(int index, DataBuffer& out);
    bool GetAttachmentFilename(int index, XString& out);
    bool GetAttachmentHeader(int index, const XString& fieldName, XString& out);
    int64_t GetAttachmentSize(int index);
    bool GetAttachmentString(int index, const XString& charset, XString& out);
    bool GetAttachmentStringCrLf(int index, const XString& charset, XString& out);
    bool GetFileContent(const XString& path, DataBuffer& out);
    bool SaveAllAttachments(const XString& directory);
    bool SaveAttachedFile(int index, const XString& directory);
    bool SetAttachmentCharset(int index, const XString& charset);
    bool SetAttachmentDisposition(int index, const XString& disposition);
    bool SetAttachmentFilename(int index, const XString& filename);
    bool UnzipAttachments();
    bool ZipAttachments(const XString& zipFilename);

    // Attached messages
    int get_NumAttachedMessages();

    bool AttachEmail(ClsEmail& other);
    bool AttachMessage(const DataBuffer& mime);
    Ref<ClsEmail> GetAttachedMessage(int index);
    bool GetAttachedMessageAttr(int index, const XString& fieldName, const XString& attribute, XString& out);
    bool GetAttachedMessageFilename(int index, XString& out);
    void RemoveAttachedMessage(int index);
    void RemoveAttachedMessages();

    // Related items
    int get_NumRelatedItems();

    bool AddRelatedBd(const XString& filename, ClsBinData& data, XString& contentId);
    bool AddRelatedBd2(ClsBinData& data, const XString& nameInHtml);
    bool AddRelatedData(const XString& filename, const DataBuffer& data, XString& contentId);
    bool AddRelatedData2(const DataBuffer& data, const XString& nameInHtml);
    bool AddRelatedFile(const XString& path, XString& contentId);
    bool AddRelatedFile2(const XString& path, const XString& nameInHtml);
    void AddRelatedHeader(int index, const XString& name, const XString& value);
    bool AddRelatedString(const XString& filename, const XString& text, const XString& charset, XString& contentId);
    bool AddRelatedString2(const XString& nameInHtml, const XString& text, const XString& charset);
    void DropRelatedItem(int index);
    void DropRelatedItems();
    bool GetRelatedAttr(int index, const XString& fieldName, const XString& attribute, XString& out);
    bool GetRelatedContentID(int index, XString& out);
    bool GetRelatedContentLocation(int index, XString& out);
    bool GetRelatedContentType(int index, XString& out);
    bool GetRelatedData(int index, DataBuffer& out);
    bool GetRelatedFilename(int index, XString& out);
    bool GetRelatedString(int index, const XString& charset, XString& out);
    bool GetRelatedStringCrLf(int index, const XString& charset, XString& out);
    bool SaveRelatedItem(int index, const XString& directory);
    bool SetRelatedFilename(int index, const XString& filename);

    // Signing and encryption
    bool get_Decrypted();
    void get_EncryptedBy(XString& out);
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
    bool get_ReceivedEncrypted();
    bool get_ReceivedSigned();
    bool get_SendEncrypted();
    void put_SendEncrypted(bool encrypt);
    bool get_SendSigned();
    void put_SendSigned(bool sign);
    bool get_SignaturesValid();
    void get_SignedBy(XString& out);
    void get_SigningAlg(XString& out) const;
    void put_SigningAlg(const XString& name);
    void get_SigningHashAlg(XString& out) const;
    void put_SigningHashAlg(const XString& name);

    bool AddEncryptCert(ClsCert& cert);
    bool AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password);
    bool AesDecrypt(const XBurnAfterUsing& password);
    bool AesEncrypt(const XBurnAfterUsing& password);
    void ClearEncryptCerts();
    Ref<ClsCert> FindIssuer(ClsCert& cert);
    Ref<ClsCert> GetEncryptCert();
    Ref<ClsCert> GetEncryptedByCert();
    Ref<ClsCert> GetSignedByCert();
    Ref<ClsCertChain> GetSignedByCertChain();
    Ref<ClsCert> GetSigningCert();
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key);
    bool SetEncryptCert(ClsCert& cert);
    bool SetSigningCert(ClsCert& cert);
    bool SetSigningCert2(ClsCert& cert, ClsPrivateKey& key);
    bool UseCertVault(ClsXmlCertVault& vault);

    // Answers and reports
    int get_NumDigests();
    int get_NumReports();

    Ref<ClsEmail> CreateDsn(const XString& explanation, const XString& xml, bool headerOnly);
    Ref<ClsEmail> CreateForward();
    Ref<ClsEmail> CreateMdn(const XString& explanation, const XString& xml, bool headerOnly);
    Ref<ClsEmail> CreateReply();
    bool GetDeliveryStatusInfo(const XString& fieldName, XString& out);
    Ref<ClsEmail> GetDigest(int index);
    Ref<ClsStringArray> GetDsnFinalRecipients();
    bool GetReport(int index, XString& out);
    bool IsMultipartReport();

    // The HTML text with its images: in itself, as files, as a web archive
    bool get_UnpackUseRelPaths() const;
    void put_UnpackUseRelPaths(bool relative);

    bool AspUnpack(const XString& prefix, const XString& saveDir, const XString& urlPath, bool cleanFiles);
    bool AspUnpack2(const XString& prefix, const XString& saveDir, const XString& urlPath, bool cleanFiles,
                    DataBuffer& html);
    bool ConvertInlineImages();
    bool CreateTempMht(const XString& path, XString& writtenPath);
    bool UnpackHtml(const XString& unpackDir, const XString& htmlFilename, const XString& partsSubdir);

private:
    explicit ClsEmail(Email2::Mail mail);

    // What a program sets and no method changes; a new mail in the object keeps it. Whether the mail is sent signed or
    // encrypted, and for whom, is the mail's own: Email2::common.
    struct Settings {
        bool prependHeaders = false;
        bool unpackUseRelPaths = true;
        bool overwriteExisting = true;     // files, when attachments are saved
        std::vector<StringPair> patterns;  // text and replacement
        CipherChoice cipher;
        int keyBits = 128;
        HashChoice signingHash{HashId::sha1};
        bool pss = false;
        bool oaep = false;
        HashChoice oaepHash{HashId::sha256}, oaepMgfHash{HashId::sha1};
    };

    template <class T>
    T setting(T Settings::*field) const {
        return m_settings.read([&](auto& settings) { return settings.*field; });
    }

    // A text in a charset, appended. An unknown one is UTF-8.
    static void toCharset(const XString& text, TextView charset, DataBuffer& out);

    bool takeMail(Email2::Mail mail, LogBase& log);
    Email2::Mail copyForOthers() const;
    static bool takePath(const XString& path, XString& out, LogBase& log);
    // Texts; these append
    bool getHtmlBodyText(StringBuffer& out, LogBase& log);
    bool getBody(StringBuffer& out, LogBase& log);
    void setBody(const XString& text, bool isHtml, LogBase& log);
    bool getTextBody(TextView mediaType, StringBuffer& out, LogBase& log);
    bool getMbPlainTextBody(TextView charset, DataBuffer& out, LogBase& log);
    bool setTextBody(const DataBuffer& bytes, TextView charset, TextView mediaType, LogBase& log);
    bool setTextBody(const XString& text, TextView mediaType, LogBase& log);
    MimeMessage2* alternativeAt(int index, LogBase& log);
    std::vector<MimeMessage2*> partsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments);

    Ref<ClsEmail> createReport(TextView method, TextView type, const XString& explanation, const XString& xml,
                               bool headerOnly);

    Email2::Replacements replacements() const;
    bool readPattern(TextView method, int index, StringBuffer& (StringPair::*text)(), XString& out);
    void readField(TextView name, XString& out);
    bool addRecipient(TextView method, Email2::Kind kind, const XString& name, const XString& address);
    bool addRecipients(TextView method, Email2::Kind kind, const XString& list);
    void clearRecipients(Email2::Kind kind);
    int countRecipients(Email2::Kind kind);
    bool getRecipient(TextView method, Email2::Kind kind, int index, XString& out);
    void getRecipientText(Email2::Kind kind, int index, XString _qvEmailAddress::*text, XString& out);
    QuarvelSysTime getDate(bool local);
    void setDate(const QuarvelSysTime& date, LogBase& log);

    bool appendLines(const StringBuffer& lines);
    Guarded<Settings> m_settings;
    Guarded<Ref<ClsEmail>> m_ofTask;  // none but on the threads of tasks

    // Under the object's lock, which each method has. Whoever changes the mail takes it by getEmail2(), which forgets
    // what was found out about it; who only reads may take it from here.
    Email2::Mail m_mail;  // never none
    void forgetFindings() {
        m_isMeasured = m_isAppendedTo = false;
        m_carried.reset();
    }
    mutable bool m_isMeasured = false;
    mutable size_t m_heapSize = 0;
    bool m_isAppendedTo = false;  // since the last other change

    // What it carries: programs ask for one after the other, and strangers send a hundred thousand.
    struct Carried {
        std::vector<MimeMessage2*> attachments, messages, alternatives;
    };
    const Carried& carried();
    std::optional<Carried> m_carried;
};

}  // namespace quarvel
