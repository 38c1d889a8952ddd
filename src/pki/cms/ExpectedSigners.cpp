#include "pki/cms/ExpectedSigners.h"

#include <algorithm>

#include "pki/cms/Pkcs7.h"

namespace quarvel {

bool isByExpectedSigner(const Pkcs7& message, const CertificateIndex::List& expected, LogBase& log,
                        bool orIssuedByThem) {
    if (expected.empty()) return true;
    auto isExpected = [&](const Certificate& certificate) {
        return std::any_of(expected.begin(), expected.end(), [&](const Ref<Certificate>& one) {
            return one && std::ranges::equal(one->x509()->der(), certificate.x509()->der());
        });
    };
    for (int i = 0; i < message.getNumSignerCerts(); ++i) {
        ExtPtrArrayRc<Certificate> chain;
        bool reachesRoot;
        message.store()->buildCertChain(message.getSignerCert(i), true, chain, reachesRoot, log);
        const int count = orIssuedByThem ? chain.getSize() : std::min(chain.getSize(), 1);
        for (int link = 0; link < count; ++link)
            if (isExpected(*chain.elementAt(link))) return true;
    }
    return fail(log, orIssuedByThem
                         ? "No signer has a certificate that was given to SetVerifyCert, or one that was issued by it."
                         : "No signer has the very certificate that was given to SetVerifyCert.");
}

}  // namespace quarvel
