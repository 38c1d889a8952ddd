#pragma once

#include "io/MemoryData.h"
#include "io/Output.h"

namespace quarvel {

// The data of an entry as they are stored in an archive. They pass a cipher, once there is one, and are read only
// forwards: what a decoder leaves is still to come, and the cipher sees each byte once.
class ZipDataSource final : public _qvDataSource {
public:
    ZipDataSource(MemoryData& archive, uint64_t start, uint64_t size)
        : m_archive(archive), m_position(start), m_left(size) {}

    // The cipher must stay.
    void setCipher(_qvTransform& cipher) { m_cipher = &cipher; }

    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool endOfStream() override { return m_left == 0; }

    [[nodiscard]] bool readExactly(std::span<uint8_t> out, LogBase& log);
    [[nodiscard]] bool readToEnd(const _qvIoParams& io, LogBase& log);

private:
    MemoryData& m_archive;
    uint64_t m_position, m_left;
    _qvTransform* m_cipher = nullptr;
};

// Passes an entry's content on, and sees to it that it is what the archive says: no longer, and in the end no shorter
// and with the same CRC-32. What is received counts as progress.
class ZipContentOutput final : public _qvOutput {
public:
    ZipContentOutput(_qvOutput& target, uint64_t size) : m_target(target), m_size(size) { progressByCount = true; }

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    [[nodiscard]] bool isComplete(LogBase& log) const;
    [[nodiscard]] bool isComplete(uint32_t crc, LogBase& log) const;

private:
    _qvOutput& m_target;
    const uint64_t m_size;
    uint64_t m_received = 0;
    uint32_t m_crc = 0;
};

// What is to be packed, with its length and its CRC-32. What is read counts as progress, whoever reads it.
class ZipInputSource final : public _qvDataSource {
public:
    ZipInputSource(_qvDataSource& source, ProgressMonitor* monitor) : m_source(source), m_monitor(monitor) {}

    uint64_t size() const { return m_size; }
    uint32_t crc() const { return m_crc; }
    // Reads everything, and goes back: what comes then is as long, also where the file grows.
    [[nodiscard]] bool computeCrcAhead(uint32_t& crc, LogBase& log);

    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool endOfStream() override { return m_left == 0 || m_source.endOfStream(); }

private:
    _qvDataSource& m_source;
    ProgressMonitor* m_monitor;
    uint64_t m_left = ~uint64_t(0), m_size = 0;
    uint32_t m_crc = 0;
};

// Enciphers what goes into an archive.
class ZipCipherOutput final : public _qvOutput {
public:
    ZipCipherOutput(_qvOutput& target, _qvTransform& cipher) : m_target(target), m_cipher(cipher) {}

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;

private:
    _qvOutput& m_target;
    _qvTransform& m_cipher;
    DataBuffer m_piece;
};

}  // namespace quarvel
