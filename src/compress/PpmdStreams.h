#pragma once

// A whole PPMd stream between a source and an output, for every format that has a model.

#include <array>

#include "compress/PpmdModelCode.h"
#include "compress/SourceWindow.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

// The output is written in pieces of this size.
constexpr size_t ppmdPiece = 65536;

inline bool writeAndClear(std::vector<uint8_t>& bytes, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    const bool written = out.writeBytes(bytes.data(), bytes.size(), io, log);
    bytes.clear();
    return written;
}

// Codes everything that the source has.
template <class Rules>
bool ppmdEncode(PpmdModel<Rules>& model, PpmdRangeEncoder& coder, _qvDataSource& in, _qvOutput& out,
                const _qvIoParams& io, LogBase& log) {
    std::vector<uint8_t> coded;
    SourceWindow window(in, io, log);
    while (!window.ended()) {
        if (!window.readMore()) return false;
        model.encode(window.unread(), coder, coded);
        window.keep({});
        if (coder.failed() || !writeAndClear(coded, out, io, log)) return false;
    }
    return true;
}

template <class Rules>
bool ppmdEncodeEnd(PpmdModel<Rules>& model, PpmdRangeEncoder& coder, _qvOutput& out, const _qvIoParams& io,
                   LogBase& log) {
    std::vector<uint8_t> coded;
    model.encodeEnd(coder, coded);
    return !coder.failed() && writeAndClear(coded, out, io, log);
}

// Decodes up to the end mark.
template <class Rules>
bool ppmdDecode(PpmdModel<Rules>& model, PpmdRangeDecoder& coder, _qvDataSource& in, _qvOutput& out,
                const _qvIoParams& io, LogBase& log) {
    std::vector<uint8_t> decoded(ppmdPiece);
    SourceWindow window(in, io, log);
    for (bool started = false, ended = false; !ended;) {
        const auto unread = window.unread();
        PpmdInput input{unread.data(), unread.data() + unread.size()};
        if (!started && (window.ended() || input.available() >= 4)) {
            coder.start(input);
            started = true;
        }
        const size_t count = started ? model.decode(coder, input, window.ended(), decoded, ended) : 0;
        window.keep({input.next, input.available()});
        if (!out.writeBytes(decoded.data(), count, io, log)) return false;
        if (!ended && count < decoded.size() && !window.readMore()) return false;
    }
    return true;
}

}  // namespace quarvel
