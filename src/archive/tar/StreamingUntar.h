#pragma once

#include "archive/tar/TarEntryReader.h"
#include "archive/tar/TarUnpacker.h"
#include "core/DataBuffer.h"
#include "io/Output.h"

namespace quarvel {

// Unpacks the tar archive that is written into it, in pieces of any size: what a decompressor gives, say.
//
//     StreamingUntar untar(settings);
//     return untar.finishAfter(decompress(source, untar, io, log), log);
class StreamingUntar final : public _qvOutput {
public:
    explicit StreamingUntar(const UntarSettings& settings);
    ~StreamingUntar() override;

    // Fails as soon as something is wrong. What comes behind the end of the archive is passed over.
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    // For data that don't tell when they were cut off: files may be missing then, unless the archive's end came.
    void demandEnd() { m_needsEnd = true; }
    // Whether the archive came whole. Takes whether all could be written that was to come.
    [[nodiscard]] bool finishAfter(bool written, LogBase& log);
    // With capturesListing
    const StringBuffer& listing() const { return m_listing; }

private:
    bool write(std::span<const uint8_t> bytes, const _qvIoParams& io, LogBase& log);
    bool nextHeader(std::span<const uint8_t, TarHeader::blockSize> raw, LogBase& log);
    bool beginEntry(LogBase& log);
    bool endEntry(LogBase& log);

    const UntarSettings m_settings;
    TarUnpacker m_unpacker;
    TarEntryReader m_reader;
    DataBuffer m_header;  // as much as has come of it
    DataBuffer m_text;    // what a header has for the entry behind it
    std::unique_ptr<OutputFile> m_file;
    uint64_t m_left = 0;  // of the entry's data
    uint32_t m_fill = 0;  // what then fills up the last block
    bool m_finished = false, m_needsEnd = false;
    StringBuffer m_listing;
};

}  // namespace quarvel
