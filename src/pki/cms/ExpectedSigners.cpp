#include "pki/cms/ExpectedSigners.h"

#include <algorithm>

#include "pki/cms/Pkcs7.h"

namespace quarvel {

bool isByExpectedSigner(const Pkcs7& message, const CertificateIndex::List& expected, LogBase& log) {
    if (expected.empty()) return true;
    auto isExpected = [&](const Certificate& certificate) {
        return std::any_of(expected.begin(), expected.end(), [&](const Ref<Certificate>& one) {
            const auto a = one->x509()->der(), b = certificate.x509()->der();
            return std::equal(a.begin(), a.end(), b.begin(), b.end());
        });
    };
    for (int i = 0; i < message.getNumSignerCerts(); ++i) {
        ExtPtrArrayRc<Certificate> chain;
        bool reachesRoot;
        message.store()->buildCertChain(message.getSignerCert(i), true, chain, reachesRoot, log);
        for (int link = 0; link < chain.getSize(); ++link)
            if (isExpected(*chain.elementAt(link))) return true;
    }
    return fail(log, "No signer has a certificate that was given to SetVerifyCert, or one that was issued by it.");
}

}  // namespace quarvel
