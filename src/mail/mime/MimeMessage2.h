#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "core/DataBuffer.h"
#include "header/ContentType.h"
#include "header/MimeHeader.h"
#include "text/CharsetChoice.h"

namespace quarvel {

class SystemCerts;
class TreeNode;
class _clsCades;
class _qvEmailAddress;
struct UnwrapInfo;

// One part of a message, with all that is in it: a header, a decoded body, and further parts that it owns. A message is
// its outermost part.
//
// Text bodies are UTF-8 here, whatever their charset; charset and transfer encoding are applied when the part is
// written. What MIME needs of the fields Content-Type, Content-Disposition, Content-Transfer-Encoding and Content-ID
// is kept beside the header: whoever sets a field changes it there too, and the other way round.
//
// Nothing here is locked: one thread at a time uses a message. Objects that share one do it by SharedMime.h.
class MimeMessage2 {
public:
    using Part = std::unique_ptr<MimeMessage2>;
    using Index = std::unordered_map<uint64_t, MimeMessage2*>;

    // Parts that are nested deeper stay text.
    static constexpr int maxDepth = 100;

    MimeMessage2() = default;
    ~MimeMessage2();
    MimeMessage2(const MimeMessage2&) = delete;
    MimeMessage2& operator=(const MimeMessage2&) = delete;
    static Part createNewObject() { return std::make_unique<MimeMessage2>(); }
    // A copy of the part and of all in it. The bytes of bodies are shared until one of them changes.
    Part clone();

    uint64_t getObjectId() const { return m_id; }  // never 0, and no other part has it
    // Empties all but the charset, which the next Content-Type field sets, and the wish for a preamble.
    void clear();
    size_t getHeapSize(bool withParts) const;
    // Takes everything from another part, which is left without parts.
    void takeContentsOf(MimeMessage2& other, LogBase& log);

    // Recipients are then written as address lists, in parts that are read later too.
    void setMailMode() { m_header.m_control.m_emailMode = true; }

    // Reading messages. False only for a header beyond 20 MB; otherwise it makes the best of what it gets.
    bool loadMimeText(TextView text, bool headerIsUtf8, LogBase& log) {
        return loadMimeComplete(text, true, headerIsUtf8, log);
    }
    bool loadMimeDb(const DataBuffer& bytes, LogBase& log) { return loadMimeComplete(bytes.text(), false, false, log); }
    // Text has any line ends, bytes only where nothing else makes sense.
    bool loadMimeComplete(TextView mime, bool allowBareLineEnds, bool headerIsUtf8, LogBase& log);

    // Writing them. All of these append. Text that its charset cannot hold is written, and called, utf-8.
    void getMimeTextDb(DataBuffer& out, bool skipHeader, LogBase& log) const;
    void getMimeTextSb(StringBuffer& out, bool skipHeader, LogBase& log) const;
    void getEntireBodyDb(DataBuffer& out, LogBase& log) const { getMimeTextDb(out, true, log); }
    // As UTF-8 text, for strings: bodies that are written as they are stay in UTF-8, and binary ones become base64.
    void getMimeUnicode(StringBuffer& out, bool skipHeader, LogBase& log) const;
    void getHeaderText(StringBuffer& out, LogBase& log) const;  // without a line end after the last field
    void assembleBody(StringBuffer& out, LogBase& log) const;   // without a preamble
    void getStructure(bool asXml, StringBuffer& out) const;     // one line a part
    // Saves each attachment and other named part. Lists the paths of those that could be, and tells whether all could.
    bool extractPartsToFiles(TextView directory, ExtPtrArraySb& paths, LogBase& log) const;

    // As XML, with an element "mime_message" for each part. The node becomes the part. Recipients whom no field names
    // may join the header.
    bool getMimeXml(ClsXml& node, LogBase& log, const ExtPtrArray<_qvEmailAddress>* hiddenRecipients = nullptr) const;
    bool getMimeXmlSb(StringBuffer& out, LogBase& log) const;
    // The root, or the first element below it, that has the tag; none where there is none.
    static Part createFromXml(TextView xml, TextView rootTag, bool addPreamble, LogBase& log);
    // Every message in a document, which is not within another.
    static bool loadAllFromXml(TextView xml, std::vector<Part>& messages, TextView rootTag, bool addPreamble,
                               LogBase& log);

