#include "fuzz.h"
#include "mail/mht/MhtmlUnpack.h"

// Seeds: test/data/mail/*.mht

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const Cage cage;
    MhtmlUnpack unpack;
    unpack.unpackDir = XString(cage.inside.string());
    unpack.htmlFilename = "page.html";
    unpack.partsDir = choice & 1 ? "parts" : "";
    unpack.rewriteHtml = choice & 2;
    unpack.relativeUrls = choice & 4;
    DataBuffer page;
    unpack.unpackMime(DataBuffer(input), &page, log);
}
