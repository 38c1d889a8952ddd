#include "pki/api/CertChain.h"

#include "core/MethodFrame.h"
#include "json/api/JsonArray.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/x509/SharedCertChain.h"
#include "pki/x509/TrustedRootList.h"

namespace quarvel {

// For other classes

Ref<ClsCertChain> ClsCertChain::constructCertChain(Ref<Certificate> certificate, Ref<SystemCerts> store,
                                                   bool mustReachRoot, bool includeRoot, LogBase& log) {
    LogContextExitor context(log, "constructCertChain");
    ExtPtrArrayRc<Certificate> found;
    bool reachesRoot = false;
    const bool ok = store && store->buildCertChain(std::move(certificate), includeRoot, found, reachesRoot, log);
    if (ok && !reachesRoot) log.LogInfo("Chain not completed to root certificate (this is not an error).");
    if (!ok || (mustReachRoot && !reachesRoot)) {
        log.LogError("Failed to construct certificate chain.");
        return nullptr;
    }
    auto chain = createNewCls();
    chain->setSystemCerts(std::move(store));
    for (int i = 0; i < found.getSize(); ++i) chain->m_chain.push_back(found.elementAt(i));
    return chain;
}

void ClsCertChain::copyChain(const List& list) {
    List copy = list;
    CritSecExitor lock(*this);
    m_chain.swap(copy);
}

void ClsCertChain::copyToChain(List& list) const {
    CritSecExitor lock(*this);
    list = m_chain;
}

Ref<Certificate> ClsCertChain::getCertPtr(int index) const {
    CritSecExitor lock(*this);
    return index >= 0 && index < int(m_chain.size()) ? m_chain[size_t(index)] : nullptr;
}

Ref<ClsCert> ClsCertChain::getCertInChain(int index, LogBase& log) {
    auto certificate = getCertPtr(index);
    if (!certificate) {
        log.LogError("There is no certificate at this index.");
        log.LogDataLong("index", index);
        return nullptr;
    }
    auto cert = ClsCert::createNewCls();
    cert->setSystemCerts(getSystemCerts());
    cert->injectCert(std::move(certificate), log);
    return cert;
}

bool ClsCertChain::getCertBinary(int index, DataBuffer& out) const {
    const auto certificate = getCertPtr(index);
    return certificate && certificate->getDer(out);
}

bool ClsCertChain::loadX5C(ClsJsonObject& json, LogBase& log) {
    LogContextExitor context(log, "loadX5C");
    List chain;
    LogNull quiet;
    const int count = json.sizeOfArray("x5c", quiet);
    for (int i = 0; i < count; ++i) {
        StringBuffer path("x5c["), text;
        path.appendInt(i);
        path.appendChar(']');
        DataBuffer der;
        auto certificate = json.getStringOf(path, text, log) && der.appendEncoded(text, "base64")
                               ? Certificate::createFromDer(der.bytes(), log)
                               : nullptr;
        if (!certificate) {
            copyChain({});
            log.LogDataLong("index", i);
            return fail(log, "Failed to parse cert at index.");
        }
        getSystemCerts()->addCertificate(certificate, log);
        chain.push_back(std::move(certificate));
    }
    copyChain(chain);
    return true;
}

bool ClsCertChain::verifyCertSignatures(bool expiredOnesFail, LogBase& log) const {
    List chain;
    copyToChain(chain);
    return verifyCertChain(chain, expiredOnesFail ? ExpiredLinks::refused : ExpiredLinks::allowed, log);
}

bool ClsCertChain::isRootTrusted(LogBase& log) const {
    const auto last = getCertPtr(get_NumCerts() - 1);
    if (!last) return fail(log, "The certificate chain is empty.");
    // Anybody can put a root behind his own certificate.
    return isTrustedRoot(*last->x509()) && verifyCertSignatures(false, log);
}

Ref<const SharedCertChain> SharedCertChain::createFromClsCertChain(ClsCertChain& chain, LogBase&) {
    CertificateIndex::List list;
    chain.copyToChain(list);
    return makeRef<SharedCertChain>(std::move(list));
}

// What JavaScript sees

int ClsCertChain::get_NumCerts() const {
    CritSecExitor lock(*this);
    return int(m_chain.size());
}

bool ClsCertChain::get_ReachesRoot() const {
    const auto last = getCertPtr(get_NumCerts() - 1);
    return last && last->isSelfSigned();
}

Ref<ClsCert> ClsCertChain::GetCert(int index) {
    MethodFrame frame(*this, "GetCert", MethodFrame::brief);
    return getCertInChain(index, frame.log());
}

bool ClsCertChain::LoadX5C(ClsJsonObject& json) {
    MethodFrame frame(*this, "LoadX5C");
    return frame.finish(loadX5C(json, frame.log()));
}

bool ClsCertChain::VerifyCertSignatures() {
    MethodFrame frame(*this, "VerifyCertSignatures");
    return frame.finish(verifyCertSignatures(true, frame.log()));
}

bool ClsCertChain::IsRootTrusted() {
    MethodFrame frame(*this, "IsRootTrusted", MethodFrame::brief);
    return isRootTrusted(frame.log());
}

}  // namespace quarvel
