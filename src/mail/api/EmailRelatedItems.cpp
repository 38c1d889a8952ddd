// What belongs to the HTML text: images, style sheets. It calls them by an id ("cid:…") or by a name.

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "mail/api/Email.h"
#include "mail/email/PartFiles.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

MimeMessage2* findItem(Email2& mail, int index, LogBase& log) {
    MimeMessage2* item = getRelatedItem(mail.root(), index);
    if (!item) log.LogDataLong("indexOutOfRange", index);
    return item;
}

// Gives the id by which the HTML text can call it, if it has one.
bool addItem(Email2& mail, MimeMessage2::Part item, XString* contentId, LogBase& log) {
    if (!item || (contentId && item->getContentId().isEmpty())) return false;
    if (contentId) {
        contentId->setFromUtf8(item->getBareContentId());
        log.LogDataX("contentId", *contentId);
    }
    mail.addRelatedItem(std::move(item), log);
    return true;
}

bool addData(Email2& mail, const XString& filename, const DataBuffer& data, XString& contentId, LogBase& log) {
    log.LogDataX("path", filename);
    log.LogDataInt64("numBytes", int64_t(data.getSize()));
    return addItem(mail, createRelatedFromData(filename, nullptr, data.bytes(), log), &contentId, log) ||
           fail(log, "Failed to add related content");
}

bool addData2(Email2& mail, const DataBuffer& data, const XString& nameInHtml, LogBase& log) {
    return addItem(mail, createRelatedFromData2(nameInHtml, data.bytes(), log), nullptr, log) ||
           fail(log, "Failed to add related content");
}

struct EncodedText {
    _qvCharset charset;
    DataBuffer bytes;

    bool set(const XString& text, const XString& charsetName, LogBase& log) {
        XString name(charsetName);
        name.trim2();
        charset.setByName(name);
        return ClsBase::prepInputString(charset, text, bytes, true, false, log);
    }
};

void makeCrlf(std::string_view text, StringBuffer& out) {
    out.ensureExtraCapacity(text.size() + text.size() / 16);
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\n' && (i == 0 || text[i - 1] != '\r')) out.appendChar('\r');
        out.appendChar(uint8_t(text[i]));
    }
}

bool readItem(Email2& mail, int index, DataBuffer& out, LogBase& log) {
    const MimeMessage2* item = findItem(mail, index, log);
    if (item) item->getFileContent(out);
    return item;
}

// The caller knows the charset of bytes that came without one.
bool readText(Email2& mail, int index, const XString& charset, StringBuffer& out, LogBase& log) {
    const MimeMessage2* item = findItem(mail, index, log);
    if (!item) return false;
    if (item->getCodePage() != 0 && item->isInCharset()) return out.append(item->getBodyDb().text());
    const DataBuffer& bytes = item->getBodyDb();
    DataBuffer utf8;
    EncodingConvert().convertFromCharsetName(charset, codepage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
    std::string_view text = utf8.text();
    return out.append(text.substr(0, text.find('\0')));
}

}  // namespace

int ClsEmail::get_NumRelatedItems() {
    CritSecExitor lock(*this);
    return getNumRelatedItems(m_mail->root());
}

// Adding

bool ClsEmail::AddRelatedBd(const XString& filename, ClsBinData& data, XString& contentId) {
    MethodFrame frame(*this, "AddRelatedBd");
    return frame.finish(data.read(
        [&](const DataBuffer& bytes) { return addData(getEmail2(), filename, bytes, contentId, frame.log()); }));
}

bool ClsEmail::AddRelatedBd2(ClsBinData& data, const XString& nameInHtml) {
    MethodFrame frame(*this, "AddRelatedBd2");
    return frame.finish(
        data.read([&](const DataBuffer& bytes) { return addData2(getEmail2(), bytes, nameInHtml, frame.log()); }));
}

bool ClsEmail::AddRelatedData(const XString& filename, const DataBuffer& data, XString& contentId) {
    MethodFrame frame(*this, "AddRelatedData");
    return frame.finish(addData(getEmail2(), filename, data, contentId, frame.log()));
}

bool ClsEmail::AddRelatedData2(const DataBuffer& data, const XString& nameInHtml) {
    MethodFrame frame(*this, "AddRelatedData2");
    return frame.finish(addData2(getEmail2(), data, nameInHtml, frame.log()));
}

bool ClsEmail::AddRelatedFile(const XString& path, XString& contentId) {
    MethodFrame frame(*this, "AddRelatedFile");
    return addItem(getEmail2(), createRelatedFromFile(path, nullptr, frame.log()), &contentId, frame.log()) ||
           frame.finish(fail(frame.log(), "Failed to add related file"));
}

bool ClsEmail::AddRelatedFile2(const XString& path, const XString& nameInHtml) {
    MethodFrame frame(*this, "AddRelatedFile2");
    return addItem(getEmail2(), createRelatedFromFile2(path, nameInHtml, frame.log()), nullptr, frame.log()) ||
           frame.finish(fail(frame.log(), "Failed to add related file"));
}

bool ClsEmail::AddRelatedString(const XString& filename, const XString& text, const XString& charset,
                                XString& contentId) {
    MethodFrame frame(*this, "AddRelatedString");
    LogBase& log = frame.log();
    XString name(filename);
    name.trim2();
    EncodedText encoded;
    if (!encoded.set(text, charset, log)) return frame.finish(false);
    auto item = createRelatedFromData(name, nullptr, encoded.bytes.bytes(), log);
    if (item && item->isText() && encoded.charset.getCodePage() != codepage::utf8) {
        item->setBodyFromXString(text);
        item->setCharset(encoded.charset, log);
    }
    return addItem(getEmail2(), std::move(item), &contentId, log) ||
           frame.finish(fail(log, "Failed to add related content"));
}

