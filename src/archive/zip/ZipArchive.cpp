/*
 * Loads an archive from a file or from memory, turns its directory into entries of m_system, and
 * answers searches by name, pattern and password. Both ways of opening end in openFromMemData,
 * which collects all entries before it touches those that are there. Its Opening argument decides
 * whether old entries go and which settings survive. Methods that work on entries hold the lock of
 * m_system meanwhile.
 */
#include "archive/zip/ZipArchive.h"

#include "archive/zip/ZipDirectory.h"
#include "archive/zip/ZipEntryMapped.h"

// Opening archives, and finding what they hold.

namespace quarvel {

void ZipArchive::resetArchive() {
    CritSecExitor lock(*m_system);
    m_system->clearZipSystem();
    m_openedAsZip64 = false;
    m_unopenedPath.clear();
    m_system->settings.change([](ZipSettings& settings) { settings.beginArchive(); });
}

void ZipArchive::closeArchive() {
    CritSecExitor lock(*m_system);
    // resetArchive clears this path, so it is saved here and put back afterwards; otherwise
    // closing would lift the protection of a file that couldn't be opened.
    const XString unopened = m_unopenedPath;
    resetArchive();
    m_unopenedPath = unopened;
    m_system->settings.change([](ZipSettings& settings) { settings.isClosed = true; });
}

void ZipArchive::newZip(TextView path) {
    resetArchive();
    m_system->settings.change([&](auto& settings) { settings.fileName.setFromUtf8(path); });
}

bool ZipArchive::openZip(TextView path, bool keepEntries, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "openZip");
    log.LogData("zipPath", path);
    if (!keepEntries) newZip(path);
    // Cleared before loading, so a file that can't be loaded at all doesn't count as one with
    // format errors.
    m_hasFormatErrors = false;
    const auto data = std::make_shared<MemoryData>();
    if (data->setDataFromFileUtf8(path, log) &&
        openFromMemData(data, keepEntries ? Opening::added : Opening::anew, io, log))
        return true;
    // newZip has already made this path the archive's name, so a later write would go there. With
    // keepEntries the name wasn't changed, and nothing is remembered.
    if (!keepEntries) m_unopenedPath.setFromUtf8(path);
    return false;
}

bool ZipArchive::openZipFromMemory(std::span<const uint8_t> bytes, const _qvIoParams& io, LogBase& log) {
    m_hasFormatErrors = false;
    if (bytes.empty()) return fail(log, "Data length must be > 0");
    DataBuffer copy(bytes);
    const auto data = std::make_shared<MemoryData>();
    data->takeData(copy);
    // Comes behind the check for empty input, which therefore leaves the present archive as it is.
    resetArchive();
    return openFromMemData(data, Opening::anew, io, log);
}

bool ZipArchive::openFromMemData(const std::shared_ptr<MemoryData>& data, Opening opening, const _qvIoParams& io,
                                 LogBase& log) {
    LogContextExitor context(log, "openFromMemData");
    CritSecExitor lock(*m_system);
    ZipDirectory directory;
    // Assumed until the directory has been read, so that both early returns leave it set.
    m_hasFormatErrors = true;
    if (!directory.findEnd(*data, log)) return fail(log, "Failed to get central dir locations.");

    // All entries or none
    std::vector<std::unique_ptr<ZipEntryMapped>> entries;
    if (!directory.readEntries(*data, io, log, [&](const ZipHeader& header, std::span<const uint8_t> texts) {
            entries.push_back(std::make_unique<ZipEntryMapped>(*m_system, data, header, texts));
        }))
        return false;
    ZipEntryMapped::refuseOverlapping(entries);
    m_hasFormatErrors = false;
    // The old entries go only after the new ones have been read, so a reopening that fails keeps
    // them. For anew the callers have reset the archive already, and added wants them kept.
    if (opening == Opening::again) m_system->clearZipSystem();
    for (auto& entry : entries) m_system->appendEntry(std::move(entry));

    if (opening != Opening::added) m_openedAsZip64 = directory.isZip64();
    // What is known of an archive that was written stays, but its password may have encrypted it.
    const bool keepsEncryption = opening != Opening::anew && m_system->settings.read([&](auto& settings) {
        // A chosen encryption survives both added and again, one that is merely set only again.
        // Entries added from a file without such a choice therefore lead to a new detection.
        return settings.encryptionIsChosen || (opening == Opening::again && settings.encryption);
    });
    if (!keepsEncryption) m_system->detectEncryption(log);
    // The rest is for a newly opened archive; after added and again the comment, the use of the
    // password and the choice of encryption stay as they were.
    if (opening != Opening::anew) return true;
    m_system->settings.change([&](ZipSettings& settings) {
        settings.encryptionIsChosen = false;
        settings.isOpened = true;
        if (settings.passwordUse == ZipSettings::PasswordUse::both)
            settings.passwordUse = ZipSettings::PasswordUse::onlyReading;
        if (!directory.comment.isEmpty())
            settings.comment.setFromUtf8(zipTextToUtf8(directory.comment.text(), false, settings.oemCodePage));
    });
    return true;
}

uint32_t ZipArchive::findEntryByName(TextView name, LogBase& log) const {
    CritSecExitor lock(*m_system);
    const ZipEntryBase* entry = m_system->findEntryByName(name);
    if (entry) return entry->id();
    log.LogData("filename", name);
    log.LogError("File not found in zip archive");
    return 0;
}

uint32_t ZipArchive::findMatchingEntry(TextView pattern, uint32_t behind, LogBase& log) const {
    CritSecExitor lock(*m_system);
    XString wanted(pattern);
    wanted.replaceChar('\\', '/');
    // Passing the last id found as behind continues the search: where entries 3 and 7 match, 0
    // gives 3, 3 gives 7, and 7 gives 0.
    for (const ZipEntryBase* entry = m_system->getNextEntry(behind); entry; entry = m_system->getNextEntry(entry->id()))
        if (entry->getFileName().matchesWildcard(wanted, false)) return entry->id();
    log.LogDataX("pattern", wanted);
    log.LogError("Matching file not found in zip archive.");
    return 0;
}

bool ZipArchive::verifyPassword(LogBase& log) const {
    CritSecExitor lock(*m_system);
    for (int i = 0; ZipEntryBase* entry = m_system->entryAt(i); ++i) {
        const auto isValid = entry->verifyEntryPassword(log);
        // An entry without a verdict is passed over, and the first verdict stands for the whole
        // archive; later entries aren't tried. Without any verdict the result is true.
        if (!isValid) continue;
        log.LogInfo(*isValid ? "Password is valid" : "Password is NOT valid.");
        return *isValid;
    }
    return true;
}

}  // namespace quarvel
