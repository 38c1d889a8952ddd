#include "compress/GzipReader.h"
#include "compress/GzipStream.h"
#include "fuzz.h"
#include "io/DataSource.h"

// Seed: gzip -c scripts/build
// Seed: gzip -c scripts/build; gzip -nc scripts/test

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    SmallOutput out;
    _qvMemoryDataSource source(input);
    if (choice & 1) {
        unGzipSource(source, out, 0, {}, log);
    } else {
        GzipReader().readAll(
            source, [&](const GzipHeader*) { return &out; }, {}, log);
    }
}
