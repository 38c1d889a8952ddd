#include "io/Shortcut.h"

#include "core/ByteReader.h"
#include "io/FileSys.h"

namespace quarvel {

bool Shortcut::load(TextView path, LogBase& log) {
    StringBuffer file(path);
    file.trimRight();
    if (!isShortcutName(file)) file.append(".lnk");
    bool known;
    DataBuffer data;
    return FileSys::fileSize64(file, known, log) <= 100000 && known && data.loadFileUtf8(file, log) &&
           read(data.bytes(), log);
}

bool Shortcut::read(std::span<const uint8_t> bytes, LogBase& log) {
    enum Flag : uint32_t { hasTargets = 1, hasLinkInfo = 2, isUnicode = 0x80 };
    // Where a file ends too soon, told by number: the fields of the header, then what follows it.
    auto fail = [&](int point) { return (log.LogDataLong("failPoint", point), false); };
    ByteReader in(bytes);
    uint32_t headerSize, flags;
    if (!in.u32le(headerSize)) return fail(1);
    if (headerSize != 0x4C) return false;
    if (!in.skip(16)) return fail(2);
    if (!in.u32le(flags)) return fail(3);
    constexpr size_t headerEnds[] = {28, 36, 44, 52, 56, 60, 64, 66, 76};
    for (size_t i = 0; i < std::size(headerEnds); ++i)
        if (bytes.size() < headerEnds[i]) return fail(int(std::min<size_t>(i, 7)) + 4);
    if (!in.skip(76 - 24)) return fail(11);

    if (flags & hasTargets) {
        uint16_t size;
        if (!in.u16le(size)) return fail(12);
        do {
            if (!in.u16le(size)) return fail(13);
            if (size && (size < 2 || !in.skip(size - 2u))) return fail(14);
        } while (size);
    }
    if (flags & hasLinkInfo) {
        uint32_t size;
        if (!in.u32le(size) || size < 4 || !in.skip(size - 4u)) return fail(15);
    }
    XString* texts[] = {&name, &relativePath, &workingDir, &arguments, &iconLocation};
    for (int i = 0; i < 5; ++i) {
        texts[i]->clear();
        if (!(flags & 0x4u << i)) continue;
        uint16_t count;
        ByteReader::Bytes text;
        if (!in.u16le(count)) return fail(16 + 2 * i);
        if (!in.bytes(flags & isUnicode ? count * 2u : count, text)) return fail(17 + 2 * i);
        texts[i]->setFromEncodedByName(flags & isUnicode ? "utf-16" : "ansi", DataBuffer(text), &log);
    }
    return true;
}

}  // namespace quarvel
