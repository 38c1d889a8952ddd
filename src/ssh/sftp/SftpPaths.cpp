#include "crypto/pk/SshWire.h"
#include "ssh/sftp/SftpSession.h"

// Names of remote files: making, moving, removing, linking and listing.

namespace quarvel {

namespace {

constexpr std::string_view hardLinkExtension = "hardlink@openssh.com", fsyncExtension = "fsync@openssh.com";

}  // namespace

bool SftpSession::createDir(const XString& path, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "createDir");
    log.LogDataX("path", path);
    const auto fields = [&](DataBuffer& out) {
        packPathOrHandle({path}, out);
        SFtpFileAttr attributes;
        attributes.fileType = SFtpFileAttr::directory;
        attributes.packFileAttr(m_version, out, log);
    };
    if (command(SftpMessage::makeDir, "FXP_MKDIR", fields, io, log)) return true;
    log.LogInfo("Note 1: CreateDir can fail if the directory already exists.");
    log.LogInfo("Note 2: Some SFTP servers require the path of the directory to be created to end in a \"/\" char.");
    return false;
}

bool SftpSession::removeDir(const XString& path, const SocketParams& io, LogBase& log) {
    log.LogDataX("path", path);
    return command(
        SftpMessage::removeDir, "FXP_RMDIR", [&](DataBuffer& out) { packPathOrHandle({path}, out); }, io, log);
}

bool SftpSession::removeFile(const XString& path, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "removeFile");
    log.LogDataX("remotePath", path);
    return command(
        SftpMessage::remove, "FXP_REMOVE", [&](DataBuffer& out) { packPathOrHandle({path}, out); }, io, log);
}

bool SftpSession::rename(const XString& oldPath, const XString& newPath, const SocketParams& io, LogBase& log) {
    log.LogDataX("oldPath", oldPath);
    log.LogDataX("newPath", newPath);
    const auto fields = [&](DataBuffer& out) {
        packPathOrHandle({oldPath}, out);
        packPathOrHandle({newPath}, out);
        if (m_version > 4) packSshUint32(0, out);  // flags
    };
    return command(SftpMessage::rename, "FXP_RENAME", fields, io, log);
}

bool SftpSession::symLink(const XString& oldPath, const XString& newPath, const SocketParams& io, LogBase& log) {
    log.LogDataX("oldPath", oldPath);
    log.LogDataX("newPath", newPath);
    const auto fields = [&](DataBuffer& out) {
        packPathOrHandle({oldPath}, out);
        packPathOrHandle({newPath}, out);
    };
    return command(SftpMessage::symLink, "FXP_SYMLINK", fields, io, log);
}

bool SftpSession::hardLink(const XString& oldPath, const XString& newPath, const SocketParams& io, LogBase& log) {
    log.LogDataX("oldPath", oldPath);
    log.LogDataX("newPath", newPath);
    const auto fields = [&](DataBuffer& out) {
        packSshCString(hardLinkExtension, out);
        packPathOrHandle({oldPath}, out);
        packPathOrHandle({newPath}, out);
    };
    return command(SftpMessage::extended, "FXP_EXTENDED", fields, io, log);
}

bool SftpSession::fsync(const XString& handle, const SocketParams& io, LogBase& log) {
    const auto fields = [&](DataBuffer& out) {
        packSshCString(fsyncExtension, out);
        packPathOrHandle({handle, true}, out);
    };
    return command(SftpMessage::extended, "FXP_EXTENDED", fields, io, log);
}

// Two requests are answered by a name.

