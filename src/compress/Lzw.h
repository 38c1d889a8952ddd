#pragma once

#include "io/IoParams.h"

namespace quarvel {

class DataBuffer;
class XString;
class _qvDataSource;
class _qvOutput;

// The LZW format of the UNIX program compress (".Z"), in constant memory. The full form starts with the two bytes
// that mark such files; the bare form leaves them out.
class QuarvelLzw {
public:
    virtual ~QuarvelLzw() = default;

    bool compressStream(_qvDataSource& in, _qvOutput& out, bool fullForm, const _qvIoParams& io, LogBase& log);
    // A stream has no end mark: when it is cut off between two codes, the rest is not missed.
    bool decompressStream(_qvDataSource& in, _qvOutput& out, bool fullForm, const _qvIoParams& io, LogBase& log);

    // The bare form. Nothing becomes nothing.
    bool compressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool decompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // From file to file, which may be the same one. A failure leaves an existing file as it was.
    bool compressFileToFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log);
    bool decompressFileToFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log);
};

}  // namespace quarvel
