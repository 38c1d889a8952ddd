#include "crypto/pk/SshWire.h"
#include "ssh/sftp/SftpSession.h"

// Opening and closing remote files.

namespace quarvel {

namespace {

struct AccessMode {
    const char* name;
    uint32_t oldFlags, access;  // until version 4, and from version 5 on
};
constexpr AccessMode accessModes[] = {
    {"readOnly", 0x01, 0x81}, {"writeOnly", 0x02, 0x102}, {"", 0x03, 0x183},  // readWrite
};

// The first one that is named counts. Without one, versions from 5 on take it for createNew.
constexpr AccessMode dispositions[] = {
    {"createNew", 0x28, 0},    {"createTruncate", 0x18, 1},   {"openExisting", 0, 2},
    {"openOrCreate", 0x08, 3}, {"truncateExisting", 0x10, 4}, {"", 0, 0},
};

// Each that is named counts, from version 5 on.
constexpr std::pair<const char*, uint32_t> openFlags[] = {
    {"appendDataAtomic", 0x10},       {"textMode", 0x20},       {"blockRead", 0x40},      {"blockWrite", 0x80},
    {"blockDelete", 0x100},           {"blockAdvisory", 0x200}, {"noFollow", 0x400},      {"deleteOnClose", 0x800},
    {"accessAuditAlarmInfo", 0x1000}, {"accessBackup", 0x2000}, {"backupStream", 0x4000}, {"overrideOwner", 0x8000},
};
constexpr uint32_t appendData = 0x8, oldWriteAndAppend = 0x06;

bool names(const XString& text, const char* keyword) { return text.containsSubstringNoCaseUtf8(keyword); }

template <size_t n>
const AccessMode& findMode(const AccessMode (&modes)[n], const XString& text) {
    size_t i = 0;
    while (i + 1 < n && !names(text, modes[i].name)) ++i;
    return modes[i];
}

// Servers on Windows name a drive as a directory.
void rewriteDrive(const SftpSession::Server& server, XString& path, LogBase& log) {
    const std::string_view text = path.view();
    if (text.size() <= 3 || text[1] != ':' || (text[2] != '/' && text[2] != '\\')) return;
    if (!server.identifier.contains("WinSSHD") && !server.identifier.contains("WeOnlyDo")) return;
    path = XString(std::string("/") + text[0] + "/" + std::string(text.substr(3)));
    log.LogDataX("UpdatedFilename", path);
}

}  // namespace

bool SftpSession::sendOpenRequest(Opening& opening, XString& handle, const SocketParams& io, LogBase& log) {
    rewriteDrive(m_server, opening.path, log);
    for (const char* access : {"readOnly", "writeOnly", "readWrite"}) {
        if (!names(opening.disposition, access)) continue;
        log.LogInfo("Looks like the access and disposition args were passed in the wrong order...");
        std::swap(opening.access, opening.disposition);
        break;
    }
    log.LogDataX("remotePath", opening.path);
    log.LogDataX("access", opening.access);
    log.LogDataX("createDisposition", opening.disposition);

    SFtpFileAttr attributes;
    const bool withAttributes = opening.localFile && !m_opensWithoutAttributes;
    if (!getLocalAttributes(withAttributes ? TextView(*opening.localFile) : TextView(""), attributes, log))
        return false;
    const AccessMode& access = findMode(accessModes, opening.access);
    const AccessMode& disposition = findMode(dispositions, opening.disposition);
    uint32_t oldFlags = access.oldFlags | disposition.oldFlags, flags = disposition.access;
    if (names(opening.disposition, "appendData")) {
        oldFlags |= oldWriteAndAppend;
        flags |= appendData;
    }
    for (auto& [keyword, flag] : openFlags) {
        if (!names(opening.disposition, keyword)) continue;
        flags |= flag;
        if (m_version < 5) log.LogInfo(std::string(keyword) + " ignored because SFTP protocol version is too old.");
    }
    const auto fields = [&](DataBuffer& out) {
        packPathOrHandle({opening.path}, out);
        packSshUint32(m_version < 5 ? oldFlags : access.access, out);
        if (m_version > 4) packSshUint32(flags, out);
        attributes.packFileAttr(m_version, out, log);
    };
    return askForHandle(SftpMessage::open, "FXP_OPEN", fields, handle, io, log);
}

bool SftpSession::askForHandle(SftpMessage type, TextView name, const Fields& fields, XString& handle,
                               const SocketParams& io, LogBase& log) {
    lastStatus.change([](Status& last) { last = {}; });
    fields(m_packets.begin(type));
    const uint32_t id = m_packets.end();
    Packet answer;
    bool isAnswered = m_packets.flush(idleTimeoutMs, io, log) && awaitAnswer(id, answer, io, log);
    // Some servers say OK, or tell the attributes, before the handle comes.
    while (isAnswered && answer.type != SftpMessage::handle) {
        if (answer.type == SftpMessage::status) {
            if (takeStatus(answer, name, log) != SftpStatus::ok) return false;
            log.LogInfo("Received OK status.  Continuing to read for FXP_HANDLE response...");
        } else if (answer.type == SftpMessage::attrs) {
            log.LogInfo("Received SSH_FXP_ATTRS.  Continuing to read for FXP_HANDLE response...");
        } else {
            return failUnexpected(answer, "Unexpected response to the opening request", log);
        }
        isAnswered = awaitAnswer(id, answer, io, log);
    }
    if (!isAnswered) {
        log.LogData("Request", name);
        log.LogError("Failed to receive the server's answer, disconnecting...");
        end(log);
        return false;
    }
    ByteReader bytes;
    if (!answer.fields.prefixed32(bytes) || bytes.atEnd()) return fail(log, "Failed to parse HANDLE message.");
    StringBuffer text;
    DataBuffer::encodeHex(bytes.rest().data(), bytes.left(), false, text);
    handle.setFromSbUtf8(text);
    log.LogDataX("handle", handle);
    handles.change([&](OpenHandles& all) { all.insert_or_assign(std::string(text.view()), OpenHandle()); });
    return true;
}

bool SftpSession::sftpOpenFile(Opening& opening, XString& handle, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "sftpOpenFile");
    const XString path = opening.path;
    if (sendOpenRequest(opening, handle, io, log)) return true;
    if (hasEnded()) return false;
    const Status refusal = lastStatus.snapshot();
    if (refusal.code == SftpStatus::ok) return false;
    const auto says = [&](const char* words) { return names(refusal.message, words); };
    const bool mayFixHome = opening.mayBeAtHome && !log.hasOption("NoHomeAutoFix"),
               beginsAtHome = path.view().starts_with("./");

