// Parts that programs put into a mail: files, images of an HTML text, messages, calendars.

#include "core/LogBase.h"
#include "header/FileTypes.h"
#include "header/ParamString.h"
#include "io/FileSys.h"
#include "mail/email/EmailParts.h"

namespace quarvel {

namespace {

using Part = MimeMessage2::Part;

std::string_view shortName(std::string_view path) {
    size_t slash = path.rfind('/');
    if (slash == path.npos) slash = path.rfind('\\');
    return path.substr(slash + 1);
}

// The given one, or what the name says.
StringBuffer typeOf(std::string_view name, TextView mediaType) {
    StringBuffer type(mediaType);
    type.trim();
    if (type.isEmpty()) contentTypeForFilename(name, type);
    if (type.isEmpty()) type.append("application/octet-stream");
    return type;
}

Part createFile(const StringBuffer& type, std::string_view name, LogBase& log) {
    Part part = MimeMessage2::createNewObject();
    part->setNewContentType({.type = type, .name = name}, log);
    part->setTransferEncoding(type.beginsWithNoCase("text") ? "quoted-printable" : "base64", log);
    return part;
}

bool loadFile(const XString& path, const char* context, DataBuffer& out, LogBase& log) {
    LogContextExitor loading(log, context);
    return out.loadFileX(path, log);
}

bool loadRelatedFile(const XString& path, const char* context, DataBuffer& out, LogBase& log) {
    if (path.isEmpty()) return false;
    if (!FileSys::fileExists(path, nullptr, log)) {
        log.LogDataX("filename", path);
        return fail(log, "File does not exist, or cannot open file.");
    }
    return loadFile(path, context, out, log);
}

Part createWithId(std::string_view name, const StringBuffer& type, std::span<const uint8_t> bytes, const char* failure,
                  LogBase& log) {
    Part part = createFile(type, name, log);
    if (!generateContentId(*part, log)) log.LogError(failure);
    // A style sheet is written in a charset, like other texts.
    int guessed = part->setBodyBytes(bytes, {}, part->isText(), log);
    if (guessed != 0) {
        _qvCharset charset;
        charset.setByCodePage(guessed);
        part->setCharset(charset, log);
    }
    return part;
}

Part createWithLocation(TextView location, const StringBuffer& type, std::span<const uint8_t> bytes, LogBase& log) {
    Part part = createFile(type, location, log);
    part->setDisposition("inline", location, log);
    part->setHeaderField("Content-Location", location, log);
    part->setBodyRaw(bytes);
    return part;
}

}  // namespace

Part createAttachmentFromData(TextView filename, TextView mediaType, std::span<const uint8_t> bytes, LogBase& log) {
    std::string_view name = shortName(filename.empty() ? "attach.dat" : filename.view());
    Part part = createFile(typeOf(name, mediaType), name, log);
    part->setDisposition("attachment", name, log);
    part->setBodyRaw(bytes);
    return part;
}

Part createEmailAttachmentFromFile(const XString& path, TextView mediaType, LogBase& log) {
    LogContextExitor context(log, "createEmailAttachmentFromFile");
    DataBuffer content;
    if (!FileSys::fileExists(path, nullptr, log)) {
        log.LogError("file does not exist");
        return nullptr;
    }
    if (!loadFile(path, "loadIntoAttachmentBody", content, log)) {
        log.LogError("Failed to load file.");
        return nullptr;
    }
    Part part = createAttachmentFromData(path, mediaType, {}, log);
    part->getBodyDb().takeDb(content);
    return part;
}

Part createRelatedFromData(TextView name, TextView mediaType, std::span<const uint8_t> bytes, LogBase& log) {
    if (name.empty()) return nullptr;
    return createWithId(name, typeOf(name, mediaType), bytes, "Failed to generate Content-ID for related item (2)",
                        log);
}

Part createRelatedFromFile(const XString& path, TextView mediaType, LogBase& log) {
    DataBuffer content;
    if (!loadRelatedFile(path, "loadIntoRelatedBody", content, log)) return nullptr;
    return createWithId(shortName(path.view()), typeOf(path.view(), mediaType), content.bytes(),
                        "Failed to generate Content-ID for related item (1)", log);
}

Part createRelatedFromData2(TextView location, std::span<const uint8_t> bytes, LogBase& log) {
    return location.empty() ? nullptr : createWithLocation(location, typeOf(location, nullptr), bytes, log);
}

Part createRelatedFromFile2(const XString& path, TextView location, LogBase& log) {
    DataBuffer content;
    if (!loadRelatedFile(path, "loadIntoRelatedBody2", content, log)) return nullptr;
    return createWithLocation(location, typeOf(path.view(), nullptr), content.bytes(), log);
}

Part createMessagePart(std::span<const uint8_t> mime, LogBase& log) {
    Part part = MimeMessage2::createNewObject();
    part->setContentType("message/rfc822", true, log);
    part->setBodyRaw(mime);
    return part;
}

Part createCalendarPart(DataBuffer& utf8, TextView method, const _qvCharset& charset, LogBase& log) {
    Part part = MimeMessage2::createNewObject();
    StringBuffer type("text/calendar; ");
    if (charset.getCodePage() != 0) type.append3("charset=", charset.getName(), "; ");
    type.append("method=\"");
    ParamString::appendEscaped(method, type);
    type.appendChar('"');
    part->setHeaderField("Content-Type", type, log);
    part->setTransferEncoding("base64", log);
    part->getBodyDb().takeDb(utf8);
    return part;
}

// Names

StringBuffer filenameOfType(const StringBuffer& mediaType) {
    StringBuffer name("attachedFile.");
    const auto& types = contentTypeTable();
    const auto known =
        std::ranges::find_if(types, [&](const FileType& type) { return mediaType.equalsNoCase(type.contentType); });
    name.append(known == std::end(types) ? "dat" : known->extension);
    return name;
}

void getFilename(const MimeMessage2& part, StringBuffer& out, LogBase& log) {
    StringBuffer location;
    part.header().getMimeFieldUtf8("Content-Location", location);
    if (!part.getFilename().isEmpty()) {
        out.setString(part.getFilename());
    } else if (!part.getName().isEmpty()) {
        out.setString(part.getName());
    } else if (location.containsChar('.')) {
        out.setString(location);
    } else {
        out = filenameOfType(part.getContentType());
    }
    out.decodeMimeWordsIfPresent(log);
    constexpr int iso2022jp = 50222;
    if (out.contains("\x1B$B") || out.contains("\x1B(B")) out.convertEncoding(iso2022jp, codepage::utf8, &log);
}

}  // namespace quarvel
