/*
 * Writes the entries of an archive to a file, to memory or behind the entries of an existing
 * archive. Each way ends in writeEntries, which checks the encryption settings, then writes
 * headers and data while the central directory records gather in the ZipWriting; writeCentralDir
 * puts these and the end records behind the data. A whole archive goes to a replacement file that
 * is committed after success, whereas quickAppend changes the file in place and keeps the
 * overwritten tail to restore it. The archive's lock is held while entries are written.
 */
#include "archive/zip/ZipArchive.h"
#include "archive/zip/ZipDirectory.h"
#include "archive/zip/ZipWriting.h"
#include "crypto/Secrets.h"
#include "io/EnsureDir.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "io/HandleOutput.h"
#include "text/EncodingConvert.h"

// Writing archives.

namespace quarvel {

using namespace zip;

namespace {

// Without another choice of the program, and where nothing is encrypted, its password decides.
void chooseEncryption(ZipWriting& writing, const ZipSystem& archive) {
    using Use = ZipSettings::PasswordUse;
    ZipSettings& settings = writing.settings;
    // Goes through the entries, so it is called last in the condition below, when the cheaper
    // tests have not decided.
    const auto hasEncrypted = [&] {
        for (int i = 0; const ZipEntryBase* entry = archive.entryAt(i); ++i)
            if (entry->isAesEncrypted() || entry->isZipCryptoEncrypted()) return true;
        return false;
    };
    // An explicit choice or an encryption already set is left alone. Otherwise a password brings
    // encryption, unless it is for reading alone. For an opened archive with encrypted entries the
    // password may be there just to read them, so it does not count as a wish to encrypt unless
    // its use is set to writing.
    if (!settings.encryptionIsChosen && settings.encryption == ZipSettings::none && !writing.password.isEmpty() &&
        settings.passwordUse != Use::onlyReading &&
        (settings.passwordUse == Use::writing || !settings.isOpened || !hasEncrypted()))
        settings.chooseEncryption(settings.own.encryption.value_or(ZipSettings::aes));
    // Read after the step above, so that it sees the settings as they will be used.
    writing.encryptsCopies = settings.encryptionIsChosen && settings.encryption != ZipSettings::none;
}

// What a write would find out too late.
bool prepare(ZipWriting& writing, const ZipSystem& archive, LogBase& log) {
    // Must come first, as the checks below depend on the encryption that it may set.
    chooseEncryption(writing, archive);
    const int encryption = writing.settings.encryption;
    log.LogDataLong("oemCodePage", writing.settings.oemCodePage);
    log.LogDataLong("encryption", encryption == ZipSettings::traditional ? 0 : encryption);
    log.LogDataBool("passwordProtected", encryption == ZipSettings::traditional);
    // The end record has 16 bits for the comment's length, so 65535 bytes of UTF-8 are the limit.
    // Checked here, before any output is made.
    if (writing.settings.comment.getSizeUtf8() > 0xFFFF) return fail(log, "The archive's comment is too long.");
    if (encryption == ZipSettings::none) return true;
    if (encryption != ZipSettings::aes && encryption != ZipSettings::traditional)
        return fail(log, "There is no such encryption for new archives.");
    // The password for reading stands in for a missing one. It is stored in the ZipWriting, so the
    // entries and writeZipToOutput use the same one later.
    if (writing.password.isEmpty()) {
        writing.password = archive.decryptPassword();
        if (writing.password.isEmpty()) return fail(log, "Cannot create encrypted zip without a password.");
        log.LogInfo("No encrypt password, using decrypt password for encryption.");
    }
    // What the charset lacks is left out: without it anybody could open the archive.
    SecretBytes bytes;
    const int codePage = writing.settings.passwordCodePage();
    // AES passes without this test. Traditional encryption works on the password's bytes in the
    // code page, so each character must convert exactly, without a similar one in its place.
    return encryption == ZipSettings::aes ||
           (writing.password.getConverted(codePage, bytes) &&
            !EncodingConvert::needsLookAlikes(codePage, writing.password)) ||
           fail(log, "PwdProtCharset lacks characters of the password.");
}

// False to stop. What can't be found any more is left out.
bool writeEntry(ZipEntryBase& entry, ZipWriting& writing, ProgressMonitor& monitor, LogBase& log) {
    const StringBuffer name = entry.getFileName();
    const uint64_t size = entry.getUncompressedSize();
    ProgressEvent& listener = monitor.getProgressEvent();
    const bool isDirectory = entry.isDirectory();
    // An archive written into a directory that it also packs would otherwise take itself in as an
    // entry.
    if (!isDirectory && entry.isListedFile(writing.target)) {
        if (log.isVerbose()) log.LogDataSb("theArchiveItself", name);
        return true;
    }
    if (!isDirectory) {
        bool skip = false;
        // Directories raise neither this event nor FileZipped; for them just the abort check
        // applies.
        listener.ZippingFile(name.getString(), size, skip);
        if (skip) return true;
    }
    switch (entry.writeLfhAndData(writing, &monitor, log)) {
        case ZipEntryBase::Written::yes:
            break;
        case ZipEntryBase::Written::fileNotFound:
            log.LogDataSb("fileNotFound", name);
            monitor.progressInfo("fileNotFound", name.getString());
            // A file that has vanished since it was listed does not fail the archive. The result
            // is false just if the program aborts.
            return !monitor.abortCheck(log);
        case ZipEntryBase::Written::accessDenied:
            monitor.progressInfo("fileAccessDenied", name.getString());
            // With the setting on, the entry is left out and writing goes on. With it off, this
            // falls into the failure below and ends the whole write.
            if (writing.settings.ignoreAccessDenied) {
                log.LogInfo("File skipped because access denied");
                log.LogDataSb("filename", name);
                return !monitor.abortCheck(log);
            }
            [[fallthrough]];
        case ZipEntryBase::Written::failed:
            log.LogDataSb("failedEntry", name);
            return false;
    }
    if (isDirectory) return !monitor.abortCheck(log);
    bool abort = false;
    listener.FileZipped(name.getString(), size, writing.compressedSize, abort);
    monitor.progressInfo("fileZipped", name.getString());
    return !abort && !monitor.abortCheck(log);
}

// The records of the new entries, those of an old directory, if there is one, and the end.
bool writeCentralDir(ZipWriting& writing, const ZipDirectory& old, std::span<const uint8_t> oldRecords,
                     TextView comment, const _qvIoParams& io, LogBase& log) {
    // The data ends here, so this is where the directory begins. The count covers old and new
    // records: 3 new ones behind an archive of 10 give 13.
    const uint64_t position = uint64_t(writing.out.getPosition()), count = writing.numRecords + old.numEntries;
    if (count > 0xFFFF) log.LogInfo("Need ZIP64 extension because dirCount > 65535");
    if (needsZip64(position))
        log.LogInfo("Need ZIP64 extension because offset to central directory too large for 32-bit.");
    DataBuffer& bytes = writing.centralDir;
    // The new records are already in the buffer and the old ones follow them. Readers find data by
    // the offset in each record, so the order of the records need not be that of the data.
    bytes.append(oldRecords);
    // An archive that had a ZIP64 locator keeps ZIP64 end records, even if its numbers would now
    // fit without them.
    appendEndRecords(position, bytes.getSize(), count, writing.forceZip64 || old.isZip64(), writing.versionNeeded,
                     comment, bytes);
    return writing.out.writeDb(bytes, io, log) || fail(log, "Output error.");
}

}  // namespace

// Writes headers and data from the current position of the output. It leaves the central directory
// to the caller, since quickAppend has old records to add and writeZipToOutput has none.
bool ZipArchive::writeEntries(ZipWriting& writing, const _qvIoParams& io, LogBase& log) {
    if (!prepare(writing, *m_system, log)) return false;
    ZipSystem::Walk walk(*m_system);
    std::vector<ZipEntryBase*> entries;
    uint64_t total = 0;
    for (int i = 0; ZipEntryBase* entry = m_system->entryAt(i); ++i) {
        // Without paths in the names a directory entry has no meaning, so it is neither written
        // nor counted.
        if (writing.settings.discardPaths && entry->isDirectory()) continue;
        entries.push_back(entry);
        total += entry->getUncompressedSize();
    }
    log.LogDataInt64("totalSize64", int64_t(total));
    // Stands in where the program gave no monitor, so that the code below need not test for null.
    ProgressMonitor nobody(nullptr, 0, 100, 0);
    ProgressMonitor& monitor = io.monitor() ? *io.monitor() : nobody;
    monitor.progressReset(int64_t(total));
    for (ZipEntryBase* entry : entries)
        if (!writeEntry(*entry, writing, monitor, log)) return false;
    // The total includes entries that were skipped or not found; this accounts for what they left
    // over.
    monitor.consumeRemaining(log);
    return true;
}

// The common core of writing to a file and to memory. The target is the path being written, or
// empty for memory, and lets writeEntry recognize the archive itself. The decrypt password changes
// after the end records are out, so a failed write leaves the old one in place.
bool ZipArchive::writeZipToOutput(_qvOutput& out, TextView target, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "writeZipToOutput");
    CritSecExitor lock(*m_system);
    ZipWriting writing(*m_system, out);
    writing.target = target;
    writing.forceZip64 = m_openedAsZip64 || log.hasOption("ForceZip64");
    log.LogDataBool("forceZip64", writing.forceZip64);
    if (!writeEntries(writing, io, log)) return false;

