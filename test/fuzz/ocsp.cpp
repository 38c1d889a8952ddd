#include "pki/x509/Ocsp.h"
#include "fuzz.h"
#include "json/api/JsonObject.h"

// Seed: cd test/data/certificates; >$file; openssl ocsp -index $file -CA root.pem -rsigner root.pem -rkey root.key -issuer root.pem -cert server.pem -respout $file.der >/dev/null; cat $file.der

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    const auto json = makeRef<ClsJsonObject>();
    ExtPtrArrayRc<Certificate> certificates;
    parseOcspReply(DataBuffer(input), *json, &certificates, log);
}
