#pragma once

#include <memory>
#include <vector>

#include "core/ParamSet.h"
#include "header/EmailAddress.h"
#include "io/IoParams.h"
#include "io/SysTime.h"
#include "mail/email/EmailParts.h"
#include "mail/mime/ExpressionToken.h"
#include "mail/mime/MimeWriter.h"
#include "mail/mime/UnwrapInfo.h"

namespace quarvel {

class ClsXml;
class MimeSealing;
class SystemCerts;
class _qvOutput;

// What a mail has besides its header and parts. A copy of the mail has a copy of it.
struct _qvEmailCommon {
    _qvCharset charset;  // in which its texts are written, attachments apart; none: not chosen yet
    XString preferredCharset;
    int pop3Number = -1;

    // What came of opening it. Only signatures and encryption around the whole mail count.
    UnwrapInfo security;
    uint64_t signedContent = 0;  // a sum of it
    bool signaturesValid() const { return security.numSignedLayers > 0 && security.signaturesValid; }
    bool decrypted() const { return security.numEncryptedLayers > 0 && security.decryptOk; }

    bool sendSigned = false, sendEncrypted = false;
    Ref<Certificate> signingCert;                // none: found by the sender's address
    std::vector<Ref<Certificate>> encryptCerts;  // none: found by the recipients' addresses
};

// One mail: its outermost part, with all that is in it, and what only a mail has. EmailParts.h tells what the parts
// mean, and makes new ones; they have their own operations for names, fields and bodies.
//
// Sender, recipients and date are kept beside their fields: recipients that a program sets as a field are not in the
// lists, and the blind ones are in no field. (A mail that was read with a field for them keeps it. Who sends it takes
// the field away.) So the fields of the mail itself are changed here, not in root().
//
// Nothing here is locked: one thread at a time uses a mail. Copies share bytes that never change.
class Email2 final : public ExpressionTermSource {
public:
    using Part = MimeMessage2::Part;
    using Mail = std::unique_ptr<Email2>;
    using Replacements = ExtPtrArray<StringPair>;

    // As a program begins to write it: with a date, an id and an empty text.
    static Mail createNewObject(LogBase& log);

    // Reading. It makes the best of what it gets; none only for a header beyond 20 MB.
    struct Reading {
        SystemCerts* keys = nullptr;  // that open signed and encrypted mails; none: they stay as they are
        bool headerIsUtf8 = false;
        bool isForeign = false;  // private fields in it are a stranger's, and go: mail from servers
    };
    static Mail createFromMimeDb(const DataBuffer& mime, const Reading& how, LogBase& log);
    static Mail createFromMimeText(TextView mime, const Reading& how, LogBase& log);
    // As a mail server has it: its parts stay in their places.
    static Mail createFromPop3(const DataBuffer& mime, SystemCerts* keys, LogBase& log);
    // Of a tree that was read already, as it is: a report that was built, a mail from its XML form.
    static Mail createFromMimeObject(Part mime, const Reading& how, LogBase& log);
    Mail getAttachedMessage(int index, SystemCerts* keys, LogBase& log);
    Mail getDigestMessage(int index, SystemCerts* keys, LogBase& log);
    static Mail readInner(const MimeMessage2* message, SystemCerts* keys, LogBase& log);  // none for none

    // Copies
    Mail clone_v3();
    Mail cloneAndReplace(const Replacements& texts, LogBase& log);
    Mail cloneToMht2(TextView html, LogBase& log);  // for a web archive; the HTML tells which images are used
    void replaceStrings(const Replacements& texts, LogBase& log);  // in texts, fields and addresses
    static void applyReplacements(const Replacements& texts, StringBuffer& text);

    MimeMessage2& root() { return upToDate(); }
    const MimeMessage2& root() const { return upToDate(); }
    size_t getHeapSize() const;
    _qvEmailCommon common;

