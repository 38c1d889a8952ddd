#include "compress/PpmdI1Platform.h"
#include "fuzz.h"
#include "io/DataSource.h"

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    SmallOutput out;
    _qvMemoryDataSource source(input);
    PpmdI1Platform().decompress(choice & 1, 2 + choice / 2 % 15, 1, source, out, {}, log);
}
