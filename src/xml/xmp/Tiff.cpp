#include "xml/xmp/Tiff.h"

#include <algorithm>
#include <unordered_set>

#include "core/ByteReader.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "xml/xmp/XmpItem.h"

namespace quarvel {

static constexpr uint16_t xmpTag = 700;
static constexpr uint64_t maxPacket = 5'000'000;
static constexpr size_t entrySize = 12;

static size_t valueSize(uint16_t type) {
    switch (type) {
        case 3:
        case 8:
            return 2;
        case 4:
        case 9:
        case 11:
        case 13:
            return 4;
        case 5:
        case 10:
        case 12:
            return 8;
        default:
            return 1;
    }
}

uint64_t _qvTiff::Entry::size() const { return uint64_t(count) * valueSize(type); }

uint16_t _qvTiff::get16(size_t at) const {
    uint16_t value = 0;
    ByteReader reader(m_tiff.subspan(std::min(at, m_tiff.size())));
    return (m_littleEndian ? reader.u16le(value) : reader.u16(value)) ? value : 0;
}

uint32_t _qvTiff::get32(size_t at) const {
    uint32_t value = 0;
    ByteReader reader(m_tiff.subspan(std::min(at, m_tiff.size())));
    return (m_littleEndian ? reader.u32le(value) : reader.u32(value)) ? value : 0;
}

bool _qvTiff::isTiff(std::span<const uint8_t> bytes) {
    return bytes.size() >= 4 && (bytes[0] == 'I' ? bytes[2] == 42 && bytes[3] == 0 : bytes[2] == 0 && bytes[3] == 42);
}

_qvTiff::Entry _qvTiff::entry(const Directory& directory, size_t index) const {
    size_t at = directory.at + 2 + index * entrySize;
    return {get16(at), get16(at + 2), get32(at + 4), get32(at + 8), at};
}

// Small values stand in the entry itself.
bool _qvTiff::placeOf(const Entry& entry, Place& place) const {
    uint64_t size = entry.size(), start = size <= 4 ? entry.at + 8 : entry.value;
    if (!holds(start, size)) return false;
    place = {size_t(start), size_t(start + size)};
    return true;
}

std::string_view _qvTiff::packetAt(const Place& place) const {
    std::string_view packet(reinterpret_cast<const char*>(m_tiff.data()) + place.start, place.size());
    return packet.substr(0, packet.find_last_not_of('\0') + 1);
}

bool _qvTiff::open(std::span<const uint8_t> tiff, LogBase& log) {
    m_tiff = tiff;
    m_directories.clear();
    if (tiff.size() < 4) return fail(log, "Failed to input 2nd word of TIFF file");
    if (!isTiff(tiff)) return fail(log, "Invalid TIFF file.  Did not find 42.");
    m_littleEndian = tiff[0] == 'I';
    if (tiff.size() < 8) return fail(log, "Failed to input 1st IFD offset");

    std::unordered_set<size_t> seen;
    uint64_t total = 0;
    for (size_t at = get32(4); at != 0; at = m_directories.back().next) {
        LogContextExitor context(log, "readIfd");
        if (!seen.insert(at).second) {
            log.LogInfo("The directories lead back to an earlier one.");
            break;
        }
        if (!holds(at, 2))
            return fail(
                log, m_directories.empty() ? "Failed to seek to 1st IFD offset" : "Failed to seek to next IFD offset");
        size_t count = get16(at);
        log.LogDataLong("numIfdEntries", int64_t(count));
        if (count == 0) break;
        if (!holds(at + 2, count * entrySize)) return fail(log, "Failed to read tag in IFD");
        if (!holds(at + 2, count * entrySize + 4)) return fail(log, "Failed to input next IFD offset");
        // Directories that lie over each other could stand for far more work than the file has bytes.
        total += 6 + count * entrySize;
        if (total > tiff.size()) return fail(log, "The directories of the TIFF file overlap.");
        m_directories.push_back({at, count, get32(at + 2 + count * entrySize)});
    }
    return true;
}

bool _qvTiff::loadTiff(std::vector<std::string>& packets, LogBase& log) const {
    LogContextExitor context(log, "loadTiff");
    uint64_t total = 0;
    for (const Directory& directory : m_directories)
        for (size_t i = 0; i < directory.numEntries; ++i) {
            Entry found = entry(directory, i);
            if (found.tag != xmpTag) continue;
            // Many entries may claim the same bytes, but not for ever.
            if (found.size() > maxPacket || (total += found.size()) > m_tiff.size() + 10 * maxPacket)
                return fail(log, "Invalid XMP byte count");
            Place place;
            if (!placeOf(found, place)) return fail(log, "Failed to read XMP data.");
            packets.emplace_back(packetAt(place));
        }
    return true;
}

// Where the pixels of a directory's image are. False when that is more than the file could hold.
bool _qvTiff::imagePlaces(const Directory& directory, std::vector<Place>& places) const {
    static constexpr uint16_t pairs[][2] = {{273, 279}, {324, 325}, {513, 514}};  // strips, tiles, an old-style JPEG
    for (auto [offsetsTag, sizesTag] : pairs) {
        Place offsets, sizes;
        size_t offsetWidth = 0, sizeWidth = 0;
        for (size_t i = 0; i < directory.numEntries; ++i) {
            Entry found = entry(directory, i);
            if (found.tag == offsetsTag && placeOf(found, offsets)) offsetWidth = valueSize(found.type);
            if (found.tag == sizesTag && placeOf(found, sizes)) sizeWidth = valueSize(found.type);
        }
        if (offsetWidth < 2 || offsetWidth > 4 || sizeWidth < 2 || sizeWidth > 4) continue;
        size_t count = std::min(offsets.size() / offsetWidth, sizes.size() / sizeWidth);
        if (places.size() + count > m_tiff.size() / 2) return false;
        auto number = [&](const Place& place, size_t width, size_t i) -> size_t {
            size_t at = place.start + i * width;
            return width == 2 ? get16(at) : get32(at);
        };
        for (size_t i = 0; i < count; ++i) {
            size_t start = number(offsets, offsetWidth, i);
            places.push_back({start, start + number(sizes, sizeWidth, i)});
        }
    }
    return true;
}

// The packets' places in the order of the entries. A place where something else lies too is shared: nobody writes
// there.
std::vector<_qvTiff::Place> _qvTiff::packetPlaces() const {
    std::vector<Place> places{{0, 8}};
    std::vector<size_t> packets;
    bool known = true;
    for (const Directory& directory : m_directories) {
        places.push_back({directory.at, directory.at + 6 + directory.numEntries * entrySize});
        for (size_t i = 0; i < directory.numEntries; ++i) {
            Entry found = entry(directory, i);
            Place place;
            bool isOutside = placeOf(found, place) && found.size() > 4;
            place.isPacket = found.tag == xmpTag;
            if (place.isPacket) packets.push_back(places.size());
            if (isOutside || place.isPacket) places.push_back(place);
        }
        known = known && imagePlaces(directory, places);
    }
    std::vector<size_t> order(places.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    std::sort(order.begin(), order.end(), [&](size_t a, size_t b) { return places[a].start < places[b].start; });
    size_t furthest = order[0];
    for (size_t i = 1; i < order.size(); ++i) {
        Place &place = places[order[i]], &before = places[furthest];
        if (place.start < before.end && place.size() > 0) place.isShared = before.isShared = true;
        if (place.end > before.end) furthest = order[i];
    }
    std::vector<Place> found;
    for (size_t i : packets) {
        found.push_back(places[i]);
        found.back().isShared |= !known;
    }
    return found;
}

bool _qvTiff::directoriesOverlap() const {
    std::vector<Place> places{{0, 8}};
    for (const Directory& directory : m_directories)
        places.push_back({directory.at, directory.at + 6 + directory.numEntries * entrySize});
    std::sort(places.begin(), places.end(), [](const Place& a, const Place& b) { return a.start < b.start; });
    return std::adjacent_find(places.begin(), places.end(),
                              [](const Place& a, const Place& b) { return b.start < a.end; }) != places.end();
}

class _qvTiff::Writer {
public:
    Writer(const _qvTiff& tiff, const XmpPackets& packets, DataBuffer& out, LogBase& log)
        : m_tiff(tiff), m_packets(packets), m_places(tiff.packetPlaces()), m_out(out), m_log(log) {}

    bool write() {
        if (m_places.size() != m_packets.present.size())
            return fail(m_log, "The image has other XMP packets than when it was loaded.");
        if (m_tiff.m_directories.empty()) return fail(m_log, "The TIFF file has no directory.");
        // To change one of them would change the other.
        if (m_tiff.directoriesOverlap()) return fail(m_log, "The directories of the TIFF file overlap.");
        m_out.clear();
        m_out.append(m_tiff.m_tiff);
        m_out.getData()[1] = m_out.getData()[0];  // the second byte did not count here, but does for others
        for (size_t i = 0; i < m_tiff.m_directories.size(); ++i)
            if (!writeDirectory(m_tiff.m_directories[i], i + 1 == m_tiff.m_directories.size())) return false;
        return m_out.getSize() <= UINT32_MAX || fail(m_log, "The TIFF file would be larger than 4 GB.");
    }

private:
    struct OutputEntry {
        Entry entry;
        const std::string* packet = nullptr;  // to be stored
        Place place;                          // of the packet that it replaces
    };

    bool writeDirectory(const Directory& directory, bool isLast) {
        std::vector<OutputEntry> entries;
        bool changed = false;
        for (size_t i = 0; i < directory.numEntries; ++i) {
            OutputEntry output{m_tiff.entry(directory, i), nullptr, {}};
            if (output.entry.tag == xmpTag) {
                const XmpPackets::Packet& packet = m_packets.present[m_next];
                output.place = m_places[m_next++];
                if (packet.removed) {
                    changed = true;
                    blank(output.place);
                    continue;
                }
                if (packet.text != m_tiff.packetAt(output.place)) output.packet = &packet.text;
            }
            changed |= output.packet != nullptr;
            entries.push_back(output);
        }
        if (isLast && !m_packets.added.empty()) {
            changed = true;
            auto at = std::find_if(entries.begin(), entries.end(), [](auto& e) { return e.entry.tag > xmpTag; });
            std::vector<OutputEntry> added;
            for (const std::string& packet : m_packets.added) {
                m_log.LogInfo("writing new XMP...");
                added.push_back({{xmpTag, 1, 0, 0, 0}, &packet, {}});
            }
            entries.insert(at, added.begin(), added.end());
        }
        size_t link = m_link;
        m_link = directory.at + 2 + directory.numEntries * entrySize;
        if (!changed) return true;
        if (entries.empty()) return fail(m_log, "A TIFF directory can't be without entries.");
        if (entries.size() > 0xFFFF) return fail(m_log, "Too many entries for a TIFF directory.");

        size_t at = directory.at;
        if (entries.size() > directory.numEntries) {
            at = appendZeros(6 + entries.size() * entrySize);
            put32(link, at);
        }
        for (OutputEntry& output : entries)
            if (output.packet) store(output);
        put16(at, entries.size());
        for (size_t i = 0; i < entries.size(); ++i) {
            const Entry& entry = entries[i].entry;
            size_t to = at + 2 + i * entrySize;
            put16(to, entry.tag);
            put16(to + 2, entry.type);
            put32(to + 4, entry.count);
            put32(to + 8, entry.value);
        }
        m_link = at + 2 + entries.size() * entrySize;
        put32(m_link, directory.next);
        return true;
    }

    // A packet stays in its place when it fits there; at the end of the file it may grow.
    void store(OutputEntry& output) {
        const std::string& packet = *output.packet;
        const Place& old = output.place;
        size_t at = old.start;
        bool isOwn = old.size() > 4 && !old.isShared;
        if (isOwn && old.end == m_out.getSize()) m_out.shorten(old.size());
        if (isOwn) blank(old);
        if (!isOwn || at == m_out.getSize() || packet.size() > old.size()) at = appendZeros(packet.size());
        std::copy(packet.begin(), packet.end(), m_out.getData() + at);
        if (valueSize(output.entry.type) != 1) output.entry.type = 1;
        output.entry.count = uint32_t(packet.size());
        output.entry.value = uint32_t(at);
    }

    void blank(const Place& place) {
        if (place.isShared || place.size() <= 4 || place.end > m_out.getSize()) return;
        std::fill(m_out.getData() + place.start, m_out.getData() + place.end, 0);
    }

    size_t appendZeros(size_t count) {
        m_out.appendCharN(0, m_out.getSize() % 2);
        size_t at = m_out.getSize();
        m_out.appendCharN(0, count);
        return at;
    }

    void put16(size_t at, size_t value) {
        uint8_t* to = m_out.getData() + at;
        to[!m_tiff.m_littleEndian] = uint8_t(value);
        to[m_tiff.m_littleEndian] = uint8_t(value >> 8);
    }
    void put32(size_t at, size_t value) {
        put16(at + (m_tiff.m_littleEndian ? 0 : 2), value & 0xFFFF);
        put16(at + (m_tiff.m_littleEndian ? 2 : 0), value >> 16 & 0xFFFF);
    }

    const _qvTiff& m_tiff;
    const XmpPackets& m_packets;
    const std::vector<Place> m_places;
    DataBuffer& m_out;
    LogBase& m_log;
    size_t m_next = 0;  // of the packets that are there
    size_t m_link = 4;  // where the offset of the next directory stands
};

bool _qvTiff::writeTiff(const XmpPackets& packets, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "writeTiff");
    return Writer(*this, packets, out, log).write();
}

}  // namespace quarvel