    // Header fields, with what is kept beside them. Values lose their line ends.
    void setHeaderField(TextView name, TextView value, LogBase& log) { setHeaderFieldEx(name, value, false, log); }
    void setHeaderFieldEx(TextView name, TextView value, bool atTop, LogBase& log);
    void addHeaderField(TextView name, TextView value, bool atTop, LogBase& log);
    void removeHeaderField(TextView name);  // all of that name
    // Replaces the output by a value as it is kept: UTF-8, with encoded words where they came inside quotes.
    bool getHeaderField(TextView name, StringBuffer& out) const;
    void getHeaderText(StringBuffer& out, LogBase& log) const;

    // Sender and date
    bool setFrom(TextView text, LogBase& log);
    void setFromAddress(TextView address, LogBase& log);
    void setFromName(TextView name, LogBase& log);
    void getFromAddress(StringBuffer& out) const;  // these replace the output
    void getFromName(StringBuffer& out, LogBase& log);
    void getFromFull(StringBuffer& out, LogBase& log) const;
    void setReplyTo(TextView text, LogBase& log);
    void setDate(TextView text, LogBase& log);
    void setDateNow(LogBase& log);
    const QuarvelSysTime& getDate() const { return m_date; }
    bool generateMessageId(LogBase& log);
    void generateEmlFilename(StringBuffer& out) const;  // appends

    // Recipients
    enum Kind { to = 1, cc = 2, bcc = 3 };
    const _qvEmailAddress::List& recipients(Kind kind) const { return m_recipients[kind - 1]; }
    bool addRecipient(Kind kind, TextView name, TextView address, LogBase& log);
    int addRecipientsFromList(Kind kind, TextView text, LogBase& log);  // how many there were
    void clearRecipients(Kind kind);
    bool getRecipientFull(Kind kind, int index, StringBuffer& out, LogBase& log) const;
    // Appends each address once, with the texts in it replaced.
    void getAllRecipientAddressesOfKind(Kind kind, const Replacements& texts, ExtPtrArraySb& out) const;
    void getAllRecipientAddressesA(const Replacements& texts, ExtPtrArraySb& out) const;
    // Whom a mail server tells of trouble. Empty for nobody.
    void getSmtpReversePath(StringBuffer& out, LogBase& log);

    // Texts. These find the place in the tree, and make the parts around it where there are none. They take the bytes,
    // which are UTF-8 if they are text, and give the part that has them now; none when it cannot be done.
    MimeMessage2* setBody(DataBuffer& body, bool isText, TextView mediaType, LogBase& log);
    MimeMessage2* addAlternativeBody(DataBuffer& body, bool isText, TextView mediaType, LogBase& log);
    bool addAlternativePart(Part part, TextView mediaType, LogBase& log);
    void removeAlternative(TextView mediaType, LogBase& log);
    void moveMtMixedPlainTextToAlt(LogBase& log);  // before an HTML text joins it
    void unSpamify(LogBase& log);                  // shows where the links of the HTML text lead
    void getLinkedDomains(ExtPtrArraySb& out);     // appends

    // Attachments and related items
    void addAttachmentPart(Part part, LogBase& log);
    // These tell the media type that was chosen, if it is wanted.
    bool addDataAttachment(TextView filename, TextView mediaType, const _qvCharset& charset,
                           std::span<const uint8_t> bytes, StringBuffer* chosenType, LogBase& log);
    bool addFileAttachmentX(const XString& path, TextView mediaType, StringBuffer* chosenType, LogBase& log);
    bool addAttachmentHeader(int index, TextView name, TextView value, LogBase& log);
    bool dropSingleAttachment(int index, LogBase& log);
    void dropAttachments(LogBase& log);
    void stripAttachmentPaths(LogBase& log);
    void addRelatedItem(Part part, LogBase& log);
    bool addRelatedHeader(int index, TextView name, TextView value, LogBase& log);
    void dropRelatedItem(int index);
    void dropRelatedItems(LogBase& log);
    void fixRelated(LogBase& log);  // brings images to the HTML text that shows them
    void attachMessage(std::span<const uint8_t> mime, LogBase& log);
    bool removeAttachedMessage(int index);
    void removeAttachedMessages();
    void convertToMultipartX(TextView multipartType, LogBase& log);

