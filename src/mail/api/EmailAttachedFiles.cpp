// Attachments: adding, reading, changing, saving and removing them.

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "mail/api/Email.h"
#include "mail/email/PartFiles.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

MimeMessage2* findAttachment(const std::vector<MimeMessage2*>& attachments, int index, LogBase& log) {
    log.LogDataLong("index", index);
    if (MimeMessage2* part = elementAt(attachments, index)) return part;
    log.LogError("Attachment index out of range.");
    log.LogDataLong("attachmentIndex", index);
    log.LogDataLong("numAttachments", int(attachments.size()));
    return nullptr;
}

// To be changed
MimeMessage2* findAttachment(Email2& mail, int index, LogBase& log) {
    LogNull quiet;
    return findAttachment(collectAttachments(mail.root(), quiet), index, log);
}

bool isKeptAsUtf8(const MimeMessage2& part) { return part.getCodePage() != 0 && part.isInCharset(); }

XString trimmed(const XString& text) {
    XString result(text);
    result.trim2();
    return result;
}

// Somebody believes that the bytes are in a charset. What is plainly in another one is read as that.
int chooseCodePage(const DataBuffer& bytes, int believed, LogBase& log) {
    log.LogDataLong("codePage", believed);
    if (const int detected = bytes.detectObviousCodePage(); detected > 0) {
        log.LogDataLong("detectedCodePage", detected);
        return detected;
    }
    if (believed == codepage::utf16 || believed == codepage::utf16BE) {
        constexpr size_t shortText = 32;
        if (bytes.getSize() <= shortText || bytes.text().find('\0') != std::string_view::npos) return believed;
        log.LogInfo("text has no nulls, unlikely to be utf-16LE/BE");
        return codepage::utf8;
    }
    return isValidUtf8Text(bytes.text()) ? int(codepage::utf8) : believed;
}

void convertToUtf8(DataBuffer& bytes, int codePage, LogBase& log) {
    DataBuffer utf8;
    auto convert = [&](int from) {
        utf8.clear();
        return EncodingConvert().EncConvert(from, codepage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
    };
    if (codePage != codepage::utf8) {
        if (!convert(codePage)) log.LogError("charset conversion to utf-8 was not perfect.");
        bytes.takeDb(utf8);
        return;
    }
    if (isValidUtf8Text(bytes.text())) return;
    log.LogError("Not valid utf-8.");
    for (int guess : {1252, 1250, 1251, 1254, 1255, 1253, 932, 1200, 1201})
        if (convert(guess)) return bytes.takeDb(utf8);
}

// A line end at the very start stays.
void makeCrlf(std::string_view text, StringBuffer& out) {
    out.ensureExtraCapacity(text.size() + text.size() / 16);
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\n' && i > 0 && text[i - 1] != '\r') out.appendChar('\r');
        out.appendChar(uint8_t(text[i]));
        if (text[i] == '\r' && (i + 1 == text.size() || text[i + 1] != '\n')) out.appendChar('\n');
    }
}

}  // namespace

const ClsEmail::Carried& ClsEmail::carried() {
    LogNull quiet;
    MimeMessage2& root = m_mail->root();
    if (!m_carried)
        m_carried = {collectAttachments(root, quiet), collectAttachedMessages(root), collectAlternatives(root)};
    return *m_carried;
}

// For other classes

bool ClsEmail::fetchAttachmentData(int index, DataBuffer& out, StringBuffer& contentType, LogBase& log) {
    CritSecExitor lock(*this);
    out.clear();
    contentType.clear();
    const MimeMessage2* part = findAttachment(carried().attachments, index, log);
    if (!part) return false;
    contentType.setString(part->getContentType());
    bool wasUuencoded;
    if (!getAttachedFile(*part, out, wasUuencoded, log)) return false;
    log.LogDataInt64("numBytes", int64_t(out.getSize()));
    return true;
}

bool ClsEmail::attachmentFilename(int index, XString& out, LogBase& log) {
    CritSecExitor lock(*this);
    out.clear();
    const MimeMessage2* part = findAttachment(carried().attachments, index, log);
    if (!part) return false;
    if (log.isVerbose()) {
        LogContextExitor context(log, "headers");
        for (int i = 0; i < part->getNumHeaderFields(); ++i) {
            const MimeField& field = *part->header().getFieldAt(i);
            log.LogData("header", std::string(field.name().view()) + ": " + std::string(field.value().view()));
        }
    }
    StringBuffer name;
    getFilename(*part, name, log);
    log.LogDataSb("filename", name);
    return out.takeUtf8Sb(name) && !out.isEmpty();
}

