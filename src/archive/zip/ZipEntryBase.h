#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>

#include "core/DataBuffer.h"
#include "io/IoParams.h"
#include "io/SysTime.h"

namespace quarvel {

class SimpleArchive;
class ZipSystem;
class _qvOutput;
struct ZipWriting;

// One extraction: where to, and what the entries tell of it.
struct ZipExtraction {
    XString baseDir;
    bool discardPaths = false;
    bool clearReadOnly = false;
    int numUnzipped = 0;               // files that were written
    bool isIncomplete = false;         // some could not be created, which is no failure for those who count
    std::set<std::string> failedDirs;  // each is logged once
};

// One entry of an archive: a file or directory of an archive that was opened, or one to be added.
class ZipEntryBase {
public:
    // As programs see them.
    enum Type { mapped = 0, file = 1, data = 2, newDirectory = 4 };

    virtual ~ZipEntryBase() = default;
    ZipEntryBase(const ZipEntryBase&) = delete;
    ZipEntryBase& operator=(const ZipEntryBase&) = delete;

    Type type() const { return m_type; }
    uint32_t id() const { return m_id; }

    // Names have '/' between their parts.
    StringBuffer getFileName() const { return sanitizedName(plainName()); }
    static StringBuffer sanitizedName(TextView name);  // without characters that Windows has a meaning for
    void setFileName(TextView name);
    virtual StringBuffer getFileNameHex() const;  // the bytes as they are stored
    virtual StringBuffer getComment() const { return m_comment.value_or(StringBuffer()); }
    void setComment(TextView comment) { m_comment = StringBuffer(comment); }

    virtual uint32_t getCrc32() const { return 0; }
    virtual uint64_t getCompressedSize() const { return getUncompressedSize(); }
    // The same, but never more than the archive has, whatever a stranger claims
    virtual uint64_t storedSize() const { return getCompressedSize(); }
    virtual uint64_t getUncompressedSize() const = 0;
    virtual int getCompressionLevel() const { return m_compressionLevel; }
    virtual void setCompressionLevel(int level) { m_compressionLevel = level; }
    virtual int getCompressionMethod() const { return m_compressionMethod; }
    virtual void setCompressionMethod(int method) { m_compressionMethod = method; }
    virtual uint32_t getFileAttributes() const = 0;                        // platform::Attribute bits
    virtual std::optional<uint32_t> getPermissions() const { return {}; }  // none: those of new files
    virtual bool isDirectory() const { return false; }
    virtual bool isAesEncrypted() const { return false; }
    virtual int getEncryptionKeyLen() const { return 0; }
    virtual bool isZipCryptoEncrypted() const { return false; }

    // In local time, to two seconds, as archives have it.
    virtual QuarvelSysTime getSourceLastModified() const;
    QuarvelSysTime getLastModified() const;
    virtual void setLastModified(const QuarvelSysTime& time);
    // Unset, a new entry has the archive's, and one that was opened keeps its own.
    std::optional<bool> textFlag;
    virtual bool isText() const { return textFlag.value_or(false); }

    // The content of data that were added; else null.
    virtual DataBuffer* getDataBuffer() { return nullptr; }
    // The content as it is stored, still encrypted; only what was opened has one.
    virtual bool readCompressedData(DataBuffer& out, LogBase& log) const;

    // The entry once more, for those who unpack it while others use or change the archive, which must stay alive.
    std::unique_ptr<ZipEntryBase> copyForReading() const;
    // The memory that it takes
    virtual size_t getHeapSize() const = 0;

    // The content, decrypted and unpacked. It fails where length or check value are not the entry's.
    [[nodiscard]] virtual bool inflateToOutput(_qvOutput& out, const _qvIoParams& io, LogBase& log) = 0;
    // The file or directory, which never lands outside the base directory. What fails leaves no file.
    [[nodiscard]] bool inflateToFile(ZipExtraction& to, const _qvIoParams& io, LogBase& log);
    // Where that is. False for a name that leads out of the base directory.
    [[nodiscard]] bool buildOutputPath(const XString& baseDir, bool discardPaths, XString& out) const;
    bool targetFileExists(const XString& baseDir, bool discardPaths, LogBase& log) const;
    // True also where there is no file, and for all that was not opened.
    bool isNewerThanFile(const XString& baseDir, bool discardPaths) const;

    // Whether the archive's password opens the entry. None: it needs no password, or can't tell.
    virtual std::optional<bool> verifyEntryPassword(LogBase&) { return std::nullopt; }

    enum class Written { yes, fileNotFound, accessDenied, failed };
    // Whether the entry is this file only because a whole folder was added
    virtual bool isListedFile(TextView) const { return false; }
    // Writes local header and data, and appends the entry's record to the central directory that is to follow.
    // Directories are written as well: who discards paths passes them over.
    [[nodiscard]] virtual Written writeLfhAndData(ZipWriting& writing, const _qvIoParams& io, LogBase& log) = 0;
    // Adds the entry to what a self-extracting program carries.
    [[nodiscard]] virtual bool copyEntryData(SimpleArchive& archive, const _qvIoParams& io, LogBase& log) = 0;

protected:
    ZipEntryBase(ZipSystem& archive, Type type);
    static std::string withSlashes(TextView name);

    struct DosTime {
        uint16_t date, time;
    };
    virtual std::unique_ptr<ZipEntryBase> makeTwin() const = 0;            // without what takeStateOf takes
    virtual std::string plainName() const { return m_name.value_or(""); }  // as it is, with '/'
    // Whether a path is where the content comes from.
    virtual bool isSourceFile(const XString&) const { return false; }

    ZipSystem& m_archive;
    const Type m_type;
    std::optional<std::string> m_name;  // none: as it is stored
    std::optional<StringBuffer> m_comment;
    std::optional<DosTime> m_lastModified;
    int m_compressionLevel = 6;
    int m_compressionMethod = 8;

private:
    friend class ZipSystem;
    void takeStateOf(const ZipEntryBase& other);
    bool makeDirectory(const XString& path, std::optional<uint32_t> permissions, ZipExtraction& to, LogBase& log) const;
    bool failToCreate(const XString& path, int reason, ZipExtraction& to, const _qvIoParams& io, LogBase& log) const;

    uint32_t m_id = 0;
};

}  // namespace quarvel
