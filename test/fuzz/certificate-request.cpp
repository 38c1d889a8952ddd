#include "fuzz.h"
#include "pki/x509/CertRequest.h"

// Seed: openssl req -new -key test/data/certificates/client.key -subj '/C=DE/O=a+OU=b/CN=x, y' -outform der

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    DistinguishedName subject;
    StringBuffer text;
    verifyCertRequest(input, log);
    if (getCertRequestSubject(input, subject, log)) subject.toDnString(text, log);
}
