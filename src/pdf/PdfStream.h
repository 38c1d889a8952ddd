#pragma once

#include <span>

#include "core/DataBuffer.h"

namespace quarvel {

class LogBase;
class _qvPdfDict;

// How a stream's data are packed. One filter is undone and applied here: FlateDecode, plain or with the PNG predictor
// "up". JPEG data stay as they are.
struct PdfFilter {
    enum class Kind { none, flate, jpeg, unsupported };
    Kind kind = Kind::none;
    uint32_t predictor = 1, columns = 1;
};
PdfFilter getStreamFilterParams(const _qvPdfDict& dictionary, LogBase& log);

// The most that this many packed bytes are unpacked to. What real files have is far below it; a small file can announce
// a thousand times its size.
inline uint64_t mostUnpacked(uint64_t packed) { return (64 << 20) + 64 * packed; }

// These append.
bool unpackFlate(std::span<const uint8_t> packed, const PdfFilter& filter, DataBuffer& out, LogBase& log);
bool packFlate(const DataBuffer& data, const PdfFilter& filter, DataBuffer& out, LogBase& log);

// Rows of a byte for their type and one for each column. A row that is not whole is dropped.
bool pngUpPredictorDecode(uint32_t columns, DataBuffer& data, LogBase& log);
bool pngUpPredictorEncode(uint32_t columns, std::span<const uint8_t> data, DataBuffer& out);

}  // namespace quarvel
