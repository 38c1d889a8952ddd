#include "compress/PpmdDriver.h"

#include "compress/FileCodec.h"
#include "compress/PpmdStreamRules.h"
#include "compress/PpmdStreams.h"
#include "core/DataBuffer.h"

namespace quarvel {

namespace {

constexpr unsigned order = 4;
constexpr size_t heapBytes = size_t(10) << 20;

}  // namespace

struct PpmdDriver::State {
    PpmdModel<PpmdStreamRules> model;
    PpmdRangeEncoder encoder;
    PpmdRangeDecoder decoder;
    bool decoderStarted = false;
    std::vector<uint8_t> unread;  // input that the decoder cannot use before more arrives
    std::vector<uint8_t> decoded = std::vector<uint8_t>(ppmdPiece);
};

PpmdDriver::PpmdDriver() : m_state(std::make_unique<State>()) {}
PpmdDriver::~PpmdDriver() = default;

// Ends whatever stream was open and makes a fresh model.
bool PpmdDriver::start(Stream stream, LogBase& log) {
    m_stream = Stream::none;
    if (!m_state->model.start(order, heapBytes, 0)) {
        log.LogError("Failed to prepare coding");
        return false;
    }
    m_state->encoder = {};
    m_state->decoderStarted = false;
    m_state->unread.clear();
    m_stream = stream;
    m_wasStarted = true;
    return true;
}

// The model takes 10 MB, which an object that waits for its next use need not keep.
bool PpmdDriver::end(bool done) {
    m_stream = Stream::none;
    m_state->model.end();
    return done;
}

size_t PpmdDriver::getHeapSize() const {
    return (m_state->model.started() ? heapBytes : 0) + m_state->unread.capacity() + m_state->decoded.capacity();
}

bool PpmdDriver::encodeStream(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    return end(start(Stream::none, log) && ppmdEncode(m_state->model, m_state->encoder, in, out, io, log) &&
               ppmdEncodeEnd(m_state->model, m_state->encoder, out, io, log));
}

bool PpmdDriver::decodeStream(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    return end(start(Stream::none, log) && ppmdDecode(m_state->model, m_state->decoder, in, out, io, log) &&
               isWhole(log));
}

bool PpmdDriver::CompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    if (in.isEmpty()) return true;
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return encodeStream(source, output, io, log);
}

bool PpmdDriver::DecompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    if (in.isEmpty()) return true;
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return decodeStream(source, output, io, log);
}

bool PpmdDriver::CompressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log) {
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return encodeStream(in, out, io, log); });
}

bool PpmdDriver::DecompressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log) {
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return decodeStream(in, out, io, log); });
}

bool PpmdDriver::BeginCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    if (in.isEmpty()) {
        log.LogError("Passed 0 bytes to BeginCompress.");
        return false;
    }
    return start(Stream::compressing, log) && MoreCompress(in, out, io, log);
}

bool PpmdDriver::MoreCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    if (in.isEmpty()) return true;
    if (m_stream != Stream::compressing) {
        log.LogError(m_wasStarted ? "No min context!" : "Sub-allocator not yet started.");
        return false;
    }
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return ppmdEncode(m_state->model, m_state->encoder, source, output, io, log);
}

bool PpmdDriver::EndCompress(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    if (m_stream != Stream::compressing) {
        log.LogError("PPMD EncodeStreamingEnd - no min context!");
        return false;
    }
    OutputDataBuffer output(out);
    return end(ppmdEncodeEnd(m_state->model, m_state->encoder, output, io, log));
}

bool PpmdDriver::BeginDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    if (in.isEmpty()) {
        log.LogError("Passed 0 bytes to BeginDecompress.");
        return false;
    }
    return start(Stream::decompressing, log) && MoreDecompress(in, out, io, log);
}

bool PpmdDriver::MoreDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    if (in.isEmpty()) return true;
    if (m_stream != Stream::decompressing) {
        log.LogError("PPM decode stream not yet begun, or already finished.");
        return false;
    }
    const auto bytes = in.bytes();
    m_state->unread.insert(m_state->unread.end(), bytes.begin(), bytes.end());
    return decodeMore(false, out, io, log);
}

bool PpmdDriver::EndDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(*this);
    if (m_stream != Stream::decompressing) {
        log.LogInfo("PPM stream has already ended, flushing remainder to output...");
        return true;
    }
    return end(decodeMore(true, out, io, log) && isWhole(log));
}

bool PpmdDriver::isWhole(LogBase& log) const {
    return !m_state->decoder.ranOut() || fail(log, "The compressed data are cut off.");
}

// Decodes what the bytes received so far allow.
bool PpmdDriver::decodeMore(bool last, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    State& s = *m_state;
    PpmdInput input{s.unread.data(), s.unread.data() + s.unread.size()};
    if (!s.decoderStarted) {
        if (!last && input.available() < 4) return true;
        s.decoder.start(input);
        s.decoderStarted = true;
    }
    OutputDataBuffer output(out, mostInMemory(s.unread.size()));
    bool ended = false;
    for (size_t count = ppmdPiece; !ended && count == ppmdPiece;) {
        count = s.model.decode(s.decoder, input, last, s.decoded, ended);
        if (!output.writeBytes(s.decoded.data(), count, io, log)) return false;
    }
    s.unread.erase(s.unread.begin(), s.unread.end() - ptrdiff_t(input.available()));
    if (ended) {
        log.LogInfo("Reached end of PPM compressed data.");
        end(true);
    }
    return true;
}

}  // namespace quarvel