    // Header fields. Texts that are read replace the output, and encoded words in them are decoded.
    const MimeHeader& header() const { return m_header; }
    bool getHeaderField(TextView name, StringBuffer& out, LogBase& log) const;
    bool getHeaderFieldValue(int index, bool decode, StringBuffer& out, LogBase& log) const;
    bool getHeaderFieldName(int index, StringBuffer& out) const;
    int getNumHeaderFields() const { return m_header.getNumFields(); }
    bool getHeaderFieldParam(TextView fieldName, TextView paramName, StringBuffer& out) const;
    void getHeaderAddresses(TextView name, ExtPtrArray<_qvEmailAddress>& list, LogBase& log) const;  // appends
    int getHeaderCodePage() const { return m_header.getCodePage(); }
    void addHeaderField(TextView name, TextView value, LogBase& log, bool atTop = false);  // beside others of that name
    void setHeaderField(TextView name, TextView value, LogBase& log) { changeHeaderField(name, value, {}, log); }
    // Without a wish for empty fields, an empty value removes all of that name.
    void changeHeaderField(TextView name, TextView value, const MimeHeader::Change& change, LogBase& log);
    void removeHeaderField(TextView name, bool all);
    void removeFieldsWithPrefix(TextView prefix) {
        m_header.removeFieldsWithPrefix(prefix);
    }  // not those of the content
    void removeNonContentFields() { m_header.keepOnlyContentFields(); }
    void moveHeaderFieldToEnd(TextView name) { m_header.moveFieldToEnd(name); }
    void collapseHeaderField(TextView name, LogBase& log) { m_header.collapseMultiple(name, log); }

    // Content-Type
    const StringBuffer& getContentType() const { return m_contentType.m_mediaType; }  // in lower case
    const _qvContentType& contentTypeFields() const { return m_contentType; }
    void getContentTypeValue(const _qvCharset& charset, StringBuffer& out) const;  // as the field would say it
    const StringBuffer& getName() const { return m_contentType.m_name; }
    const StringBuffer& getBoundary() const { return m_contentType.m_boundary; }
    void setContentType(TextView type, bool rewrite, LogBase& log);
    // What is none stays; a boundary goes from what is no multipart.
    struct TypeFields {
        TextView type{}, name{}, protocol{}, micalg{}, boundary{}, smimeType{}, typeParam{};
    };
    void setContentTypeFields(const TypeFields& fields, LogBase& log);
    void setNewContentType(const TypeFields& fields, LogBase& log);  // all other parameters go, the charset stays
    void setBoundary(TextView text, LogBase& log) { setTypeField(m_contentType.m_boundary, text, log); }
    void setName(TextView text, LogBase& log) { setTypeField(m_contentType.m_name, text, log); }
    void setProtocol(TextView text, LogBase& log) { setTypeField(m_contentType.m_protocol, text, log); }
    void setMicalg(TextView text, LogBase& log) { setTypeField(m_contentType.m_micalg, text, log); }
    void setTypeParam(TextView text, LogBase& log) { setTypeField(m_contentType.m_typeParam, text, log); }
    void setFormatFlowed(bool isFlowed, LogBase& log);  // whether readers may join lines of plain text

    static bool isWide(int codePage);  // with two or four bytes for each character
    const _qvCharset& getCharset() const { return m_charset; }
    const char* getCharsetName() const { return m_charset.getName(); }
    int getCodePage() const { return m_charset.getCodePage(); }  // 0: none
    void appendTextCharset(StringBuffer& out) const;             // of text and messages alone
    void setCharset(const _qvCharset& charset, LogBase& log);
    const _qvCharset& fileCharset() const { return m_fileCharset; }
    void setFileCharset(const _qvCharset& charset, LogBase& log);  // of an attachment, whose bytes stay
    bool setCharsetName(TextView name, LogBase& log);              // an unknown one changes nothing
    void clearCharset(LogBase& log);

    // Content-Disposition, Content-Transfer-Encoding, Content-ID
    const StringBuffer& getDisposition() const { return m_disposition; }  // "attachment", "inline"
    const StringBuffer& getFilename() const { return m_filename; }
    const StringBuffer& getTransferEncoding() const { return m_transferEncoding; }
    const StringBuffer& getContentId() const { return m_contentId; }  // with its angle brackets
    std::string_view getBareContentId() const;                        // as HTML texts have it: "cid:..."
    void setDisposition(TextView disposition, TextView filename, LogBase& log);
    void setDispositionValue(TextView disposition, LogBase& log);  // an empty one takes the file name with it
    void setFilename(TextView filename, LogBase& log);             // makes an attachment of what has no disposition
    void setTransferEncoding(TextView encoding, LogBase& log);     // of the body when it is written
    void stripPathsFromNames(LogBase& log);                        // in all parts

    // The wish for a line in front of the parts that old mail programs show.
    bool getUseMmDescription() const { return m_useMmDescription; }
    void setUseMmDescription(bool use) { m_useMmDescription = use; }

