// Loads and saves: MIME, .eml files, XML.

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "io/FileReplacement.h"
#include "io/HandleOutput.h"
#include "mail/api/Email.h"
#include "mail/email/EmailRepairs.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr char bounceField[] = "QVX-Bounce-Address", xmlRoot[] = "mime_message";

void convertFrom(int codePage, DataBuffer& mime, LogBase& log) {
    DataBuffer utf8;
    EncodingConvert().EncConvert(codePage, codepage::utf8, mime.getData(), mime.getSize(), utf8, log);
    mime.takeDb(utf8);
}

// Where a program asked for it. Those in the body may belong there.
void blankHeaderNulls(DataBuffer& mime, LogBase& log) {
    if (!log.hasOption("RemoveHdrNulls")) return;
    const size_t end = mime.text().find("\r\n\r\n");
    if (end == std::string_view::npos) return;
    auto header = mime.bytesRw().first(end);
    std::replace(header.begin(), header.end(), uint8_t(0), uint8_t(' '));
}

}  // namespace

// Loading

bool ClsEmail::takeMail(Email2::Mail mail, LogBase& log) {
    if (!mail) return false;
    untangleRelated(mail->root(), log);
    CritSecExitor lock(*this);
    // Who wants to send no mail in the clear wants it of this one, too.
    mail->common.sendSigned |= m_mail->common.sendSigned;
    mail->common.sendEncrypted |= m_mail->common.sendEncrypted;
    forgetFindings();
    m_mail = std::move(mail);
    return true;
}

bool ClsEmail::loadEml2(const XString& path, SystemCerts* keys, LogBase& log) {
    LogContextExitor context(log, "loadEml2");
    log.LogDataX("emlPath", path);
    DataBuffer mime;
    if (!mime.loadFileX(path, log)) return false;
    if (mime.getSize() > 4 && mime.text().starts_with("\xFF\xFE") && mime.byteAt(3) == 0) {
        log.LogInfo("Converting from unicode...");
        convertFrom(codepage::utf16, mime, log);
    }
    return setFromMimeBytes(mime, nullptr, keys, log);
}

bool ClsEmail::setFromMimeBytes(DataBuffer& mime, TextView charset, SystemCerts* keys, LogBase& log) {
    blankHeaderNulls(mime, log);
    Email2::Reading how{.keys = keys};
    if (!charset.isNone()) {
        log.LogData("mimeBytesCharset", charset);
        const int codePage = charsetNameToCodePageStr(charset);
        if (codePage != 0 && codePage != codepage::utf8) convertFrom(codePage, mime, log);
        how.headerIsUtf8 = true;
    }
    return takeMail(Email2::createFromMimeDb(mime, how, log), log);
}

bool ClsEmail::setFromMimeText(TextView mime, SystemCerts* keys, LogBase& log) {
    LogContextExitor context(log, "setFromMimeText");
    const bool is8bit = asciiRun(mime) != mime.size();
    return takeMail(Email2::createFromMimeText(mime, {.keys = keys, .headerIsUtf8 = is8bit}, log), log) ||
           fail(log, "Failed to create email object from MIME text");
}

bool ClsEmail::loadDb(const DataBuffer& mime, SystemCerts* keys, LogBase& log, bool isForeign) {
    LogContextExitor context(log, "loadDb");
    return takeMail(Email2::createFromMimeDb(mime, {.keys = keys, .isForeign = isForeign}, log), log);
}

bool ClsEmail::setFromMimeMessage2(MimeMessage2::Part mime, LogBase& log) {
    LogContextExitor context(log, "setFromMimeMessage2");
    return takeMail(Email2::createFromMimeObject(std::move(mime), {.keys = getSystemCerts().get()}, log), log);
}

bool ClsEmail::loadEmailXmlText(TextView xml, LogBase& log) {
    auto mime = MimeMessage2::createFromXml(xml, xmlRoot, false, log);
    if (!mime || !setFromMimeMessage2(std::move(mime), log)) return false;
    // The blind recipients are in the mail's list, and in no field.
    m_mail->root().removeHeaderField("Bcc", true);
    return true;
}

bool ClsEmail::LoadEml(const XString& pathOrMime) {
    MethodFrame frame(*this, "LoadEml");
    constexpr size_t longestPath = 1000;
    const bool isPath =
        pathOrMime.getSizeUtf8() <= longestPath && !pathOrMime.containsSubstringNoCaseUtf8("MIME-Version:");
    const Ref<SystemCerts> keys = getSystemCerts();
    return frame.finish(isPath ? loadEml2(pathOrMime, keys.get(), frame.log())
                               : setFromMimeText(pathOrMime, keys.get(), frame.log()));
}

bool ClsEmail::SetFromMimeText(const XString& mime) {
    MethodFrame frame(*this, "SetFromMimeText");
    return frame.finish(setFromMimeText(mime, getSystemCerts().get(), frame.log()));
}

bool ClsEmail::SetFromMimeSb(ClsStringBuilder& mime) {
    const XString text = mime.copy();
    MethodFrame frame(*this, "SetFromMimeSb");
    return frame.finish(setFromMimeText(text, getSystemCerts().get(), frame.log()));
}

bool ClsEmail::SetFromMimeBytes(const DataBuffer& mime) { return SetFromMimeBytes2(mime, XString()); }

bool ClsEmail::SetFromMimeBytes2(const DataBuffer& mime, const XString& charset) {
    MethodFrame frame(*this, "SetFromMimeBytes");
    DataBuffer bytes;
    bytes.borrowData(mime.bytes());
    return frame.finish(setFromMimeBytes(bytes, charset.isEmpty() ? TextView(nullptr) : TextView(charset),
                                         getSystemCerts().get(), frame.log()));
}

