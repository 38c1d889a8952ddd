#include "compress/Deflate.h"
#include "fuzz.h"
#include "io/DataSource.h"

// Seed: gzip -nc scripts/build | tail -c +11

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    SmallOutput out;
    _qvMemoryDataSource source(input);
    inflateFromSource(source, out, DeflateForm(choice % 3), 0, {}, log);
}
