#include "text/ReplaceText.h"

#include "text/CharsetNames.h"
#include "text/Gb18030.h"

namespace quarvel {

namespace {

// The reader follows from match to match, and says which ones begin where a character does.
template <class Reader>
size_t replaceWhole(Reader reader, DataBuffer& data, const DataBuffer& from, const DataBuffer& to) {
    DataBuffer result;
    size_t count = 0;
    const uint8_t *kept = reader.at, *search = reader.at;
    while (auto found = DataBuffer::findBytesIn(search, size_t(reader.end - search), from.getData(), from.getSize())) {
        for (char32_t character; reader.at < found;) reader.next(character);
        search = found + 1;
        if (reader.at != found) continue;
        result.append(kept, size_t(found - kept));
        result.append(to.getData(), to.getSize());
        kept = search = reader.at = found + from.getSize();
        ++count;
    }
    if (count == 0) return 0;
    result.append(kept, size_t(reader.end - kept));
    data.takeDb(result);
    return count;
}

}  // namespace

size_t replaceText(DataBuffer& data, int codePage, const DataBuffer& from, const DataBuffer& to) {
    using namespace charset;
    if (data.isEmpty() || from.isEmpty()) return 0;
    const uint8_t* start = std::as_const(data).getData();
    Cursor all{start, start + data.getSize()};
    switch (codePage) {
        case codepage::utf16:
            return replaceWhole(Utf16Reader<std::endian::little>{all}, data, from, to);
        case codepage::utf16BE:
            return replaceWhole(Utf16Reader<std::endian::big>{all}, data, from, to);
        case codepage::utf32:
            return replaceWhole(Utf32Reader<std::endian::little>{all}, data, from, to);
        case codepage::utf32BE:
            return replaceWhole(Utf32Reader<std::endian::big>{all}, data, from, to);
    }
    if (codePage == gb18030) return replaceWhole(Gb18030Reader{{all, findCodePage(codePage), true}}, data, from, to);
    if (const CodePage* page = findCodePage(codePage); page && page->hasPairs)
        return replaceWhole(PageReader{all, page, page->asciiIdentity}, data, from, to);
    return data.replaceAllOccurances(from.getData(), from.getSize(), to.getData(), to.getSize());
}

}  // namespace quarvel
