#include "archive/tar/TarHeader.h"

#include <algorithm>

#include "core/Format.h"
#include "core/LogBase.h"
#include "core/Numbers.h"
#include "io/DataSource.h"
#include "io/DateParser.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

struct Field {
    const char* label;
    size_t offset, size;
};

constexpr Field fields[] = {
    {"name", 0, 100},       {"mode", 100, 8},     {"uid", 108, 8},      {"gid", 116, 8},
    {"size", 124, 12},      {"mtime", 136, 12},   {"chksum", 148, 8},   {"typeflag", 156, 1},
    {"linkname", 157, 100}, {"magic", 257, 6},    {"version", 263, 2},  {"uname", 265, 32},
    {"gname", 297, 32},     {"devmajor", 329, 8}, {"devminor", 337, 8}, {"prefix", 345, 155},
};

TextView text(std::span<const uint8_t> raw, size_t offset, size_t size) {
    const std::string_view field(reinterpret_cast<const char*>(raw.data()) + offset, size);
    return field.substr(0, field.find('\0'));
}

bool isBinary(std::span<const uint8_t> raw, size_t offset) { return raw[offset] & 0x80; }

// Two's complement behind a bit that marks the form. What lies beyond 64 bits is not read.
int64_t decodeBase256(std::span<const uint8_t> bytes) {
    int64_t value = bytes[0] & 0x3F;
    if (bytes[0] & 0x40) value -= 0x40;
    for (uint8_t byte : bytes.subspan(1)) {
        if (value > INT64_MAX >> 8 || value < INT64_MIN >> 8) break;
        value = value * 256 + byte;
    }
    return value;
}

uint64_t readOctalNumber(std::string_view digits) {
    uint64_t value = 0;
    size_t at = 0;
    while (at < digits.size() && digits[at] == ' ') ++at;
    for (; at < digits.size() && digits[at] >= '0' && digits[at] <= '7'; ++at) value = value * 8 + (digits[at] - '0');
    return value;
}

// The check leaves out the field's last byte, and the number may take it in.
bool readOctal(std::span<const uint8_t> raw, size_t offset, size_t size, uint32_t& value) {
    if (!isOctalField(raw.data() + offset, size - 1)) return false;
    value = octalToUInt32(text(raw, offset, size));
    return true;
}

bool readTime(std::span<const uint8_t> raw, size_t offset, int64_t& value) {
    if (isBinary(raw, offset))
        value = decodeBase256(raw.subspan(offset, 12));
    else if (isOctalField(raw.data() + offset, 11))
        value = int64_t(readOctalNumber(text(raw, offset, 12).view()));
    else
        return false;
    return true;
}

bool readId(std::span<const uint8_t> raw, size_t offset, uint32_t& value) {
    if (!isBinary(raw, offset)) return readOctal(raw, offset, 8, value);
    value = uint32_t(decodeBase256(raw.subspan(offset, 8)));
    return true;
}

// Some write large user ids as base64.
uint32_t readBase64Id(TextView digits) {
    DataBuffer bytes;
    ContentCoding::decodeBase64ToDb(digits, bytes);
    return bytes.isEmpty() ? 0 : uint32_t(decodeBase256(bytes.bytes()));
}

void appendElement(StringBuffer& out, const char* tag, TextView value) {
    out.append3("\t\t<", tag, ">");
    out.append(value);
    out.append3("</", tag, ">\r\n");
}

void appendTextElement(StringBuffer& out, const char* tag, TextView value, TextView charset) {
    XString converted;
    converted.appendFromCharset(value, charset);
    converted.encodeXmlSpecial();
    appendElement(out, tag, converted);
}

void appendQuoted(std::span<const uint8_t> raw, const Field& field, StringBuffer& out) {
    ContentCoding().encodeQuotedPrintable(raw.data() + field.offset, field.size, out);
}

}  // namespace

bool TarHeader::readHeader(_qvDataSource& source, Block& raw, bool& isEnd, const _qvIoParams& io, LogBase& log) {
    isEnd = false;
    if (source.readSourceBytes(raw.data(), raw.size(), io, 0, log) != raw.size())
        return fail(log, "Failed to read TAR header.");
    return parseHeader(raw, isEnd, log);
}