    // The charset of the texts
    void chooseCharsetIfNecessary(TextView utf8, LogBase& log);
    static bool keepsAscii(int codePage);               // whether ASCII text is the same bytes in it
    void prepHtmlBody(DataBuffer& html, LogBase& log);  // which names the mail's charset then
    bool syncHtmlBodyCharset(LogBase& log);             // after a change

    // Writing. It first settles charset and transfer encoding of the texts, so that their fields may change. The
    // prefix is that of fields that stay here; none: all are written.
    void prepareTransferEncodings(LogBase& log);
    void setTextTransferEncoding(TextView encoding, LogBase& log);
    bool assembleMimeBody(_qvOutput& out, TextView skippedPrefix, const _qvIoParams& io, LogBase& log);
    void getMimeDb(DataBuffer& out, TextView skippedPrefix, LogBase& log);
    void getMimeText(StringBuffer& out, TextView skippedPrefix, LogBase& log);  // all in UTF-8, for strings
    bool getXml(bool withDeclaration, StringBuffer& out, LogBase& log);
    bool getEmailXml(ClsXml& element, LogBase& log);
    size_t estimateMimeSize() const;
    size_t estimateSignedSize() const;  // when it is sent as common says

    // Security. The first three make new mails, ready to be sent, and this one stays as it is. Certificates come from
    // common, or from the store by the addresses.
    Mail createMultipartSigned(const MimeSealing& how, SystemCerts& store, LogBase& log);
    Mail createSignedData(const MimeSealing& how, SystemCerts& store, LogBase& log);
    Mail createPkcs7Mime(const MimeSealing& how, SystemCerts& store, LogBase& log);
    bool saysWhatWasSigned() const;  // false once a program has changed a text or a file
    bool isSigned() const;
    bool isEncrypted() const;
    // All bodies, in place
    bool email_aesEncrypt(const XString& password, LogBase& log);
    bool email_aesDecrypt(const XString& password, bool legacy, LogBase& log);

    // The mail becomes an answer to itself.
    void convertToReply(LogBase& log);
    void convertToForward(LogBase& log);

    // Encoded words of any bytes; append.
    static void bEncodeWord(std::string_view bytes, TextView charset, StringBuffer& out);
    static void qEncodeWord(std::string_view bytes, TextView charset, StringBuffer& out);

    void appendTerm(TextView name, StringBuffer& out) override;  // a field, or "body"

private:
    Email2() : m_root(MimeMessage2::createNewObject()) {}

    class Reader;
    class Settling;

    _qvEmailAddress::Form addressForm() const;
    void writeFrom(LogBase& log);
    void noteField(TextView name);
    // Lists may grow by thousands, one by one. Their fields follow when somebody looks.
    MimeMessage2& upToDate() const {
        if (m_isNewerThanField[0] || m_isNewerThanField[1]) writeRecipients();
        return *m_root;
    }
    void writeRecipients() const;
    MimeWriter::Settings writerSettings(TextView skippedPrefix) const;
    Mail copyToSeal(MimeSealing& how, LogBase& log);
    uint64_t sumOfContent() const;
    bool findSigner(SystemCerts& store, const char* noneMessage, LogBase& log);
    bool findRecipientCerts(SystemCerts& store, std::vector<Ref<Certificate>>& found, LogBase& log) const;
    MimeMessage2& ensureAlternativeEnclosure(LogBase& log);
    MimeMessage2* setEnclosureBody(MimeMessage2& enclosure, DataBuffer& body, bool isText, const StringBuffer& type,
                                   LogBase& log);
    void quoteHeader(const StringBuffer& subject, LogBase& log);
    void referToOriginal(LogBase& log);
    void becomeAnswer(bool toSender, LogBase& log);

    Part m_root;
    _qvEmailAddress m_from;
    StringBuffer m_bounceOfFrom;  // what the field for bounces has of the sender; it follows him
    _qvEmailAddress::List m_recipients[3];
    mutable bool m_isNewerThanField[3] = {};  // the last one has none
    QuarvelSysTime m_date;
};

}  // namespace quarvel
