#include "compress/Lzw.h"
#include "fuzz.h"
#include "io/DataSource.h"

// Seed: compress -c scripts/build

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    SmallOutput out;
    _qvMemoryDataSource source(input);
    QuarvelLzw().decompressStream(source, out, !(choice & 1), {}, log);
}
