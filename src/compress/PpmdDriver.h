#pragma once

#include <memory>
#include <vector>

#include "core/Lock.h"
#include "io/IoParams.h"

namespace quarvel {

class DataBuffer;
class _qvDataSource;
class _qvOutput;

// The "ppmd" algorithm of the Compression class: whole buffers, whole files, and streams that come in pieces. All of
// them use one model size, so the compressed form has no header; it ends with an end mark.
//
// Damaged data go unnoticed: they decode to other bytes. Data that are cut off are refused. Each operation locks the
// object.
class PpmdDriver : public QuarvelCritSec {
public:
    PpmdDriver();
    virtual ~PpmdDriver();

    // Nothing becomes nothing.
    bool CompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool DecompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // From file to file, which may be the same one. A failure leaves an existing file as it was.
    bool CompressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log);
    bool DecompressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log);

    // In pieces. Together they write what CompressBytes writes, and read it wherever it was cut.
    bool BeginCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool MoreCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool EndCompress(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool BeginDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool MoreDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool EndDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log);

    // Nothing unless a stream is open.
    size_t getHeapSize() const;

    bool encodeStream(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool decodeStream(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);

private:
    struct State;
    enum class Stream { none, compressing, decompressing };

    bool start(Stream stream, LogBase& log);
    bool end(bool done);
    bool isWhole(LogBase& log) const;
    bool decodeMore(bool last, DataBuffer& out, const _qvIoParams& io, LogBase& log);

    std::unique_ptr<State> m_state;
    Stream m_stream = Stream::none;  // the one that is open in pieces
    bool m_wasStarted = false;
};

}  // namespace quarvel
