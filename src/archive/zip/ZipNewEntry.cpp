/*
 * Makes the entries that are to be added to an archive, from memory or from disk, and opens their
 * content when they are written. Both kinds end in writeLocalEntry, which gets a data source and
 * the size to expect, and does the packing. A file entry keeps the attributes and time it found
 * when it was made, but its content, size and Unix permissions are looked up again at writing. The
 * twins carry the content or the path over, but not the name.
 */
#include "archive/zip/ZipNewEntry.h"

#include "archive/zip/ZipStreams.h"
#include "archive/zip/ZipSystem.h"
#include "compress/Deflate.h"
#include "io/FileDataSource.h"
#include "io/FileInfo.h"
#include "io/FileSys.h"

namespace quarvel {

ZipNewEntry::ZipNewEntry(ZipSystem& archive, Type type, TextView name) : ZipEntryBase(archive, type) {
    m_name = withSlashes(name);
    // The method is settled when the entry is made, so a later change of these settings doesn't
    // reach it.
    archive.settings.read([&](auto& settings) {
        if (settings.zipx) m_compressionMethod = settings.zipxMethod;
    });
}

// Data

ZipEntryData::ZipEntryData(ZipSystem& archive, TextView name, DataBuffer content) : ZipNewEntry(archive, data, name) {
    m_content.takeDb(content);  // which copies what is borrowed
}

// The stream is unpacked here at once, and its content is packed anew when the archive is written.
// An empty input isn't an error: it gives an entry without content.
std::unique_ptr<ZipEntryData> ZipEntryData::createFromDeflated(ZipSystem& archive, TextView name,
                                                               std::span<const uint8_t> deflated, LogBase& log) {
    QuarvelDeflate inflater;
    DataBuffer content;
    if (!deflated.empty()) {
        const bool ok = inflater.beginDecompress(deflated, content, DeflateForm::bare, nullptr, log);
        // Decompression may go well as far as the bytes reach; awaitsMore() then tells that the
        // end of the stream is missing.
        if (!ok || inflater.awaitsMore()) {
            log.LogError("The compressed data are damaged or cut off.");
            return nullptr;
        }
    }
    auto entry = std::make_unique<ZipEntryData>(archive, name, std::move(content));
    // Overrides what the constructor may have taken from the zipx settings.
    entry->setCompressionMethod(8);
    return entry;
}

// The twin gets the bytes and an empty name; the method is again the one the constructor chooses.
std::unique_ptr<ZipEntryBase> ZipEntryData::makeTwin() const {
    return createFromBytes(m_archive, "", m_content.bytes());
}

uint32_t ZipEntryData::getFileAttributes() const { return platform::normal; }

bool ZipEntryData::inflateToOutput(_qvOutput& out, const _qvIoParams& io, LogBase& log) {
    // Given the size, this output refuses more bytes than the entry says it has.
    ZipContentOutput content(out, m_content.getSize());
    return content.writeDb(m_content, io, log);
}

ZipEntryBase::Written ZipEntryData::writeLfhAndData(ZipWriting& writing, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "data_writeLfhAndData");
    _qvMemoryDataSource source(std::as_const(m_content).bytes());
    return writeLocalEntry(source, m_content.getSize(), writing, io, log);
}

// Files

std::unique_ptr<ZipEntryFile> ZipEntryFile::createFileEntry(ZipSystem& archive, bool isDirectory,
                                                            const XString& localPath, TextView name, LogBase& log) {
    // The constructor is private, so std::make_unique can't be used. isDirectory is taken from the
    // caller and not checked against the disk.
    std::unique_ptr<ZipEntryFile> entry(new ZipEntryFile(archive, file, name, isDirectory));
    entry->m_localPath = localPath;
    qvFileInfo info;
    if (!info.loadFileInfoUtf8(localPath, log)) {
        log.LogError("Failed to get zip entry file info.");
        log.LogDataX("filename", localPath);
        // An entry comes back even so, with size, attributes and time at zero; only the log tells
        // of it. The size does no harm to the writing, since writeLfhAndData asks the opened file.
        return entry;
    }
    entry->m_size = info.size;
    entry->m_attributes = info.attributes;
    info.getDosDateTime(entry->m_time.date, entry->m_time.time);
    return entry;
}

std::unique_ptr<ZipEntryFile> ZipEntryFile::createDirEntry(ZipSystem& archive, TextView name) {
    std::unique_ptr<ZipEntryFile> entry(new ZipEntryFile(archive, newDirectory, name, true));
    entry->m_attributes = platform::directory;
    // A new directory has no source on disk to take a time from, so it gets the present local
    // time.
    QuarvelSysTime now;
    now.getCurrentLocal();
    now.toDosDateTime(true, entry->m_time.date, entry->m_time.time);
    return entry;
}

// The twin starts as not listed, so isListedFile says no for it until markAsListed is called.
std::unique_ptr<ZipEntryBase> ZipEntryFile::makeTwin() const {
    std::unique_ptr<ZipEntryFile> twin(new ZipEntryFile(m_archive, type(), "", m_isDirectory));
    twin->m_localPath = m_localPath;
    twin->m_size = m_size;
    twin->m_attributes = m_attributes;
    twin->m_time = m_time;
    return twin;
}

// Asked of the disk at each call, so a change after the entry was made still counts. Where nothing
// is known, the header gets no Unix part.
std::optional<uint32_t> ZipEntryFile::getPermissions() const {
    bool known;
    const uint32_t permissions = FileSys::getUnixPermissions(m_localPath, known);
    return known ? std::optional(permissions) : std::nullopt;
}

QuarvelSysTime ZipEntryFile::getSourceLastModified() const {
    QuarvelSysTime time;
    time.setFromDosDateTime(m_time.date, m_time.time);
    return time;
}

bool ZipEntryFile::isSourceFile(const XString& path) const { return FileSys::isSameFile(m_localPath, path); }

bool ZipEntryFile::inflateToOutput(_qvOutput& out, const _qvIoParams& io, LogBase& log) {
    // A directory has no content, so this succeeds without writing anything.
    if (m_isDirectory) return true;
    _qvFileDataSource source;
    source.progressByCount = true;
    uint64_t total;
    return source.openDataSourceFile(m_localPath, log) && source.copyToOutput(out, total, io, 0, log);
}

ZipEntryBase::Written ZipEntryFile::writeLfhAndData(ZipWriting& writing, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "file_writeLfhAndData");
    if (m_isDirectory) {
        // An empty source leaves only the header to be written, and the path on disk isn't opened.
        _qvMemoryDataSource nothing;
        return writeLocalEntry(nothing, 0, writing, io, log);
    }
    _qvFileDataSource source;
    if (!source.openDataSourceFile(m_localPath, log)) {
        // Nothing has been written to the archive at this point. A missing file is told apart
        // first, then a refused one, so that the caller can treat them differently.
        if (!FileSys::checkFileExists(m_localPath, log)) return Written::fileNotFound;
        return source.wasAccessDenied() ? Written::accessDenied : Written::failed;
    }
    LogContextExitor inner(log, "zipSourceEntry");
    // A negative size counts as 0, and the entry is then stored and not compressed.
    return writeLocalEntry(source, uint64_t(std::max<int64_t>(source.getFileSize64(), 0)), writing, io, log);
}

}  // namespace quarvel
