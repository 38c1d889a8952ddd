#include "fuzz.h"
#include "text/EncodingConvert.h"
#include "text/TextPieces.h"

// Seed: printf 'caf\xe9 \x82\xa0 \x1b$B\x24\x22\x1b(B +AOk- \xf0\x9f\x98\x80'

constexpr int codePages[] = {37,    437,   709,   850,   874,   932,   936,   949,   950,   1200,  1201,  1250,
                             1252,  1255,  1258,  1361,  10001, 12000, 12001, 20127, 20932, 28591, 28605, 50220,
                             50221, 50222, 50225, 51932, 51936, 51949, 52936, 54936, 55000, 65000};

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const int codePage = codePages[choice % std::size(codePages)];
    DataBuffer text, back, piece;
    EncodingConvert().EncConvert(codePage, codepage::utf8, input.data(), input.size(), text, log);
    EncodingConvert().EncConvert(codepage::utf8, codePage, text.getData(), text.getSize(), back, log);

    TextPieces pieces(codePage);
    for (size_t i = 0; i < input.size(); ++i) pieces.add(input.subspan(i, 1), i + 1 == input.size(), piece);
}
