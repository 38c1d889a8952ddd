/*
 * Each kind of zip entry hands its name and content to a SimpleArchive through its own
 * copyEntryData. Content held in memory and files on disk go over directly, but an entry of an
 * opened archive is inflated first, into memory or into a temporary file, since SimpleArchive
 * packs content in its own way. Directories go over as entries without content, and a failure
 * anywhere ends the copying of that entry with false.
 */
#include "archive/zip/SimpleArchive.h"
#include "archive/zip/ZipEntryMapped.h"
#include "archive/zip/ZipNewEntry.h"
#include "archive/zip/ZipSystem.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"
#include "io/OutputFile.h"

// How the entries of a zip archive get into what a self-extracting program carries.

namespace quarvel {

bool ZipEntryData::copyEntryData(SimpleArchive& archive, const _qvIoParams&, LogBase& log) {
    const std::string name = plainName();
    if (name.empty()) return fail(log, "Zip entry has null filename.");
    return archive.addDataNow(name, std::as_const(m_content).bytes(), log);
}

bool ZipEntryFile::copyEntryData(SimpleArchive& archive, const _qvIoParams& io, LogBase& log) {
    const std::string name = plainName();
    if (name.empty()) return fail(log, "Zip entry has null filename.");
    return m_isDirectory ? archive.addDirNow(name, log) : archive.addFile(m_localPath, name, io, log);
}

bool ZipEntryMapped::copyEntryData(SimpleArchive& archive, const _qvIoParams& io, LogBase& log) {
    constexpr uint64_t mostInMemory = 40000000;
    const StringBuffer name = getFileName();
    FileTime64 time;
    getLastModified().toFileTime64(time);
    // SimpleArchive keeps local times, so the shift has to come before any of the branches below
    // passes the time on.
    time.shiftToLocal();
    if (log.isVerbose()) {
        log.LogDataSb("zipEntryFilename", name);
        log.LogDataBool("isDirectory", isDirectory());
    }
    if (isDirectory()) return archive.addDir(name, time, getFileAttributes(), log);
    if (getCompressedSize() == 0)
        return archive.addData(name, {}, time, getFileAttributes(), io, log) ||
               fail(log, "Failed to append an empty file.");
    if (log.isVerbose()) {
        log.LogDataInt64("compressedSize64", int64_t(getCompressedSize()));
        log.LogDataInt64("uncompressedSize64", int64_t(getUncompressedSize()));
    }
    // The inflated size decides, as that is what memory must hold: 40000000 bytes still go through
    // memory, 40000001 through the temporary file.
    if (getUncompressedSize() <= mostInMemory) {
        DataBuffer content;
        OutputDataBuffer output(content);
        if (!inflateToOutput(output, io, log)) return fail(log, "Failed to inflate to memory.");
        return archive.addData(name, content.bytes(), time, getFileAttributes(), io, log);
    }

    XString path;
    const XString folder = m_archive.settings.read([](auto& settings) { return settings.tempDir; });
    if (!FileSys::getTempFilename("entry.qvz", folder, path, log))
        return fail(log, "Failed to get temp filepath for archive");
    if (log.isVerbose()) log.LogDataX("tempFile", path);
    const auto file = OutputFile::createFileUtf8(path, log);
    if (!file) return fail(log, "Failed to create output temp file.");
    // Removes the temporary file on every return below. The source is declared later and therefore
    // destroyed earlier, so it is gone before the file is deleted.
    struct Deletion {
        ~Deletion() { FileSys::deleteFileUtf8(path, log); }
        const XString& path;
        LogBase& log;
    } deletion{path, log};
    // The file is closed before it is opened again for reading, and a close that fails counts as
    // failed inflating, because the content may then be incomplete.
    if (!inflateToOutput(*file, io, log) || !file->closeFile()) return fail(log, "Failed to inflate to temp file.");
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, log)) return fail(log, "Failed to open temp file.");
    return archive.addFromSource(name, source, time, getFileAttributes(), io, log) ||
           fail(log, "Failed to append from source.");
}

}  // namespace quarvel