int64_t ClsEmail::attachmentSize(int index, LogBase& log) {
    CritSecExitor lock(*this);
    const MimeMessage2* part = findAttachment(carried().attachments, index, log);
    if (!part) return -1;
    if (!isKeptAsUtf8(*part) && !part->keepsSentBytes()) return int64_t(part->getBodyDb().getSize());
    DataBuffer content;
    part->getFileContent(content);
    return int64_t(content.getSize());
}

bool ClsEmail::attachmentText(int index, const XString& charsetName, bool crlf, XString& out, LogBase& log) {
    CritSecExitor lock(*this);
    out.clear();
    _qvCharset charset;
    if (!charset.setByName(charsetName)) {
        log.LogError("Unrecognized charset, assuming utf-8.");
        charset.setByCodePage(codepage::utf8);
    }
    DataBuffer bytes;
    StringBuffer contentType;
    if (!fetchAttachmentData(index, bytes, contentType, log)) return false;
    const MimeMessage2& part = *elementAt(carried().attachments, index);
    if (isKeptAsUtf8(part) && !part.getTransferEncoding().equalsNoCase("uuencode"))
        part.getBodyCopy(bytes);  // its charset is known
    else
        convertToUtf8(bytes, chooseCodePage(bytes, charset.getCodePage(), log), log);
    if (!crlf) return out.takeUtf8Db(bytes);
    StringBuffer text;
    makeCrlf(bytes.text(), text);
    return out.takeUtf8Sb(text);
}

bool ClsEmail::saveAttachedFile(int index, const XString& directory, LogBase& log) {
    CritSecExitor lock(*this);
    Email2& mail = getEmail2();
    MimeMessage2* part = findAttachment(mail, index, log);
    return part && PartFiles(directory, get_OverwriteExisting()).saveAttachment(*part, log);
}

// Properties

int ClsEmail::get_NumAttachments() {
    CritSecExitor lock(*this);
    return log().isVerbose() ? getNumAttachments(m_mail->root(), log()) : int(carried().attachments.size());
}
bool ClsEmail::get_OverwriteExisting() const { return setting(&Settings::overwriteExisting); }
void ClsEmail::put_OverwriteExisting(bool overwrite) {
    m_settings.change([&](auto& settings) { settings.overwriteExisting = overwrite; });
}

// Adding

bool ClsEmail::AddAttachmentBd(const XString& filename, ClsBinData& data, const XString& contentType) {
    MethodFrame frame(*this, "AddAttachmentBd");
    const XString name = trimmed(filename);
    frame.log().LogDataX("filename", name);
    return frame.finish(data.read([&](const DataBuffer& bytes) {
        frame.log().LogDataInt64("numBytes", int64_t(bytes.getSize()));
        return getEmail2().addDataAttachment(name, contentType, {}, bytes.bytes(), nullptr, frame.log());
    }));
}

bool ClsEmail::AddDataAttachment(const XString& filename, const DataBuffer& data) {
    MethodFrame frame(*this, "AddDataAttachment");
    const XString name = trimmed(filename);
    frame.log().LogDataX("filename", name);
    frame.log().LogDataInt64("numBytes", int64_t(data.getSize()));
    return frame.finish(getEmail2().addDataAttachment(name, nullptr, {}, data.bytes(), nullptr, frame.log()));
}

bool ClsEmail::AddDataAttachment2(const XString& filename, const DataBuffer& data, const XString& contentType) {
    MethodFrame frame(*this, "AddDataAttachment2");
    frame.log().LogDataQpStr("filenameQP", filename);
    frame.log().LogDataInt64("numBytes", int64_t(data.getSize()));
    frame.log().LogDataX("contentType", contentType);
    return frame.finish(getEmail2().addDataAttachment(filename, contentType, {}, data.bytes(), nullptr, frame.log()));
}

