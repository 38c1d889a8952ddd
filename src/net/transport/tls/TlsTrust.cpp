#include "net/transport/tls/TlsTrust.h"

#include <algorithm>

#include "crypto/hash/HashNames.h"
#include "pki/x509/NameConstraints.h"
#include "pki/x509/SystemCerts.h"
#include "pki/x509/TrustedRootList.h"

namespace quarvel {

namespace {

void logSubject(TextView tag, const QuarvelX509& certificate, LogBase& log) {
    StringBuffer name;
    certificate.subject().toDnString(name, log);
    log.LogDataSb(tag, name);
}

bool isSame(const QuarvelX509& a, const QuarvelX509& b) { return std::ranges::equal(a.der(), b.der()); }

// Many authorities also certify signers of mail, or clients, without a look at hosts: such a certificate says so.
bool isMeantFor(const QuarvelX509& certificate, bool isServer) {
    return !certificate.extension("2.5.29.37").data() || certificate.hasExtendedKeyUsage("2.5.29.37.0") ||
           certificate.hasExtendedKeyUsage(isServer ? "1.3.6.1.5.5.7.3.1" : "1.3.6.1.5.5.7.3.2");
}

// Looks for a way from a certificate to a trusted root. There may be several, since authorities renew and cross-sign
// their certificates, and servers send what they like.
class TrustPath {
public:
    TrustPath(const TlsCertificateList& received, bool isServer, SystemCerts& store, LogBase& log)
        : m_received(received),
          m_isServer(isServer),
          m_store(store),
          m_own(store.certificates()),
          m_log(log),
          m_settings(trustedRootSettings().snapshot()) {}

    bool extend(TlsCertificateList& path) {
        const QuarvelX509& last = *path.back();
        if (isTrusted(last)) return true;
        if (last.isSelfSigned()) return obstacle("", last);
        if (usesBrokenDigest(last)) return obstacle("The certificate's signature rests on a broken digest.", last);
        for (const Ref<const QuarvelX509>& issuer : issuersOf(last)) {
            if (path.size() >= maxLength || m_checksLeft-- <= 0)
                return obstacle("The chain of authentication is too long.  This is likely an infinite loop..", last);
            if (!mayExtend(path, *issuer)) continue;
            path.push_back(issuer);
            if (extend(path)) return true;
            path.pop_back();
        }
        return false;
    }

    // Why the first way that looked good ended.
    void logObstacle() const {
        if (m_obstacle.isEmpty()) return;
        logSubject("certificate", *m_obstacleAt, m_log);
        m_log.LogError(m_obstacle);
    }

private:
    static constexpr size_t maxLength = 20;

    bool isTrusted(const QuarvelX509& certificate) const {
        if (isTrustedRoot(certificate)) return true;
        if (!certificate.isSelfSigned() || !m_settings.trustSystemCaRoots) return false;
        if (systemRoots(m_log).contains(certificate)) return true;
        // What a partner sent along with a client's certificate vouches for no server. A server of ours knows its own
        // authority, which the application has named to its clients.
        return !m_isServer && std::ranges::any_of(m_own, [&](auto& own) { return isSame(*own->x509(), certificate); });
    }

    static bool usesBrokenDigest(const QuarvelX509& certificate) {
        return certificate.signatureHashId() == HashId::md5 || certificate.signatureHashId() == HashId::md2;
    }

    // Trusted ones first: many servers send a root that was cross-signed by one long gone.
    TlsCertificateList issuersOf(const QuarvelX509& certificate) {
        TlsCertificateList issuers;
        for (const auto& candidate : m_store.issuerCandidates(certificate, m_log)) issuers.push_back(candidate->x509());
        for (const auto& candidate : m_received)
            if (certificate.isIssuedBy(*candidate, m_log)) issuers.push_back(candidate);
        std::stable_partition(issuers.begin(), issuers.end(), [this](auto& issuer) { return isTrusted(*issuer); });
        return issuers;
    }

    bool mayExtend(const TlsCertificateList& path, const QuarvelX509& issuer) {
        if (std::ranges::any_of(path, [&](auto& known) { return isSame(*known, issuer); })) return false;
        if (!issuer.isCa(isTrusted(issuer))) return obstacle("The issuer is no certificate authority.", issuer);
        const auto below =
            std::count_if(path.begin() + 1, path.end(), [](auto& each) { return !each->isIssuerSelf(); });
        if (issuer.pathLength() >= 0 && below > issuer.pathLength())
            return obstacle("The certificate authority may not have issued so long a chain.", issuer);
        if (!isTrusted(issuer) && !isMeantFor(issuer, m_isServer))
            return obstacle("The issuer's certificate is meant for other purposes.", issuer);
        if (issuer.hasUnknownCriticalExtension())
            return obstacle("The issuer's certificate has a critical extension that is not known here.", issuer);
        if (!allowsNames(path, issuer))
            return obstacle("The certificate authority may not have issued certificates for these names.", issuer);
        if (issuer.isExpired(m_log)) return obstacle("The issuer's certificate is expired.", issuer);
        LogNull quiet;
        return path.back()->verifyCertSignature(issuer, quiet) ||
               obstacle("Certificate signature verification failed...", *path.back());
    }

