#include "fuzz.h"
#include "xml/xmp/Jpeg.h"
#include "xml/xmp/XmpContainer.h"

// Seed: printf '\xff\xd8\xff\xe1\0\x30http://ns.adobe.com/xap/1.0/\0<x:xmpmeta/>     \xff\xc0\0\x0b\x08\0\1\0\1\1\1\x11\0\xff\xda\0\x08\1\1\0\0\x3f\0\0\xff\xd9'
// Seed: printf 'II*\0\x08\0\0\0\1\0\xbc\2\1\0\x0c\0\0\0\x1a\0\0\0\0\0\0\0<x:xmpmeta/>'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    XmpContainer image;
    DataBuffer written;
    JpegInfo info;
    getJpegInfo(input, info, log);
    writeJpegWithoutMetaData(input, written, log);
    if (!image.loadFromBuffer(DataBuffer(input), choice & 1 ? "tiff" : "jpg", log)) return;
    for (int i = 0; i < image.numItems(); ++i) image.getXmlAt(i, log);
    if (choice & 2) image.markAllRemoved();
    image.writeToBuffer(written, log);
}
