#include "fuzz.h"
#include "text/Encode.h"
#include "text/Uuencode.h"

// Seed: printf 'SGVsbG8gd29ybGQ=\r\n48656C6C6F =48=65=6C %%41%%42 &eacute;&#233; \\u00e9'
// Seed: printf 'begin 644 a.txt\n%%2&5L;&\\\n`\nend\n'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    DataBuffer bytes;
    StringBuffer rest;
    _clsEncode::decodeById(int(choice % 32), textOf(input), bytes, false, log);
    std::vector<Uu::File> files;
    Uu::uuDecodeAll(textOf(input), files, rest);
}
