#pragma once

#include <optional>

#include "core/ByteReader.h"
#include "core/DataBuffer.h"

namespace quarvel {

// The numbers and records of zip archives (PKWARE's APPNOTE). All of them have the lowest byte first.
namespace zip {

constexpr uint32_t localSignature = 0x04034B50, centralSignature = 0x02014B50, endSignature = 0x06054B50,
                   zip64EndSignature = 0x06064B50, zip64LocatorSignature = 0x07064B50;
constexpr size_t localSize = 30, centralSize = 46, endSize = 22, zip64EndSize = 56, zip64LocatorSize = 20;

enum Flag : uint16_t { encrypted = 1, sizesFollow = 8, strongEncryption = 0x40, utf8 = 0x800 };
enum Method : uint16_t {
    stored = 0,
    shrunk = 1,
    imploded = 6,
    deflated = 8,
    deflated64 = 9,
    bzip2 = 12,
    lzma = 14,
    ppmd = 98,
    aesEncrypted = 99,  // the data's own method is in the extra field
};
enum ExtraField : uint16_t { zip64Field = 0x0001, unicodePathField = 0x7075, aesField = 0x9901 };

// What takes more says so by this value, and stands in a ZIP64 field.
constexpr uint32_t isInZip64 = 0xFFFFFFFF;
constexpr bool needsZip64(uint64_t value) { return value >= isInZip64; }

// Visits whole fields; what is cut off at the end is none.
template <class Visit>
void visitExtraFields(std::span<const uint8_t> extra, Visit visit) {
    ByteReader reader(extra);
    uint16_t id;
    ByteReader field;
    while (reader.u16le(id) && reader.prefixed16le(field)) visit(id, field);
}

}  // namespace zip

// What the headers of an entry say: the local one before its data, and the one in the central directory.
struct ZipHeader {
    uint16_t versionMadeBy = 0, versionNeeded = 10, flags = 0, method = 0, dosTime = 0, dosDate = 0;
    uint32_t crc = 0;
    uint64_t compressedSize = 0, uncompressedSize = 0;
    uint16_t nameSize = 0, extraSize = 0, commentSize = 0;  // as they were read
    uint16_t internalAttributes = 0;                        // bit 0: text
    uint32_t externalAttributes = 0;  // platform::Attribute bits; from bit 16 on what Unix has of the file, or nothing
    uint64_t localOffset = 0;

    std::optional<uint32_t> permissions(bool isDirectory) const;
    void setPermissions(bool isDirectory, uint32_t permissions);

    // Without what follows the fixed part. The local header's sizes have 32 bits.
    [[nodiscard]] bool readLocal(ByteReader& in);
    [[nodiscard]] bool readCentral(ByteReader& in);
    // Puts the values of a ZIP64 field in the place of those that say so.
    void readZip64(ByteReader field);

    // Append a header with what follows it. False when a text or the fields are too long for it.
    // The local one has a ZIP64 field where it is asked for, else where a size needs it.
    [[nodiscard]] bool writeLocal(TextView name, std::span<const uint8_t> extra, bool withZip64, DataBuffer& out) const;
    [[nodiscard]] bool writeCentral(TextView name, std::span<const uint8_t> extra, TextView comment,
                                    DataBuffer& out) const;
};

// Names and comments

bool isAsciiText(TextView text);

// The code page of a text in a header that doesn't say UTF-8. The DOS code pages are often what a writer claims, not
// what he writes: then the bytes decide.
int chooseCodePage(int oemCodePage, TextView text);
std::string zipTextToUtf8(TextView stored, bool saysUtf8, int oemCodePage);

// Appends the extra field that repeats a name in UTF-8, for readers who don't know flag 0x800.
void appendUnicodePath(TextView headerName, TextView utf8Name, DataBuffer& extra);

}  // namespace quarvel
