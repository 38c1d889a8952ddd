#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;
class _qvDataSource;
class _qvIoParams;

// A tar archive is a sequence of headers of 512 bytes, each with the data of its entry behind it, filled up to whole
// blocks. This is one header, read or to be written.
class TarHeader {
public:
    static constexpr size_t blockSize = 512;
    using Block = std::array<uint8_t, blockSize>;
    enum Type : char {
        file = '0',
        hardLink = '1',
        symbolicLink = '2',
        directory = '5',
        longName = 'L',  // of the next entry: the data have it
        longLink = 'K',
        extended = 'x',  // fields of the next entry as records
        global = 'g',    // and of all that follow
        sparse = 'S',
        listedDirectory = 'D',  // its data tell which files were there
        volumeLabel = 'V',
    };

    // False for what is no header, mostly with the reason in the log. The end of the archive is a header of zeros.
    [[nodiscard]] bool parseHeader(std::span<const uint8_t, blockSize> raw, bool& isEnd, LogBase& log);
    [[nodiscard]] bool readHeader(_qvDataSource& source, Block& raw, bool& isEnd, const _qvIoParams& io, LogBase& log);
    void clear() { *this = TarHeader(); }

    // What follows the header: links and folders have no data, whatever size stands there.
    int64_t dataSize() const {
        return typeFlag == hardLink || typeFlag == symbolicLink || typeFlag == directory ? 0 : size;
    }
    // The bytes that fill up the last block.
    static uint32_t fill(int64_t size) { return uint32_t(-size) % blockSize; }
    // Old archives have only a "/" behind the name. That of a file may be cut there until its long name is known.
    bool isDirectory() const {
        return typeFlag == directory || typeFlag == listedDirectory ||
               ((typeFlag == 0 || typeFlag == file) && size == 0 && path.endsWith("/"));
    }
    // Whether the data give a name or fields to the entry behind them.
    bool hasText() const { return typeFlag == longName || typeFlag == longLink || typeFlag == extended; }

    // An "entry" element. The texts of the header are in this charset; what stood in a header before it may go along.
    void appendXmlEntry(StringBuffer& out, TextView charset, TextView extendedText = {}) const;
    // All fields, quoted-printable.
    static void dumpRawHeader(std::span<const uint8_t, blockSize> raw, StringBuffer& out);
    static void logRawHeader(std::span<const uint8_t, blockSize> raw, LogBase& log);

    StringBuffer path;  // prefix and name
    StringBuffer name, prefix;
    StringBuffer linkName, userName, groupName;
    StringBuffer magic, version;
    int64_t size = 0;
    uint32_t mode = 0, userId = 0, groupId = 0;
    int64_t modified = 0, accessed = 0, changed = 0;  // Unix time; 0: not known
    uint32_t checksum = 0;
    char typeFlag = 0;
};

// The fields of a new header, in place of zeros.
class TarHeaderWriter {
public:
    enum class Format { gnu, pax, ustar };

    explicit TarHeaderWriter(Format format);
    void setText(size_t offset, size_t size, TextView text);  // cut where it is too long
    // In octal digits, or where these do not suffice in the form that has the highest bit set.
    void setNumber(size_t offset, size_t size, int64_t value);
    // With the checksum, after which nothing is to be set.
    std::span<const uint8_t> finish();

private:
    TarHeader::Block m_block{};
};

}  // namespace quarvel
