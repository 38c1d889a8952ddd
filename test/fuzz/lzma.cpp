#include "compress/LzmaDecoder.h"
#include "fuzz.h"
#include "io/DataSource.h"

// Without the size behind the properties, which zip archives have elsewhere.
// Seed: xz --format=lzma -c scripts/build | (dd bs=1 count=5; dd bs=1 count=8 of=/dev/null; cat) 2>/dev/null

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    SmallOutput out;
    _qvMemoryDataSource source(input);
    lzmaDecompress(out, source, choice ? choice * 10 : LzmaDecoder::unknownSize, {}, log);
}
