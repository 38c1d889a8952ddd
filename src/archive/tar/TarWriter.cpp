#include "archive/tar/TarWriter.h"

#include <algorithm>

#include "compress/Bzip2.h"
#include "compress/Deflate.h"
#include "compress/GzipStream.h"
#include "core/Crc32.h"
#include "core/DataBuffer.h"
#include "io/FileDataSource.h"
#include "io/FileList.h"
#include "io/FileReplacement.h"
#include "io/HandleOutput.h"
#include "platform/FileSystem.h"

namespace quarvel {

namespace {

using platform::FileStatus;

// Packs what is written into it.
class Packer final : public _qvOutput {
public:
    Packer(_qvOutput& out, TarPacking packing) : m_out(out), m_packing(packing) {}

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        return pack({static_cast<const uint8_t*>(bytes), count}, io, log);
    }
    bool finish(const _qvIoParams& io, LogBase& log) {
        if (m_packing == TarPacking::bzip2) return m_bzip2.endCompress(m_out, io, log);
        if (m_packing == TarPacking::none) return writeWaiting(io, log);
        log.LogDataInt64("originalDataSize", int64_t(getBytesWritten()));
        DataBuffer rest;
        if (!m_deflate.endCompress(rest, io.monitor(), log)) return false;
        appendGzipTrailer(rest, m_crc, uint32_t(getBytesWritten()));
        return m_out.writeDb(rest, io, log);
    }

private:
    bool pack(std::span<const uint8_t> bytes, const _qvIoParams& io, LogBase& log) {
        const bool isFirst = std::exchange(m_isFirst, false);
        if (m_packing == TarPacking::none) {
            // Headers and small files go together.
            constexpr size_t most = 1 << 16;
            if (m_waiting.getSize() + bytes.size() > most && !writeWaiting(io, log)) return false;
            return bytes.size() >= most ? m_out.writeBytes(bytes.data(), bytes.size(), io, log)
                                        : m_waiting.append(bytes.data(), bytes.size());
        }
        if (m_packing == TarPacking::bzip2) {
            _qvMemoryDataSource source(bytes);
            return isFirst ? m_bzip2.beginCompressSource(source, m_out, io, log)
                           : m_bzip2.moreCompressSource(source, m_out, io, log);
        }
        m_crc = crc32(m_crc, bytes.data(), bytes.size());
        DataBuffer packed;
        if (isFirst) {
            constexpr uint8_t header[] = {0x1F, 0x8B, 8, 0, 0, 0, 0, 0, 2, 3};  // no time; made on Unix
            packed.append(header);
            if (!m_deflate.beginCompress(bytes, packed, io.monitor(), log)) return false;
        } else if (!m_deflate.moreCompress(bytes, packed, io.monitor(), log)) {
            return false;
        }
        return m_out.writeDb(packed, io, log);
    }

    bool writeWaiting(const _qvIoParams& io, LogBase& log) {
        const bool written = m_waiting.isEmpty() || m_out.writeDb(m_waiting, io, log);
        m_waiting.clear();
        return written;
    }

    _qvOutput& m_out;
    const TarPacking m_packing;
    DataBuffer m_waiting;
    bool m_isFirst = true;
    uint32_t m_crc = 0;
    QuarvelDeflate m_deflate;
    QuarvelBzip2 m_bzip2;
};

bool isScript(std::string_view path) {
    constexpr std::string_view endings[] = {".sh", ".csh", ".bash", ".bsh"};
    return std::ranges::any_of(endings, [&](std::string_view ending) { return path.ends_with(ending); });
}

// The text after the first "/" that is short enough for the name field. The rest goes before it.
bool splitUstarPath(std::string_view path, std::string_view& prefix, std::string_view& name) {
    const size_t slash = path.find('/', path.size() - 101);
    if (slash == path.npos || slash + 1 == path.size() || slash > 155) return false;
    prefix = path.substr(0, slash);
    name = path.substr(slash + 1);
    return true;
}

// A record of an extended header counts its own length in.
std::string paxRecord(std::string_view keyword, std::string_view value) {
    const std::string rest = ' ' + std::string(keyword) + '=' + std::string(value) + '\n';
    size_t size = rest.size();
    while (std::to_string(size).size() + rest.size() != size) size = std::to_string(size).size() + rest.size();
    return std::to_string(size) + rest;
}

class Writer {
public:
    Writer(const TarContent& content, _qvOutput& out, const _qvIoParams& io, LogBase& log)
        : m_content(content), m_out(out), m_io(io), m_log(log) {}

    // Files that are not to go in: the archive itself, and the old one that it replaces. One that was added by its own
    // name would be lost, so that nothing is written then.
    void leaveOut(const FileStatus& file) { m_leftOut.push_back(file); }