bool ClsEmail::AddStringAttachment(const XString& filename, const XString& text) {
    MethodFrame frame(*this, "AddStringAttachment");
    _qvCharset utf8;
    utf8.setByCodePage(codepage::utf8);
    DataBuffer bytes;
    bytes.appendStr(text);
    return frame.finish(getEmail2().addDataAttachment(filename, nullptr, utf8, bytes.bytes(), nullptr, frame.log()));
}

bool ClsEmail::AddStringAttachment2(const XString& filename, const XString& text, const XString& charsetName) {
    MethodFrame frame(*this, "AddStringAttachment2");
    _qvCharset charset;
    charset.setByName(trimmed(charsetName));
    DataBuffer bytes;
    return frame.finish(
        prepInputString(charset, text, bytes, true, false, frame.log()) &&
        getEmail2().addDataAttachment(trimmed(filename), nullptr, charset, bytes.bytes(), nullptr, frame.log()));
}

bool ClsEmail::AddFileAttachment(const XString& path, XString& contentType) {
    MethodFrame frame(*this, "AddFileAttachment");
    frame.log().LogDataX("path", path);
    StringBuffer type;
    if (!getEmail2().addFileAttachmentX(path, nullptr, &type, frame.log()))
        return frame.finish(fail(frame.log(), "Failed to add file attachment"));
    frame.log().LogDataSb("contentType", type);
    return frame.finish(contentType.takeUtf8Sb(type));
}

bool ClsEmail::AddFileAttachment2(const XString& path, const XString& contentType) {
    MethodFrame frame(*this, "AddFileAttachment2");
    frame.log().LogDataX("path", path);
    frame.log().LogDataX("contentType", contentType);
    XString type = trimmed(contentType);
    type.toLowerCase();
    if (type.equalsUtf8("text")) type.setFromUtf8("text/plain");
    return frame.finish(getEmail2().addFileAttachmentX(path, type, nullptr, frame.log()));
}

void ClsEmail::AddAttachmentHeader(int index, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddAttachmentHeader");
    getEmail2().addAttachmentHeader(index, name, value, frame.log());
}

// Reading

bool ClsEmail::GetAttachmentData(int index, DataBuffer& out) {
    MethodFrame frame(*this, "GetAttachmentData");
    StringBuffer contentType;
    return frame.finish(fetchAttachmentData(index, out, contentType, frame.log()));
}

bool ClsEmail::GetAttachmentBd(int index, ClsBinData& out) {
    MethodFrame frame(*this, "GetAttachmentBd");
    DataBuffer bytes;
    StringBuffer contentType;
    const bool found = fetchAttachmentData(index, bytes, contentType, frame.log());
    out.replace(bytes);
    return frame.finish(found);
}

bool ClsEmail::GetAttachmentString(int index, const XString& charset, XString& out) {
    MethodFrame frame(*this, "GetAttachmentString");
    return frame.finish(attachmentText(index, charset, false, out, frame.log()));
}

bool ClsEmail::GetAttachmentStringCrLf(int index, const XString& charset, XString& out) {
    MethodFrame frame(*this, "GetAttachmentStringCrLf");
    return frame.finish(attachmentText(index, charset, true, out, frame.log()));
}

bool ClsEmail::GetAttachmentFilename(int index, XString& out) {
    MethodFrame frame(*this, "GetAttachmentFilename");
    return frame.finish(attachmentFilename(index, out, frame.log()));
}

int64_t ClsEmail::GetAttachmentSize(int index) {
    MethodFrame frame(*this, "GetAttachmentSize");
    return attachmentSize(index, frame.log());
}

bool ClsEmail::GetAttachmentAttr(int index, const XString& fieldName, const XString& attribute, XString& out) {
    MethodFrame frame(*this, "GetAttachmentAttr");
    const MimeMessage2* part = findAttachment(carried().attachments, index, frame.log());
    StringBuffer value;
    if (!part) return frame.finish(false);
    if (part->getHeaderFieldParam(fieldName, attribute, value)) return frame.finish(out.takeUtf8Sb(value));
    frame.log().LogDataX("fieldName", fieldName);
    frame.log().LogDataX("attrName", attribute);
    return frame.finish(false);
}

bool ClsEmail::GetAttachmentContentID(int index, XString& out) {
    MethodFrame frame(*this, "GetAttachmentContentID");
    const MimeMessage2* part = findAttachment(carried().attachments, index, frame.log());
    return part && out.setFromUtf8(part->getBareContentId());
}