    // The parts in this one. An index outside gives none, or changes nothing.
    int getNumParts() const { return int(m_parts.size()); }
    MimeMessage2* getPart(int index) const;
    void addPart(Part part) { insertPart(m_parts.size(), std::move(part)); }
    void prependPart(Part part) { insertPart(0, std::move(part)); }
    Part detachPart(int index);
    void removePart(int index) { detachPart(index); }
    void removeAllParts();
    Part replacePart(int index, Part part);  // gives the one that stood there
    MimeMessage2* getParent() const { return m_parent; }
    int getLevel() const;               // how many parts it is in
    int getHeight() const;              // how many levels are in it
    Part extractAppleDoubleDataFork();  // the file itself of a file with its Macintosh attributes

    // The decoded body
    DataBuffer& getBodyDb() {
        if (!m_body.isBorrowed()) m_bodyLender.reset();  // it was changed
        return m_body;
    }
    const DataBuffer& getBodyDb() const { return m_body; }
    void getBodyCopy(DataBuffer& out) const { out.copyFrom(m_body); }
    void takeBody(DataBuffer& out);  // and leaves it empty
    void clearBody() { m_body.clearWithDeallocate(); }
    // Bytes as they are, or text in a charset, which becomes UTF-8. Without a charset, text that is no UTF-8 is taken
    // as iso-8859-1 or windows-1252; then the result is that code page, else 0.
    int setBodyBytes(std::span<const uint8_t> bytes, const _qvCharset& charset, bool isText, LogBase& log);
    void setBodyRaw(std::span<const uint8_t> bytes) { (m_body.clear(), m_body.append(bytes)); }
    void setBodyFromText(TextView text, const _qvCharset& charset, LogBase& log);
    void setBodyFromXString(const XString& text) { (m_body.clear(), m_body.appendStr(text)); }
    // Text of a media type. It says that it is UTF-8 where that is needed, and how it will be written.
    void setBodyFromTypedText(TextView utf8, TextView mediaType, LogBase& log);
    // Gives quoted-printable to a text whose lines are too long for mail, unless it has an encoding that mends that.
    void encodeLongLines(LogBase& log);
    static bool hasLongLine(std::string_view text);
    void setBodyFromPlainText(TextView utf8, LogBase& log) { setBodyFromTypedText(utf8, "text/plain", log); }
    // Base64 or quoted-printable text, or text as it is
    void setBodyEncoded(TextView encoding, TextView text, const _qvCharset& charset, bool isText, LogBase& log);
    // The same for a body as it stands in a message, uuencoded ones included
    int setMimeBodyByEncoding(TextView encoding, TextView body, const _qvCharset& charset, bool isText, bool isUtf8,
                              LogBase& log);
    void decodeUuencodedBody(LogBase& log);                                   // of the encoding "X-UUencode" alone
    void urlEncodeBody(TextView charsetName, LogBase& log);                   // as a form's content
    void getMimeBodyEncoded2(StringBuffer& out, LogBase& log) const;          // as it is written; appends
    void getFileContent(DataBuffer& out) const;                               // text in its charset; appends
    void getMimeBody8Bit(DataBuffer& out, int codePage, LogBase& log) const;  // appends

    // A text that is a file has the bytes that were sent, which its text alone may not give back: its charset is not
    // named, or has several codes for a character. None for others, and once somebody has changed the text.
    const DataBuffer* getSentBytes() const;
    // While a mail is read: those of what may be a file are kept, until it is known what is one.
    bool mayBeFile() const;
    void keepSentBytes();  // of a body that nobody has converted yet
    bool keepsSentBytes() const { return bool(m_sentBytes); }
    void settleSentBytes(bool isFile, LogBase& log);

    // The bytes of a signed part, as they came. Whatever changes in the part, these are written, unless it was told to
    // watch for changes: then the first one ends that.
    DataBuffer& getRawMimeDb() { return m_rawMime; }
    const DataBuffer& getRawMimeDb() const { return m_rawMime; }
    void setRawMime(std::span<const uint8_t> bytes) { (m_rawMime.clear(), m_rawMime.append(bytes)); }
    void watchForChanges() { m_watchedSum = checksum(); }
    bool hasValidRawMime() const { return !m_rawMime.isEmpty() && (m_watchedSum == 0 || m_watchedSum == checksum()); }

    // The content and its fields become the first part of a new multipart here; the other fields stay.
    void wrapContent(TextView multipartType, LogBase& log);

