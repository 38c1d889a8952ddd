/*
 * Streams between an archive and the packers, which count, limit and check the bytes on their way
 * through. ZipDataSource takes an entry's stored bytes from the archive and decrypts them;
 * ZipContentOutput holds unpacked content against the size and CRC-32 the archive gives.
 * ZipInputSource measures what a new entry really reads, and ZipCipherOutput encrypts what a
 * packer gives. Sizes and checksums are running values, so they are final only when the data have
 * gone through.
 */
#include "archive/zip/ZipStreams.h"

#include <algorithm>

#include "core/Crc32.h"

namespace quarvel {

bool ZipDataSource::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams&,
                                    uint32_t, LogBase& log) {
    count = 0;
    end = endOfStream();
    if (end) return true;
    {
        // getBytesAt gives a pointer and not a copy, so the lock is held until the bytes are in
        // the caller's buffer. They are decrypted there, after the lock is released.
        CritSecExitor lock(m_archive);
        const uint8_t* bytes = m_archive.getBytesAt(m_position, size_t(std::min<uint64_t>(size, m_left)), count, log);
        if (!bytes || count == 0) {
            count = 0;
            log.LogDataInt64("filePosition", int64_t(m_position));
            return fail(log, "The archive ends within the data of the entry.");
        }
        std::copy_n(bytes, count, buffer);
    }
    m_position += count;
    m_left -= count;
    end = endOfStream();
    return !m_cipher || m_cipher->decryptInPlace(buffer, count, log);
}

// A chunk may be shorter than asked, hence the loop. With 12 bytes asked and 10 left, a later
// round gets none and the result is false.
bool ZipDataSource::readExactly(std::span<uint8_t> out, LogBase& log) {
    while (!out.empty()) {
        size_t count;
        bool end;
        if (!readSourceChunk(out.data(), out.size(), count, end, nullptr, 0, log) || count == 0) return false;
        out = out.subspan(count);
    }
    return true;
}

bool ZipDataSource::readToEnd(const _qvIoParams& io, LogBase& log) {
    _qvOutput nowhere;
    uint64_t total;
    return copyToOutput(nowhere, total, io, 0, log);
}

bool ZipContentOutput::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    // Subtracting can't go below zero, because m_received never passes m_size, while a sum could
    // overflow. With 90 of 100 bytes received, 11 more are refused before the target sees them.
    if (count > m_size - m_received) return fail(log, "The entry's data are longer than the archive says.");
    m_received += count;
    m_crc = crc32(m_crc, bytes, count);
    return m_target.writeBytes(bytes, count, io, log);
}

bool ZipContentOutput::isComplete(LogBase& log) const {
    // Too many bytes were refused on arrival, so a difference here means too few.
    return m_received == m_size || fail(log, "The entry's data are shorter than the archive says.");
}

bool ZipContentOutput::isComplete(uint32_t crc, LogBase& log) const {
    return isComplete(log) &&
           (m_crc == crc || fail(log, "The entry's data are damaged: their CRC-32 is not the archive's."));
}

// To be called before the first chunk is read, since the source is rewound to its start. m_crc and
// m_size aren't touched, so they measure only the pass that is packed.
bool ZipInputSource::computeCrcAhead(uint32_t& crc, LogBase& log) {
    if (!m_source.computeCrc32ToEnd(crc, m_left, m_monitor, log)) return false;
    m_source.rewindSource();
    return true;
}

bool ZipInputSource::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                                     uint32_t timeoutMs, LogBase& log) {
    count = 0;
    end = m_left == 0;
    if (end) return true;
    if (!m_source.readSourceChunk(buffer, size_t(std::min<uint64_t>(size, m_left)), count, end, io, timeoutMs, log))
        return false;
    m_crc = crc32(m_crc, buffer, count);
    m_size += count;
    m_left -= count;
    // The end comes with the limit or with the source's own end, whichever is first.
    end |= m_left == 0;
    // True from consumeProgress means that the application wants to stop; without a monitor the
    // reading just goes on.
    return !m_monitor || !m_monitor->consumeProgress(int64_t(count), log) || fail(log, "Aborted by the application.");
}

// The caller's bytes are const and the cipher works in place, so each piece is copied first.
// Pieces keep that copy small: 150,000 bytes go as 65,536, 65,536 and 18,928, in order.
bool ZipCipherOutput::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    constexpr size_t pieceSize = 65536;
    std::span rest(static_cast<const uint8_t*>(bytes), count);
    while (!rest.empty()) {
        const auto piece = rest.first(std::min(rest.size(), pieceSize));
        m_piece.clear();
        m_piece.append(piece);
        if (!m_cipher.encryptInPlace(m_piece.getData(), m_piece.getSize(), log) || !m_target.writeDb(m_piece, io, log))
            return false;
        rest = rest.subspan(piece.size());
    }
    return true;
}

}  // namespace quarvel
