#include "archive/tar/TarReader.h"
#include "fuzz.h"
#include "io/DataSource.h"

// Seed: tar cb 1 scripts/build scripts/test
// Seed: tar cb 1 --format=pax scripts/build
// Seed: cd ${file%/*}; ln -s .. up; tar cb 1 up

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const Cage cage;
    UntarSettings settings;
    settings.directory = XString(cage.inside.string());
    settings.discardsPaths = choice & 1;
    settings.capturesListing = true;
    StringBuffer text;
    _qvMemoryDataSource source(input), again(input);
    std::ignore = listTar(again, "utf-8", text, {}, log);
    untar(source, settings, true, text, {}, log);
}