bool TarHeader::parseHeader(std::span<const uint8_t, blockSize> raw, bool& isEnd, LogBase& log) {
    clear();
    isEnd = std::ranges::all_of(raw, [](uint8_t byte) { return byte == 0; });
    if (isEnd) {
        if (log.isVerbose()) log.LogInfo("end-of-tar indicated by two all-zero blocks.");
        return true;
    }
    constexpr uint8_t zipSignature[] = {'P', 'K', 3, 4};
    if (std::ranges::equal(raw.first<4>(), zipSignature))
        return fail(log, "This is a .zip archive, not a TAR archive.");

    name.append(text(raw, 0, 100));
    path.append(name);
    if (log.isVerbose()) log.LogDataSb("filename", path);
    typeFlag = char(raw[156]);

    if (isBinary(raw, 124)) {
        if (log.isVerbose()) log.LogInfo("Size is Base256");
        size = decodeBase256(raw.subspan(124, 12));
    } else {
        if (!isOctalField(raw.data() + 124, 11)) return false;
        size = int64_t(readOctalNumber(text(raw, 124, 11).view()));
    }
    if (size < 0) return fail(log, "Invalid size, header is likely garbage.");
    if (log.isVerbose()) log.LogDataInt64("fileSize", size);

    if (!readOctal(raw, 100, 8, mode)) return false;
    if (raw[108] == '+')
        userId = readBase64Id(text(raw, 108, 8));
    else if (!readId(raw, 108, userId))
        return false;
    if (!readId(raw, 116, groupId) || !readTime(raw, 136, modified) || !readOctal(raw, 148, 8, checksum)) return false;

    linkName.append(text(raw, 157, 100));
    magic.append(text(raw, 257, 6));
    version.append(text(raw, 263, 2));
    userName.append(text(raw, 265, 32));
    groupName.append(text(raw, 297, 32));
    if (!magic.equals("ustar ")) prefix.append(text(raw, 345, 155));  // GNU has times there
    if (!prefix.isEmpty()) {
        path.setString(prefix);
        path.append2("/", name);
    }
    return true;
}

void TarHeader::appendXmlEntry(StringBuffer& out, TextView charset, TextView extendedText) const {
    out.append("\t<entry>\r\n");
    appendTextElement(out, "filename", path, charset);
    appendTextElement(out, "name", name, charset);
    appendTextElement(out, "prefix", prefix, charset);
    out.append("\t\t<mode octal=\"");
    uint32ToOctal(mode, 1, out);
    formatToSb(out, "\">%u</mode>\r\n", mode);
    formatToSb(out, "\t\t<uid>%u</uid>\r\n\t\t<gid>%u</gid>\r\n", userId, groupId);
    out.append("\t\t<size>");
    out.appendInt64(size);
    out.append("</size>\r\n");
    appendTextElement(out, "magic", magic, charset);
    appendTextElement(out, "version", version, charset);
    appendTextElement(out, "typeFlag", typeFlag ? TextView(&typeFlag, 1) : TextView(), charset);

    QuarvelSysTime time;
    StringBuffer date;
    FileTime64(modified).toSystemTime(time);
    time.toLocalTime();
    _qvDateParser::sysTimeToRfc822(time, date);
    out.append("\t\t<mtime t=\"");
    out.appendInt64(modified);
    out.append3("\">", date, "</mtime>\r\n");

    if (!linkName.isEmpty()) appendTextElement(out, "linkname", linkName, charset);
    if (!userName.isEmpty()) appendTextElement(out, "uname", userName, charset);
    if (!groupName.isEmpty()) appendTextElement(out, "gname", groupName, charset);
    if (!extendedText.empty() && typeFlag == longName) appendTextElement(out, "longFilename", extendedText, charset);
    if (!extendedText.empty() && typeFlag == extended) appendTextElement(out, "extendedHeader", extendedText, charset);
    out.append("\t</entry>\r\n");
}

void TarHeader::dumpRawHeader(std::span<const uint8_t, blockSize> raw, StringBuffer& out) {
    out.clear();
    for (const Field& field : fields) {
        if (&field != fields) out.append("\r\n");
        out.append2(field.label, ": ");
        appendQuoted(raw, field, out);
    }
    // It stands in a CDATA section, whose end a foreign header could hold.
    out.replaceAllOccurrences(">", "=3E");
}

void TarHeader::logRawHeader(std::span<const uint8_t, blockSize> raw, LogBase& log) {
    LogContextExitor context(log, "tarHeader");
    for (const Field& field : std::span(fields).first(11)) {
        StringBuffer value;
        appendQuoted(raw, field, value);
        log.LogDataSb(field.label, value);
    }
}

// Writing

TarHeaderWriter::TarHeaderWriter(Format format) {
    if (format == Format::gnu) {
        setText(257, 8, "ustar  ");
        return;
    }
    setText(257, 6, "ustar");
    setText(263, 2, "00");
    setNumber(329, 8, 0);
    setNumber(337, 8, 0);
}

void TarHeaderWriter::setText(size_t offset, size_t size, TextView text) {
    std::ranges::copy(text.view().substr(0, size), m_block.begin() + ptrdiff_t(offset));
}

void TarHeaderWriter::setNumber(size_t offset, size_t size, int64_t value) {
    const size_t digits = size - 1;
    uint8_t* const field = m_block.data() + offset;
    if (value >> (3 * digits) == 0) {
        for (size_t i = digits; i-- > 0; value >>= 3) field[i] = uint8_t('0' + (value & 7));
        return;
    }
    for (size_t i = size; i-- > 0; value >>= 8) field[i] = uint8_t(value);
    field[0] |= 0x80;
}

std::span<const uint8_t> TarHeaderWriter::finish() {
    uint32_t sum = 8 * ' ';  // for the field itself
    for (uint8_t byte : m_block) sum += byte;
    setNumber(148, 7, sum);
    m_block[155] = ' ';
    return m_block;
}

}  // namespace quarvel
