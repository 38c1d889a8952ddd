#include "crypto/pk/SshWire.h"
#include "io/FileInfo.h"
#include "ssh/sftp/SftpSession.h"

// Attributes of remote files, and the cache that keeps some.

namespace quarvel {

namespace {

constexpr size_t mostCached = 20;

// What later versions are asked for: the server need not find out the rest.
uint32_t wantedFlags(int version, bool sizeOnly) {
    if (sizeOnly) return SFtpFileAttr::hasSize;
    return version == 4 ? 0xFD : version == 5 ? 0x800003FD : 0x8000FFFD;  // all of that version
}

}  // namespace

std::optional<SFtpFileAttr> SftpSession::fetchAttributes(const Target& target, bool followLinks, const SocketParams& io,
                                                         LogBase& log, Wanted wanted) {
    const LogContextExitor context(log, "fetchAttributes");
    const bool isCacheable = keepsAttributes && !target.isHandle && wanted == Wanted::all;
    std::optional<SFtpFileAttr> found;
    if (isCacheable) {
        m_cache.read([&](auto& cache) {
            for (auto& entry : cache)
                if (entry.path == target.name.view()) found = entry.attributes;
        });
        if (found) return (log.LogInfo("Using cached file information."), found);
    }

    const SftpMessage type = target.isHandle ? SftpMessage::fstat
                             : followLinks   ? SftpMessage::stat
                                             : SftpMessage::lstat;
    const char* const name = target.isHandle ? "FXP_FSTAT" : followLinks ? "FXP_STAT" : "FXP_LSTAT";
    log.LogData("request", name);
    log.LogDataX(target.isHandle ? "handle" : "filename", target.name);
    const auto fields = [&](DataBuffer& out) {
        packPathOrHandle(target, out);
        if (m_version > 3) packSshUint32(wantedFlags(m_version, wanted == Wanted::newSize), out);
    };
    lastStatus.change([](Status& last) { last = {}; });
    Packet answer;
    if (!ask(type, fields, answer, io, log)) {
        log.LogError("Failed to read response to fetch attributes.");
        return {};
    }
    if (answer.type == SftpMessage::status) return (takeStatus(answer, name, log), std::nullopt);
    if (answer.type != SftpMessage::attrs) return (failUnexpected(answer, "Unexpected response.", log), std::nullopt);
    if (!found.emplace().unpackFileAttr(m_version, answer.fields, log))
        return (log.LogError("Failed to unpack ATTRS"), std::nullopt);
    if (isCacheable) {
        m_cache.change([&](auto& cache) {
            cache.push_back({std::string(target.name.view()), *found});
            if (cache.size() > mostCached) cache.pop_front();
        });
    }
    return found;
}

void SftpSession::clearCache() {
    m_cache.change([](auto& cache) { cache.clear(); });
}

int64_t SftpSession::getFileSize(const Target& target, bool followLinks, const SocketParams& io, LogBase& log) {
    const std::optional<SFtpFileAttr> attributes = fetchAttributes(target, followLinks, io, log);
    if (!attributes) return -1;
    if (attributes->has(SFtpFileAttr::hasSize)) return int64_t(attributes->size);
    log.LogError("SFTP server is not providing the file size upon request.");
    return -1;
}

bool SftpSession::setAttributes(const Target& target, const SFtpFileAttr& attributes, TextView name,
                                const SocketParams& io, LogBase& log) {
    const auto fields = [&](DataBuffer& out) {
        packPathOrHandle(target, out);
        attributes.packFileAttr(m_version, out, log);
    };
    return command(target.isHandle ? SftpMessage::fsetStat : SftpMessage::setStat, name, fields, io, log);
}

bool SftpSession::setLastModifiedTime(const Target& target, const QuarvelSysTime& time, const SocketParams& io,
                                      LogBase& log) {
    const LogContextExitor context(log, "setLastModifiedTime");
    SFtpFileAttr attributes;
    attributes.fileType = SFtpFileAttr::unknown;
    // Version 3 has both times or none.
    attributes.validFlags = m_version > 3 ? SFtpFileAttr::hasModifyTime : SFtpFileAttr::hasAccessTime;
    attributes.lastAccessTime = attributes.lastModifiedTime = SFtpFileAttr::Time{time.getUnixTime64()};
    return setAttributes(target, attributes, "SetLastModifiedTime", io, log);
}

bool SftpSession::getLocalAttributes(TextView localPath, SFtpFileAttr& out, LogBase& log) const {
    using Attr = SFtpFileAttr;
    out = {};
    out.fileType = Attr::regular;
    if (localPath.empty()) return true;
    qvFileInfo file;
    if (!file.loadFileInfoUtf8(localPath, log)) return (log.LogData("localPath", localPath), false);
    out.lastAccessTime = Attr::Time{file.lastAccess.unixSeconds};
    out.createTime = Attr::Time{file.created.unixSeconds};
    out.lastModifiedTime = Attr::Time{file.lastModified.unixSeconds};
    out.validFlags = Attr::hasAccessTime;
    if (m_version > 3) out.validFlags |= Attr::hasCreateTime | Attr::hasModifyTime;
    if (m_version > 4) {
        out.validFlags |= Attr::hasSubseconds | Attr::hasBits;
        // The bits of a local file have numbers of their own.
        constexpr std::pair<uint32_t, uint32_t> bits[] = {
            {0x1, Attr::readOnly},     {0x2, Attr::hidden},       {0x20, Attr::archive},
            {0x4000, Attr::encrypted}, {0x800, Attr::compressed},
        };
        for (auto [local, remote] : bits) {
            out.attribBitsValid |= remote;
            if (file.attributes & local) out.attribBits |= remote;
        }
        // Some servers read those of version 5 as in version 6, and end the connection. Nearly every file is to be
        // archived: that is not worth it.
        if (m_version == 5 && !(out.attribBits & ~uint32_t(Attr::archive))) out.validFlags &= ~uint32_t(Attr::hasBits);
    }
    return true;
}

}  // namespace quarvel
