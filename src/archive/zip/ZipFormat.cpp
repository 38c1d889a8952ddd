/*
 * Turns the headers of zip entries into bytes and back, and brings their names and comments to
 * UTF-8. The fixed part of a header has to be read before readZip64 is called, because that
 * replaces only the values which the fixed part left at the 32-bit mark. The write methods gather
 * the extra fields in a buffer of their own and check the lengths before they append, so a refused
 * header leaves the output as it was. Text is converted by its bytes as much as by the code page
 * it is said to have.
 */
#include "archive/zip/ZipFormat.h"

#include <algorithm>

#include "core/Crc32.h"
#include "core/Unicode.h"
#include "platform/FileStatus.h"
#include "text/EncodingConvert.h"

namespace quarvel {

using namespace zip;

namespace {

// Widens the 32-bit field to 64 bits, so that readZip64 can later put the real value in the same
// place.
bool readSize(ByteReader& in, uint64_t& out) {
    uint32_t value;
    if (!in.u32le(value)) return false;
    out = value;
    return true;
}

// A value of exactly 0xFFFFFFFF goes to the ZIP64 field too, so the mark can't be mistaken for a
// real size.
uint32_t asUInt32(uint64_t value) { return needsZip64(value) ? isInZip64 : uint32_t(value); }

// Puts a field's length in front of it.
template <class Write>
void appendField(uint16_t id, DataBuffer& extra, Write write) {
    extra.appendUint16LE(id);
    // Kept as an index and not a pointer, since write() may make the buffer grow and move. It has
    // to append to this same buffer, or the length comes out as 0.
    const size_t at = extra.getSize();
    extra.appendUint16LE(0);
    write();
    const size_t size = extra.getSize() - at - 2;
    // Only 16 bits of the length are kept. A field too long for them also makes the fields
    // together too long, and then writeLocal and writeCentral refuse the header.
    extra.getData()[at] = uint8_t(size);
    extra.getData()[at + 1] = uint8_t(size >> 8);
}

bool fits(size_t size) { return size <= 0xFFFF; }

uint32_t unixType(bool isDirectory) { return isDirectory ? 0040000 : 0100000; }

}  // namespace

// The upper half counts only when its file type agrees with isDirectory. For a file, 0x81A4 there
// is 0100644 and gives 0644; a zero upper half gives nothing.
std::optional<uint32_t> ZipHeader::permissions(bool isDirectory) const {
    const uint32_t mode = externalAttributes >> 16;
    return (mode & 0170000) == unixType(isDirectory) ? std::optional(mode & 0777) : std::nullopt;
}

// The usual ones need no mark that only readers on Unix know.
void ZipHeader::setPermissions(bool isDirectory, uint32_t permissions) {
    constexpr uint16_t madeOnUnix = 3 << 8;
    if (permissions == (isDirectory ? 0755 : externalAttributes & platform::readOnly ? 0444 : 0644)) return;
    // The bits are only added, so the upper half must still be zero. The lower half must be set
    // before the call, because the read-only bit decides above what is usual.
    externalAttributes |= (unixType(isDirectory) | permissions) << 16;
    versionMadeBy |= madeOnUnix;
}

// Stops at the first field that is missing or wrong, and those before it are then already changed.
// After success the reader stands at the name.
bool ZipHeader::readLocal(ByteReader& in) {
    uint32_t signature;
    return in.u32le(signature) && signature == localSignature && in.u16le(versionNeeded) && in.u16le(flags) &&
           in.u16le(method) && in.u16le(dosTime) && in.u16le(dosDate) && in.u32le(crc) &&
           readSize(in, compressedSize) && readSize(in, uncompressedSize) && in.u16le(nameSize) && in.u16le(extraSize);
}

bool ZipHeader::readCentral(ByteReader& in) {
    uint32_t signature;
    // Read only to step over it; its value is dropped.
    uint16_t disk;
    return in.u32le(signature) && signature == centralSignature && in.u16le(versionMadeBy) && in.u16le(versionNeeded) &&
           in.u16le(flags) && in.u16le(method) && in.u16le(dosTime) && in.u16le(dosDate) && in.u32le(crc) &&
           readSize(in, compressedSize) && readSize(in, uncompressedSize) && in.u16le(nameSize) &&
           in.u16le(extraSize) && in.u16le(commentSize) && in.u16le(disk) && in.u16le(internalAttributes) &&
           in.u32le(externalAttributes) && readSize(in, localOffset);
}

void ZipHeader::readZip64(ByteReader field) {
    // The field holds just the values that are marked, in this order. With the uncompressed size
    // and the offset marked and a compressed size of 1000, the first 8 bytes are the uncompressed
    // size and the next 8 the offset.
    for (uint64_t* value : {&uncompressedSize, &compressedSize, &localOffset})
        if (*value == isInZip64 && !field.u64le(*value)) return;
}

bool ZipHeader::writeLocal(TextView name, std::span<const uint8_t> extra, bool withZip64, DataBuffer& out) const {
    const bool isLarge = needsZip64(compressedSize) || needsZip64(uncompressedSize);
    DataBuffer fields;
    // When withZip64 is set the field is there even for small sizes, so the header's length
    // doesn't depend on them and it can be written over later.
    if (withZip64 || isLarge) {
        appendField(zip64Field, fields, [&] {
            fields.appendUint64LE(uncompressedSize);
            fields.appendUint64LE(compressedSize);
        });
    }
    fields.append(extra);
    if (!fits(name.size()) || !fits(fields.getSize())) return false;
    out.appendUint32LE(localSignature);
    out.appendUint16LE(versionNeeded);
    out.appendUint16LE(flags);
    out.appendUint16LE(method);
    out.appendUint16LE(dosTime);
    out.appendUint16LE(dosDate);
    out.appendUint32LE(crc);
    // One large size marks both, because the field holds both. With 5 GiB packed to 1 MiB, both
    // places say 0xFFFFFFFF.
    out.appendUint32LE(isLarge ? isInZip64 : uint32_t(compressedSize));
    out.appendUint32LE(isLarge ? isInZip64 : uint32_t(uncompressedSize));
    out.appendUint16LE(uint16_t(name.size()));
    out.appendUint16LE(uint16_t(fields.getSize()));
    out.appendStr(name);
    return out.appendDb(fields);
}

bool ZipHeader::writeCentral(TextView name, std::span<const uint8_t> extra, TextView comment, DataBuffer& out) const {
    DataBuffer fields;
    if (needsZip64(uncompressedSize) || needsZip64(compressedSize) || needsZip64(localOffset)) {
        appendField(zip64Field, fields, [&] {
            // Unlike the local header, only what doesn't fit goes in, in the order readZip64
            // expects. Small sizes with an offset of 6 GiB give a field of 8 bytes.
            for (uint64_t value : {uncompressedSize, compressedSize, localOffset})
                if (needsZip64(value)) fields.appendUint64LE(value);
        });
    }
    fields.append(extra);
    if (!fits(name.size()) || !fits(fields.getSize()) || !fits(comment.size())) return false;
    out.appendUint32LE(centralSignature);
    out.appendUint16LE(versionMadeBy);
    out.appendUint16LE(versionNeeded);
    out.appendUint16LE(flags);
    out.appendUint16LE(method);
    out.appendUint16LE(dosTime);
    out.appendUint16LE(dosDate);
    out.appendUint32LE(crc);
    out.appendUint32LE(asUInt32(compressedSize));
    out.appendUint32LE(asUInt32(uncompressedSize));
    out.appendUint16LE(uint16_t(name.size()));
    out.appendUint16LE(uint16_t(fields.getSize()));
    out.appendUint16LE(uint16_t(comment.size()));
    out.appendUint16LE(0);  // the disk
    out.appendUint16LE(internalAttributes);
    out.appendUint32LE(externalAttributes);
    out.appendUint32LE(asUInt32(localOffset));
    out.appendStr(name);
    out.appendDb(fields);
    return out.appendStr(comment);
}

// Names and comments

bool isAsciiText(TextView text) {
    return std::ranges::none_of(text, [](char c) { return uint8_t(c) >= 0x80; });
}

int chooseCodePage(int oemCodePage, TextView text) {
    // Text that isn't valid UTF-8 can't be what was claimed, so the choice goes on with the OEM
    // code page.
    if (oemCodePage == codepage::utf8) {
        if (isValidUtf8Text(text)) return codepage::utf8;
        oemCodePage = codepage::oem;
    }
    // Only these two claims are doubted; another code page is taken at its word.
    if (oemCodePage != 437 && oemCodePage != 850) return oemCodePage;
    const auto isIn = [](uint8_t byte, uint8_t first, uint8_t last) { return byte >= first && byte <= last; };
    size_t votesFor858 = 0, votesFor1252 = 0;
    for (const char c : text) {
        const uint8_t b = uint8_t(c);
        // Lines and boxes, which nobody has in names; Windows has letters there.
        if (b >= 0xEF || isIn(b, 0xA6, 0xB4) || isIn(b, 0xB9, 0xBC) || isIn(b, 0xBF, 0xC5) || isIn(b, 0xC8, 0xCF)) {
            // The UTF-8 form of é is C3 A9: C3 leads here, and the text is valid UTF-8, so no
            // votes are needed. The one byte F1, ñ in Windows-1252, isn't valid alone and becomes
            // a vote.
            if (isValidUtf8Text(text)) return codepage::utf8;
            ++votesFor1252;
        } else if (b == 0xA0 || b == 0xA2 || b == 0xA3) {
            // These are á, ó and ú in 850 and 858, but a space and currency signs in Windows-1252.
            // That is a hint, not a proof, so they only vote.
            ++votesFor858;
        } else if (b == 0x81 || b == 0x83 || isIn(b, 0x85, 0x90) || isIn(b, 0x95, 0x9F) || b == 0xA1 || b == 0xA4 ||
                   b == 0xA5) {
            // One such byte settles it, whatever the votes so far; 0x81, for example, is ü in 850
            // and 858 and has no character in Windows-1252.
            return 858;
        }
    }
    // A tie goes to Windows-1252: A2 and F1 in one text give one vote each. Without votes the
    // claimed code page stays.
    if (votesFor858 > votesFor1252) return 858;
    return votesFor1252 ? codepage::windows1252 : oemCodePage;
}

std::string zipTextToUtf8(TextView stored, bool saysUtf8, int oemCodePage) {
    if (isAsciiText(stored) || (saysUtf8 && isValidUtf8Text(stored))) return std::string(stored.view());
    LogNull quiet;
    DataBuffer converted;
    // The OEM code page gets its turn only when the first conversion gave nothing. If that gives
    // nothing either, the result is empty.
    for (int codePage : {chooseCodePage(oemCodePage, stored), codepage::oem}) {
        if (codePage == codepage::utf8) return std::string(stored.view());
        EncodingConvert().EncConvert(codePage, codepage::utf8, stored.data(), stored.size(), converted, quiet);
        if (!converted.isEmpty()) break;
    }
    return std::string(converted.text());
}

void appendUnicodePath(TextView headerName, TextView utf8Name, DataBuffer& extra) {
    appendField(unicodePathField, extra, [&] {
        extra.appendChar(1);
        // The CRC is that of the name as the header has it, not of the UTF-8 one. A reader can so
        // tell that the field no longer belongs to a name that was changed later.
        extra.appendUint32LE(crc32(0, headerName.data(), headerName.size()));
        extra.appendStr(utf8Name);
    });
}

}  // namespace quarvel
