#include "pki/keystores/JavaObjectStream.h"

#include "core/LogBase.h"

namespace quarvel {

namespace {

// The half of a pair that stands at this place, or 0: ED A0 80 to ED BF BF.
uint32_t halfAt(std::string_view text, size_t at) {
    if (at + 3 > text.size() || uint8_t(text[at]) != 0xED || (uint8_t(text[at + 1]) & 0xE0) != 0xA0) return 0;
    return 0xD000u | (uint8_t(text[at + 1]) & 0x3Fu) << 6 | (uint8_t(text[at + 2]) & 0x3Fu);
}

void appendHalf(uint32_t half, StringBuffer& out) {
    out.appendChar(0xED);
    out.appendChar(uint8_t(0x80 | (half >> 6 & 0x3F)));
    out.appendChar(uint8_t(0x80 | (half & 0x3F)));
}

}  // namespace

bool readJavaText(ByteReader& in, StringBuffer& out) {
    ByteReader bytes;
    out.clear();
    if (!in.prefixed16(bytes)) return false;
    const std::string_view text(reinterpret_cast<const char*>(bytes.rest().data()), bytes.left());
    for (size_t i = 0; i < text.size();) {
        const uint32_t high = halfAt(text, i), low = high ? halfAt(text, i + 3) : 0;
        if (high >= 0xD800 && high < 0xDC00 && low >= 0xDC00) {
            const uint32_t letter = 0x10000 + ((high - 0xD800) << 10) + (low - 0xDC00);
            for (const int shift : {18, 12, 6, 0})
                out.appendChar(uint8_t((shift == 18 ? 0xF0 : 0x80) | (letter >> shift & 0x3F)));
            i += 6;
        } else {
            out.appendChar(uint8_t(text[i++]));
        }
    }
    return true;
}

void writeJavaText(TextView text, ByteWriter& out) {
    StringBuffer bytes;
    const std::string_view in = text.view();
    for (size_t i = 0; i < in.size();) {
        const auto byte = [&](size_t offset) { return uint32_t(uint8_t(in[i + offset])); };
        if ((byte(0) & 0xF8) == 0xF0 && i + 4 <= in.size()) {
            const uint32_t letter =
                (byte(0) & 7) << 18 | (byte(1) & 0x3F) << 12 | (byte(2) & 0x3F) << 6 | (byte(3) & 0x3F);
            appendHalf(0xD800 + ((letter - 0x10000) >> 10 & 0x3FF), bytes);
            appendHalf(0xDC00 + (letter & 0x3FF), bytes);
            i += 4;
        } else {
            bytes.appendChar(uint8_t(in[i++]));
        }
    }
    out.prefixed16([&] { out.text(bytes); });
}

bool JavaObjectStream::readHeader(ByteReader& in, LogBase& log) {
    uint16_t start = 0, streamVersion = 0;
    if (!in.u16(start) || start != magic) return fail(log, "Stream magic for Java serialized object not correct.");
    if (!in.u16(streamVersion)) return false;
    if (log.isVerbose()) log.LogDataLong("streamVersion", streamVersion);
    return in.expect({object});
}

bool JavaObjectStream::readClass(ByteReader& in, uint16_t& numFields) {
    StringBuffer name;
    constexpr uint8_t serializable = 2;
    return in.expect({classDescription}) && readJavaText(in, name) && in.skip(8) && in.expect({serializable}) &&
           in.u16(numFields);
}

bool JavaObjectStream::readField(ByteReader& in, uint8_t& type) {
    StringBuffer name;
    return in.u8(type) && readJavaText(in, name);
}

bool JavaObjectStream::readString(ByteReader& in, StringBuffer& out) {
    return in.expect({string}) && readJavaText(in, out);
}

bool JavaObjectStream::readBytes(ByteReader& in, ByteReader::Bytes& out) {
    uint16_t numFields;
    uint32_t length;
    if (!in.expect({array})) return false;
    const bool known = in.expect({reference});
    const bool ok = known ? in.skip(4) : readClass(in, numFields) && in.expect({endBlock, null});
    return ok && in.u32(length) && in.bytes(length, out);
}

}  // namespace quarvel
