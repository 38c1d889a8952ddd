// What a DataBuffer's bytes look like as text, and changes that need no charset tables.

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "core/Unicode.h"
#include "core/XString.h"

namespace quarvel {

void DataBuffer::encodeHex(const void* bytes, size_t count, bool colons, StringBuffer& out) {
    if (!colons) {
        out.appendHexBytes(bytes, count, false);
        return;
    }
    auto from = static_cast<const uint8_t*>(bytes);
    out.ensureExtraCapacity(count * 3);
    for (size_t i = 0; from && i < count; ++i) {
        if (i) out.appendChar(':');
        out.appendHex(from[i], false, 2);
    }
}

void DataBuffer::toHexSb(StringBuffer& out) const { encodeHex(getData(), getSize(), false, out); }

// What the bytes look like

int DataBuffer::detectObviousCodePage() const {
    if (isEmpty()) return -1;
    static constexpr struct {
        std::string_view mark;
        int codePage;
    } marks[] = {
        {{"\xFF\xFE\0\0", 4}, 12000}, {{"\0\0\xFE\xFF", 4}, 12001}, {"\xFF\xFE", 1200},
        {"\xFE\xFF", 1201},           {"\xEF\xBB\xBF", 65001},
    };
    for (const auto& row : marks)
        if (text().starts_with(row.mark)) return row.codePage;

    // Latin text in UTF-16 has a zero in every second byte; a few, or one in eight, are enough. Whole runs of them are
    // in logs of any charset where a machine went down.
    constexpr ptrdiff_t enough = 32;
    const ptrdiff_t share = std::max<ptrdiff_t>(getSize() / 8, 1);
    const auto isZero = [&](size_t i) { return i < getSize() && getData()[i] == 0; };
    for (size_t first : {1, 0}) {
        ptrdiff_t zeros = 0;
        for (size_t i = first; i < getSize() && zeros <= enough; i += 2)
            if (isZero(i)) zeros += isZero(i ^ 1) ? -1 : 1;
        if (zeros > enough || zeros >= share) return first == 1 ? 1200 : 1201;
    }
    return -1;
}

bool DataBuffer::is7bit(size_t window) const {
    return std::ranges::none_of(bytes().first(countFrom(0, window)), [](uint8_t byte) { return byte >= 0x80; });
}

bool DataBuffer::isUtf16LeLatin1() const {
    if (isEmpty()) return false;
    for (size_t i = 1; i < getSize(); i += 2)
        if (getData()[i]) return false;
    return true;
}

bool DataBuffer::hasBareLineEnding() const {
    for (size_t i = 0; i < getSize(); ++i) {
        if (getData()[i] == '\n') return true;
        if (getData()[i] == '\r' && byteAt(++i) != '\n') return true;
    }
    return false;
}

bool DataBuffer::findXmlEncodingValue(TextView xml, StringBuffer& out) {
    out.weakClear();
    std::string_view text = xml;
    size_t at = findIgnoringCase(text, "encoding");
    if (at == std::string_view::npos) return false;
    at = text.find('=', at);
    if (at == std::string_view::npos) return false;
    at = text.find_first_not_of(" \t\r\n", at + 1);
    if (at == std::string_view::npos) return false;
    if (text[at] == '"') ++at;
    if (at < text.size() && text[at] == '\'') ++at;
    size_t end = text.find_first_of("\"'", at);
    if (end == std::string_view::npos || end == at) return false;
    return out.append(text.substr(at, end - at));
}

bool DataBuffer::getXmlCharset(StringBuffer& out) const { return findXmlEncodingValue(text(), out); }

// UTF-16 text. A buffer's bytes may lie at any address, so units are copied, not pointed at.

namespace {

uint16_t unitAt(const uint8_t* data, size_t index) {
    uint16_t unit;
    std::memcpy(&unit, data + index * 2, 2);
    return unit;
}

void setUnit(uint8_t* data, size_t index, uint16_t unit) { std::memcpy(data + index * 2, &unit, 2); }

std::u16string unitsOf(const DataBuffer& data) {
    std::u16string text(data.getSize() / 2, u'\0');
    if (!text.empty()) std::memcpy(text.data(), data.getData(), text.size() * 2);
    return text;
}

}  // namespace

void DataBuffer::cvUtf16ToUtf8(DataBuffer& out) const {
    std::string utf8 = utf16ToUtf8(unitsOf(*this));
    out.clear();
    out.appendStr(utf8);
}

void DataBuffer::getUtf16AsUtf8Sb(StringBuffer& out) const { out.setString(utf16ToUtf8(unitsOf(*this))); }

void DataBuffer::dropOddBytes() {
    uint8_t* data = getData();
    size_t kept = (getSize() + 1) / 2;
    for (size_t i = 1; i < kept; ++i) data[i] = data[i * 2];
    setDataSize(kept);
}

void DataBuffer::keep7bitNonNul() {
    auto all = bytesRw();
    auto end = std::remove_if(all.begin(), all.end(), [](uint8_t byte) { return byte == 0 || byte >= 0x80; });
    shorten(size_t(all.end() - end));
}

void DataBuffer::removeUtf16Char(uint16_t unit) {
    if (unit == 0) return;
    uint8_t* data = getData();
    size_t kept = 0;
    for (size_t i = 0, n = getSize() / 2; i < n; ++i) {
        uint16_t current = unitAt(data, i);
        if (current != unit) setUnit(data, kept++, current);
    }
    setDataSize(kept * 2);
}

void DataBuffer::replaceUtf16Char(uint16_t from, uint16_t to) {
    if (from == 0 || to == 0) return;
    uint8_t* data = getData();
    for (size_t i = 0, n = getSize() / 2; i < n; ++i)
        if (unitAt(data, i) == from) setUnit(data, i, to);
}

size_t DataBuffer::replaceAllUtf16(const XString& find, const XString& by) {
    std::u16string_view pattern = find.getUtf16View(), replacement = by.getUtf16View();
    if (pattern.empty()) return 0;
    std::u16string text = unitsOf(*this), result;
    size_t count = 0, from = 0;
    for (size_t at; (at = text.find(pattern, from)) != text.npos; from = at + pattern.size(), ++count)
        result.append(text, from, at - from).append(replacement);
    if (count == 0) return 0;
    result.append(text, from);
    clear();
    append(result.data(), result.size() * 2);
    return count;
}

bool DataBuffer::chopAtFirstUtf16(uint16_t unit) {
    if (unit == 0) return false;
    size_t count = getSize() / 2, at = 0;
    uint8_t* data = getData();
    while (at < count && unitAt(data, at) != unit) ++at;
    bool found = at < count;
    if (found) setUnit(data, at++, 0);
    setDataSize(at * 2);
    return found;
}

bool DataBuffer::chopAtLastUtf16(uint16_t unit) {
    if (unit == 0) return false;
    size_t count = getSize() / 2, at = count;
    uint8_t* data = getData();
    while (at > 0 && unitAt(data, at - 1) != unit) --at;
    if (at > 0) setUnit(data, at - 1, 0);
    setDataSize((at > 0 ? at : count) * 2);
    return at > 0;
}

// Clean-ups

void DataBuffer::stripAnsiEscapes() {
    // Asks a terminal for its size: save the cursor, go to the far corner, report, come back.
    static constexpr std::string_view sizeQuery = "\x1B\x37\x1B[r\x1B[999;999H\x1B[6n\x1B\x38";
    constexpr size_t maxColour = 15;
    if (!containsChar(0x1B)) return;
    uint8_t* data = getData();
    std::string_view from = text();
    size_t kept = 0;
    for (size_t i = 0; i < from.size();) {
        if (from[i] == '\x1B') {
            if (from.substr(i).starts_with(sizeQuery)) {
                i += sizeQuery.size();
                continue;
            }
            size_t end = from.substr(i, maxColour + 1).find('m');
            if (i + 1 < from.size() && from[i + 1] == '[' && end != from.npos) {
                i += end + 1;
                continue;
            }
        }
        data[kept++] = uint8_t(from[i++]);
    }
    setDataSize(kept);
}

void DataBuffer::composeDiacritics() {
    // For each second byte of a combining mark: letters, and the second bytes of what they become.
    static constexpr struct {
        uint8_t mark;
        std::string_view letters, composed;
    } marks[] = {
        {0x88, "aeiouyAEIOUY", "\xA4\xAB\xAF\xB6\xBC\xBF\x84\x8B\x8F\x96\x9C\xB8"},
        {0x80, "aeiouAEIOU", "\xA0\xA8\xAC\xB2\xB9\x80\x88\x8C\x92\x99"},
        {0x81, "aeiouyAEIOUY", "\xA1\xA9\xAD\xB3\xBA\xBD\x81\x89\x8D\x93\x9A\x9D"},
        {0x82, "aeiouAEIOU", "\xA2\xAA\xAE\xB4\xBB\x82\x8A\x8E\x94\x9B"},
        {0x83, "anoANO", "\xA3\xB1\xB5\x83\x91\x95"},
        {0x8A, "aA", "\xA5\x85"},
        {0xA7, "cC", "\xA7\x87"},
    };
    if (getSize() < 3 || !containsChar(0xCC)) return;
    uint8_t* data = getData();
    size_t kept = 1;
    for (size_t i = 1, size = getSize(); i < size; ++i) {
        data[kept++] = data[i];
        if (data[i] != 0xCC || i + 1 >= size) continue;
        // The base is what stands before the mark in the result: it is a letter there only if one stood here.
        for (const auto& row : marks) {
            size_t at = row.mark == data[i + 1] ? row.letters.find(char(data[kept - 2])) : row.letters.npos;
            if (at == row.letters.npos) continue;
            data[kept - 2] = row.mark == 0x88 && row.letters[at] == 'Y' ? 0xC5 : 0xC3;
            data[kept - 1] = uint8_t(row.composed[at]);
            ++i;
            break;
        }
    }
    setDataSize(kept);
}

}  // namespace quarvel
