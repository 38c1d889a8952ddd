// Who issued a certificate, and the way up to a root.

#include <algorithm>

#include "core/LogBase.h"
#include "pki/x509/NameConstraints.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

namespace {

using List = SystemCerts::List;

// Tests the issuer's name constraints against every certificate below it. Self-issued ones are
// exempt, except the first, which the path is about and which is always tested.
bool allowsNames(const Certificate& issuer, List::const_iterator first, List::const_iterator last,
                 NameConstraints::Work& work) {
    const NameConstraints limits(*issuer.x509());
    return !limits.areThere() || std::all_of(first, last, [&](auto& each) {
        return (each != *first && each->isIssuerSelf()) || limits.allow(*each->x509(), false, work);
    });
}

// An authority may say how many others stand below it, not counting those that it renewed itself. The path begins with
// the certificate that all is about.
bool allowsLength(const Certificate& issuer, List::const_iterator first, List::const_iterator last) {
    // A negative length means no limit. The first certificate is not counted, so with a limit of 0
    // an issuer may stand above the first one alone, but not above another authority that is not
    // self-issued. An empty range has to be caught before first + 1 is formed.
    const int allowed = issuer.x509()->pathLength();
    return allowed < 0 || first == last ||
           std::count_if(first + 1, last, [](auto& each) { return !each->isIssuerSelf(); }) <= allowed;
}

// Looks for a way from a certificate to a root. Authorities that renew or cross-sign their certificates leave several
// ways, of which some end nowhere.
class PathFinder {
public:
    PathFinder(SystemCerts& store, LogBase& log) : m_store(store), m_log(log) {}

    // Leaves the longest way when none reaches a root.
    bool extend(List& path) {
        // Any self-signed certificate counts as a root and ends the recursion.
        if (path.back()->isSelfSigned()) return true;
        // Starts as the path itself, so the result is never shorter than what came in.
        List longest = path;
        for (const auto& issuer : m_store.issuerCandidates(*path.back()->x509(), m_log)) {
            // Both limits only stop the search; the longest way found up to then is still handed
            // back.
            if (m_checksLeft == 0 || path.size() >= maxLength) break;
            const bool known = std::ranges::any_of(path, [&](auto& each) { return isSameKeyHolder(*each, *issuer); });
            // The signature check uses up the budget in m_checksLeft, so the tests that need no
            // signature come before it. The names are looked at only once the issuer is proven.
            if (known || issuer->x509()->hasUnknownCriticalExtension() ||
                !allowsLength(*issuer, path.begin(), path.end()) || !hasIssued(*issuer, *path.back()) ||
                !allowsNames(*issuer, path.begin(), path.end(), m_namesWork))
                continue;
            // Each candidate gets a copy, so a dead end leaves the path unchanged for the next
            // one.
            List next = path;
            next.push_back(issuer);
            const bool reachesRoot = extend(next);
            // The recursion has replaced next by its own best way. A way to a root wins even if it
            // is shorter than a dead end, and of equally long dead ends the first stays.
            if (reachesRoot || next.size() > longest.size()) longest = std::move(next);
            if (reachesRoot) return (path = std::move(longest), true);
        }
        path = std::move(longest);
        return false;
    }

private:
    static constexpr size_t maxLength = 20;

    // A circle comes back to a name with its key, though maybe in another certificate.
    static bool isSameKeyHolder(const Certificate& a, const Certificate& b) {
        return std::ranges::equal(a.x509()->subjectPublicKeyInfo(), b.x509()->subjectPublicKeyInfo()) &&
               sameName(a.x509()->subject(), b.x509()->subject());
    }
    // The count goes down for failed checks too and is not restored on the way back, so it bounds
    // the whole search and not one branch.
    bool hasIssued(const Certificate& issuer, const Certificate& certificate) {
        LogNull quiet;
        --m_checksLeft;
        return certificate.x509()->verifyCertSignature(*issuer.x509(), quiet);
    }

    SystemCerts& m_store;
    LogBase& m_log;
    NameConstraints::Work m_namesWork;
    int m_checksLeft = 100;  // a message may bring many certificates with one name
};

}  // namespace