    bool run() {
        LogContextExitor context(m_log, "writeTarToOutput");
        std::vector<_qvFileList2> trees(m_content.roots.size());
        if (!list(trees)) return false;
        for (const TarContent::File& file : m_content.files)
            if (!write(file.localPath, pathInTar(file))) return false;
        m_inTrees = true;
        for (size_t i = 0; i < trees.size(); ++i) {
            const std::string prefix = asPrefix(m_content.dirPrefix) + asPrefix(m_content.roots[i].pathPrefix);
            _qvFileList2& tree = trees[i];
            for (tree.rewind(); tree.hasCurrent(); tree.nextFile()) {
                XString path, relative;
                tree.getCurrentFullPath(path);
                tree.getCurrentRelativePath(relative);
                if (!write(path, prefix + std::string(relative.view()))) return false;
            }
            tree.clearFiles();
        }
        return writeZeros(2 * TarHeader::blockSize);
    }

private:
    static std::string asPrefix(const XString& directory) {
        std::string prefix(directory.view());
        std::ranges::replace(prefix, '\\', '/');
        return prefix.empty() ? prefix : prefix + '/';
    }
    std::string pathInTar(const TarContent::File& file) const {
        std::string path((file.pathInTar ? *file.pathInTar : file.localPath).view());
        std::ranges::replace(path, '\\', '/');
        while (path.size() > 1 && path.ends_with('/')) path.pop_back();
        if (!file.pathInTar) path = asPrefix(m_content.dirPrefix) + path.substr(path.rfind('/') + 1);
        return path;
    }

    // All names first, so that the total is known.
    bool list(std::vector<_qvFileList2>& trees) {
        int64_t total = 0;
        const auto count = [&](const XString& path, const FileStatus& status) {
            if (status.isRegular() && !status.isLink() && !m_content.patterns.excludes(path))
                total += int64_t(status.size);
        };
        for (const TarContent::File& file : m_content.files) {
            FileStatus status;
            if (platform::getStatus(file.localPath.view(), status)) count(file.localPath, status);
        }
        for (size_t i = 0; i < trees.size(); ++i) {
            m_log.LogDataX("dirRoot", m_content.roots[i].directory);
            _qvFileList2& tree = trees[i];
            tree.setBaseDir(m_content.roots[i].directory);
            tree.setRecurse(true);
            if (!tree.addFiles(FileMatchingSpec(), nullptr, m_io.monitor(), m_log)) return false;
            tree.sortByPath();  // programs close a read-only folder, and set its time, once others follow
            XString path;
            for (tree.rewind(); tree.hasCurrent(); tree.nextFile()) {
                tree.getCurrentFullPath(path);
                count(path, tree.current());
            }
        }
        if (m_io.monitor()) m_io.monitor()->progressReset(total);
        return true;
    }

    bool write(const XString& localPath, std::string path) {
        if (!writeEntry(localPath, std::move(path))) {
            m_log.LogError("Failed to write file to output.");
            m_log.LogDataX("fullFilePath", localPath);
            return false;
        }
        return !m_io.monitor() || !m_io.monitor()->abortCheck(m_log) ||
               fail(m_log, "Write TAR to output aborted by application.");
    }

    bool writeEntry(const XString& localPath, std::string path) {
        LogContextExitor context(m_log, "writeFileToOutput");
        if (path.empty()) return fail(m_log, "pathInTar is empty.");
        if (m_content.patterns.excludes(localPath)) {
            if (m_log.isVerbose()) m_log.LogDataX("excludedByMatch", localPath);
            return true;
        }
        FileStatus status;
        if (!platform::getStatus(localPath.view(), status)) {
            m_log.LogLastWindowsError();
            return false;
        }
        if (std::ranges::any_of(m_leftOut, [&](auto& file) { return file.isSameFile(status); }) && !status.isLink()) {
            if (!m_inTrees) return fail(m_log, "The archive would replace a file that is to go into it.");
            if (m_log.isVerbose()) m_log.LogDataX("theArchiveItself", localPath);
            return true;
        }
        if (!status.isRegular() && !status.isDirectory() && !status.isLink()) {
            m_log.LogDataX("neitherFileNorDirectory", localPath);
            return true;
        }
        if (isSkipped(path, status)) return true;
        if (status.isLink()) {
            std::string target;
            if (!platform::readSymbolicLink(localPath.view(), target)) {
                m_log.LogLastWindowsError();
                return false;
            }
            return writeHeader(std::move(path), TarHeader::symbolicLink, 0, status, target);
        }
        if (status.isDirectory()) return writeHeader(path + '/', TarHeader::directory, 0, status, {});
        return writeFile(localPath, std::move(path), status);
    }

    bool isSkipped(const std::string& path, const FileStatus& status) {
        ProgressMonitor* const monitor = m_io.monitor();
        if (!monitor) return false;
        bool skip = false;
        monitor->getProgressEvent().TarEntry(path.c_str(), status.size, status.isDirectory(), skip);
        if (!skip) monitor->progressInfo("pathInTar", path.c_str());
        return skip;
    }

    bool writeFile(const XString& localPath, std::string path, const FileStatus& status) {
        _qvFileDataSource source;
        source.progressByCount = true;
        if (!source.openDataSourceFile(localPath, m_log)) {
            m_log.LogError("Failed to open source file for TAR archive.");
            m_log.LogDataX("fullPath", localPath);
            return false;
        }
        const int64_t size = source.getFileSize64(&m_log);
        if (size < 0 || !writeHeader(std::move(path), TarHeader::file, size, status, {})) return false;
        // What is added to the file meanwhile stays out.
        return (source.copyNToOutput(m_out, size, m_io, 0, m_log) && writeZeros(TarHeader::fill(size))) ||
               fail(m_log, "Failed to copy file contents to TAR.");
    }

