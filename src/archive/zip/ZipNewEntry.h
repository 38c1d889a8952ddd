#pragma once

#include "archive/zip/ZipEntryBase.h"

namespace quarvel {

class _qvDataSource;

// An entry that is to be added. It is packed, and encrypted where the archive is, while it is written.
class ZipNewEntry : public ZipEntryBase {
protected:
    ZipNewEntry(ZipSystem& archive, Type type, TextView name);

    // The size is what the source should have; it decides what is reserved in the header.
    Written writeLocalEntry(_qvDataSource& source, uint64_t size, ZipWriting& writing, const _qvIoParams& io,
                            LogBase& log) const;
};

// Data in memory.
class ZipEntryData final : public ZipNewEntry {
public:
    ZipEntryData(ZipSystem& archive, TextView name, DataBuffer content);
    static std::unique_ptr<ZipEntryData> createFromBytes(ZipSystem& archive, TextView name,
                                                         std::span<const uint8_t> bytes) {
        return std::make_unique<ZipEntryData>(archive, name, DataBuffer(bytes));
    }
    // From a bare deflate stream. Null where it is damaged or cut off.
    static std::unique_ptr<ZipEntryData> createFromDeflated(ZipSystem& archive, TextView name,
                                                            std::span<const uint8_t> deflated, LogBase& log);

    uint64_t getUncompressedSize() const override { return m_content.getSize(); }
    uint32_t getFileAttributes() const override;
    DataBuffer* getDataBuffer() override { return &m_content; }
    size_t getHeapSize() const override { return sizeof *this + m_content.getCapacity(); }
    [[nodiscard]] bool inflateToOutput(_qvOutput& out, const _qvIoParams& io, LogBase& log) override;
    [[nodiscard]] Written writeLfhAndData(ZipWriting& writing, const _qvIoParams& io, LogBase& log) override;
    [[nodiscard]] bool copyEntryData(SimpleArchive& archive, const _qvIoParams& io, LogBase& log) override;

private:
    std::unique_ptr<ZipEntryBase> makeTwin() const override;

    DataBuffer m_content;
};

// A file or directory on disk, whose content is read when the archive is written; or a new directory.
class ZipEntryFile final : public ZipNewEntry {
public:
    // What can't be read now may be there when the archive is written.
    static std::unique_ptr<ZipEntryFile> createFileEntry(ZipSystem& archive, bool isDirectory, const XString& localPath,
                                                         TextView name, LogBase& log);
    void markAsListed() { m_isListed = true; }
    static std::unique_ptr<ZipEntryFile> createDirEntry(ZipSystem& archive, TextView name);

    uint64_t getUncompressedSize() const override { return m_size; }
    uint32_t getFileAttributes() const override { return m_attributes; }
    std::optional<uint32_t> getPermissions() const override;
    bool isDirectory() const override { return m_isDirectory; }
    QuarvelSysTime getSourceLastModified() const override;
    size_t getHeapSize() const override { return sizeof *this + m_localPath.getSizeUtf8(); }
    bool isListedFile(TextView path) const override { return m_isListed && !path.empty() && isSourceFile(path); }
    [[nodiscard]] bool inflateToOutput(_qvOutput& out, const _qvIoParams& io, LogBase& log) override;
    [[nodiscard]] Written writeLfhAndData(ZipWriting& writing, const _qvIoParams& io, LogBase& log) override;
    [[nodiscard]] bool copyEntryData(SimpleArchive& archive, const _qvIoParams& io, LogBase& log) override;

private:
    ZipEntryFile(ZipSystem& archive, Type type, TextView name, bool isDirectory)
        : ZipNewEntry(archive, type, name), m_isDirectory(isDirectory) {}
    std::unique_ptr<ZipEntryBase> makeTwin() const override;
    bool isSourceFile(const XString& path) const override;

    const bool m_isDirectory;
    bool m_isListed = false;  // it was found in a folder, not named by the program
    XString m_localPath;
    uint64_t m_size = 0;
    uint32_t m_attributes = 0;
    DosTime m_time{};
};

}  // namespace quarvel
