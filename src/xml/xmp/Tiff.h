#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace quarvel {

class DataBuffer;
class LogBase;
struct XmpPackets;

// The XMP packets in the directories of a TIFF.
//
// Writing leaves every byte that is not a packet's where it is, so that whatever an image refers to, known here or not,
// stays right. Packets that have outgrown their place, and directories that get one more entry, move behind the rest.
class _qvTiff {
public:
    static bool isTiff(std::span<const uint8_t> bytes);

    // Reads the chain of directories. The image must stay where it is.
    bool open(std::span<const uint8_t> tiff, LogBase& log);
    bool loadTiff(std::vector<std::string>& packets, LogBase& log) const;
    // Replaces the output. New packets go to the last directory.
    bool writeTiff(const XmpPackets& packets, DataBuffer& out, LogBase& log) const;

private:
    struct Entry {
        uint16_t tag, type;
        uint32_t count, value;
        size_t at;

        uint64_t size() const;
    };
    struct Directory {
        size_t at;
        size_t numEntries;
        uint32_t next;
    };
    struct Place {
        size_t start = 0, end = 0;
        bool isPacket = false;
        bool isShared = false;
        size_t size() const { return end - start; }
    };
    class Writer;

    uint16_t get16(size_t at) const;  // 0 behind the end
    uint32_t get32(size_t at) const;
    bool holds(uint64_t start, uint64_t size) const { return start <= m_tiff.size() && size <= m_tiff.size() - start; }
    Entry entry(const Directory& directory, size_t index) const;
    bool placeOf(const Entry& entry, Place& place) const;
    std::string_view packetAt(const Place& place) const;
    bool imagePlaces(const Directory& directory, std::vector<Place>& places) const;
    std::vector<Place> packetPlaces() const;
    bool directoriesOverlap() const;

    std::span<const uint8_t> m_tiff;
    bool m_littleEndian = true;
    std::vector<Directory> m_directories;
};

}  // namespace quarvel
