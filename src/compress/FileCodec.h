#pragma once

#include <functional>

#include "io/IoParams.h"

namespace quarvel {

class _qvDataSource;
class _qvOutput;

// Runs a codec from one file to another, which may be the same one. The input is open before anything is written, and
// the output takes its place only when the codec has succeeded. The monitor's total becomes the input's size.
bool codeFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log,
              const std::function<bool(_qvDataSource&, _qvOutput&)>& codec);

}  // namespace quarvel
