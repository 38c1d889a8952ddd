/*
 * Finds the central directory from the end of an archive, gives its headers to a visitor, and
 * builds the records that end a new one. findEnd searches backwards for the end record, follows a
 * ZIP64 locator if there is one, and works out how far the archive is displaced by data in front
 * of it. readEntries relies on the position, size, count and shift that this leaves in the
 * structure, so findEnd has to succeed first. appendEndRecords writes the same layout that findEnd
 * reads.
 */
#include "archive/zip/ZipDirectory.h"

#include <algorithm>
#include <optional>

namespace quarvel {

using namespace zip;

static bool hasSignature(MemoryData& archive, uint64_t position, uint32_t signature) {
    // A missing signature is an ordinary answer here, so a failed read is not logged either.
    LogNull quiet;
    const uint8_t* bytes = archive.getMemData64(position, sizeof signature, quiet);
    return bytes && readUInt<uint32_t, std::endian::little>(bytes) == signature;
}

bool ZipDirectory::findEnd(MemoryData& archive, LogBase& log) {
    const uint64_t total = archive.getSize64();
    if (total < 16) return fail(log, "Zip to small to be an actual .zip archive.");

    // Behind the end record there is a comment of at most 65535 bytes.
    const size_t tailSize = size_t(std::min<uint64_t>(total, 0x10400));
    const uint8_t* tail = archive.getMemData64(total - tailSize, tailSize, log);
    if (!tail) return fail(log, "Failed to read end chunk.");
    // The comment may hold the signature, too: the record is that whose comment ends with the file. Without one, as
    // something follows the archive, it is the last.
    std::optional<size_t> last;
    bool endsHere = false;
    // The decrement is in the condition, so the first place tried is the last one where a whole
    // record fits. If the tail is shorter than a record, the loop does not run.
    for (size_t at = tailSize >= endSize ? tailSize - endSize + 1 : 0; at-- > 0 && !endsHere;) {
        if (readUInt<uint32_t, std::endian::little>(tail + at) != endSignature) continue;
        // The comment's length is in the record's last two bytes. In a tail of 1000 bytes, a
        // 22-byte record at 968 with a comment of 10 ends exactly at 1000 and is accepted at once.
        endsHere = at + endSize + readUInt<uint16_t, std::endian::little>(tail + at + endSize - 2) == tailSize;
        // Going backwards, the first signature met is the last in the file. It stays the fallback
        // until a record that ends with the file replaces it.
        if (endsHere || !last) last = at;
    }
    if (!last) return fail(log, "Failed to find end-of-central-directory-record.");
    endPosition = total - tailSize + *last;

    uint64_t position64 = 0, size64 = 0, numEntries64 = 0;
    if (endPosition >= zip64LocatorSize) {
        const uint8_t* bytes = archive.getMemData64(endPosition - zip64LocatorSize, zip64LocatorSize, log);
        if (!bytes) return fail(log, "Failed to check for Zip64 end-of-central-dir-locator.");
        ByteReader locator({bytes, zip64LocatorSize});
        uint32_t signature, disk;
        uint64_t where;
        if (locator.u32le(signature) && signature == zip64LocatorSignature && locator.u32le(disk) &&
            locator.u64le(where)) {
            log.LogInfo("Found Zip64 end-of-central-dir-locator.");
            zip64LocatorPosition = endPosition - zip64LocatorSize;
            // Mostly it stands right before the locator, which may not know what is in front of the archive.
            if (zip64LocatorPosition >= zip64EndSize && !hasSignature(archive, where, zip64EndSignature))
                where = zip64LocatorPosition - zip64EndSize;
            bytes = archive.getMemData64(where, zip64EndSize, log);
            if (!bytes) return fail(log, "Failed to read the Zip64 end-of-central-dir-record.");
            ByteReader record({bytes, zip64EndSize});
            // The 28 bytes skipped are the record's size (8), two versions (4), two disk numbers
            // (8) and the count for this disk (8). The total count, size and position follow.
            if (record.u32le(signature) && signature == zip64EndSignature && record.skip(28) &&
                record.u64le(numEntries64) && record.u64le(size64) && record.u64le(position64)) {
                log.LogInfo("Found Zip64 end-of-central-dir-record.");
                zip64EndPosition = where;
            }
        }
    }

    const uint8_t* bytes = archive.getMemData64(endPosition, endSize, log);
    ByteReader record(bytes ? std::span(bytes, endSize) : std::span<const uint8_t>());
    uint16_t here, all, commentSize;
    uint32_t size32, position32;
    if (!record.skip(8) || !record.u16le(here) || !record.u16le(all) || !record.u32le(size32) ||
        !record.u32le(position32) || !record.u16le(commentSize))
        return fail(log, "Failed to read the end-of-central-dir-record.");
    const bool has64 = zip64EndPosition != 0;
    // A 64-bit number is taken just where the short field holds its marker and a ZIP64 record was
    // found. Otherwise the short one counts, and the total stands in if the count for this disk is
    // 0.
    numEntries = has64 && here == 0xFFFF ? numEntries64 : here ? here : all;
    size = has64 && size32 == isInZip64 ? size64 : size32;
    position = has64 && position32 == isInZip64 ? position64 : position32;
    const uint64_t end = has64 ? zip64EndPosition : endPosition;
    // The directory should end where the end records begin. If they begin at 1000 and the size is
    // 200, it belongs at 800; a stated position of 700 then gives a shift of 100. The signature at
    // 800 must confirm this, or the stated position is kept.
    if (size > 0 && size <= end && position < end - size && hasSignature(archive, end - size, centralSignature)) {
        shift = end - size - position;
        position += shift;
        log.LogDataInt64("bytesBeforeArchive", int64_t(shift));
    }
    log.LogDataInt64("numCentralDirEntries", int64_t(numEntries));
    if (log.isVerbose()) {
        log.LogDataInt64("szCentralDir", int64_t(size));
        log.LogDataInt64("posCentralDir", int64_t(position));
    }
    if (commentSize == 0) return true;
    bytes = archive.getMemData64(endPosition + endSize, commentSize, log);
    if (!bytes) return fail(log, "Failed to read the zip file comment.");
    return comment.append(bytes, commentSize);
}

bool ZipDirectory::readEntries(MemoryData& archive, const _qvIoParams& io, LogBase& log, const Visit& visit) const {
    // A file is read in large pieces. The header at the end of one begins the next.
    constexpr size_t pieceSize = 1 << 20;
    // One piece must hold the longest possible record, with name, extra fields and comment of
    // 65535 bytes each. Otherwise a record could fail to fit even at the start of a fresh piece.
    static_assert(pieceSize > centralSize + 3 * 65535);
    uint64_t at = position;
    ByteReader piece;
    bool isFresh = false;
    // Some programs write the lower 16 bits of the count alone, so it is the size that tells the end.
    for (uint64_t i = 0; i < numEntries || at + centralSize <= position + size;) {
        // Reading is tried on a copy. If the header is cut off at the end of the piece, neither
        // the piece nor the position has moved, and the next piece starts at that same header.
        ByteReader next = piece;
        ZipHeader header;
        ByteReader::Bytes texts;
        if (header.readCentral(next) &&
            next.bytes(size_t(header.nameSize) + header.extraSize + header.commentSize, texts)) {
            visitExtraFields(texts.subspan(header.nameSize, header.extraSize), [&](uint16_t id, ByteReader field) {
                if (id == zip64Field) header.readZip64(field);
            });
            // Added after the ZIP64 field was read, since that field may supply the offset itself.
            header.localOffset += shift;
            visit(header, texts);
            at += piece.left() - next.left();
            piece = next;
            isFresh = false;
            ++i;
            continue;
        }
        // A piece that was just read begins with the wanted header, so reading more cannot help.
        // Past the stated count this is simply the end of the entries; before it, the directory is
        // damaged or cut short.
        if (isFresh) {
            if (i >= numEntries) break;
            if (piece.left() < centralSize)
                log.LogError("Failed to access Nth central directory header.");
            else
                log.LogError("Did not find central file header signature.");
            log.LogDataInt64("index", int64_t(i));
            log.LogDataInt64("filePos", int64_t(at));
            return false;
        }
        size_t count;
        const uint8_t* bytes = archive.getBytesAt(at, pieceSize, count, log);
        // A failed read gives an empty piece, which the next round reports as an error.
        piece = ByteReader(std::span(bytes, bytes ? count : 0));
        isFresh = true;
        if (io.checkAborted(log)) return fail(log, "Aborted by the application.");
    }
    return true;
}

void appendEndRecords(uint64_t position, uint64_t size, uint64_t numEntries, bool forceZip64, uint16_t versionNeeded,
                      TextView comment, DataBuffer& out) {
    // One number too large for its short field is enough to bring in both ZIP64 records. Their
    // order matters: record, locator, then the ordinary end record, as findEnd looks for the
    // locator right before the latter.
    if (forceZip64 || numEntries > 0xFFFF || needsZip64(position) || needsZip64(size)) {
        out.appendUint32LE(zip64EndSignature);
        // The stated size leaves out the signature (4 bytes) and this field (8 bytes): 56 - 12 =
        // 44.
        out.appendUint64LE(zip64EndSize - 12);
        out.appendUint16LE(versionNeeded);
        out.appendUint16LE(versionNeeded);
        out.appendUint64LE(0);  // disks
        out.appendUint64LE(numEntries);
        out.appendUint64LE(numEntries);
        out.appendUint64LE(size);
        out.appendUint64LE(position);
        out.appendUint32LE(zip64LocatorSignature);
        out.appendUint32LE(0);
        // The ZIP64 record starts where the directory ends.
        out.appendUint64LE(position + size);
        out.appendUint32LE(1);  // disks
    }
    // 70000 entries become 0xFFFF, which sends a reader to the 64-bit count. Size and position are
    // capped in the same way below.
    const auto count16 = uint16_t(std::min<uint64_t>(numEntries, 0xFFFF));
    out.appendUint32LE(endSignature);
    out.appendUint32LE(0);  // disks
    out.appendUint16LE(count16);
    out.appendUint16LE(count16);
    out.appendUint32LE(uint32_t(std::min<uint64_t>(size, isInZip64)));
    out.appendUint32LE(uint32_t(std::min<uint64_t>(position, isInZip64)));
    // The cast needs a comment of at most 65535 bytes. prepare() checks this for new archives, and
    // an old comment was read by a 16-bit length.
    out.appendUint16LE(uint16_t(comment.size()));
    out.appendStr(comment);
}

}  // namespace quarvel
