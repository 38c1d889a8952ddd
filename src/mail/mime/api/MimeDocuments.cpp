// Whole messages: from texts, bytes, files and XML, and back.

#include "api/BinData.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "core/Ascii.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "header/ParamString.h"
#include "mail/mime/api/AddressedPart.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

// Parts of which somebody lost the header: it is made anew from the first line. False for other messages.
bool addMissingHeader(std::string_view& mime, int number, StringBuffer& completed, LogBase& log) {
    if (mime.starts_with("\xEF\xBB\xBF")) mime.remove_prefix(3);
    size_t start = mime.find_first_not_of(" \t\r\n");
    if (start == std::string_view::npos || !mime.substr(start).starts_with("--")) return false;
    size_t end = mime.find_first_of("\r\n", start);
    if (end == std::string_view::npos) return false;
    std::string_view boundary = mime.substr(start + 2, end - start - 2);
    log.LogInfo("MIME has no header.  Auto-detecting boundary string (" + std::to_string(number) + ")");
    log.LogData("boundary", boundary);
    completed.append("Content-Type: multipart/mixed;\r\n\tboundary=\"");
    ParamString::appendEscaped(boundary, completed);
    completed.append("\"\r\n");
    completed.append(mime.starts_with('\n') ? "\r" : mime.starts_with('\r') ? "" : "\r\n");
    completed.append(mime);
    mime = completed.view();
    return true;
}

}  // namespace

// Loading

bool ClsMime::loadText(std::string_view text, LogBase& log) {
    LogContextExitor context(log, "loadMimeX");
    StringBuffer completed;
    addMissingHeader(text, 1, completed, log);
    startNewMessage();
    return Addressed(*this, log, Addressed::partsToo)->loadMimeText(text, asciiRun(text) != text.size(), log);
}

bool ClsMime::loadBytes(std::string_view bytes, LogBase& log) {
    LogContextExitor context(log, "loadMimeBinary");
    DataBuffer converted;
    if (bytes.size() > 4 && bytes.starts_with("\xFF\xFE") && bytes[3] == 0) {
        log.LogInfo("Converting from unicode...");
        EncodingConvert().EncConvert(codepage::utf16, codepage::utf8, bytes.data(), bytes.size(), converted, log);
        bytes = converted.text();
    }
    StringBuffer completed;
    addMissingHeader(bytes, 2, completed, log);
    startNewMessage();
    return Addressed(*this, log, Addressed::partsToo)->loadMimeComplete(bytes, false, false, log);
}

bool ClsMime::LoadMime(const XString& text) {
    MethodFrame frame(*this, "LoadMime");
    return frame.finish(loadText(text.view(), frame.log()));
}

bool ClsMime::LoadMimeSb(ClsStringBuilder& text) {
    MethodFrame frame(*this, "LoadMimeSb");
    return frame.finish(text.read([&](const XString& mime) { return loadText(mime.view(), frame.log()); }));
}

bool ClsMime::LoadMimeBytes(const DataBuffer& bytes) {
    MethodFrame frame(*this, "LoadMimeBytes");
    return frame.finish(loadBytes(bytes.text(), frame.log()));
}

bool ClsMime::LoadMimeBd(ClsBinData& data) {
    MethodFrame frame(*this, "LoadMimeBd");
    return frame.finish(data.read([&](const DataBuffer& mime) { return loadBytes(mime.text(), frame.log()); }));
}

bool ClsMime::LoadMimeFile(const XString& path) {
    MethodFrame frame(*this, "LoadMimeFile");
    frame.log().LogDataX("path", path);
    DataBuffer bytes;
    if (!bytes.loadFileX(path, frame.log())) return frame.finish(false);
    frame.log().LogDataInt64("numMimeBytes", int64_t(bytes.getSize()));
    return frame.finish(loadBytes(bytes.text(), frame.log()));
}