bool ClsEmail::GetAttachmentContentType(int index, XString& out) {
    MethodFrame frame(*this, "GetAttachmentContentType");
    const MimeMessage2* part = findAttachment(carried().attachments, index, frame.log());
    return part && out.setFromUtf8(part->getContentType());
}

bool ClsEmail::GetAttachmentHeader(int index, const XString& fieldName, XString& out) {
    MethodFrame frame(*this, "GetAttachmentHeader");
    const MimeMessage2* part = findAttachment(carried().attachments, index, frame.log());
    StringBuffer value;
    return part && part->getHeaderField(fieldName, value, frame.log()) && out.takeUtf8Sb(value) && !out.isEmpty();
}

bool ClsEmail::GetFileContent(const XString& path, DataBuffer& out) {
    MethodFrame frame(*this, "GetFileContent");
    return frame.finish(out.loadFileX(path, frame.log()));
}

// Changing and removing

bool ClsEmail::SetAttachmentCharset(int index, const XString& name) {
    MethodFrame frame(*this, "SetAttachmentCharset");
    MimeMessage2* part = findAttachment(getEmail2(), index, frame.log());
    if (!part) return false;
    _qvCharset charset;
    charset.setByName(name);
    if (isKeptAsUtf8(*part) && charset.getCodePage() != 0)
        part->setCharset(charset, frame.log());
    else
        part->setFileCharset(charset, frame.log());
    return true;
}

bool ClsEmail::SetAttachmentDisposition(int index, const XString& disposition) {
    MethodFrame frame(*this, "SetAttachmentDisposition");
    frame.log().LogDataX("disposition", disposition);
    MimeMessage2* part = findAttachment(getEmail2(), index, frame.log());
    if (part) part->setDispositionValue(disposition, frame.log());
    return part;
}

bool ClsEmail::SetAttachmentFilename(int index, const XString& filename) {
    MethodFrame frame(*this, "SetAttachmentFilename");
    frame.log().LogDataX("filename", filename);
    MimeMessage2* part = findAttachment(getEmail2(), index, frame.log());
    if (!part) return false;
    part->setFilename(filename, frame.log());
    if (!part->getName().isEmpty()) part->setName(filename, frame.log());
    return true;
}

void ClsEmail::DropAttachments() {
    MethodFrame frame(*this, "DropAttachments");
    getEmail2().dropAttachments(frame.log());
}

bool ClsEmail::DropSingleAttachment(int index) {
    MethodFrame frame(*this, "DropSingleAttachment");
    if (getEmail2().dropSingleAttachment(index, frame.log())) return frame.finish(true);
    frame.log().LogError("No attachment at the given index.");
    frame.log().LogDataLong("index", index);
    frame.log().LogDataLong("num_attachments", getNumAttachments(m_mail->root(), frame.log()));
    return frame.finish(false);
}

// Saving

bool ClsEmail::SaveAttachedFile(int index, const XString& directory) {
    MethodFrame frame(*this, "SaveAttachedFile");
    return frame.finish(saveAttachedFile(index, directory, frame.log()));
}

bool ClsEmail::SaveAllAttachments(const XString& directory) {
    MethodFrame frame(*this, "SaveAllAttachments");
    LogBase& log = frame.log();
    Email2& mail = getEmail2();
    const auto attachments = collectAttachments(mail.root(), log);
    if (attachments.empty()) log.LogInfo("No attachments to save.");
    constexpr size_t mostAttachments = 50'000;
    if (attachments.size() > mostAttachments) {
        log.LogInfo("Invalid number of attachments");
        log.LogDataInt64("NumAttach", int64_t(attachments.size()));
        return frame.finish(false);
    }
    PartFiles files(directory, get_OverwriteExisting());
    size_t numSaved = 0;
    for (MimeMessage2* part : attachments) {
        LogContextExitor context(log, "saveAttachedFile");
        numSaved += files.saveAttachment(*part, log);
    }
    log.LogDataInt64("numAttachments", int64_t(attachments.size()));
    log.LogDataInt64("numSaved", int64_t(numSaved));
    return frame.finish(numSaved == attachments.size());
}

}  // namespace quarvel
