#include "fuzz.h"
#include "pki/x509/CertificateFile.h"
#include "pki/x509/SystemCerts.h"

// Seeds: test/data/certificates/*.pem
// Seed: openssl x509 -in test/data/certificates/server.pem -outform der
// Seed: openssl crl2pkcs7 -nocrl -certfile test/data/certificates/server.pem -outform der

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    CertificateFile file;
    if (!file.load(DataBuffer(input), "secret", log)) return;
    const auto certificate = file.primary();
    if (!certificate) return;
    StringBuffer text;
    _qvPublicKey key;
    certificate->cert_appendDescriptiveJson(text, log);
    certificate->getCertPublicKey(key, log);
    certificate->x509()->matchesHost("www.example.org", log);

    const auto store = makeRef<SystemCerts>();
    ExtPtrArrayRc<Certificate> chain;
    bool endsInRoot;
    store->addCertificate(certificate, log);
    store->buildCertChain(certificate, true, chain, endsInRoot, log);
}
