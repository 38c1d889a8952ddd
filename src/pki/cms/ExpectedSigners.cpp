#include "pki/cms/ExpectedSigners.h"

#include <algorithm>

#include "pki/cms/Pkcs7.h"

namespace quarvel {

bool isByExpectedSigner(const Pkcs7& message, const CertificateIndex::List& expected, LogBase& log) {
    if (expected.empty()) return true;
    const bool isStamp = message.isTimestamp();
    auto isExpected = [&](const Certificate& certificate) {
        return std::any_of(expected.begin(), expected.end(), [&](const Ref<Certificate>& one) {
            return one && std::ranges::equal(one->x509()->der(), certificate.x509()->der());
        });
    };
    for (int i = 0; i < message.getNumSignerCerts(); ++i) {
        ExtPtrArrayRc<Certificate> chain;
        bool reachesRoot;
        message.store()->buildCertChain(message.getSignerCert(i), true, chain, reachesRoot, log);
        const int count = isStamp ? std::min(chain.getSize(), 1) : chain.getSize();
        for (int link = 0; link < count; ++link)
            if (isExpected(*chain.elementAt(link))) return true;
    }
    return fail(log,
                isStamp ? "No signer has the very certificate that was given to SetVerifyCert."
                        : "No signer has a certificate that was given to SetVerifyCert, or one that was issued by it.");
}

}  // namespace quarvel