    bool allowsNames(const TlsCertificateList& path, const QuarvelX509& issuer) {
        const NameConstraints limits(issuer);
        return !limits.areThere() || std::ranges::all_of(path, [&](auto& each) {
            const bool isFirst = each == path.front();
            return (!isFirst && each->isIssuerSelf()) || limits.allow(*each, isFirst && m_isServer, m_namesWork);
        });
    }

    bool obstacle(TextView reason, const QuarvelX509& at) {
        if (m_obstacle.isEmpty()) {
            m_obstacle.setString(reason);
            m_obstacleAt = Ref(&at);
        }
        return false;
    }

    const TlsCertificateList& m_received;
    const bool m_isServer;
    SystemCerts& m_store;
    const SystemCerts::List m_own;  // before the search, which adds what it finds
    LogBase& m_log;
    const TrustedRootSettings m_settings;
    NameConstraints::Work m_namesWork;
    int m_checksLeft = 100;  // a message may bring many certificates with one name
    StringBuffer m_obstacle;
    Ref<const QuarvelX509> m_obstacleAt;
};

bool validateCerts(TlsCertificateList& certificates, const std::vector<StringBuffer>* acceptableCaNames,
                   SystemCerts* store, LogBase& log) {
    LogContextExitor scope(log, "validateCerts");
    const QuarvelX509& own = *certificates.front();
    if (own.isExpired(log)) {
        logSubject("expiredCert", own, log);
        return fail(log, "The certificate is expired, or not valid yet.");
    }
    if (own.hasUnknownCriticalExtension()) {
        logSubject("certificate", own, log);
        return fail(log, "The certificate has a critical extension that is not known here.");
    }
    if (!isMeantFor(own, !acceptableCaNames)) {
        logSubject("certificate", own, log);
        return fail(log, "The certificate is meant for other purposes.");
    }
    if (std::ranges::count_if(certificates, [](auto& each) { return each->isSelfSigned(); }) > 1)
        return fail(log, "Found multiple self-signed certificates, rejecting..");
    if (certificates.size() == 1 && own.isSelfSigned() && trustedRootSettings().snapshot().rejectSelfSignedCerts)
        return fail(log, "Rejecting self-signed TLS server certificate because TrustedRoots.RejectSelfSigned is true.");

    const Ref<SystemCerts> noStore = store ? nullptr : makeRef<SystemCerts>();
    TrustPath search(certificates, !acceptableCaNames, store ? *store : *noStore, log);
    TlsCertificateList path{certificates.front()};
    if (!search.extend(path)) {
        search.logObstacle();
        StringBuffer issuer;
        certificates.back()->issuer().toDnString(issuer, log);
        log.LogDataSb("issuerDN_notFound", issuer);
        return fail(log, "Unable to build certificate chain to root..");
    }
    if (acceptableCaNames && !acceptableCaNames->empty()) {
        StringBuffer root;
        path.back()->subject().toDnString(root, log);
        log.LogDataSb("ClientCert_Root_CA_DN", root);
        if (std::ranges::none_of(*acceptableCaNames, [&](auto& name) { return root.equals(name); }))
            return fail(log, "Client's root CA DN does not match any acceptable CA DN.");
    }
    certificates = std::move(path);
    if (log.isVerbose()) log.LogInfo("All certificate signatures verified.");
    return true;
}

}  // namespace

bool validateServerCerts(TlsCertificateList& certificates, SystemCerts* store, LogBase& log) {
    LogContextExitor scope(log, "validateServerCerts");
    if (certificates.empty()) return fail(log, "There are no server certificates to validate.");
    return validateCerts(certificates, nullptr, store, log);
}

bool validateClientCerts(TlsCertificateList& certificates, const std::vector<StringBuffer>& acceptableCaNames,
                         SystemCerts* store, LogBase& log) {
    if (certificates.empty())
        return acceptableCaNames.empty() ||
               fail(log, "The server requires a valid client certificate, but the client provided none.");
    return validateCerts(certificates, &acceptableCaNames, store, log);
}

}  // namespace quarvel