    if (!writeCentralDir(writing, {}, {}, writing.settings.comment, io, log)) return false;

    // What was encrypted now can be read with the password that it has.
    if (writing.settings.encryption != ZipSettings::none) m_system->setDecryptPassword(writing.password);
    return true;
}

bool ZipArchive::writeZipToFile(const _qvIoParams& io, LogBase& log) {
    const auto [path, isClosed] =
        m_system->settings.read([](auto& settings) { return std::pair(settings.fileName, settings.isClosed); });
    log.LogDataX("targetZipPath", path);
    const bool isUnopened = path.view() == m_unopenedPath.view();
    // An existing file that was never read successfully, or whose archive was closed, is kept, as
    // writing would replace content that this object does not hold. The test for an empty path
    // comes first because two empty paths would compare as equal.
    if (!path.isEmpty() && (isUnopened || isClosed) && FileSys::checkFileExists(path, log))
        return fail(log, isUnopened ? "This file could not be opened, and is not replaced. NewZip begins a new one in "
                                      "its place."
                                    : "The archive was closed, and is not replaced. NewZip begins a new one in its "
                                      "place.");
    if (!ensureFileUtf8(path, log)) return fail(log, "Error in auto-creating directories to target zip path.");
    FileReplacement file;
    if (!file.begin(path, log)) return fail(log, "Failed to create output file.");
    HandleOutput out(file.handle());
    // The commit runs after a complete write. On failure it is not reached, and the replacement
    // does not take the place of the old file.
    return writeZipWithEvents(out, path, io, log) &&
           (file.commit(log) || fail(log, "Unable to replace the existing zip with the new zip."));
}