    bool writeHeader(std::string path, TarHeader::Type type, int64_t size, const FileStatus& status,
                     std::string_view linkTarget) {
        using Format = TarHeaderWriter::Format;
        const Format format = m_content.format;
        std::string_view name = path, prefix;
        const bool isLong = path.size() > 100, isLinkLong = linkTarget.size() > 100;
        if (isLong && format == Format::ustar && path.size() < 256) {
            if (!splitUstarPath(path, prefix, name)) {
                m_log.LogError(
                    "Max lengths for ustar format are 100 bytes for the filename and 155 bytes for the prefix.");
                m_log.LogData("filePathTooLong", path);
                return false;
            }
        } else if (format == Format::pax && (isLong || isLinkLong)) {
            const std::string records =
                (isLong ? paxRecord("path", path) : "") + (isLinkLong ? paxRecord("linkpath", linkTarget) : "");
            if (!writePaxHeader(path, type, records, status)) return false;
        } else if (isLong && !writeLongHeader(TarHeader::longName, path)) {
            return false;
        }
        if (isLinkLong && format != Format::pax && !writeLongHeader(TarHeader::longLink, linkTarget)) return false;

        TarHeaderWriter header(format);
        header.setText(0, 100, name);
        header.setNumber(100, 8, mode(path, type, status));
        setOwner(header);
        header.setNumber(124, 12, size);
        header.setNumber(136, 12, status.modified);
        header.setText(156, 1, TextView(std::string(1, type)));
        header.setText(157, 100, linkTarget);
        setOwnerNames(header);
        header.setText(345, 155, prefix);
        return writeBytes(header.finish()) || fail(m_log, "Failed to write TAR header.");
    }

    uint32_t mode(std::string_view path, TarHeader::Type type, const FileStatus& status) const {
        const auto& chosen = type == TarHeader::directory ? m_content.dirMode
                             : isScript(path)             ? m_content.scriptMode
                                                          : m_content.fileMode;
        return chosen.value_or(type == TarHeader::symbolicLink ? 0777 : status.mode);
    }

    void setOwner(TarHeaderWriter& header) const {
        header.setNumber(108, 8, m_content.userId);
        header.setNumber(116, 8, m_content.groupId);
    }
    void setOwnerNames(TarHeaderWriter& header) const {
        header.setText(265, 31, m_content.userName);
        header.setText(297, 31, m_content.groupName);
    }

    // The name, in full, for the entry behind it.
    bool writeLongHeader(TarHeader::Type type, std::string_view name) {
        TarHeaderWriter header(TarHeaderWriter::Format::gnu);
        header.setText(0, 100, "././@LongLink");
        for (size_t offset : {100, 108, 116}) header.setNumber(offset, 8, 0);
        header.setNumber(124, 12, int64_t(name.size() + 1));
        header.setNumber(136, 12, 0);
        header.setText(156, 1, TextView(std::string(1, type)));
        setOwnerNames(header);
        return writeBytes(header.finish()) && writeText(std::string(name) + '\0');
    }

    bool writePaxHeader(std::string_view path, TarHeader::Type type, const std::string& records,
                        const FileStatus& status) {
        TarHeaderWriter header(TarHeaderWriter::Format::pax);
        header.setText(0, 100, path);
        header.setNumber(100, 8, mode(path, type, status));
        setOwner(header);
        header.setNumber(124, 12, int64_t(records.size()));
        header.setNumber(136, 12, status.modified);
        header.setText(156, 1, "x");
        return writeBytes(header.finish()) && writeText(records);
    }

    bool writeText(std::string_view text) {
        return m_out.writeString(text, m_io, m_log) && writeZeros(TarHeader::fill(int64_t(text.size())));
    }
    bool writeBytes(std::span<const uint8_t> bytes) {
        return m_out.writeBytes(bytes.data(), bytes.size(), m_io, m_log);
    }
    bool writeZeros(size_t count) {
        static constexpr uint8_t zeros[2 * TarHeader::blockSize] = {};
        return writeBytes(std::span(zeros).first(count));
    }

    const TarContent& m_content;
    _qvOutput& m_out;
    const _qvIoParams& m_io;
    LogBase& m_log;
    std::vector<FileStatus> m_leftOut;
    bool m_inTrees = false;
};

}  // namespace

bool writeTar(const TarContent& content, TarPacking packing, TextView path, const _qvIoParams& io, LogBase& log) {
    FileReplacement archive;
    if (!archive.begin(path, log)) return false;
    HandleOutput file(archive.handle());
    Packer packer(file, packing);
    Writer writer(content, packer, io, log);
    FileStatus status;
    if (archive.handle().file().getStatus(status)) writer.leaveOut(status);
    if (platform::getStatus(path.view(), status)) writer.leaveOut(status);
    return writer.run() && packer.finish(io, log) && archive.commit(log);
}

}  // namespace quarvel
