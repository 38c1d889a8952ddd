#include "text/WholeCharacters.h"

#include <algorithm>

#include "text/CharsetNames.h"
#include "text/CodePages.h"

namespace quarvel {

namespace {

constexpr int gb18030 = 54936, eucJp = 51932, eucJpOld = 20932;

size_t wholeUtf8(std::span<const uint8_t> bytes) {
    for (size_t back = 1; back <= std::min<size_t>(3, bytes.size()); ++back) {
        const uint8_t byte = bytes[bytes.size() - back];
        if ((byte & 0xC0) == 0x80) continue;
        const size_t length = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
        return length > back ? bytes.size() - back : bytes.size();
    }
    return bytes.size();
}

size_t wholeUtf16(std::span<const uint8_t> bytes, size_t highByte) {
    const size_t even = bytes.size() & ~size_t(1);
    return even && (bytes[even - 2 + highByte] & 0xFC) == 0xD8 ? even - 2 : even;
}

size_t lengthFrom(int codePage, std::span<const uint8_t> bytes) {
    const uint8_t lead = bytes[0];
    if (lead < 0x80) return 1;
    if (codePage == codepage::shiftJis) return lead == 0x80 || (lead >= 0xA0 && lead < 0xE0) || lead > 0xFC ? 1 : 2;
    if (codePage == gb18030) return bytes.size() > 1 && bytes[1] >= '0' && bytes[1] <= '9' ? 4 : 2;
    if (codePage == eucJp || codePage == eucJpOld) return lead == 0x8F ? 3 : 2;
    return lead == 0x80 || lead == 0xFF ? 1 : 2;
}

}  // namespace

size_t wholeCharacters(int codePage, std::span<const uint8_t> bytes) {
    switch (codePage) {
        case codepage::utf8:
            return wholeUtf8(bytes);
        case codepage::utf16:
            return wholeUtf16(bytes, 1);
        case codepage::utf16BE:
            return wholeUtf16(bytes, 0);
        case codepage::utf32:
        case codepage::utf32BE:
            return bytes.size() & ~size_t(3);
    }
    const CodePage* const table = findCodePage(codePage);
    if (codePage != gb18030 && codePage != eucJp && codePage != eucJpOld && !(table && table->hasPairs))
        return bytes.size();
    size_t at = 0;
    while (at < bytes.size()) {
        const size_t length = lengthFrom(codePage, bytes.subspan(at));
        if (length > bytes.size() - at) break;
        at += length;
    }
    return at;
}

}  // namespace quarvel
