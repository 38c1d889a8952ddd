/*
 * Names, comments and times come from the header and texts that the entry keeps; the archive
 * itself is read when the data are wanted. Those paths start with readLocalHeader, which finds
 * where the data begin and turns overlapping entries away. For encrypted entries beginAes or
 * beginTraditional then takes the leading bytes and tries the password, and unpack hands the rest
 * to the decoder of the method. inflateToOutput ties these steps together and ends with the checks
 * of the content. Twins share the source and copy the overlap mark, so refuseOverlapping has to
 * run before they are made.
 */
#include "archive/zip/ZipEntryMapped.h"

#include <algorithm>

#include "archive/zip/PwdProtect.h"
#include "archive/zip/WinZipAes.h"
#include "archive/zip/ZipStreams.h"
#include "archive/zip/ZipSystem.h"
#include "compress/Bzip2.h"
#include "compress/Deflate.h"
#include "compress/Implode.h"
#include "compress/LzmaDecoder.h"
#include "compress/PpmdI1Platform.h"
#include "compress/Unshrink.h"
#include "text/CharsetNames.h"

namespace quarvel {

using namespace zip;

ZipEntryMapped::ZipEntryMapped(ZipSystem& archive, std::shared_ptr<MemoryData> source, const ZipHeader& header,
                               std::span<const uint8_t> texts)
    : ZipEntryBase(archive, mapped),
      m_source(std::move(source)),
      m_header(header),
      m_texts(reinterpret_cast<const char*>(texts.data()), texts.size()) {
    m_compressionMethod = m_header.method;
    if (!isAesEncrypted()) return;
    // With AES the header's method says only that, and the real one stands in the extra field. If
    // the field is missing or too short, the method stays as it was and unpack refuses it.
    visitExtraFields(storedExtra(), [&](uint16_t id, ByteReader field) {
        uint8_t strength;
        uint16_t method;
        // Behind a version and "AE"
        if (id != aesField || !field.skip(4) || !field.u8(strength) || !field.u16le(method)) return;
        m_aesKeyBits = WinZipAes::bitsOfStrength(strength);
        m_compressionMethod = method;
    });
}

std::unique_ptr<ZipEntryBase> ZipEntryMapped::makeTwin() const {
    const std::span texts(reinterpret_cast<const uint8_t*>(m_texts.data()), m_texts.size());
    auto twin = std::make_unique<ZipEntryMapped>(m_archive, m_source, m_header, texts);
    // The constructor can't find this out, since only a look at all entries together tells it.
    // Without the copy a twin would unpack what its original refuses.
    twin->m_overlaps = m_overlaps;
    return twin;
}

uint64_t ZipEntryMapped::dataEnd() const {
    // Offset and size are whatever the archive claims, so both are capped to keep the sum from
    // wrapping round to a small number, which would hide an overlap. Offset 100 and size 50 give
    // 150 + localSize. Name and extra fields are not counted, as their local lengths are unknown
    // here.
    constexpr uint64_t most = ~uint64_t(0) - localSize;
    const uint64_t start = std::min(m_header.localOffset, most);
    return start + localSize + std::min(m_header.compressedSize, most - start);
}

void ZipEntryMapped::refuseOverlapping(const std::vector<std::unique_ptr<ZipEntryMapped>>& entries) {
    std::vector<ZipEntryMapped*> inPlace;
    inPlace.reserve(entries.size());
    // Pointers are sorted, so the archive's own order of entries stays as it is.
    for (const auto& entry : entries) inPlace.push_back(entry.get());
    const auto position = [](const ZipEntryMapped* entry) { return entry->m_header.localOffset; };
    if (!std::ranges::is_sorted(inPlace, {}, position)) std::ranges::sort(inPlace, {}, position);
    ZipEntryMapped* furthest = nullptr;
    // Each entry is compared with the one that reaches furthest so far, not just with its
    // neighbour. If the first covers 0 to 500, the second 100 to 200 and the third 300 to 400, the
    // third is clear of the second but still lies in the first. All three are marked. Two records
    // for the same local header are caught as well.
    for (ZipEntryMapped* entry : inPlace) {
        if (furthest && position(entry) < furthest->dataEnd()) entry->m_overlaps = furthest->m_overlaps = true;
        if (!furthest || entry->dataEnd() > furthest->dataEnd()) furthest = entry;
    }
}

std::span<const uint8_t> ZipEntryMapped::storedExtra() const {
    // The texts lie one behind the other: with a name of 5 bytes and 12 of extra fields, the
    // fields are bytes 5 to 16 and the comment starts at 17. The texts given to the constructor
    // must be at least that long.
    return {reinterpret_cast<const uint8_t*>(m_texts.data()) + m_header.nameSize, m_header.extraSize};
}

std::string ZipEntryMapped::plainName() const {
    if (m_name) return *m_name;
    std::string name;
    // A Unicode path field goes before the stored name. The five bytes skipped are its version and
    // the CRC-32 of the stored name. If it is absent or empty, the stored name is decoded as UTF-8
    // or from the OEM code page, as the flag says.
    visitExtraFields(storedExtra(), [&](uint16_t id, ByteReader field) {
        if (id == unicodePathField && field.skip(5))
            name.assign(reinterpret_cast<const char*>(field.rest().data()), field.left());
    });
    if (name.empty()) {
        const int oemCodePage = m_archive.settings.read([](auto& settings) { return settings.oemCodePage; });
        name = zipTextToUtf8(storedName(), m_header.flags & utf8, oemCodePage);
    }
    return withSlashes(name);
}

StringBuffer ZipEntryMapped::getFileNameHex() const {
    StringBuffer hex;
    // A name that was set later doesn't show here.
    DataBuffer::encodeHex(storedName().data(), storedName().size(), false, hex);
    return hex;
}

StringBuffer ZipEntryMapped::getComment() const {
    if (m_comment) return *m_comment;
    const int oemCodePage = m_archive.settings.read([](auto& settings) { return settings.oemCodePage; });
    return StringBuffer(zipTextToUtf8(storedComment(), m_header.flags & utf8, oemCodePage));
}

bool ZipEntryMapped::isDirectory() const {
    if (m_header.externalAttributes & platform::directory) return true;
    // Some archives set no directory attribute, so an empty entry whose stored name ends in a
    // slash counts too. Renaming an entry therefore doesn't change what it is.
    return m_header.uncompressedSize == 0 && storedName().ends_with('/');
}

QuarvelSysTime ZipEntryMapped::getSourceLastModified() const {
    QuarvelSysTime time;
    time.setFromDosDateTime(m_header.dosDate, m_header.dosTime);
    return time;
}

void ZipEntryMapped::setLastModified(const QuarvelSysTime& time) {
    // With another time no reader would take the password any more.
    if (!isCheckedByTime()) ZipEntryBase::setLastModified(time);
}

// Reading

bool ZipEntryMapped::readLocalHeader(ZipHeader& local, uint64_t& dataOffset, LogBase& log) const {
    // Unpacking, copying and the password check all come through here, so this one test bars them
    // all.
    if (m_overlaps) return fail(log, "The entry's data overlap those of another one.");
    CritSecExitor lock(*m_source);
    const uint8_t* bytes = m_source->getMemData64(m_header.localOffset, localSize, log);
    // A failed read becomes an empty span, so it ends in the same error as a broken header.
    ByteReader reader(bytes ? std::span(bytes, localSize) : std::span<const uint8_t>());
    if (!local.readLocal(reader)) {
        log.LogError("Failed to access local file header");
        log.LogDataInt64("filePosition", int64_t(m_header.localOffset));
        return false;
    }
    // The lengths must be those of the local header, since its extra fields often differ from the
    // central directory's. With offset 1000, a name of 8 and 28 bytes of fields, the data begin at
    // 1036 + localSize.
    dataOffset = m_header.localOffset + localSize + local.nameSize + local.extraSize;
    return true;
}

bool ZipEntryMapped::readCompressedData(DataBuffer& out, LogBase& log) const {
    ZipHeader local;
    uint64_t start;
    if (!readLocalHeader(local, start, log)) return false;
    if (needsZip64(m_header.compressedSize)) return fail(log, "The compressed data are too large for this.");
    ZipDataSource source(*m_source, start, m_header.compressedSize);
    OutputDataBuffer output(out);
    return source.copyNToOutput(output, int64_t(m_header.compressedSize), nullptr, 0, log);
}

bool ZipEntryMapped::beginTraditional(ZipDataSource& source, PwdProtect& cipher, bool& wrongPassword,
                                      LogBase& log) const {
    wrongPassword = false;
    uint8_t header[PwdProtect::headerSize];
    if (!source.readExactly(header, log)) return fail(log, "Compressed data size too small for password-protected.");
    const int codePage = m_archive.settings.read([](auto& settings) { return settings.passwordCodePage(); });
    cipher.initKeys(m_archive.decryptPassword(), codePage);
    // One byte is all there is to compare: time 0x6A3C gives 0x6A, CRC 0x12345678 gives 0x12.
    // About one wrong password in 256 gets past this, and then the CRC of the content has to tell.
    const uint8_t check = uint8_t(isCheckedByTime() ? m_header.dosTime >> 8 : m_header.crc >> 24);
    wrongPassword = !cipher.checkHeader(header, check);
    return !wrongPassword || fail(log, "Password for password-protected entry is invalid.");
}

bool ZipEntryMapped::beginAes(ZipDataSource& source, WinZipAes& cipher, bool& wrongPassword, LogBase& log) const {
    // Cleared first, so that after a failure the caller can tell a wrong password from data that
    // could not be read.
    wrongPassword = false;
    uint8_t saltBytes[WinZipAes::largestSalt], stored[WinZipAes::verifierSize], expected[WinZipAes::verifierSize];
    // The salt's length depends on the key's, so m_aesKeyBits must be right or everything behind
    // it is read from the wrong place.
    const std::span salt(saltBytes, WinZipAes::saltSize(m_aesKeyBits));
    if (!source.readExactly(salt, log)) return fail(log, "Failed to read salt value for AES decryption");
    if (!source.readExactly(stored, log)) return fail(log, "Failed to read pwd verification for AES decryption");
    if (!cipher.fcrypt_init(m_aesKeyBits, m_archive.decryptPassword(), salt, expected, log))
        return fail(log, "WinZip AES decrypt initialization failed");
    wrongPassword = !std::ranges::equal(stored, expected);
    return !wrongPassword || fail(log, "Invalid password for WinZip AES decryption");
}

std::optional<bool> ZipEntryMapped::verifyEntryPassword(LogBase& log) {
    if (!isAesEncrypted() && !isZipCryptoEncrypted()) return std::nullopt;
    ZipHeader local;
    uint64_t start;
    if (!readLocalHeader(local, start, log)) {
        log.LogError("Failed to ensure local file info.");
        return false;
    }
    ZipDataSource source(*m_source, start, m_header.compressedSize);
    bool wrongPassword, ok;
    if (isAesEncrypted()) {
        if (m_header.compressedSize < 20) {
            log.LogError("Not enough data for a WinZip AES entry (1)");
            return std::nullopt;
        }
        WinZipAes cipher;
        ok = beginAes(source, cipher, wrongPassword, log);
        // A failure that isn't the password's leaves the question open, so the answer is none and
        // not false.
        if (!ok && !wrongPassword) return std::nullopt;
    } else {
        PwdProtect cipher;
        ok = beginTraditional(source, cipher, wrongPassword, log);
    }
    return ok;
}

bool ZipEntryMapped::inflateToOutput(_qvOutput& out, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "mappedInflateToOutput");
    ZipHeader local;
    uint64_t start;
    if (!readLocalHeader(local, start, log)) return false;
    uint64_t size = m_header.compressedSize;
    ZipContentOutput content(out, m_header.uncompressedSize);
    // Without data only an entry that promises no content can be complete.
    if (size == 0) return content.isComplete(m_header.crc, log);
    // isZipCryptoEncrypted is false for these, so without this test their data would go to the
    // decoder undecrypted.
    if (m_header.flags & strongEncryption && !isAesEncrypted())
        return fail(log, "This kind of encryption is not supported.");

