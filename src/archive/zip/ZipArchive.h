#pragma once

#include <atomic>
#include <span>

#include "archive/zip/ZipSystem.h"

namespace quarvel {

class MemoryData;

// A zip archive that is built, opened, changed, written and extracted: the engine behind Zip and BasicZip, which knows
// no class. Its settings are in system().settings; entries go by their ids, of which 0 is none.
//
// Each operation holds the archive's lock. The monitor of its io hears the events, and gets a total where there is one.
class ZipArchive {
public:
    ZipArchive() : m_system(makeRef<ZipSystem>()) {}

    ZipSystem& system() const { return *m_system; }

    // An empty archive, whose settings stay. Nothing is written.
    void resetArchive();
    // The same, and until there is a new archive or another name, the file is not written again.
    void closeArchive();
    void newZip(TextView path);

    // With keepEntries the file's entries come behind those that are there, and the archive keeps its name.
    [[nodiscard]] bool openZip(TextView path, bool keepEntries, const _qvIoParams& io, LogBase& log);
    // Copies the bytes.
    [[nodiscard]] bool openZipFromMemory(std::span<const uint8_t> bytes, const _qvIoParams& io, LogBase& log);

    uint32_t findEntryByName(TextView name, LogBase& log) const;
    // '*' stands for any run of characters; case doesn't matter. Begins behind an entry, or at the first.
    uint32_t findMatchingEntry(TextView pattern, uint32_t behind, LogBase& log) const;
    // Whether the last opening found no sound archive
    bool hasFormatErrors() const { return m_hasFormatErrors; }
    // False when the first encrypted entry doesn't open with the archive's password.
    bool verifyPassword(LogBase& log) const;

    // Adding; data are copied.
    uint32_t appendDataEntry(TextView name, std::span<const uint8_t> bytes, LogBase& log);
    uint32_t appendCompressedEntry(TextView name, std::span<const uint8_t> deflated, LogBase& log);
    uint32_t appendNewDir(TextView name);
    struct FileChoice {
        bool recurse = false;
        bool saveExtraPath = false;
        bool archiveOnly = false;
        bool includeHidden = true;
        bool includeSystem = true;
    };
    [[nodiscard]] bool appendFileEx(const XString& spec, const FileChoice& choice, int& count, const _qvIoParams& io,
                                    LogBase& log);
    [[nodiscard]] bool appendOneFileOrDir(const XString& path, bool saveExtraPath, const _qvIoParams& io, LogBase& log);

    // Writing. The file is that of the archive's name, and an old one stays whole until the new one is complete.
    [[nodiscard]] bool writeZipToFile(const _qvIoParams& io, LogBase& log);
    // The same, and then the archive is what was written.
    [[nodiscard]] bool writeZip(const _qvIoParams& io, LogBase& log);
    // Appends.
    [[nodiscard]] bool writeZipToMemory(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // Adds the entries to a zip file without touching those that it has.
    [[nodiscard]] bool quickAppend(TextView path, const _qvIoParams& io, LogBase& log);

    // Extracting
    struct Selection {
        std::optional<XString> pattern = {};
        bool onlyNewer = false;
        bool ignoreZipDirs = false;
        bool needsAll = false;  // fails where a file can't be created, also where that is to stop nothing
    };
    [[nodiscard]] bool unzipFromBaseDir(const XString& baseDir, const Selection& selection, int& count,
                                        const _qvIoParams& io, LogBase& log);

private:
    enum class Opening { anew, added, again };
    [[nodiscard]] bool openFromMemData(const std::shared_ptr<MemoryData>& data, Opening opening, const _qvIoParams& io,
                                       LogBase& log);
    bool writeEntries(ZipWriting& writing, const _qvIoParams& io, LogBase& log);
    bool writeZipToOutput(_qvOutput& out, TextView target, const _qvIoParams& io, LogBase& log);
    bool writeZipWithEvents(_qvOutput& out, TextView target, const _qvIoParams& io, LogBase& log);

    Ref<ZipSystem> m_system;
    bool m_openedAsZip64 = false;
    XString m_unopenedPath;  // where the last opening failed; what is there isn't replaced
    std::atomic<bool> m_hasFormatErrors{false};
};

}  // namespace quarvel