// Appends to what the buffer already holds. On failure it is cut back to its former size, so the
// caller sees no partial archive.
bool ZipArchive::writeZipToMemory(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    const size_t before = out.getSize();
    OutputDataBuffer output(out);
    if (writeZipWithEvents(output, {}, io, log)) return true;
    out.setDataSize(before);
    return false;
}

// The end event comes after a failed write as well, so that a program can pair it with the begin
// event.
bool ZipArchive::writeZipWithEvents(_qvOutput& out, TextView target, const _qvIoParams& io, LogBase& log) {
    ProgressMonitor* monitor = io.monitor();
    if (monitor) {
        monitor->getProgressEvent().WriteZipBegin();
        monitor->progressInfo("writeZipBegin", "writeZipBegin");
    }
    const bool ok = writeZipToOutput(out, target, io, log);
    if (monitor) {
        monitor->getProgressEvent().WriteZipEnd();
        monitor->progressInfo("writeZipEnd", "writeZipEnd");
    }
    return ok;
}

// Writes the file, then reads it back and opens it again, so that the entries now refer to the new
// archive. The lock spans all of this, and a failure to reopen makes the result false though the
// file is written.
bool ZipArchive::writeZip(const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*m_system);
    if (!writeZipToFile(io, log)) return false;
    const XString path = m_system->settings.read([](auto& settings) { return settings.fileName; });
    const auto data = std::make_shared<MemoryData>();
    return data->setDataFromFileUtf8(path, log) && openFromMemData(data, Opening::again, io, log);
}

