#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace quarvel {

class DataBuffer;
class LogBase;
struct XmpPackets;

// Appends the XMP packets of a JPEG. One that is cut off gives those before the cut.
bool loadJpeg(std::span<const uint8_t> jpeg, std::vector<std::string>& packets, LogBase& log);
// Appends the image with these packets in place of its own. New ones stand before the scan, and before a list of
// further images.
bool writeJpeg(std::span<const uint8_t> jpeg, const XmpPackets& packets, DataBuffer& out, LogBase& log);
// Replaces the output by the image without XMP and Exif.
bool writeJpegWithoutMetaData(std::span<const uint8_t> jpeg, DataBuffer& out, LogBase& log);

struct JpegInfo {
    int width = 0;
    int height = 0;
    int bitsPerComponent = 0;
    int numComponents = 0;
};
bool getJpegInfo(std::span<const uint8_t> jpeg, JpegInfo& info, LogBase& log);

}  // namespace quarvel
