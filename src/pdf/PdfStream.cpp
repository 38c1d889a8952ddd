#include "pdf/PdfStream.h"

#include <algorithm>

#include "compress/Deflate.h"
#include "core/LogBase.h"
#include "io/DataSource.h"
#include "io/Output.h"
#include "pdf/PdfDictionary.h"
#include "pdf/PdfScan.h"

namespace quarvel {

namespace {

constexpr uint32_t upPredictor = 12;
constexpr uint8_t upRow = 2;

// The number under a key, or its default.
bool readParameter(const _qvPdfDict& parameters, TextView key, uint32_t most, uint32_t code, uint32_t& out,
                   LogBase& log) {
    const auto* entry = parameters.findEntry(key);
    if (!entry) return true;
    size_t at = 0;
    out = 0;
    parseUIntToken(entry->value, at, out);
    return (out >= 1 && out <= most) || logPdfParseError(log, code);
}

// What stands in an array of one element, which is as good as that element.
bool takeOutOfArray(std::string_view& value) {
    if (!value.starts_with('[') || !value.ends_with(']')) return false;
    value = value.substr(1, value.size() - 2);
    value = value.substr(skipWs(value, 0));
    value = value.substr(0, value.find_last_not_of(" \t\r\n") + 1);
    return true;
}

bool readDecodeParms(const _qvPdfDict& dictionary, bool mayBeArray, PdfFilter& filter, LogBase& log) {
    const auto* entry = dictionary.findEntry("/DecodeParms");
    if (!entry) return true;
    std::string_view value = entry->value;
    if (mayBeArray) takeOutOfArray(value);
    if (value.empty() || value == "null") return true;
    if (value.size() < 5) return logPdfParseError(log, 31460);
    _qvPdfDict parameters;
    size_t at = 0;
    if (!value.starts_with("<<") || !parameters.parseDictionary(value, at, log)) return logPdfParseError(log, 31461);
    uint32_t colors = 1, bits = 8;
    return readParameter(parameters, "/Columns", 10'000'000, 31462, filter.columns, log) &&
           readParameter(parameters, "/Predictor", 32, 31463, filter.predictor, log) &&
           (filter.predictor == 1 ||
            (readParameter(parameters, "/Colors", 1, 31462, colors, log) &&
             readParameter(parameters, "/BitsPerComponent", 8, 31462, bits, log) && bits == 8));
}

// Takes data up to a size.
class LimitedOutput final : public _qvOutput {
public:
    LimitedOutput(DataBuffer& target, uint64_t most) : m_target(target), m_most(most) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) override {
        if (count > m_most) return fail(log, "The data are packed too densely to be unpacked.");
        m_most -= count;
        return m_target.append(bytes, count);
    }

private:
    DataBuffer& m_target;
    uint64_t m_most;
};

}  // namespace

PdfFilter getStreamFilterParams(const _qvPdfDict& dictionary, LogBase& log) {
    PdfFilter filter;
    const auto* entry = dictionary.findEntry("/Filter");
    if (!entry || entry->value == "null") return filter;
    std::string_view name = entry->value;
    const bool isArray = takeOutOfArray(name);
    if (name.empty()) return filter;
    const bool known = readDecodeParms(dictionary, isArray, filter, log);
    if (name == "/DCTDecode")
        filter.kind = PdfFilter::Kind::jpeg;
    else if (name == "/FlateDecode" && known && (filter.predictor == 1 || filter.predictor == upPredictor))
        filter.kind = PdfFilter::Kind::flate;
    else
        filter.kind = PdfFilter::Kind::unsupported;
    return filter;
}

bool unpackFlate(std::span<const uint8_t> packed, const PdfFilter& filter, DataBuffer& out, LogBase& log) {
    // The two bytes in front and the checksum behind are not looked at: others read on where these are damaged.
    _qvMemoryDataSource source(packed.subspan(std::min<size_t>(packed.size(), 2)));
    LimitedOutput output(out, mostUnpacked(packed.size()));
    if (!inflateFromSource(source, output, DeflateForm::bare, 0, _qvIoParams(), log))
        return fail(log, "Failed to inflate.");
    return filter.predictor == 1 || pngUpPredictorDecode(filter.columns, out, log);
}

bool packFlate(const DataBuffer& data, const PdfFilter& filter, DataBuffer& out, LogBase& log) {
    if (filter.predictor == 1) return deflateDbToDb(data, out, DeflateForm::zlib, 6, nullptr, log);
    DataBuffer rows;
    return pngUpPredictorEncode(filter.columns, data.bytes(), rows) &&
           deflateDbToDb(rows, out, DeflateForm::zlib, 6, nullptr, log);
}

bool pngUpPredictorDecode(uint32_t columns, DataBuffer& data, LogBase& log) {
    if (data.isEmpty()) return true;
    if (columns == 0) return false;
    // Each row moves forward over its type, so what is above it is in its place already.
    const size_t rows = data.getSize() / (size_t(columns) + 1);
    uint8_t* const bytes = data.getData();
    for (size_t row = 0; row < rows; ++row) {
        const uint8_t* const from = bytes + row * (size_t(columns) + 1);
        uint8_t* const to = bytes + row * columns;
        if (*from != upRow)
            return fail(log, row == 0 ? "Unexpected data in PNG predictor decoding (1)"
                                      : "Unexpected data in PNG predictor decoding.");
        for (size_t i = 0; i < columns; ++i) to[i] = uint8_t(from[i + 1] + (row ? (to - columns)[i] : 0));
    }
    data.setDataSize(rows * columns);
    return true;
}

bool pngUpPredictorEncode(uint32_t columns, std::span<const uint8_t> data, DataBuffer& out) {
    if (data.empty()) return true;
    if (columns == 0 || columns > data.size()) return false;
    for (size_t at = 0; at + columns <= data.size(); at += columns) {
        out.appendChar(upRow);
        uint8_t* const to = out.getAppendPtr(columns);
        for (size_t i = 0; i < columns; ++i) to[i] = uint8_t(data[at + i] - (at ? data[at + i - columns] : 0));
        out.addToSize(columns);
    }
    return true;
}

}  // namespace quarvel
