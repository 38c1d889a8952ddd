#pragma once

#include "core/ClsBase.h"
#include "core/ProgressEvent.h"

namespace quarvel {

// bzip2 files and data.
class ClsBz2 final : public ClsBase {
public:
    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress);
    bool CompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress);
    bool CompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress);
    bool UncompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress);
    bool UncompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
};

}  // namespace quarvel