// Finds possible issuers by name and drops the certificate itself, those that are no authority,
// and those that isIssuedBy rules out. No signature is checked yet; that is left to the callers.
List SystemCerts::issuerCandidates(const QuarvelX509& x509, LogBase& log) {
    List found = findAll(CertificateIndex::Key::subject, CertificateIndex::subjectKey(x509.issuer()), log);
    std::erase_if(found, [&](auto& each) {
        const QuarvelX509& candidate = *each->x509();
        return &candidate == &x509 || !candidate.isCa(candidate.isSelfSigned()) || !x509.isIssuedBy(candidate, log);
    });
    const auto rank = [&](const Ref<Certificate>& each) {
        // Gives 0 for a valid root, 1 for another valid one, 2 for an expired root and 3 for the
        // rest, so validity outweighs being a root. The stable sort keeps the order of findAll
        // among equals.
        return 2 * each->x509()->isExpired(log) + !each->isSelfSigned();
    };
    std::ranges::stable_sort(found, {}, rank);
    return found;
}

// Gives null for a self-signed certificate, which has no issuer but itself, and when no
// candidate's key fits the signature.
Ref<Certificate> SystemCerts::sysCertsFindIssuer(const Certificate& certificate, LogBase& log) {
    if (certificate.isSelfSigned()) return nullptr;
    LogNull quiet;
    for (const auto& issuer : issuerCandidates(*certificate.x509(), log))
        if (certificate.x509()->verifyCertSignature(*issuer->x509(), quiet)) return keep(issuer);
    return nullptr;
}

// The result is false only without a certificate. A chain that ends early still gives true, so
// callers have to look at reachesRoot.
bool SystemCerts::buildCertChain(Ref<Certificate> certificate, bool includeRoot, ExtPtrArrayRc<Certificate>& chain,
                                 bool& reachesRoot, LogBase& log) {
    LogContextExitor context(log, "buildCertChain");
    chain.removeAll();
    reachesRoot = false;
    if (!certificate) return false;
    List path{std::move(certificate)};
    reachesRoot = PathFinder(*this, log).extend(path);
    // A self-signed certificate that was asked for is its own root and stays, so the chain is
    // never empty.
    if (reachesRoot && !includeRoot && path.size() > 1) path.pop_back();
    // The first certificate is the caller's own and is passed on as it is; the issuers go through
    // keep.
    for (const auto& each : path) chain.appendRefCounted(&each == &path.front() ? each : keep(each));
    return true;
}

bool verifyCertChain(const List& chain, ExpiredLinks expired, LogBase& log) {
    LogContextExitor context(log, "verifyCertChain");
    const auto refuse = [&](const Certificate& certificate, const char* why) {
        XString subject;
        certificate.getSubjectDN(subject, log);
        log.LogDataX("subject", subject);
        return fail(log, why);
    };
    if (chain.empty()) return fail(log, "The certificate chain is empty.");
    NameConstraints::Work namesWork;
    for (size_t i = 0; i < chain.size(); ++i) {
        const QuarvelX509& x509 = *chain[i]->x509();
        if (expired == ExpiredLinks::refused && x509.isExpired(log))
            return refuse(*chain[i], "The certificate is expired, or not valid yet.");
        const bool isLast = i + 1 == chain.size();
        if (isLast && !x509.isSelfSigned()) {
            log.LogInfo("The chain does not reach a root, so the signature of its last certificate is not checked.");
        } else {
            // Each certificate is checked with the key of the next, and a root with its own: in a
            // chain of three, 0 by 1, 1 by 2, and 2 by itself.
            const QuarvelX509& issuer = isLast ? x509 : *chain[i + 1]->x509();
            if (!isLast && !(x509.isIssuedBy(issuer, log) && issuer.isCa(issuer.isSelfSigned())))
                return refuse(*chain[i], "The next certificate in the chain is not the issuer.");
            if (!x509.verifyCertSignature(issuer, log))
                return refuse(*chain[i], "The certificate's signature is wrong.");
            if (x509.hasUnknownCriticalExtension())
                return refuse(*chain[i], "The certificate has a critical extension that is not known here.");
        }
        // The range holds the certificates below this one: none for i = 0, where both tests pass,
        // and 0 and 1 for i = 2.
        if (!allowsLength(*chain[i], chain.begin(), chain.begin() + long(i)))
            return refuse(*chain[i], "The certificate authority may not have so many others below it.");
        if (!allowsNames(*chain[i], chain.begin(), chain.begin() + long(i), namesWork))
            return refuse(*chain[i], "The certificate authority may not have issued certificates for these names.");
    }
    return true;
}

}  // namespace quarvel