    bool wrongPassword;
    if (isAesEncrypted()) {
        // The size is unsigned: taking the code's length from a smaller one would wrap round to a
        // huge number.
        if (size < WinZipAes::macSize) return fail(log, "Compressed data size too small for WZ AES.");
        size -= WinZipAes::macSize;
        ZipDataSource source(*m_source, start, size);
        WinZipAes cipher;
        if (!beginAes(source, cipher, wrongPassword, log)) return false;
        // Set only now, because salt and verifier are stored unencrypted and must not pass through
        // the cipher.
        source.setCipher(cipher);
        // A decoder may stop before the last encrypted byte, but the authentication code covers
        // them all. The rest has to be read through the cipher before finishMac, or the codes
        // would differ.
        if (!unpack(source, content, io, log) || !source.readToEnd(io, log)) return false;
        uint8_t mac[WinZipAes::macSize], stored[WinZipAes::macSize];
        cipher.finishMac(mac);
        // The code lies right behind the encrypted data: with start 100 and 220 stored bytes, a
        // code of 10 bytes is read from 310.
        ZipDataSource code(*m_source, start + size, sizeof stored);
        if (!code.readExactly(stored, log)) return fail(log, "Failed to read WZ AES MAC.");
        if (!std::ranges::equal(mac, stored)) return fail(log, "WZ AES authentication code mismatch.");
        return content.isComplete(log);  // a CRC-32 would tell of the content
    }
    ZipDataSource source(*m_source, start, size);
    PwdProtect cipher;
    if (isZipCryptoEncrypted()) {
        if (!beginTraditional(source, cipher, wrongPassword, log)) return false;
        source.setCipher(cipher);
    }
    // The checks come after the content has gone out, so on false the caller must discard what the
    // output received.
    return unpack(source, content, io, log) && content.isComplete(m_header.crc, log);
}

