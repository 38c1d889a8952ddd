#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "io/FileSys.h"
#include "mail/api/Email.h"
#include "mail/api/Imap.h"
#include "mail/api/ImapFields.h"
#include "mail/api/MessageSet.h"
#include "mail/email/PartFiles.h"
#include "text/EncodingConvert.h"

namespace quarvel {

// Downloading

static bool decodeAttachment(const StringBuffer& encoding, DataBuffer& bytes, LogBase& log) {
    const bool isBase64 = encoding.equalsNoCase("base64");
    if (!isBase64 && !encoding.equalsNoCase("quoted-printable")) return true;
    std::string_view text = bytes.text();
    // Some servers send the part's header in front.
    if (isBase64 && text.find(':') != text.npos)
        if (const size_t end = text.find("\r\n\r\n"); end != text.npos) text.remove_prefix(end + 4);
    DataBuffer decoded;
    if (!decoded.appendEncoded(text, encoding))
        return fail(log, isBase64 ? "Failed to decode from base64." : "Failed to decode from quoted-printable.");
    bytes.takeDb(decoded);
    return true;
}

// The mail may have it itself. Else it is fetched, unless something stands against that, and handed over.
template <class Own, class Take>
bool ClsImap::fetchAttachment(TextView method, ClsEmail& email, int index, ProgressEvent* progress, Own own, Take take,
                              const char* obstacle) {
    return run(method, progress, [&](auto& io, auto& log) {
        log.LogDataLong("attachIndex", index);
        LogNull quiet;
        if (own(quiet)) {
            log.LogInfo("Attachment is already downloaded and available.");
            return true;
        }
        if (obstacle) return fail(log, obstacle);
        ImapMessageId id;
        ImapMsgPart attachment;
        DataBuffer bytes;
        return ImapFields::getId(email, known(&ImapState::place), id, log) &&
               ImapFields::getAttachment(email, index, attachment, log) &&
               ImapMessages(m_session, io, log).fetchPart(id, attachment.partNumber, bytes) &&
               decodeAttachment(attachment.encoding, bytes, log) && take(bytes, log);
    });
}

// In a directory it gets the name that it has in the mail.
bool ClsImap::FetchAttachment(ClsEmail& email, int index, const XString& path, ProgressEvent* progress) {
    LogNull quiet;
    const bool isDirectory = FileSys::getFileType(path, quiet) == FileSys::directory;
    const auto own = [&](LogBase& log) {
        return isDirectory && email.attachmentSize(index, log) > 0 && email.saveAttachedFile(index, path, log);
    };
    return fetchAttachment("FetchAttachment", email, index, progress, own, [&](DataBuffer& bytes, LogBase& log) {
        log.LogDataX("saveToPath", path);
        if (!isDirectory) return FileSys::writeFileDb(path, bytes, log);
        StringBuffer name;
        email.getHeaderField(ImapFields::nameOf("nm", index), name);
        name.decodeMimeWordsIfPresent(log);
        return PartFiles(path, email.get_OverwriteExisting()).saveFile(name, bytes, log);
    });
}

bool ClsImap::fetchAttachmentBytes(TextView method, ClsEmail& email, int index, DataBuffer& out,
                                   ProgressEvent* progress) {
    const auto own = [&](LogBase& log) {
        StringBuffer type;
        return email.fetchAttachmentData(index, out, type, log) && !out.isEmpty();
    };
    return fetchAttachment(method, email, index, progress, own,
                           [&](DataBuffer& bytes, LogBase&) { return (out.takeDb(bytes), true); });
}

bool ClsImap::FetchAttachmentBytes(ClsEmail& email, int index, DataBuffer& out, ProgressEvent* progress) {
    return fetchAttachmentBytes("FetchAttachmentBytes", email, index, out, progress);
}

bool ClsImap::FetchAttachmentBd(ClsEmail& email, int index, ClsBinData& out, ProgressEvent* progress) {
    DataBuffer bytes;
    const bool success = fetchAttachmentBytes("FetchAttachmentBd", email, index, bytes, progress);
    out.replace(bytes);
    return success;
}

bool ClsImap::fetchAttachmentText(TextView method, ClsEmail& email, int index, const XString& charset, XString& out,
                                  ProgressEvent* progress) {
    _qvCharset known;
    const auto own = [&](LogBase& log) {
        return email.attachmentText(index, charset, false, out, log) && !out.isEmpty();
    };
    const auto take = [&](DataBuffer& bytes, LogBase& log) {
        out.clear();
        return out.appendFromCharsetDb(bytes, charset, &log);
    };
    return fetchAttachment(method, email, index, progress, own, take,
                           known.setByName(charset) ? nullptr : "Unrecognized charset.");
}

bool ClsImap::FetchAttachmentString(ClsEmail& email, int index, const XString& charset, XString& out,
                                    ProgressEvent* progress) {
    return fetchAttachmentText("FetchAttachmentString", email, index, charset, out, progress);
}

bool ClsImap::FetchAttachmentSb(ClsEmail& email, int index, const XString& charset, ClsStringBuilder& out,
                                ProgressEvent* progress) {
    XString text;
    const bool success = fetchAttachmentText("FetchAttachmentSb", email, index, charset, text, progress);
    out.replace(text);
    return success;
}

// What a mail tells of itself: in its fields, or by what it has

static bool getField(ClsEmail& email, const StringBuffer& name, StringBuffer& value, const char* missing,
                     LogBase& log) {
    const bool isThere = email.getHeaderField(name, value);
    value.trim();
    if (isThere && !value.isEmpty()) return true;
    StringBuffer text(name);
    text.append(missing);
    log.LogInfo(text);
    return false;
}

bool ClsImap::GetMailAttachFilename(ClsEmail& email, int index, XString& out) {
    MethodFrame frame(*this, "GetMailAttachFilename", MethodFrame::waiting);
    StringBuffer name;
    if (getField(email, ImapFields::nameOf("nm", index), name, " header is not present or empty", frame.log()))
        out.setFromUtf8(name);
    else
        email.attachmentFilename(index, out, frame.log());
    return frame.finish(!out.isEmpty());
}

int64_t ClsImap::GetMailAttachSize(ClsEmail& email, int index) {
    MethodFrame frame(*this, "GetMailAttachSize", MethodFrame::waiting);
    StringBuffer size;
    return getField(email, ImapFields::nameOf("sz", index), size, " header not found", frame.log())
               ? size.int64Value()
               : email.attachmentSize(index, frame.log());
}

int ClsImap::GetMailNumAttach(ClsEmail& email) {
    MethodFrame frame(*this, "GetMailNumAttach", MethodFrame::waiting);
    StringBuffer count;
    return getField(email, "qvx-imap-numattach", count, " not found", frame.log()) ? count.intValue()
                                                                                   : email.get_NumAttachments();
}

int64_t ClsImap::GetMailSize(ClsEmail& email) {
    MethodFrame frame(*this, "GetMailSize", MethodFrame::waiting);
    StringBuffer size;
    return getField(email, "qvx-imap-totalSize", size, " header not found", frame.log()) ? size.int64Value()
                                                                                         : email.get_Size();
}

static void reduceFlag(const XString& flag, StringBuffer& out) {
    out.setString(flag);
    for (const char c : {'\\', '/', '"'}) out.removeCharOccurrences(uint8_t(c));
    out.trim();
}

int ClsImap::GetMailFlag(ClsEmail& email, const XString& flag) {
    MethodFrame frame(*this, "GetMailFlag", MethodFrame::waiting);
    StringBuffer name, field("qvx-imap-"), value;
    reduceFlag(flag, name);
    field.append(name);
    field.toLowerCase();
    if (email.getHeaderField(field, value) && !value.isEmpty() && !field.equals("qvx-imap-flags"))
        return value.equalsNoCase("YES");
    if (!getField(email, "qvx-imap-flags", value, " header is not present or empty", frame.log())) return 0;
    ImapFlags flags;
    flags.setFromText(value);
    return flags.hasFlag(name);
}

// Flags on the server, and in the mail

bool ClsImap::setFlag(TextView method, TextView set, bool uid, TextView flag, bool on, ProgressEvent* progress) {
    return run(method, progress, [&](auto& io, auto& log) {
        log.LogData("Flag", flag);
        log.LogDataBool("Value", on);
        if (!uid && set.view() == "0")
            return fail(log, "Invalid sequence number. IMAP sequence numbers begin at 1 (not 0).");
        return m_session.checkSelected(log) && ImapMessages(m_session, io, log).storeFlags(set, uid, on, flag);
    });
}

bool ClsImap::SetFlag(uint32_t id, bool uid, const XString& flag, int value, ProgressEvent* progress) {
    StringBuffer set, name;
    set.appendUInt32(id);
    reduceFlag(flag, name);
    ImapMessages::completeFlag(name);
    return setFlag("SetFlag", set, uid, name, value != 0, progress);
}

bool ClsImap::StoreFlags(uint32_t id, bool uid, const XString& flags, int value, ProgressEvent* progress) {
    StringBuffer set;
    set.appendUInt32(id);
    return setFlag("StoreFlags", set, uid, flags, value != 0, progress);
}

bool ClsImap::SetFlags(ClsMessageSet& messages, const XString& flag, int value, ProgressEvent* progress) {
    return run("SetFlags", progress, [&](auto& io, auto& log) {
        const MessageNumbers numbers = messages.getNumbers();
        if (numbers.empty()) return (log.LogInfo("The message set is empty."), true);
        StringBuffer name(flag);
        ImapMessages::completeFlag(name);
        ImapMessages own(m_session, io, log);
        return own.forSets(numbers, messages.get_HasUids(),
                           [&](TextView set, bool uid) { return own.storeFlags(set, uid, value != 0, name); });
    });
}

bool ClsImap::SetMailFlag(ClsEmail& email, const XString& flag, int value, ProgressEvent* progress) {
    return run("SetMailFlag", progress, [&](auto& io, auto& log) {
        ImapMessageId id;
        if (!ImapFields::getId(email, known(&ImapState::place), id, log))
            return fail(log, "Failed to get UID for email");
        StringBuffer set, name;
        set.appendUInt32(id.number);
        reduceFlag(flag, name);
        ImapMessages::completeFlag(name);
        if (!m_session.checkSelected(log) ||
            !ImapMessages(m_session, io, log).storeFlags(set, id.isUid, value != 0, name))
            return false;
        StringBuffer known;
        email.getHeaderField("qvx-imap-flags", known);
        ImapFlags flags;
        flags.setFromText(known);
        if (name.beginsWith("\\")) name.dataRw()[1] = char(toupper(name.charAt(1)));
        if (value)
            flags.addFlag(name);
        else
            flags.removeFlag(name);
        ImapFields fields;
        fields.addFlags(flags);
        fields.setIn(email, log);
        return true;
    });
}

bool ClsImap::FetchFlags(uint32_t id, bool uid, XString& out, ProgressEvent* progress) {
    return run("FetchFlags", progress, [&](auto& io, auto& log) {
        ImapMsgSummary message;
        if (!ImapMessages(m_session, io, log).fetchSummary({id, uid}, "(FLAGS)", message) || !message.hasFlags)
            return false;
        StringBuffer flags;
        message.flags.toText(flags);
        out.setFromUtf8(flags);
        return true;
    });
}

bool ClsImap::RefetchMailFlags(ClsEmail& email, ProgressEvent* progress) {
    return run("RefetchMailFlags", progress, [&](auto& io, auto& log) {
        ImapMessageId id;
        ImapMsgSummary message;
        if (!ImapFields::getId(email, known(&ImapState::place), id, log) ||
            !ImapMessages(m_session, io, log).fetchSummary(id, "(FLAGS)", message) || !message.hasFlags)
            return false;
        ImapFields fields;
        fields.addFlags(message.flags);
        fields.setIn(email, log);
        return true;
    });
}

}  // namespace quarvel