bool SftpSession::askForName(SftpMessage type, TextView name, const Fields& fields, XString& out,
                             const SocketParams& io, LogBase& log) {
    out.clear();
    Packet answer;
    if (!ask(type, fields, answer, io, log)) {
        log.LogError("Failed to read response, disconnecting...");
        end(log);
        return false;
    }
    if (answer.type == SftpMessage::status) return (takeStatus(answer, name, log), false);
    if (answer.type != SftpMessage::name) return failUnexpected(answer, "Unexpected response.", log);
    uint32_t count;
    StringBuffer found;
    if (!parseSshUint32(answer.fields, count)) return fail(log, "Failed to parse count in FXP Name message.");
    if (count == 0) return fail(log, "No filenames in response.");
    if (!parseSshString(answer.fields, found)) return fail(log, "Failed to parse filename in FXP Name message");
    const XString charset = filenameCharset.snapshot();
    return charset.isEmpty() ? out.setFromSbUtf8(found) : out.appendFromCharset(found, charset);
}

bool SftpSession::readLink(const XString& path, XString& out, const SocketParams& io, LogBase& log) {
    log.LogDataX("path", path);
    const auto fields = [&](DataBuffer& request) { packPathOrHandle({path}, request); };
    return askForName(SftpMessage::readLink, "FXP_READLINK", fields, out, io, log);
}

bool SftpSession::realPath(const XString& originalPath, const XString& composePath, XString& out,
                           const SocketParams& io, LogBase& log) {
    log.LogDataX("originalPath", originalPath);
    log.LogDataX("composePath", composePath);
    constexpr uint8_t noCheck = 1;
    const auto fields = [&](DataBuffer& request) {
        packPathOrHandle({originalPath}, request);
        if (composePath.isEmpty() || m_version < 5) return;
        request.appendChar(noCheck);
        packPathOrHandle({composePath}, request);
    };
    return askForName(SftpMessage::realPath, "FXP_REALPATH", fields, out, io, log);
}

// Listings

bool SftpSession::openDir(const XString& path, XString& handle, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "openDir");
    log.LogDataX("path", path);
    handle.clear();
    XString directory(path);
    directory.replaceChar('\\', '/');
    while (directory.view().ends_with('/')) directory.shortenNumUtf8Bytes(1);
    if (directory.isEmpty() && !path.isEmpty()) directory = "/";
    if (!directory.equalsX(path)) log.LogDataX("autoAdjustedPath", directory);

    // That version says yes to anything.
    if (m_server.identifier.equals("SSH-2.0-mod_sftp/0.9.9") &&
        !fetchAttributes({directory}, false, io, log, Wanted::newSize))
        return fail(log, "Directory does not exist.");
    const auto fields = [&](DataBuffer& out) { packPathOrHandle({directory}, out); };
    if (!askForHandle(SftpMessage::openDir, "FXP_OPENDIR", fields, handle, io, log)) return false;
    handles.change([&](OpenHandles& all) { all[std::string(handle.view())].directory = directory; });
    return true;
}

bool SftpSession::readDir(const XString& handle, const SftpNameFilter& filter, std::vector<SftpEntry>& out,
                          const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "readDir");
    const XString charset = filenameCharset.snapshot();
    const auto fields = [&](DataBuffer& request) { packPathOrHandle({handle, true}, request); };
    constexpr int mostEmptyAnswers = 3;
    for (int emptyAnswers = 0; emptyAnswers <= mostEmptyAnswers;) {
        Packet answer;
        if (!ask(SftpMessage::readDir, fields, answer, io, log)) {
            log.LogError("Failed to read response to READDIR, disconnecting...");
            end(log);
            return false;
        }
        if (answer.type == SftpMessage::status) {
            uint32_t code = SftpStatus::failure;
            if (ByteReader(answer.fields).u32(code) && code == SftpStatus::eof) {
                lastStatus.change([](Status& last) { last = {SftpStatus::eof, {}}; });
                return true;
            }
            return (takeStatus(answer, "FXP_READDIR", log), false);
        }
        if (answer.type != SftpMessage::name) return failUnexpected(answer, "Unexpected response.", log);
        uint32_t count;
        if (!loadSshFxpName(answer.fields, m_version, charset, filter, out, count, log))
            return fail(log, "Failed to parse FXP_NAME response.");
        emptyAnswers = count == 0 ? emptyAnswers + 1 : 0;
    }
    return true;
}

}  // namespace quarvel