    // Becoming another kind of message. What was there goes.
    void newMultipartMixed(LogBase& log) { newMultipart("multipart/mixed", nullptr, log); }
    void newMultipartAlternative(LogBase& log) { newMultipart("multipart/alternative", nullptr, log); }
    void newMultipartRelated(LogBase& log) { newMultipart("multipart/related", nullptr, log); }
    void newMultipartReport(TextView reportType, LogBase& log) { newMultipart("multipart/report", reportType, log); }
    void newMessageRfc822(TextView mime, LogBase& log);

    // Gives 8-bit bodies in all parts an encoding for those who cannot take every byte.
    void convert8Bit(LogBase& log);
    // The charset of the first text that is written in it without an encoding.
    bool getCharsetOf8bitText(StringBuffer& out) const;

    bool isMultipart() const { return getContentType().beginsWithNoCase("multipart"); }
    bool isMultipartAlternative() const { return getContentType().equals("multipart/alternative"); }
    bool isMultipartMixed() const { return getContentType().equals("multipart/mixed"); }
    bool isMultipartRelated() const { return getContentType().equals("multipart/related"); }
    bool isText() const { return getContentType().beginsWith("text/"); }
    // Whether a body is kept as UTF-8 and written in its charset. Attachments are not, and an XML document tells its
    // own encoding, unless the header does.
    bool isInCharset() const;
    bool isAttachment() const { return m_disposition.equalsNoCase("attachment"); }
    bool isMultipartSigned() const;  // by S/MIME
    bool isSignedData() const;       // with the content in the signature
    bool isEncrypted() const;
    bool isEnvelopedPkcs7() const;  // the same by the type alone
    bool containsSignedParts() const;
    bool containsEncryptedParts() const;

    // Searching, in document order; none where there is none
    MimeMessage2* findPartById(uint64_t id);
    MimeMessage2* findPartByContentType(TextView type, MimeMessage2** parent = nullptr);
    MimeMessage2* findMultipartRelated() { return findPartByContentType("multipart/related"); }
    MimeMessage2* findHtmlBody();  // no attachment

    // S/MIME: checks and opens what is signed or encrypted, and puts the content in its place.
    // All layers of this part and of those in it. False for one that doesn't come to an end.
    bool unwrapSecurity(UnwrapInfo& info, const _clsCades& cades, SystemCerts& certs, LogBase& log);
    // One layer of this part alone, of a kind that the wishes don't skip
    void unwrapOneLayer(UnwrapInfo& info, const _clsCades& cades, SystemCerts& certs, LogBase& log);
    // Another part's content and content fields take the place of this one's; its other fields join.
    void replaceContentBy(MimeMessage2& other, LogBase& log);

private:
    friend class MimeParser;
    friend class SharedMime;

    // Whose bytes a buffer borrows, if any: copies of a part share them.
    using Lender = std::shared_ptr<const DataBuffer>;
    static void copyShared(DataBuffer& from, Lender& lender, DataBuffer& to, Lender& toLender);

    static uint64_t nextId();
    uint64_t checksum() const;  // of all that would be written, never 0
    static Part createFromXmlNode(const TreeNode& node, bool addPreamble, int& depthLeft, LogBase& log);
    void insertPart(size_t at, Part part);
    void joinIndex(Index* index);
    void newMultipart(TextView type, TextView reportType, LogBase& log);

    void refreshCachedFields(LogBase& log);
    void refreshCachedField(TextView name, LogBase& log);
    void readContentType(LogBase& log);
    void readContentDisposition(LogBase& log);
    void setTypeField(StringBuffer& field, TextView text, LogBase& log);
    bool changeContentType(TextView type);
    void rewriteContentTypeField(LogBase& log);

    bool isKeptRaw() const;
    int storeText(int codePage, LogBase& log);
    void setMimeBodyBase64(TextView text, const _qvCharset& charset, bool isText, LogBase& log);
    void setMimeBodyQP(TextView text, const _qvCharset& charset, bool isText, LogBase& log);

    const uint64_t m_id = nextId();
    MimeMessage2* m_parent = nullptr;
    Index* m_index = nullptr;  // of the shared message that the part is in
    _qvCharset m_charset;
    _qvCharset m_fileCharset;  // of a text that is kept in its own bytes: named, never applied
    _qvContentType m_contentType;
    MimeHeader m_header;
    DataBuffer m_rawMime;
    DataBuffer m_body;
    StringBuffer m_disposition;
    StringBuffer m_filename;
    StringBuffer m_transferEncoding;
    StringBuffer m_contentId;
    std::vector<Part> m_parts;
    bool m_useMmDescription = false;
    uint64_t m_watchedSum = 0;  // 0: nobody watches
    Lender m_sentBytes;
    uint64_t m_sentSum = 0;  // of the text that they are
    bool m_isCharsetGuessed = false;
    Lender m_bodyLender, m_rawLender;
};

}  // namespace quarvel
