/*
 * Unpacks the chosen entries of an archive into a directory in two passes. The first decides about
 * every entry, gathers the chosen ones and adds up their sizes, so that the progress total is set
 * before anything is written; the second inflates them and reports each success. unzipFromBaseDir
 * must fill in the target directory beforehand, because the first pass already compares entries
 * with the files there. It also holds the walk over the archive while both passes use the gathered
 * entry pointers.
 */
#include "archive/zip/ZipArchive.h"

// Extracting archives.

namespace quarvel {

namespace {

// Goes over the entries, and tells the program of them.
class Extraction {
public:
    // Archive, selection, target, monitor and log are kept by reference or pointer, so they have
    // to outlive this object. The settings are a copy, so a change to them during the run does not
    // alter the choice.
    Extraction(ZipSystem& archive, const ZipArchive::Selection& selection, ZipExtraction& to, ProgressMonitor* monitor,
               LogBase& log)
        : m_archive(archive),
          m_selection(selection),
          m_settings(archive.settings.snapshot()),
          m_to(to),
          m_monitor(monitor),
          m_log(log) {}

    // Finds out what is to be done, so that the total is known.
    bool choose() {
        uint64_t total = 0;
        for (int i = 0; ZipEntryBase* entry = m_archive.entryAt(i); ++i) {
            // Asked at entries 0, 50, 100 and so on, which keeps the check cheap in long archives.
            if (i % 50 == 0 && m_monitor && m_monitor->abortCheck(m_log))
                return fail(m_log, "Unzip aborted by application");
            if (!isChosen(*entry)) continue;
            m_chosen.push_back(entry);
            // Directories have no content to inflate and add nothing to the total.
            if (!entry->isDirectory()) total += entry->getUncompressedSize();
        }
        m_log.LogDataInt64("totalSizeToUnzip", int64_t(total));
        if (m_monitor) m_monitor->progressReset(int64_t(total));
        return true;
    }

    // A failed entry does not end the loop: the rest are still unpacked and the result is false. A
    // stop by the program is no failure by itself: stopped after 3 of 10 good entries, this
    // returns true and the count says 3. An abort during choose(), in contrast, fails.
    bool run() {
        bool ok = true;
        for (ZipEntryBase* entry : m_chosen) {
            if (!entry->inflateToFile(m_to, m_monitor, m_log))
                ok = false;
            else if (!tellUnzipped(*entry))
                return ok;
            if (m_monitor && m_monitor->abortCheck(m_log)) return ok;
        }
        if (m_monitor) m_monitor->consumeRemaining(m_log);
        return ok;
    }

private:
    bool isChosen(const ZipEntryBase& entry) {
        const bool isDirectory = entry.isDirectory();
        // The tests against the disk report what they leave out through leaveOut. A name that does
        // not match is dropped silently, and the program is asked last, about entries that passed
        // everything else.
        if (m_selection.onlyNewer && !isDirectory && !entry.isNewerThanFile(m_to.baseDir, m_to.discardPaths))
            return leaveOut(entry, "excludeNotNewer");
        if (!m_settings.overwriteExisting && entry.targetFileExists(m_to.baseDir, m_to.discardPaths, m_log))
            return leaveOut(entry, "excludeNoOverwrite");
        const StringBuffer name = entry.getFileName();
        if (!matches(name)) return false;
        bool skip = false;
        if (m_monitor)
            m_monitor->getProgressEvent().UnzippingFile(name.getString(), entry.getCompressedSize(),
                                                        entry.getUncompressedSize(), isDirectory, skip);
        return !skip;
    }

    bool matches(const StringBuffer& name) const {
        if (!m_selection.pattern) return true;
        const XString& pattern = *m_selection.pattern;
        // Without a '*' the pattern is a plain name: "a?.txt" then matches just an entry of that
        // very name.
        if (pattern.view().find('*') != std::string_view::npos)
            return name.matchesWildcard(pattern, m_settings.caseSensitive);
        return m_settings.caseSensitive ? name.equals(pattern) : pattern.equalsIgnoreCaseUtf8(name);
    }

    bool leaveOut(const ZipEntryBase& entry, const char* reason) {
        const StringBuffer name = entry.getFileName();
        if (m_log.isVerbose()) m_log.LogDataSb(reason, name);
        if (!m_monitor) return false;
        m_monitor->getProgressEvent().SkippedForUnzip(name.getString(), entry.getCompressedSize(),
                                                      entry.getUncompressedSize(), entry.isDirectory());
        m_monitor->progressInfo("skippedForUnzip", name.getString());
        return false;
    }

    // False where the program wants no more.
    bool tellUnzipped(const ZipEntryBase& entry) {
        if (!m_monitor) return true;
        const StringBuffer name = entry.getFileName();
        bool abort = false;
        m_monitor->getProgressEvent().FileUnzipped(name.getString(), entry.getCompressedSize(),
                                                   entry.getUncompressedSize(), entry.isDirectory(), abort);
        if (!abort) m_monitor->progressInfo("fileUnzipped", name.getString());
        return !abort;
    }

    ZipSystem& m_archive;
    const ZipArchive::Selection& m_selection;
    const ZipSettings m_settings;
    ZipExtraction& m_to;
    ProgressMonitor* m_monitor;
    LogBase& m_log;
    std::vector<ZipEntryBase*> m_chosen;
};

}  // namespace

bool ZipArchive::unzipFromBaseDir(const XString& baseDir, const Selection& selection, int& count, const _qvIoParams& io,
                                  LogBase& log) {
    LogContextExitor context(log, "unzipFromBaseDir");
    ZipSystem::Walk walk(*m_system);
    ZipExtraction to;
    to.baseDir = baseDir;
    to.baseDir.trim2();
    // Has to be settled before choose(), which builds target paths from it.
    if (to.baseDir.isEmpty()) to.baseDir = ".";
    to.discardPaths = selection.ignoreZipDirs;
    to.clearReadOnly = m_system->settings.read([](auto& settings) { return settings.clearReadOnlyAttr; });
    Extraction extraction(*m_system, selection, to, io.monitor(), log);
    const bool ok = extraction.choose() && extraction.run();
    count = to.numUnzipped;
    // Some files that could not be created do not make run() false, but they do set isIncomplete.
    // A caller that needs all of them gets false here even so.
    return ok && !(selection.needsAll && to.isIncomplete);
}

}  // namespace quarvel