bool ClsMime::loadXmlText(TextView xml, LogBase& log) {
    Addressed part(*this, log, Addressed::partsToo);
    auto loaded = MimeMessage2::createFromXml(xml, "mime_message", part->getUseMmDescription(), log);
    if (!loaded || part->getLevel() + loaded->getHeight() > MimeMessage2::maxDepth)
        return fail(log, "Failed to create MIME from XML");
    part->takeContentsOf(*loaded, log);
    m_results = {};
    m_resultsFromUnwrap = false;
    return true;
}

bool ClsMime::LoadXml(const XString& xml) {
    MethodFrame frame(*this, "LoadXml");
    return frame.finish(loadXmlText(xml, frame.log()));
}

bool ClsMime::LoadXmlFile(const XString& path) {
    MethodFrame frame(*this, "LoadXmlFile");
    frame.log().LogDataX("path", path);
    DataBuffer xml;
    return frame.finish(xml.loadFileX(path, frame.log()) && xml.convertXmlToUtf8(frame.log()) &&
                        loadXmlText(xml.text(), frame.log()));
}

// Writing

void ClsMime::getText(bool skipHeader, XString& out, LogBase& log) {
    Addressed part(*this, log);
    StringBuffer text, charset;
    part->getMimeUnicode(text, skipHeader, log);
    if (part->getCharsetOf8bitText(charset)) {
        log.LogInfo("This is 8bit MIME.");
        if (charset.equals("utf-8"))
            log.LogInfo("Interpreting character data as utf-8.");
        else
            log.LogDataSb("totalMimeCharset", charset);
    }
    out.takeUtf8Sb(text);
}

bool ClsMime::toString(XString& out) {
    LogNull log;
    getText(false, out, log);
    return true;
}

void ClsMime::GetMime(XString& out) {
    MethodFrame frame(*this, "GetMime");
    getText(false, out, frame.log());
}

bool ClsMime::GetMimeSb(ClsStringBuilder& out) {
    MethodFrame frame(*this, "GetMimeSb");
    XString text;
    getText(false, text, frame.log());
    return frame.finish(out.append(text));
}

bool ClsMime::GetMimeBytes(DataBuffer& out) {
    MethodFrame frame(*this, "GetMimeBytes");
    getMimeDb(out, frame.log());
    return frame.finish(true);
}

bool ClsMime::GetMimeBd(ClsBinData& out) {
    MethodFrame frame(*this, "GetMimeBd");
    DataBuffer mime;
    getMimeDb(mime, frame.log());
    return frame.finish(out.append(mime));
}

bool ClsMime::SaveMime(const XString& path) {
    MethodFrame frame(*this, "SaveMime");
    frame.log().LogDataX("path", path);
    DataBuffer mime;
    getMimeDb(mime, frame.log());
    return frame.finish(mime.saveToFileUtf8(path, frame.log()));
}

void ClsMime::GetXml(XString& out) {
    MethodFrame frame(*this, "GetXml");
    StringBuffer xml;
    Addressed(*this, frame.log())->getMimeXmlSb(xml, frame.log());
    out.takeUtf8Sb(xml);
}

bool ClsMime::SaveXml(const XString& path) {
    MethodFrame frame(*this, "SaveXml");
    frame.log().LogDataX("path", path);
    StringBuffer xml;
    return frame.finish(Addressed(*this, frame.log())->getMimeXmlSb(xml, frame.log()) &&
                        xml.saveToFile(path, &frame.log()));
}

void ClsMime::GetStructure(const XString& format, XString& out) {
    MethodFrame frame(*this, "GetStructure");
    StringBuffer outline;
    Addressed(*this, frame.log())->getStructure(format.containsSubstringNoCaseUtf8("xml"), outline);
    out.takeUtf8Sb(outline);
}

Ref<ClsStringArray> ClsMime::ExtractPartsToFiles(const XString& directory) {
    MethodFrame frame(*this, "ExtractPartsToFiles");
    frame.log().LogDataX("dirPath", directory);
    ExtPtrArraySb paths;
    const bool success = Addressed(*this, frame.log())->extractPartsToFiles(directory, paths, frame.log());
    auto list = makeRef<ClsStringArray>();
    list->put_Unique(true);
    for (auto& path : paths) list->appendUtf8(*path);
    frame.finish(success);
    return list;
}

}  // namespace quarvel
