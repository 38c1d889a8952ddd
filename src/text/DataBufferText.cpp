// Members of DataBuffer that need the charsets and encodings.

#include "core/Ascii.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/Numbers.h"
#include "core/Unicode.h"
#include "core/XString.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"
#include "text/EncodingConvert.h"
#include "text/Uuencode.h"

namespace quarvel {

// The names that every class knows, and three more: "qp-" and a line length, "base64_crEntity", and "url", which
// leaves commas here.
bool DataBuffer::encodeByName(TextView encoding, const void* bytes, size_t count, StringBuffer& out) {
    if (!bytes) count = 0;
    StringBuffer name(encoding);
    name.trim();
    ContentCoding coding;
    if (name.beginsWithNoCase("qp-")) {
        size_t digits;
        uint32_t length = parseDecimalUIntEx(name.view().substr(3), digits);
        if (digits) coding.setLineLength(length);
        return coding.encodeQuotedPrintable(bytes, count, out);
    }
    if (name.equalsNoCase("base64_crEntity")) return coding.encodeBase64CrEntity(bytes, count, out);
    if (name.equalsNoCase("url")) return (coding.urlEncodeRfc3986Comma(bytes, count, out), true);
    int id = name.isEmpty() ? 0 : _clsEncode::encodingIdFromName(name);
    if (id) return _clsEncode::encodeById(id, {static_cast<const uint8_t*>(bytes), count}, out);
    out.clear();
    return false;
}

bool DataBuffer::encodeDB(TextView encoding, StringBuffer& out) const {
    return encodeByName(encoding, getData(), getSize(), out);
}

bool DataBuffer::encodeRange(TextView encoding, size_t offset, size_t count, StringBuffer& out) const {
    if (offset >= getSize()) return false;
    return encodeByName(encoding, getData() + offset, std::min(count, getSize() - offset), out);
}

bool DataBuffer::parseEncoded(size_t& index, size_t count, TextView encoding, StringBuffer& out) const {
    if (index > getSize() || count > getSize() - index) return false;
    if (!encodeByName(encoding, getData() + index, count, out)) return false;
    index += count;
    return true;
}

bool DataBuffer::appendEncoded(TextView text, TextView encoding) {
    if (encoding.isNone()) return false;
    if (text.empty()) return true;
    int id = _clsEncode::encodingIdFromName(encoding);
    if (id == 0) id = charsetNameToCodePageStr(encoding);
    return id != 0 && appendDecodedById(text, id);
}

bool DataBuffer::appendDecodedById(TextView text, int id) {
    constexpr int uuencoded = 8;
    LogNull log;
    if (id == 0 || id == codepage::utf8) return appendStr(text);
    if (id == uuencoded) return Uu().uuDecode(text, true, *this);
    if (id < 100 && id != 37) return _clsEncode::decodeById(id, text, *this, true, log);
    return EncodingConvert().EncConvert(codepage::utf8, id, text.data(), text.size(), *this, log);
}

bool DataBuffer::looksLikeUtf8NotCodePage(int codePage) const {
    bool hasAccents = false;
    for (size_t i = 0; i + 1 < getSize() && !hasAccents; ++i)
        hasAccents = (getData()[i] & 0xFE) == 0xC2 && getData()[i + 1] >= 0x80;
    if (!hasAccents) return false;
    LogNull log;
    DataBuffer converted;
    EncodingConvert conversion;
    return !conversion.EncConvert(codePage, codepage::utf8, getData(), getSize(), converted, log) ||
           conversion.hadErrors();
}

bool DataBuffer::decodeToXString(TextView charset, XString& out) const {
    out.clear();
    LogNull log;
    return out.setFromEncodedByName(charset, *this, &log);
}

namespace {

// The layout of a document that begins with "<" in UTF-16 or UTF-32; 0 for none of them.
int wideXmlCodePage(const DataBuffer& xml) {
    if (xml.getSize() < 5) return 0;
    auto zero = [&](size_t i) { return xml.byteAt(i) == 0; };
    if (zero(1) && zero(2) && zero(3)) return codepage::utf32;
    if (zero(0) && zero(1) && zero(2)) return codepage::utf32BE;
    if (zero(1) && zero(3)) return codepage::utf16;
    if (zero(0) && zero(2)) return codepage::utf16BE;
    return 0;
}

// The charset that the XML declaration names, in lower case. One further on belongs to a document inside of this one,
// or stands in a comment that anybody could have written.
std::string declaredCharset(std::string_view xml) {
    while (!xml.empty() && isBlank(xml.front())) xml.remove_prefix(1);
    size_t end = xml.find('>');
    if (end == xml.npos || !equalIgnoringCase(xml.substr(0, 5), "<?xml") || !isBlank(xml[5])) return {};
    std::string declaration;
    for (char c : xml.substr(0, end))
        if (c != ' ' && c != '\t' && c != '\r' && c != '\n') declaration += char(asciiLower(uint8_t(c)));
    for (char quote : {'"', '\''}) {
        std::string before = std::string("encoding=") + quote;
        size_t at = declaration.find(before);
        if (at == declaration.npos) continue;
        at += before.size();
        size_t close = declaration.find(quote, at);
        return close == declaration.npos ? std::string() : declaration.substr(at, close - at);
    }
    return {};
}

}  // namespace

// The declaration keeps what it says.
bool DataBuffer::convertXmlToUtf8(LogBase& log) {
    if (isEmpty()) return false;
    LogContextExitor context(log, "convertXmlToUtf8");
    auto convert = [&](int codePage, size_t skip) {
        DataBuffer converted;
        if (!EncodingConvert().EncConvert(codePage, codepage::utf8, getData() + skip, getSize() - skip, converted, log))
            return false;
        takeDb(converted);
        return true;
    };
    static constexpr struct {
        std::string_view mark;
        int codePage;
    } marks[] = {{{"\xFF\xFE\0\0", 4}, codepage::utf32},
                 {{"\0\0\xFE\xFF", 4}, codepage::utf32BE},
                 {"\xFF\xFE", codepage::utf16},
                 {"\xFE\xFF", codepage::utf16BE}};
    for (const auto& row : marks)
        if (text().starts_with(row.mark)) return convert(row.codePage, row.mark.size());
    if (text().starts_with("\xEF\xBB\xBF")) {
        removeHead(3);
        return true;
    }
    if (int codePage = wideXmlCodePage(*this)) return convert(codePage, 0);

    std::string charset = declaredCharset(text());
    int codePage = charset.empty() ? 0 : charsetNameToCodePageStr(charset);
    if (codePage < 100 || codePage == codepage::utf8) return true;
    // Text whose declaration could be read as it is has ASCII in its places, whatever it says. In a charset that has
    // not, as UTF-16, UTF-7 and EBCDIC, a comment could turn into elements that no signature covers.
    constexpr std::string_view sample = "<?xml+AD0-";
    DataBuffer read;
    LogNull quiet;
    if (!EncodingConvert().EncConvert(codePage, codepage::utf8, sample.data(), sample.size(), read, quiet) ||
        read.text() != sample)
        return true;
    if (log.isVerbose()) log.LogData("convertFromCharset", charset);
    return convert(codePage, 0);
}

namespace {

template <class Map>
void mapUnits(DataBuffer& text, Map map) {
    uint8_t* data = text.getData();
    for (size_t i = 0; i + 1 < text.getSize(); i += 2) {
        char16_t unit;
        std::memcpy(&unit, data + i, 2);
        unit = char16_t(map(unit));
        std::memcpy(data + i, &unit, 2);
    }
}

}  // namespace

void DataBuffer::lowerCaseUtf16() { mapUnits(*this, toLowerCharacter); }
void DataBuffer::upperCaseUtf16() { mapUnits(*this, toUpperCharacter); }

}  // namespace quarvel
