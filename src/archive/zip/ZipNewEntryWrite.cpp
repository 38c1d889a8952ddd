/*
 * Writes one new entry: local header, packed and perhaps encrypted data, then the record for the
 * central directory. The sizes and the CRC-32 are known only after the data have gone through
 * ZipInputSource, so a provisional header goes out first and is later written over in place. This
 * works only while both headers have the same length, which is why the extra fields and the room
 * for ZIP64 are settled beforehand. The record is added last, so an entry that failed on the way
 * isn't listed.
 */
#include "archive/zip/ZipEncryption.h"
#include "archive/zip/ZipNewEntry.h"
#include "archive/zip/ZipStreams.h"
#include "compress/Bzip2.h"
#include "compress/Deflate.h"
#include "compress/LzmaEncoder.h"
#include "compress/PpmdI1Platform.h"
#include "text/CharsetNames.h"

namespace quarvel {

using namespace zip;

namespace {

std::string toCodePage(const std::string& utf8Text, int codePage) {
    // ASCII text is returned as it is, since it needs no conversion for the header.
    if (codePage == codepage::utf8 || isAsciiText(utf8Text)) return utf8Text;
    DataBuffer bytes;
    XString(utf8Text).getConverted(codePage, bytes);
    return std::string(bytes.text());
}

// Archives say of some files that they are text.
bool isTextName(TextView name) {
    const StringBuffer text(name);
    return text.endsWithNoCase(".txt") || text.endsWithNoCase(".xml") || text.endsWithNoCase(".html") ||
           text.endsWithNoCase(".htm");
}

// The level matters only for deflate; the other methods are called without it. A method without a
// case here ends in an error and not in stored data.
bool pack(int method, int level, _qvDataSource& source, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    switch (method) {
        case stored:
            uint64_t total;
            return source.copyToOutput(out, total, io, 0, log) ||
                   fail(log, "Failed to copy uncompressed file data to zip.");
        case deflated:
            return deflateFromSource(source, out, DeflateForm::bare, level, io, log) ||
                   fail(log, "Deflate source to output failed.");
        case bzip2:
            return QuarvelBzip2().compressSource(source, out, io, log) ||
                   fail(log, "Failed to write BZIP2 compressed data.");
        case zip::lzma: {
            // The last two bytes are the length of the LZMA properties, 5, with the lowest byte
            // first; a reader expects those properties right after them.
            static constexpr uint8_t versionAndSize[] = {0x17, 0x01, 5, 0};
            return (out.writeBytes(versionAndSize, sizeof versionAndSize, io, log) && lzmaCompress(source, out, log)) ||
                   fail(log, "Failed to write LZMA compressed data.");
        }
        case ppmd: {
            constexpr unsigned order = 8, memoryMb = 16;
            // The decoder must use the same order and memory, so they go in front of the data.
            // Order 8 and 16 MB give 7 | 15 << 4, which is 0xF7.
            return (out.writeUInt16LE((order - 1) | (memoryMb - 1) << 4, io, log) &&
                    PpmdI1Platform().compress(0, order, memoryMb, source, out, io, log)) ||
                   fail(log, "Failed to PPMD compress to output.");
        }
        default:
            log.LogDataLong("compressionMethod", method);
            return fail(log, "Invalid compression method.");
    }
}

// Encrypts, as the archive's settings say, what the packer gives.
bool packEncrypted(int method, int level, ZipInputSource& source, const ZipWriting& writing, _qvOutput& out,
                   const _qvIoParams& io, LogBase& log) {
    // The traditional encryption has the CRC-32 in front of the data: they are read twice, and must be the same both
    // times.
    const bool needsCrc = writing.settings.encryption == ZipSettings::traditional;
    uint32_t crc = 0;
    if (needsCrc && !source.computeCrcAhead(crc, log)) return fail(log, "Failed to scan for source's CRC.");
    const auto give = [&](_qvOutput& enciphered) { return pack(method, level, source, enciphered, io, log); };
    // The CRC in front of the data was computed in the first pass, and source.crc() is that of the
    // bytes packed in the second. If they differ, the finished entry couldn't be checked against
    // its own header.
    return ZipEncryption(writing).write(out, crc, give, io, log) &&
           (!needsCrc || source.crc() == crc || fail(log, "The file changed while it was read."));
}

}  // namespace

ZipEntryBase::Written ZipNewEntry::writeLocalEntry(_qvDataSource& data, uint64_t size, ZipWriting& writing,
                                                   const _qvIoParams& io, LogBase& log) const {
    const ZipSettings& settings = writing.settings;
    const bool isDir = isDirectory();
    // A directory has no data to encrypt, whatever the archive's settings say.
    const int encryption = isDir ? ZipSettings::none : settings.encryption;
    if (encryption != ZipSettings::none && encryption != ZipSettings::aes && encryption != ZipSettings::traditional) {
        log.LogError("There is no such encryption for new entries.");
        log.LogDataLong("encryption", encryption);
        return Written::failed;
    }

    std::string name = plainName();
    // In a zip archive the slash at the end is what marks a name as a directory.
    if (isDir && !name.ends_with('/')) name += '/';
    const std::string headerName = toCodePage(name, settings.oemCodePage);

    // Nothing to pack means nothing to compress. Deflate64 has no packer here, so plain deflate
    // takes its place.
    int method = size == 0 || isDir ? stored : m_compressionMethod == deflated64 ? deflated : m_compressionMethod;
    // Only what follows the last dot counts: a.tar.gz is looked up as gz.
    if (const size_t point = headerName.rfind('.');
        point != headerName.npos && settings.isNoCompressExtension(headerName.substr(point + 1)))
        method = stored;
    // A level of 6 counts as not chosen for this entry and gives way to the archive's; a 9 set on
    // the entry stays 9.
    const int level = m_compressionLevel == 6 ? settings.compressionLevel : m_compressionLevel;

    ZipHeader header;
    header.flags = settings.oemCodePage == codepage::utf8 ? utf8 : 0;
    header.method = uint16_t(method);
    getLastModified().toDosDateTime(true, header.dosDate, header.dosTime);
    header.versionNeeded = isDir ? 10 : 20;
    // What can't be packed grows a little, and the file may do so too.
    const bool withZip64 = writing.forceZip64 || needsZip64(size + size / 16 + 65536);
    // The numbers rise from line to line, so the last one that applies is the highest: LZMA with
    // ZIP64 gives 63.
    if (withZip64) header.versionNeeded = 45;
    if (method == bzip2) header.versionNeeded = 46;
    if (method == zip::lzma) header.versionNeeded = 63;
    header.versionMadeBy = header.versionNeeded;

    DataBuffer extra;
    if (!isAsciiText(name)) appendUnicodePath(headerName, name, extra);
    // Has to come before the first writeLocal, so that both local headers and the central record
    // get the same fields.
    if (encryption != ZipSettings::none) ZipEncryption(writing).applyTo(header, extra);

    // The header is written again when it is known what it says. Small entries are put together in memory.
    DataBuffer record, whole;
    OutputDataBuffer memory(whole);
    // Below 1 MiB: 1,048,575 bytes are still collected in memory, 1,048,576 go straight to the
    // archive. The expected size decides, even if the source then gives more.
    const bool isSmall = size < 1 << 20;
    _qvOutput& out = isSmall ? memory : writing.out;
    // The offset is that of the archive even for a small entry, which will be copied to just this
    // place. The start below is a position in the output in use, which may be the memory.
    header.localOffset = uint64_t(writing.out.getPosition());
    const int64_t start = out.getPosition();
    if (!header.writeLocal(headerName, std::as_const(extra).bytes(), withZip64, record)) {
        log.LogError("The entry's name is too long.");
        return Written::failed;
    }
    if (!out.writeDb(record, io, log)) return Written::failed;

    // Taken after the header, so that the compressed size has only what follows it, including what
    // the encryption adds.
    const uint64_t before = out.getBytesWritten();
    ZipInputSource source(data, io.monitor());
    if (!(encryption ? packEncrypted(method, level, source, writing, out, io, log)
                     : pack(method, level, source, out, io, log)))
        return Written::failed;
    header.compressedSize = out.getBytesWritten() - before;
    header.uncompressedSize = source.size();
    // With AES the header says 0, so the CRC-32 of the plain data doesn't stand beside the
    // enciphered ones.
    header.crc = encryption == ZipSettings::aes ? 0 : source.crc();
    // A ZIP64 field put in now would make the header 20 bytes longer, and it would run over the
    // start of the data.
    if (!withZip64 && (needsZip64(header.compressedSize) || needsZip64(header.uncompressedSize))) {
        log.LogError("The file became too large while it was read.");
        return Written::failed;
    }

    record.clear();
    const int64_t end = out.getPosition();
    // Same name, fields and withZip64 as before, so the new header covers the old one exactly. The
    // seek back to the end lets the next entry follow the data. A small entry reaches the archive
    // only here, in one write.
    if (!header.writeLocal(headerName, std::as_const(extra).bytes(), withZip64, record) ||
        !out.seekAbsolute(start, log) || !out.writeDb(record, io, log) || !out.seekAbsolute(end, log) ||
        (isSmall && !writing.out.writeDb(whole, io, log)))
        return Written::failed;

    // The truth value becomes bit 0. A text name sets it even where textFlag says no.
    header.internalAttributes = isTextName(name) || textFlag.value_or(settings.textFlag);
    header.externalAttributes = getFileAttributes();
    // Must follow the attributes, since setPermissions looks at the read-only bit and adds to the
    // upper half.
    if (const auto permissions = getPermissions()) header.setPermissions(isDir, *permissions);
    const std::string comment = toCodePage(std::string(getComment().view()), settings.oemCodePage);
    return writing.addRecord(header, headerName, std::as_const(extra).bytes(), comment, log) ? Written::yes
                                                                                             : Written::failed;
}

}  // namespace quarvel
