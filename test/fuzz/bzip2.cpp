#include "compress/Bzip2.h"
#include "fuzz.h"
#include "io/DataSource.h"

// Seed: bzip2 -c scripts/build; bzip2 -c scripts/test

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    SmallOutput out;
    _qvMemoryDataSource source(input);
    QuarvelBzip2().decompressSource(source, out, {}, log);
}
