#include "fuzz.h"
#include "pki/keystores/Pkcs12.h"

// Seeds: test/data/keystores/*12
// Seed: cd test/data/certificates; openssl pkcs12 -export -in client.pem -inkey client.key -passout 'pass:A password of more than 32 characters' -iter 1 -keypbe NONE -certpbe NONE -nomac

constexpr const char* password = "A password of more than 32 characters";

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    Pkcs12 pfx;
    // No password leaves the file unchecked, so that more of it is read.
    if (!pfx.pkcs12FromDb(DataBuffer(input), choice & 1 ? TextView(password) : TextView(), log)) return;
    XString name;
    for (int i = 0; i < pfx.numCerts(); ++i) pfx.getSafeBagAttribute(false, i, "friendlyName", name, log);
    pfx.getPrimaryCert(log);
}
