#pragma once

#include "core/ClsBase.h"
#include "core/ProgressEvent.h"

namespace quarvel {

class _qvDataSource;
class _qvIoParams;
class _qvOutput;

// Files and data of the UNIX program compress (".Z"). Gzip data under such a name are read too.
class ClsUnixCompress final : public ClsBase {
public:
    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress);
    bool CompressMemToFile(const DataBuffer& data, const XString& outPath);
    bool CompressMemory(const DataBuffer& data, DataBuffer& out);
    bool CompressString(const XString& text, const XString& charset, DataBuffer& out);
    bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath);
    bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress);
    bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* progress);
    bool UncompressMemToFile(const DataBuffer& data, const XString& outPath);
    bool UncompressMemory(const DataBuffer& data, DataBuffer& out);
    bool UncompressString(const DataBuffer& data, const XString& charset, XString& out);
    bool UnTarZ(const XString& path, const XString& directory, bool noAbsolutePaths, ProgressEvent* progress);

private:
    bool uncompress(int messageNumber, _qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
};

}  // namespace quarvel