    if (says("Permission denied") && m_server.identifier.containsNoCase("CoreFTP") && beginsAtHome && mayFixHome) {
        const LogContextExitor retry(log, "retryWithoutDotSlash");
        opening.path = XString(path.view().substr(2));
        if (sendOpenRequest(opening, handle, io, log)) return true;
        opening.path = path;
        if (hasEnded()) return false;
    }
    if (!m_opensWithoutAttributes && opening.localFile && says("denied") && m_server.identifier.contains("mod_sftp")) {
        log.LogInfo("Opening again without attributes...");
        m_opensWithoutAttributes = true;
        if (sendOpenRequest(opening, handle, io, log)) return true;
        m_opensWithoutAttributes = false;
        if (hasEnded()) return false;
    }
    if (!mayFixHome || beginsAtHome || path.isEmpty()) return false;
    const bool isMissing = says("not found") || says("No such file");
    const bool isDenied = says("denied") || says("bad message");  // which is how some say it
    if (!isMissing && !(isDenied && isNewBelowRoot(path, opening.disposition, io))) return false;
    opening.path = XString((path.view().starts_with('/') ? "." : "./") + std::string(path.view()));
    log.LogDataX("retryFilepath", opening.path);
    return sendOpenRequest(opening, handle, io, log);
}

bool SftpSession::sftpCloseHandle(const XString& handle, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "sftpCloseHandle");
    if (handle.isEmpty()) return fail(log, "handle is empty.");
    log.LogDataX("handle", handle);
    handles.change([&](OpenHandles& all) { all.erase(std::string(handle.view())); });
    const auto fields = [&](DataBuffer& out) { packPathOrHandle({handle, true}, out); };
    return command(SftpMessage::close, "FXP_CLOSE", fields, io, log);
}

// Others that are denied there are not meant to be elsewhere.
bool SftpSession::isNewBelowRoot(const XString& path, const XString& disposition, const SocketParams& io) {
    LogNull quiet;
    if (!names(disposition, "create") || path.view().find_last_of('/') != 0) return false;
    const Status refusal = lastStatus.snapshot();
    const bool isThere = fetchAttributes({path}, false, io, quiet, Wanted::newSize).has_value();
    lastStatus.change([&](Status& last) { last = refusal; });
    return !isThere && !hasEnded();
}

void SftpSession::releaseHandle(const XString& handle) {
    handles.change([&](OpenHandles& all) { all.erase(std::string(handle.view())); });
    if (hasEnded()) return;
    packPathOrHandle({handle, true}, m_packets.begin(SftpMessage::close));
    m_packets.end();
    constexpr uint32_t patienceMs = 1000;  // it is a courtesy
    const SocketParams io;
    LogNull log;
    (void)m_packets.flush(patienceMs, io, log);
}

}  // namespace quarvel