bool ZipEntryMapped::unpack(ZipDataSource& source, _qvOutput& out, const _qvIoParams& io, LogBase& log) const {
    const uint64_t size = m_header.uncompressedSize;
    // For AES entries this is the method from the extra field. The declared size goes to the
    // decoders that need it to know where to end.
    switch (m_compressionMethod) {
        case stored: {
            LogContextExitor context(log, "fromUncompressed");
            uint64_t total;
            return source.copyToOutput(out, total, io, 0, log);
        }
        case deflated: {
            LogContextExitor context(log, "fromDeflated");
            return inflateFromSource(source, out, DeflateForm::bare, 0, io, log);
        }
        case deflated64: {
            LogContextExitor context(log, "fromEnhDeflated");
            return inflateFromSource(source, out, DeflateForm::deflate64, 0, io, log);
        }
        case bzip2: {
            LogContextExitor context(log, "fromBzip2");
            return QuarvelBzip2().decompressSource(source, out, io, log);
        }
        case zip::lzma: {
            LogContextExitor context(log, "fromLzma");
            uint8_t versionAndSize[4];
            // These bytes precede the LZMA properties and must be consumed, or the decoder would
            // start in the wrong place.
            if (!source.readExactly(versionAndSize, log))
                return fail(log, "Failed to read initial 4 bytes of LZMA entry.");
            return lzmaDecompress(out, source, size, io, log);
        }
        case ppmd: {
            LogContextExitor context(log, "fromPpmd");
            uint8_t bytes[2];
            if (!source.readExactly(bytes, log))
                return fail(log, "Failed to get 1st two bytes of PPMD compressed data.");
            // Three values share 16 bits: the order less one in the lowest four, the megabytes of
            // memory less one in the next eight, the restoration method on top. 0x1075 gives order
            // 6, 8 MB and method 1.
            const unsigned params = readUInt<uint16_t, std::endian::little>(bytes);
            return PpmdI1Platform().decompress(params >> 12, (params & 15) + 1, (params >> 4 & 0xFF) + 1, source, out,
                                               io, log);
        }
        case imploded:
        case shrunk: {
            LogContextExitor context(log, m_compressionMethod == imploded ? "fromImploded" : "fromShrunk");
            // These two decoders work on whole buffers, so packed and unpacked content are both in
            // memory at once.
            DataBuffer packed, unpacked;
            OutputDataBuffer collected(packed);
            uint64_t total;
            if (!source.copyToOutput(collected, total, nullptr, 0, log)) return false;
            if (m_compressionMethod == shrunk) {
                if (!Unshrink().unshrink(std::as_const(packed).bytes(), unpacked, size)) return false;
            } else {
                Implode decoder;
                decoder.setInput(std::as_const(packed).bytes(), size);
                if (!decoder.decompress(m_header.flags & 2, m_header.flags & 4, unpacked, log)) return false;
            }
            return out.writeDb(unpacked, io, log);
        }
        default:
            break;
    }
    log.LogError("Unsupported compression method.");
    log.LogDataLong("_cMethod", m_compressionMethod);
    static constexpr std::pair<int, const char*> known[] = {
        {10, "10 - PKWARE Data Compression Library Imploding (old IBM TERSE)"},
        {18, "18 - File is compressed using IBM TERSE (new)"},
        {19, "19 - IBM LZ77 z Architecture (PFS)"},
        {96, "96 - JPG Compression"},
        {97, "97 - WavPack compressed data"}};
    // The names only make the log clearer; a method listed here still fails until the switch has a
    // case for it.
    for (auto [method, name] : known)
        if (method == m_compressionMethod) log.LogInfo(name);
    return false;
}

}  // namespace quarvel
