#pragma once

#include "io/IoParams.h"

namespace quarvel {

class _qvDataSource;
class _qvOutput;

// Encodes everything that the source has: five bytes of properties, then the data, without an end mark, so that the
// reader must know the size.
bool lzmaCompress(_qvDataSource& in, _qvOutput& out, LogBase& log);

}  // namespace quarvel
