#include "io/Shortcut.h"

#include "core/Memory.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

// Reads from the front, and remembers that it was asked for more than there is.
class Cursor {
public:
    explicit Cursor(std::span<const uint8_t> bytes) : m_rest(bytes) {}

    std::span<const uint8_t> take(size_t count) {
        if (count > m_rest.size()) {
            m_complete = false;
            m_rest = {};
            return {};
        }
        auto taken = m_rest.first(count);
        m_rest = m_rest.subspan(count);
        return taken;
    }
    uint16_t u16() {
        auto bytes = take(2);
        return bytes.empty() ? 0 : readUInt16(true, bytes.data());
    }
    uint32_t u32() {
        auto bytes = take(4);
        return bytes.empty() ? 0 : readUInt32(true, bytes.data());
    }
    bool isComplete() const { return m_complete; }

private:
    std::span<const uint8_t> m_rest;
    bool m_complete = true;
};

}  // namespace

bool Shortcut::load(TextView path, LogBase& log) {
    StringBuffer file(path);
    file.trimRight();
    if (!isShortcutName(file)) file.append(".lnk");
    bool known;
    DataBuffer data;
    return FileSys::fileSize64(file, log, known) <= 100000 && known && data.loadFileUtf8(file, log) &&
           read(data.bytes(), log);
}

bool Shortcut::read(std::span<const uint8_t> bytes, LogBase& log) {
    enum Flag : uint32_t { hasTargets = 1, hasLinkInfo = 2, isUnicode = 0x80 };
    // Where a file ends too soon, told by number: the fields of the header, then what follows it.
    auto fail = [&](int point) { return (log.LogDataLong("failPoint", point), false); };
    Cursor in(bytes);
    uint32_t headerSize = in.u32();
    if (!in.isComplete()) return fail(1);
    if (headerSize != 0x4C) return false;
    in.take(16);
    uint32_t flags = in.u32();
    if (!in.isComplete()) return fail(bytes.size() < 20 ? 2 : 3);
    constexpr size_t headerEnds[] = {28, 36, 44, 52, 56, 60, 64, 66, 76};
    for (size_t i = 0; i < std::size(headerEnds); ++i)
        if (bytes.size() < headerEnds[i]) return fail(int(std::min<size_t>(i, 7)) + 4);
    in.take(76 - 24);

    if (flags & hasTargets) {
        in.u16();
        if (!in.isComplete()) return fail(12);
        for (uint16_t size; (size = in.u16()) != 0;) {
            if (size < 2 || (in.take(size - 2), !in.isComplete())) return fail(14);
        }
        if (!in.isComplete()) return fail(13);
    }
    if (flags & hasLinkInfo) {
        uint32_t size = in.u32();
        if (size < 4 || (in.take(size - 4), !in.isComplete())) return fail(15);
    }
    XString* texts[] = {&name, &relativePath, &workingDir, &arguments, &iconLocation};
    for (int i = 0; i < 5; ++i) {
        texts[i]->clear();
        if (!(flags & 0x4u << i)) continue;
        size_t count = in.u16();
        if (!in.isComplete()) return fail(16 + 2 * i);
        DataBuffer text(in.take(flags & isUnicode ? count * 2 : count));
        if (!in.isComplete()) return fail(17 + 2 * i);
        texts[i]->setFromEncodedByName(flags & isUnicode ? "utf-16" : "ansi", text, &log);
    }
    return true;
}

}  // namespace quarvel
