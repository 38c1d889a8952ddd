#include "xml/xmp/Jpeg.h"

#include <utility>

#include "core/ByteReader.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "xml/xmp/XmpItem.h"

namespace quarvel {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint8_t startOfImage = 0xD8, endOfImage = 0xD9, startOfScan = 0xDA, app1 = 0xE1, app2 = 0xE2;
constexpr size_t maxSegment = 0xFFFF;
// Parts that a packet too large for one segment goes on in. They count and sign each other.
constexpr std::string_view extensionNamespace = "http://ns.adobe.com/xmp/extension/";

bool standsAlone(uint8_t marker) { return marker == 0x01 || (marker >= 0xD0 && marker <= startOfImage); }

bool isFrameHeader(uint8_t marker) {
    return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

std::string_view textOf(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// Goes from marker to marker, up to the image's data.
class Segments {
public:
    enum class Step { segment, tooSmall, end, truncated, failed };

    Segments(Bytes jpeg, LogBase& log) : m_jpeg(jpeg), m_log(log) {}

    static bool isJpeg(Bytes image) { return image.size() > 2 && image[0] == 0xFF && image[1] == startOfImage; }

    Step next() {
        size_t start = m_next;
        while (start < m_jpeg.size() && m_jpeg[start] != 0xFF) ++start;
        if (start > m_next) m_log.LogDataLong("skipCount", int64_t(start - m_next));
        between = m_jpeg.subspan(m_next, start - m_next);
        if (start >= m_jpeg.size()) return fail(start > m_next ? "JPEG parse error 1c" : "JPEG parse error 1");
        size_t at = start;
        while (at < m_jpeg.size() && m_jpeg[at] == 0xFF) ++at;
        if (at >= m_jpeg.size()) return fail("JPEG parse error 3");
        marker = m_jpeg[at++];
        data = {};
        whole = m_jpeg.subspan(start, at - start);
        m_next = at;
        if (marker == startOfScan || marker == endOfImage) {
            whole = m_jpeg.subspan(start);
            return Step::end;
        }
        if (standsAlone(marker)) return Step::segment;
        ByteReader reader(m_jpeg.subspan(at));
        uint16_t size;  // its own two bytes count too
        if (!reader.u16(size)) return fail("JPEG parse error 4");
        if (size < 2) {
            m_log.LogError("Segment size is too small.");
            m_next = at + 2;
            return Step::tooSmall;
        }
        if (!reader.bytes(size - 2u, data)) {
            m_log.LogDataLong("segDataSize", size - 2);
            m_log.LogDataLong("numReceived", int64_t(reader.left()));
            return Step::truncated;
        }
        m_next = at + size;
        whole = m_jpeg.subspan(start, m_next - start);
        return Step::segment;
    }

    uint8_t marker = 0;
    Bytes between;  // the segment before and this one
    Bytes whole;    // with its marker; at the end, all that is left
    Bytes data;

private:
    Step fail(TextView message) {
        m_log.LogError(message);
        return Step::failed;
    }

    Bytes m_jpeg;
    size_t m_next = 0;
    LogBase& m_log;
};

struct App1 {
    std::string_view name;  // says whose data follow
    std::string_view data;

    bool isExif() const { return name == "Exif"; }
    // Whether it goes on what one of these packets begins.
    bool extends(std::string_view packets) const {
        constexpr size_t signature = 32;  // both name it
        return name == extensionNamespace && data.size() >= signature &&
               packets.find(data.substr(0, signature)) != packets.npos;
    }
    bool isXmp() const {
        return !isExif() && name != extensionNamespace &&
               (data.starts_with("<?xpacket ") || data.find("x:xmpmeta") != data.npos);
    }
};

bool parseXmpData(const Segments& segment, App1& out) {
    if (segment.marker != app1) return false;
    std::string_view text = textOf(segment.data);
    size_t zero = text.find('\0');
    if (zero == text.npos || zero + 1 == text.size()) return false;
    out.name = text.substr(0, zero);
    out.data = text.substr(zero + 1);
    out.data = out.data.substr(0, out.data.find_last_not_of('\0') + 1);
    return true;
}

bool writePacket(std::string_view name, std::string_view packet, TextView tooLarge, DataBuffer& out, LogBase& log) {
    size_t size = 2 + name.size() + 1 + packet.size();
    if (size > maxSegment) {
        log.LogError(tooLarge);
        return false;
    }
    out.appendTwoBytes(0xFF, app1);
    out.appendUint16BE(uint16_t(size));
    out.appendStr(name);
    out.appendChar(0);
    return out.appendStr(packet);
}

bool writeNewPackets(std::span<const std::string>& packets, DataBuffer& out, LogBase& log) {
    for (const std::string& packet : std::exchange(packets, {}))
        if (!writePacket(xmpNamespace, packet, "XMP is too large for a JPG segment.", out, log)) return false;
    return true;
}

// Lists the further images of the file (previews, depth, brightness) by their distance from here.
bool listsImages(const Segments& segment) {
    return segment.marker == app2 && textOf(segment.data).starts_with(std::string_view("MPF\0", 4));
}

bool isCutOff(LogBase& log) {
    log.LogError("JPEG parse error 5b");
    return false;
}

}  // namespace

bool loadJpeg(Bytes jpeg, std::vector<std::string>& packets, LogBase& log) {
    LogContextExitor context(log, "loadJpeg");
    if (!Segments::isJpeg(jpeg)) {
        log.LogInfo("This is not a JPEG image.");
        log.LogError("JPEG parse error 1c");
        return false;
    }
    for (Segments segment(jpeg, log);;) {
        switch (segment.next()) {
            case Segments::Step::failed:
                return false;
            case Segments::Step::end:
                return true;
            case Segments::Step::truncated:
                if (segment.marker == app1) log.LogInfo("Skipping unterminated APP1 segment...");
                return true;
            case Segments::Step::tooSmall:
                continue;
            case Segments::Step::segment:
                break;
        }
        if (segment.marker != app1) continue;
        LogContextExitor inner(log, "APP1_segment");
        log.LogInfo("Checking APP1 segment for XMP...");
        App1 content;
        if (!parseXmpData(segment, content))
            log.LogError("Did not find null-terminated namespace.");
        else if (content.isExif())
            log.LogInfo("This segment contains Exif data, not XMP...");
        else if (content.isXmp())
            packets.emplace_back(content.data);
        else
            log.LogInfo(content.name == xmpNamespace ? "XMP does not begin with xpacket."
                                                     : "This may not be an XMP packet...");
    }
}

bool writeJpeg(Bytes jpeg, const XmpPackets& packets, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "writeJpeg");
    out.ensureBuffer(out.getSize() + jpeg.size() + 0x10000);
    Segments segment(jpeg, log);
    std::span<const std::string> added = packets.added;
    std::string removed;
    for (size_t next = 0;;) {
        Segments::Step step = segment.next();
        if (step == Segments::Step::failed || step == Segments::Step::tooSmall) return false;
        if (step == Segments::Step::truncated) return isCutOff(log);
        out.append(segment.between);
        if (step == Segments::Step::end) break;
        if (listsImages(segment) && next == packets.present.size() && !writeNewPackets(added, out, log)) return false;
        App1 content;
        if (!parseXmpData(segment, content) || !content.isXmp()) {
            if (!content.extends(removed)) out.append(segment.whole);
            continue;
        }
        if (next >= packets.present.size()) {
            log.LogError("The image has other XMP packets than when it was loaded.");
            return false;
        }
        const XmpPackets::Packet& packet = packets.present[next++];
        if (packet.removed) {
            removed += content.data;
            continue;
        }
        if (packet.text == content.data)
            out.append(segment.whole);
        else if (!writePacket(content.name, packet.text, "New XMP segment is too large.  JPG segments are 64K maximum.",
                              out, log))
            return false;
    }
    if (segment.marker != startOfScan) {
        log.LogError("The JPEG has no image data.");
        return false;
    }
    return writeNewPackets(added, out, log) && out.append(segment.whole);
}

bool writeJpegWithoutMetaData(Bytes jpeg, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "writeJpegWithoutMetaData");
    out.clear();
    for (Segments segment(jpeg, log);;) {
        Segments::Step step = segment.next();
        if (step == Segments::Step::failed || step == Segments::Step::tooSmall) return false;
        if (step == Segments::Step::truncated) return isCutOff(log);
        App1 content;
        bool isMetaData =
            step == Segments::Step::segment && parseXmpData(segment, content) &&
            (content.isExif() || content.isXmp() || content.name == xmpNamespace || content.name == extensionNamespace);
        if (!isMetaData) out.append(segment.whole);
        if (step == Segments::Step::end) return true;
    }
}

bool getJpegInfo(Bytes jpeg, JpegInfo& info, LogBase& log) {
    LogContextExitor context(log, "getJpegInfo");
    info = {};
    Segments segment(jpeg, log);
    for (;;) {
        Segments::Step step = segment.next();
        if (step == Segments::Step::tooSmall) continue;
        if (step != Segments::Step::segment) break;
        if (!isFrameHeader(segment.marker)) continue;
        Bytes data = segment.data;
        if (data.size() < 6) break;
        info.bitsPerComponent = data[0];
        info.height = data[1] << 8 | data[2];
        info.width = data[3] << 8 | data[4];
        info.numComponents = data[5];
        return true;
    }
    log.LogError("Unable to get JPEG info");
    return false;
}

}  // namespace quarvel
