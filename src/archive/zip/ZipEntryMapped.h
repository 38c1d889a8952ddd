#pragma once

#include <algorithm>

#include "archive/zip/ZipEntryBase.h"
#include "archive/zip/ZipFormat.h"
#include "io/MemoryData.h"

namespace quarvel {

class PwdProtect;
class WinZipAes;
class ZipDataSource;

// An entry of an archive that was opened. Its data stay where they are until somebody wants them.
class ZipEntryMapped final : public ZipEntryBase {
public:
    // The texts are what follows the header: name, extra fields and comment.
    ZipEntryMapped(ZipSystem& archive, std::shared_ptr<MemoryData> source, const ZipHeader& header,
                   std::span<const uint8_t> texts);

    // Entries that share data are refused: a small archive of them could unpack to any size.
    static void refuseOverlapping(const std::vector<std::unique_ptr<ZipEntryMapped>>& entries);

    StringBuffer getFileNameHex() const override;
    StringBuffer getComment() const override;
    uint32_t getCrc32() const override { return m_header.crc; }
    uint64_t getCompressedSize() const override { return m_header.compressedSize; }
    uint64_t storedSize() const override { return std::min(m_header.compressedSize, m_source->getSize64()); }
    uint64_t getUncompressedSize() const override { return m_header.uncompressedSize; }
    int getCompressionLevel() const override { return m_compressionMethod == zip::stored ? 0 : 6; }
    void setCompressionLevel(int) override {}
    void setCompressionMethod(int) override {}
    uint32_t getFileAttributes() const override { return m_header.externalAttributes & 0xFF; }
    std::optional<uint32_t> getPermissions() const override { return m_header.permissions(isDirectory()); }
    bool isText() const override { return textFlag.value_or(m_header.internalAttributes & 1); }
    bool isDirectory() const override;
    bool isAesEncrypted() const override { return m_header.method == zip::aesEncrypted; }
    int getEncryptionKeyLen() const override { return isAesEncrypted() ? m_aesKeyBits : 0; }
    bool isZipCryptoEncrypted() const override {
        return !isAesEncrypted() && (m_header.flags & (zip::encrypted | zip::strongEncryption)) == zip::encrypted;
    }
    QuarvelSysTime getSourceLastModified() const override;
    void setLastModified(const QuarvelSysTime& time) override;

    bool readCompressedData(DataBuffer& out, LogBase& log) const override;
    [[nodiscard]] bool inflateToOutput(_qvOutput& out, const _qvIoParams& io, LogBase& log) override;
    std::optional<bool> verifyEntryPassword(LogBase& log) override;
    [[nodiscard]] Written writeLfhAndData(ZipWriting& writing, const _qvIoParams& io, LogBase& log) override;
    [[nodiscard]] bool copyEntryData(SimpleArchive& archive, const _qvIoParams& io, LogBase& log) override;

    size_t getHeapSize() const override {
        return sizeof *this + m_texts.size() + (m_source->isInMemory() ? size_t(storedSize()) : 0);
    }

private:
    std::unique_ptr<ZipEntryBase> makeTwin() const override;
    std::string plainName() const override;
    std::string_view storedName() const { return std::string_view(m_texts).substr(0, m_header.nameSize); }
    std::span<const uint8_t> storedExtra() const;
    std::string_view storedComment() const {
        return std::string_view(m_texts).substr(m_header.nameSize + m_header.extraSize);
    }

    // At least as far do header and data reach in the archive.
    uint64_t dataEnd() const;
    // The header before the data, and where these begin.
    bool readLocalHeader(ZipHeader& local, uint64_t& dataOffset, LogBase& log) const;
    // Leave the source behind what precedes encrypted data. False also for a wrong password.
    bool beginAes(ZipDataSource& source, WinZipAes& cipher, bool& wrongPassword, LogBase& log) const;
    bool beginTraditional(ZipDataSource& source, PwdProtect& cipher, bool& wrongPassword, LogBase& log) const;
    bool unpack(ZipDataSource& source, _qvOutput& out, const _qvIoParams& io, LogBase& log) const;
    // Where the sizes follow the data, the traditional encryption tells wrong passwords by the entry's time.
    bool isCheckedByTime() const { return isZipCryptoEncrypted() && m_header.flags & zip::sizesFollow; }

    const std::shared_ptr<MemoryData> m_source;
    const ZipHeader m_header;
    const std::string m_texts;
    int m_aesKeyBits = 128;
    bool m_overlaps = false;
};

}  // namespace quarvel