bool ClsEmail::AddRelatedString2(const XString& nameInHtml, const XString& text, const XString& charset) {
    MethodFrame frame(*this, "AddRelatedString2");
    LogBase& log = frame.log();
    XString name(nameInHtml);
    name.trim2();
    EncodedText encoded;
    if (!encoded.set(text, charset, log)) return frame.finish(false);
    auto item = createRelatedFromData2(name, encoded.bytes.bytes(), log);
    if (item && item->isText()) item->setFileCharset(encoded.charset, log);
    return frame.finish(addItem(getEmail2(), std::move(item), nullptr, log) ||
                        fail(log, "Failed to add related content"));
}

void ClsEmail::AddRelatedHeader(int index, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddRelatedHeader");
    frame.log().LogDataLong("index", index);
    frame.finish(getEmail2().addRelatedHeader(index, name, value, frame.log()));
}

// Reading

bool ClsEmail::GetRelatedAttr(int index, const XString& fieldName, const XString& attribute, XString& out) {
    MethodFrame frame(*this, "GetRelatedAttr");
    const MimeMessage2* item = findItem(*m_mail, index, frame.log());
    StringBuffer value;
    if (!item) return frame.finish(false);
    if (item->getHeaderFieldParam(fieldName, attribute, value)) return frame.finish(out.takeUtf8Sb(value));
    frame.log().LogDataX("fieldName", fieldName);
    frame.log().LogDataX("attrName", attribute);
    return frame.finish(false);
}

bool ClsEmail::GetRelatedContentID(int index, XString& out) {
    MethodFrame frame(*this, "GetRelatedContentID");
    const MimeMessage2* item = findItem(*m_mail, index, frame.log());
    return item ? out.setFromUtf8(item->getBareContentId()) : frame.finish(false);
}

bool ClsEmail::GetRelatedContentLocation(int index, XString& out) {
    MethodFrame frame(*this, "GetRelatedContentLocation");
    const MimeMessage2* item = findItem(*m_mail, index, frame.log());
    if (!item) return frame.finish(false);
    StringBuffer location;
    item->getHeaderField("Content-Location", location, frame.log());
    location.trim();
    return out.takeUtf8Sb(location);
}

bool ClsEmail::GetRelatedContentType(int index, XString& out) {
    MethodFrame frame(*this, "GetRelatedContentType");
    const MimeMessage2* item = findItem(*m_mail, index, frame.log());
    return item ? out.setFromUtf8(item->getContentType()) : frame.finish(false);
}

bool ClsEmail::GetRelatedData(int index, DataBuffer& out) {
    MethodFrame frame(*this, "GetRelatedData");
    return frame.finish(readItem(*m_mail, index, out, frame.log()));
}

bool ClsEmail::GetRelatedFilename(int index, XString& out) {
    MethodFrame frame(*this, "GetRelatedFilename");
    const MimeMessage2* item = findItem(*m_mail, index, frame.log());
    if (!item) return frame.finish(false);
    StringBuffer name;
    getFilename(*item, name, frame.log());
    return out.takeUtf8Sb(name);
}

bool ClsEmail::GetRelatedString(int index, const XString& charset, XString& out) {
    MethodFrame frame(*this, "GetRelatedString");
    StringBuffer text;
    return frame.finish(readText(*m_mail, index, charset, text, frame.log()) && out.takeUtf8Sb(text));
}

bool ClsEmail::GetRelatedStringCrLf(int index, const XString& charset, XString& out) {
    MethodFrame frame(*this, "GetRelatedStringCrLf");
    StringBuffer text, lines;
    if (!readText(*m_mail, index, charset, text, frame.log())) return frame.finish(false);
    makeCrlf(text.view(), lines);
    return frame.finish(out.takeUtf8Sb(lines));
}

// Changing, saving and removing

bool ClsEmail::SetRelatedFilename(int index, const XString& filename) {
    MethodFrame frame(*this, "SetRelatedFilename");
    LogContextExitor context(frame.log(), "setRelatedFilename");
    frame.log().LogDataLong("index", index);
    frame.log().LogDataX("filename", filename);
    MimeMessage2* item = findItem(getEmail2(), index, frame.log());
    if (item) PartFiles::renameItem(*item, filename, frame.log());
    return frame.finish(item);
}

bool ClsEmail::SaveRelatedItem(int index, const XString& directory) {
    MethodFrame frame(*this, "SaveRelatedItem");
    Email2& mail = getEmail2();
    MimeMessage2* item = findItem(mail, index, frame.log());
    if (!item) return frame.finish(false);
    return PartFiles(directory, get_OverwriteExisting()).saveRelatedItem(*item, index, frame.log());
}

void ClsEmail::DropRelatedItem(int index) {
    MethodFrame frame(*this, "DropRelatedItem");
    frame.log().LogDataLong("index", index);
    getEmail2().dropRelatedItem(index);
}

void ClsEmail::DropRelatedItems() {
    MethodFrame frame(*this, "DropRelatedItems");
    getEmail2().dropRelatedItems(frame.log());
}

}  // namespace quarvel
