#include "compress/Implode.h"
#include "compress/Unshrink.h"
#include "fuzz.h"

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    constexpr uint64_t size = 10000;
    DataBuffer out;
    if (choice & 1) {
        Unshrink().unshrink(input, out, size);
    } else {
        Implode implode;
        implode.setInput(input, size);
        implode.decompress(choice & 2, choice & 4, out, log);
    }
    require(out.getSize() <= size, "No more comes out than was announced.");
}