// Adds this object's entries to an archive on disk without rewriting the old data. New entries
// start where the old central directory was, and a merged directory follows them. Before anything
// is written, the bytes from the old directory to the end of the file are copied into memory.
bool ZipArchive::quickAppend(TextView path, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "quickAppend");
    log.LogData("exitingZipPath", path);
    CritSecExitor lock(*m_system);

    // What stands behind the old entries is written over, and comes back if anything fails.
    ZipDirectory old;
    DataBuffer tail;
    {
        // Lives in a scope of its own, so that this reading object is gone before the file is
        // opened for writing. The tail and the parsed directory are what remains.
        MemoryData archive;
        if (!archive.setDataFromFileUtf8(path, log) || !old.findEnd(archive, log)) return false;
        const uint64_t size = archive.getSize64();
        // Positions are wrong where something stands in front of the archive: entries would be written over.
        const uint64_t end = old.zip64EndPosition ? old.zip64EndPosition : old.endPosition;
        // The directory must reach exactly to the end records. With position 700, size 200 and the
        // records at 900 it passes; at 950 the 50 unexplained bytes make it fail.
        if (old.shift || old.position > end || old.size != end - old.position)
            return fail(log, "The central directory is not where the archive says.");
        const uint8_t* bytes = archive.getMemData64(old.position, size_t(size - old.position), log);
        if (!bytes) return false;
        tail.append(bytes, size_t(size - old.position));
    }
    QuarvelHandle file;
    int reason;
    if (!FileSys::openForReadWriteInto(file, path, reason, log)) return false;
    HandleOutput out(file);
    ZipWriting writing(*m_system, out);
    writing.target = path;
    // Each step needs the one before it. The old records are the first old.size bytes of the tail,
    // as it was copied from old.position on. Truncating last removes whatever of the old file
    // still reaches beyond the new end.
    if (!out.seekAbsolute(int64_t(old.position), log) || !writeEntries(writing, io, log) ||
        !writeCentralDir(writing, old, std::as_const(tail).bytes().first(size_t(old.size)), old.comment.text(), io,
                         log) ||
        !file.truncateAt(out.getPosition(), log)) {
        // If nothing was written, as when the checks in writeEntries fail, the file is left alone.
        // A failed output counts as touched, since part of a write may have reached the disk.
        const bool wasTouched = out.getBytesWritten() > 0 || out.hasFailed();
        if (wasTouched && (!file.setFilePointerAbsolute(int64_t(old.position), log) ||
                           !file.writeBytes(std::as_const(tail).getData(), tail.getSize(), log) ||
                           !file.truncateAt(int64_t(old.position + tail.getSize()), log)))
            log.LogError("The archive could not be put back as it was.");
        return false;
    }
    return file.closeHandle() || fail(log, "Output error.");
}

}  // namespace quarvel
