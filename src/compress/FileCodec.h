#pragma once

#include <algorithm>
#include <functional>

#include "io/Output.h"

namespace quarvel {

class _qvDataSource;

// Run a codec from a file or memory to a file or memory. A file may be both input and output: it is open before
// anything is written, and the output takes its place only when the codec has succeeded. Likewise memory gets its new
// content, in place of the old, only then. The monitor's total becomes the input's size.
using CodecCall = std::function<bool(_qvDataSource&, _qvOutput&)>;

// What an input of this size may become in memory: a few bytes may unpack to more than the machine has. Large logs and
// tables, which shrink to a thirtieth, still fit.
inline uint64_t mostInMemory(uint64_t inputSize) { return std::max<uint64_t>(0xFFFFFFFF, 32 * inputSize); }

bool codeFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log, const CodecCall& codec);
bool codeFile(TextView inPath, DataBuffer& out, const _qvIoParams& io, LogBase& log, const CodecCall& codec);
bool codeMemory(const DataBuffer& in, TextView outPath, const _qvIoParams& io, LogBase& log, const CodecCall& codec);
bool codeMemory(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log, const CodecCall& codec);

}  // namespace quarvel
