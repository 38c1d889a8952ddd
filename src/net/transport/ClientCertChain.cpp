#include "net/transport/ClientCertChain.h"

#include "crypto/Secrets.h"
#include "pki/x509/CertMgr.h"

namespace quarvel {

Ref<const SharedCertChain> buildSslClientCertChain(Ref<Certificate> certificate, SystemCerts& store, LogBase& log) {
    LogContextExitor context(log, "buildSslClientCertChain");
    ExtPtrArrayRc<Certificate> found;
    bool reachesRoot = false;
    if (!store.buildCertChain(std::move(certificate), !log.hasOption("TlsNoClientRootCert"), found, reachesRoot, log))
        return nullptr;
    std::vector<Ref<Certificate>> chain;
    for (int i = 0; i < int(found.getSize()); ++i) chain.emplace_back(found.elementAt(i));
    return makeRef<const SharedCertChain>(std::move(chain));
}

Ref<const SharedCertChain> buildSslClientCertChainPem(TextView textOrPath, TextView password, SystemCerts& store,
                                                      LogBase& log) {
    LogContextExitor context(log, "buildSslClientCertChainPem");
    const Ref<CertMgr> vault = makeRef<CertMgr>();
    Ref<Certificate> own;
    if (!vault->importPemFile(textOrPath, password, &own, log) || !store.addCertVault(*vault, log)) return nullptr;
    return buildSslClientCertChain(own, store, log);
}

Ref<const SharedCertChain> buildSslClientCertChainPfx(const XString& path, TextView password, SystemCerts& store,
                                                      LogBase& log) {
    LogContextExitor context(log, "buildSslClientCertChainPfx");
    SecretBytes pfx;
    Ref<Certificate> own;
    if (!pfx.loadFileX(path, log) || !store.addPfxSource(pfx, password, &own, log)) return nullptr;
    return buildSslClientCertChain(own, store, log);
}

}  // namespace quarvel
