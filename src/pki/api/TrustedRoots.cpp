#include "pki/api/TrustedRoots.h"

#include "core/MethodFrame.h"
#include "pki/api/Cert.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/x509/CertificateFile.h"
#include "pki/x509/TrustedRootList.h"

namespace quarvel {

bool ClsTrustedRoots::get_RejectSelfSignedCerts() const {
    return trustedRootSettings().snapshot().rejectSelfSignedCerts;
}
void ClsTrustedRoots::put_RejectSelfSignedCerts(bool reject) {
    trustedRootSettings().change([&](auto& settings) { settings.rejectSelfSignedCerts = reject; });
}
bool ClsTrustedRoots::get_TrustSystemCaRoots() const { return trustedRootSettings().snapshot().trustSystemCaRoots; }
void ClsTrustedRoots::put_TrustSystemCaRoots(bool trust) {
    trustedRootSettings().change([&](auto& settings) { settings.trustSystemCaRoots = trust; });
}

bool ClsTrustedRoots::AddCert(ClsCert& cert) {
    MethodFrame frame(*this, "AddCert");
    auto certificate = cert.getCertPtr();
    if (!certificate) return frame.finish(fail(frame.log(), "No certificate has been loaded."));
    addTrustedRoot(std::move(certificate), frame.log());
    return frame.finish(true);
}

bool ClsTrustedRoots::AddJavaKeyStore(ClsJavaKeyStore& keyStore) {
    MethodFrame frame(*this, "AddJavaKeyStore");
    const int count = keyStore.get_NumTrustedCerts();
    frame.log().LogDataLong("numTrustedCerts", count);
    if (count == 0) return frame.finish(fail(frame.log(), "There is no trusted certificate."));
    std::vector<Ref<Certificate>> certificates;
    for (int i = 0; i < count; ++i) {
        const auto cert = keyStore.getClsTrustedCert(i, frame.log());
        if (!cert) return frame.finish(false);
        certificates.push_back(cert->getCertPtr());
    }
    for (auto& certificate : certificates) addTrustedRoot(std::move(certificate), frame.log());
    return frame.finish(true);
}

bool ClsTrustedRoots::LoadPemFile(const XString& path) {
    MethodFrame frame(*this, "LoadPemFile");
    CertificateFile file;
    if (!file.loadFile(path, nullptr, frame.log())) return frame.finish(false);
    if (file.certificates.empty()) return frame.finish(fail(frame.log(), "There is no certificate."));
    for (auto& certificate : file.certificates) addTrustedRoot(std::move(certificate), frame.log());
    return frame.finish(true);
}

}  // namespace quarvel
