/*
 * Carries an opened entry over into the archive being written: local header, packed data, where
 * needed a descriptor behind them, and last the record for the central directory. The old local
 * header is read first, because it tells where the data begin, and it is kept byte for byte unless
 * something in it has to change. A new name, comment, time or text flag goes into a copy of the
 * header, so the entry itself stays as it was. Nothing is unpacked on the way, though plain data
 * may get encrypted.
 */
#include "archive/zip/ZipEncryption.h"
#include "archive/zip/ZipEntryMapped.h"
#include "archive/zip/ZipStreams.h"

// How an entry of an archive that was opened gets into a new one: its data are copied as they are.

namespace quarvel {

using namespace zip;

namespace {

// All but sizes, which the new headers get where they need them, and, for a new name, the old one.
void copyExtra(std::span<const uint8_t> from, bool withName, DataBuffer& out) {
    visitExtraFields(from, [&](uint16_t id, ByteReader field) {
        if (id == zip64Field || (id == unicodePathField && !withName)) return;
        out.appendUint16LE(id);
        out.appendUint16LE(uint16_t(field.left()));
        out.append(field.rest());
    });
}

bool writeDescriptor(const ZipHeader& header, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    DataBuffer descriptor;
    descriptor.appendUint32LE(0x08074B50);
    descriptor.appendUint32LE(header.crc);
    // Both sizes share one width: if either needs 64 bits, both take eight bytes, which makes the
    // descriptor 24 bytes long instead of 16.
    const bool isLarge = needsZip64(header.compressedSize) || needsZip64(header.uncompressedSize);
    for (uint64_t size : {header.compressedSize, header.uncompressedSize})
        isLarge ? descriptor.appendUint64LE(size) : descriptor.appendUint32LE(uint32_t(size));
    return out.writeDb(descriptor, io, log);
}

}  // namespace

ZipEntryBase::Written ZipEntryMapped::writeLfhAndData(ZipWriting& writing, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "mapped_writeLfhAndData");
    ZipHeader local;
    uint64_t dataStart;
    if (!readLocalHeader(local, dataStart, log)) {
        log.LogError("Failed to ensure the local file header is loaded.");
        return Written::failed;
    }

    // A new text makes the entry one in UTF-8, its other text too, unless it is a comment in ASCII.
    const bool becomesUtf8 = m_name || (m_comment && !isAsciiText(*m_comment));
    std::string name(storedName()), comment(storedComment());
    ZipHeader header = m_header;
    DataBuffer extra;
    if (becomesUtf8) {
        name = plainName();
        if (isDirectory() && !name.ends_with('/')) name += '/';
        header.flags |= utf8;
        if (!isAsciiText(name)) appendUnicodePath(name, name, extra);
    }
    if (becomesUtf8 || m_comment) comment = std::string(getComment().view());
    if (m_lastModified) {
        header.dosDate = m_lastModified->date;
        header.dosTime = m_lastModified->time;
    }
    if (isText() != bool(header.internalAttributes & 1)) header.internalAttributes ^= 1;
    // The sizes are known by now, so the flag can go. It stays where the password is checked
    // against the time: without it readers would compare with the CRC and turn the right password
    // away.
    if (!isCheckedByTime()) header.flags &= uint16_t(~sizesFollow);
    const ZipEncryption encryption(writing);
    const bool encrypts = writing.encryptsCopies && !isDirectory() && !(header.flags & encrypted) && !isAesEncrypted();
    if (encrypts) {
        encryption.applyTo(header, extra);
        header.compressedSize += encryption.overhead();
        header.versionNeeded = std::max<uint16_t>(header.versionNeeded, 20);
    }

    const size_t headerSize = size_t(dataStart - m_header.localOffset);
    DataBuffer old;
    {
        // The bytes are copied while the lock is held, so nothing later depends on the source's
        // own memory.
        CritSecExitor lock(*m_source);
        const uint8_t* bytes = m_source->getMemData64(m_header.localOffset, headerSize, log);
        if (!bytes) return Written::failed;
        old.append(bytes, headerSize);
    }
    const std::span stored = std::as_const(old).bytes();
    DataBuffer record;
    // The text flag and an ASCII comment stand only in the central directory, so they alone don't
    // force a new local header.
    if ((m_header.flags | local.flags) & sizesFollow || becomesUtf8 || m_lastModified || encrypts) {
        // This copy has to be made before the central directory's fields join extra further down;
        // the local header keeps its own old fields instead.
        DataBuffer localExtra(std::as_const(extra).bytes());
        copyExtra(stored.subspan(localSize + local.nameSize, local.extraSize), !becomesUtf8, localExtra);
        if (!header.writeLocal(name, std::as_const(localExtra).bytes(), false, record)) {
            log.LogError("The entry's name is too long.");
            return Written::failed;
        }
    } else {
        record.append(stored);
    }

    // Taken before the record is written, as the central directory must point at the header and
    // not behind it.
    header.localOffset = uint64_t(writing.out.getPosition());
    if (!writing.out.writeDb(record, io, log)) return Written::failed;
    // The old size counts here: the one in the new header may already include what encryption
    // adds.
    ZipDataSource data(*m_source, dataStart, m_header.compressedSize);
    const auto give = [&](_qvOutput& out) {
        return data.copyNToOutput(out, int64_t(m_header.compressedSize), io, 0, log);
    };
    if (!(encrypts ? encryption.write(writing.out, m_header.crc, give, io, log) : give(writing.out))) {
        log.LogError("Failed to write compressed data to output.");
        return Written::failed;
    }
    if (header.flags & sizesFollow && !writeDescriptor(header, writing.out, io, log)) return Written::failed;
    if (io.monitor() && io.monitor()->consumeProgress(int64_t(header.uncompressedSize), log)) return Written::failed;

    copyExtra(storedExtra(), !becomesUtf8, extra);
    return writing.addRecord(header, name, std::as_const(extra).bytes(), comment, log) ? Written::yes : Written::failed;
}

}  // namespace quarvel
