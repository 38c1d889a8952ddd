#include "fuzz.h"
#include "pki/keystores/JavaKeyFile.h"

// Seeds: test/data/keystores/*.j*ks

constexpr const char* password = "A password of more than 32 characters";

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    JavaKeyFile file;
    if (!file.loadJksBinary(DataBuffer(input), "", JavaKeyFile::DigestCheck::optional, log)) return;
    DataBuffer bytes;
    StringBuffer algorithm;
    for (auto& each : file.trustedCerts) each.certificate.get(log);
    for (auto& each : file.secretKeys) each.unsealKey(password, bytes, algorithm, log);
    if (file.jksToDb(password, bytes, log))
        require(file.loadJksBinary(bytes, password, JavaKeyFile::DigestCheck::required, log),
                "What was written can be read.");
}