bool ClsEmail::SetFromMimeBd(ClsBinData& mime) {
    DataBuffer bytes;
    mime.change([&](DataBuffer& data) { bytes.takeDb(data); });
    MethodFrame frame(*this, "SetFromMimeBd");
    return frame.finish(setFromMimeBytes(bytes, nullptr, getSystemCerts().get(), frame.log()));
}

bool ClsEmail::LoadXml(const XString& path) {
    MethodFrame frame(*this, "LoadXml");
    frame.log().LogDataX("xmlFilePath", path);
    DataBuffer xml;
    return frame.finish(xml.loadFileX(path, frame.log()) && xml.convertXmlToUtf8(frame.log()) &&
                        loadEmailXmlText(xml.text(), frame.log()));
}

bool ClsEmail::LoadXmlString(const XString& xml) {
    MethodFrame frame(*this, "LoadXmlString");
    return frame.finish(loadEmailXmlText(xml, frame.log()));
}

bool ClsEmail::SetFromXmlText(const XString& xml) {
    MethodFrame frame(*this, "SetFromXmlText");
    return frame.finish(loadEmailXmlText(xml, frame.log()));
}

bool ClsEmail::ApplyFixups(const XString& fixups) {
    MethodFrame frame(*this, "ApplyFixups");
    if (fixups.containsSubstringNoCaseUtf8("FixRelated")) {
        frame.log().LogInfo("Applying fixup: FixRelated");
        getEmail2().fixRelated(frame.log());
    }
    return frame.finish(true);
}

// Writing

void ClsEmail::getMimeText(StringBuffer& out, TextView skippedPrefix, LogBase& log) {
    CritSecExitor lock(*this);
    getEmail2().getMimeText(out, skippedPrefix, log);
}

bool ClsEmail::getMimeBinary(DataBuffer& out, LogBase& log) {
    CritSecExitor lock(*this);
    LogContextExitor context(log, "getMimeBinary");
    getEmail2().getMimeDb(out, bounceField, log);
    return !out.isEmpty();
}

bool ClsEmail::getEmailAsXml(bool withDeclaration, StringBuffer& out, LogBase& log) {
    CritSecExitor lock(*this);
    LogContextExitor context(log, "getEmailAsXml");
    return getEmail2().getXml(withDeclaration, out, log);
}

bool ClsEmail::toString(XString& out) {
    LogNull quiet;
    StringBuffer mime;
    getMimeText(mime, nullptr, quiet);
    return out.takeUtf8Sb(mime);
}

int64_t ClsEmail::get_Size() {
    CritSecExitor lock(*this);
    StringBuffer told;
    const bool isHeaderAlone = m_mail->getHeaderField("qvx-imap-totalSize", told);
    return isHeaderAlone ? told.int64Value() : int64_t(m_mail->estimateMimeSize());
}

void ClsEmail::GetMime(XString& out) {
    MethodFrame frame(*this, "GetMime");
    StringBuffer mime;
    getMimeText(mime, nullptr, frame.log());
    frame.log().LogDataInt64("mimeSize", int64_t(mime.getSize()));
    out.takeUtf8Sb(mime);
}

bool ClsEmail::GetMimeSb(ClsStringBuilder& out) {
    XString mime;
    GetMime(mime);
    return out.append(mime);
}

bool ClsEmail::GetMimeBinary(DataBuffer& out) {
    MethodFrame frame(*this, "GetMimeBinary");
    return frame.finish(getMimeBinary(out, frame.log()));
}

bool ClsEmail::GetMimeBd(ClsBinData& out) {
    MethodFrame frame(*this, "GetMimeBd");
    DataBuffer mime;
    const bool success = getMimeBinary(mime, frame.log());
    out.replace(mime);
    return frame.finish(success);
}

bool ClsEmail::takePath(const XString& path, XString& out, LogBase& log) {
    out = path;
    out.trim2();
    if (out.isEmpty()) return fail(log, "The filename parameter is missing");
    log.LogDataX("filename", out);
    return true;
}

bool ClsEmail::SaveEml(const XString& path) {
    MethodFrame frame(*this, "SaveEml");
    LogBase& log = frame.log();
    XString trimmed;
    if (!takePath(path, trimmed, log)) return frame.finish(false);
    FileReplacement file;
    if (!file.begin(trimmed, log)) return frame.finish(fail(log, "Failed to create EML file."));
    HandleOutput output(file.handle());
    if (!getEmail2().assembleMimeBody(output, nullptr, nullptr, log) || !file.commit(log))
        return frame.finish(fail(log, "Failed to write EML file."));
    // It tells mail programs to open the file as a draft. The mail itself is none any more.
    m_mail->removeHeaderField("X-Unsent");
    return frame.finish(true);
}

void ClsEmail::GetXml(XString& out) {
    MethodFrame frame(*this, "GetXml");
    StringBuffer xml;
    getEmailAsXml(true, xml, frame.log());
    out.takeUtf8Sb(xml);
}

bool ClsEmail::SaveXml(const XString& path) {
    MethodFrame frame(*this, "SaveXml");
    XString trimmed;
    StringBuffer xml;
    return frame.finish(takePath(path, trimmed, frame.log()) && getEmailAsXml(true, xml, frame.log()) &&
                        xml.saveToFile(trimmed, &frame.log()));
}

}  // namespace quarvel
