#include "archive/tar/StreamingUntar.h"

#include <algorithm>

#include "io/EnsureDir.h"
#include "io/OutputFile.h"

namespace quarvel {

StreamingUntar::StreamingUntar(const UntarSettings& settings) : m_settings(settings), m_unpacker(settings) {
    if (settings.capturesListing) TarUnpacker::beginListing(m_listing);
}

StreamingUntar::~StreamingUntar() = default;

bool StreamingUntar::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (hasFailed()) return false;
    if (write({static_cast<const uint8_t*>(bytes), count}, io, log)) return true;
    m_failed = true;
    m_file.reset();
    return fail(log, "Streaming untar failed.");
}

bool StreamingUntar::write(std::span<const uint8_t> bytes, const _qvIoParams& io, LogBase& log) {
    const auto take = [&](uint64_t most) {
        const auto taken = bytes.first(size_t(std::min<uint64_t>(most, bytes.size())));
        bytes = bytes.subspan(taken.size());
        return taken;
    };
    while (!bytes.empty() && !m_finished) {
        if (m_left > 0) {
            const auto data = take(m_left);
            m_left -= data.size();
            if (m_reader.wantsText())
                m_text.append(data);
            else if (m_file && !m_file->writeBytes(data.data(), data.size(), io, log))
                return fail(log, "Failed to write tar data to output.");
            if (m_left == 0 && !endEntry(log)) return false;
        } else if (m_fill > 0) {
            m_fill -= uint32_t(take(m_fill).size());
        } else {
            m_header.append(take(TarHeader::blockSize - m_header.getSize()));
            if (m_header.getSize() < TarHeader::blockSize) break;
            if (!nextHeader(m_header.bytes().first<TarHeader::blockSize>(), log)) return false;
            m_header.clear();
        }
    }
    return true;
}

bool StreamingUntar::nextHeader(std::span<const uint8_t, TarHeader::blockSize> raw, LogBase& log) {
    bool isEnd;
    if (!m_reader.parseHeader(raw, isEnd, log)) {
        TarHeader::logRawHeader(raw, log);
        return fail(log, "Failed to parse tar header");
    }
    if (isEnd) {
        m_finished = true;
        return true;
    }
    m_left = uint64_t(m_reader.entry().dataSize());
    m_fill = TarHeader::fill(int64_t(m_left));
    if (m_reader.hasEntry() && !beginEntry(log)) return false;
    return m_left > 0 || endEntry(log);
}

bool StreamingUntar::beginEntry(LogBase& log) {
    const TarHeader& entry = m_reader.entry();
    if (m_settings.capturesListing) entry.appendXmlEntry(m_listing, m_settings.charset);
    const TarUnpacker::Place place = m_unpacker.place(entry);
    if (m_settings.logsEntries) log.LogDataX("entry", place.entryPath);
    if (m_settings.suppressesOutput || place.isExcluded) {
        if (log.isVerbose()) log.LogDataX(entry.isDirectory() ? "skippingDir" : "skippingFile", place.entryPath);
        return true;
    }
    if (log.isVerbose()) log.LogDataX(entry.isDirectory() ? "creatingDir" : "creatingFile", place.outputPath);
    if (entry.isDirectory())
        return m_unpacker.makeDirectory(place, entry, log) || fail(log, "Failed to ensure untar directory.");
    if (TarUnpacker::isLink(entry)) {
        m_unpacker.addLink(place, entry);
        return true;
    }
    if (!ensureFileUtf8(place.outputPath, log))
        return fail(log, "Failed to ensure ability to create output file for untar.");
    m_file = m_unpacker.createFile(place, entry, log);
    return m_file || fail(log, "Failed to create output file for untar.");
}

bool StreamingUntar::endEntry(LogBase& log) {
    if (m_reader.wantsText()) {
        const bool taken = m_reader.takeText(m_text, log);
        m_text.clear();
        return taken || fail(log, "Failed to parse PAX extended header.");
    }
    if (!m_file) return true;
    const auto file = std::move(m_file);
    return TarUnpacker::finishFile(*file, m_reader.entry(), log);
}

bool StreamingUntar::finishAfter(bool written, LogBase& log) {
    LogContextExitor context(log, "FinishStreamingUntar");
    const bool isWhole = m_left == 0;
    m_file.reset();
    if (m_settings.capturesListing) TarUnpacker::endListing(m_listing);
    if (!written || hasFailed()) return false;
    if (!isWhole) return fail(log, "Unexpected end of archive file.");
    if (!m_finished && (m_needsEnd || !m_header.isEmpty())) return fail(log, "Improperly terminated TAR archive.");
    return m_unpacker.makeLinks(log);
}

}  // namespace quarvel
