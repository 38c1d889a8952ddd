/*
 * Answers searches over a list of certificates that it refers to but doesn't own, so the list must
 * outlive the object. A search builds a test and hands it to first(), which walks the list in its
 * order and stops at the first certificate that passes. Searches that prefer one kind over another
 * make several such walks, the preferred kind first, and return what the earliest successful walk
 * finds. The helpers at the top turn names, serial numbers and key ids into text for comparison,
 * and where they need a log they use a LogNull, so the caller's log stays free of their messages.
 */
#include "pki/x509/CertificateSearch.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"

namespace quarvel {

namespace {

constexpr const char* emailProtection = "1.3.6.1.5.5.7.3.4";

StringBuffer subjectOf(const Certificate& certificate) {
    LogNull log;
    XString name;
    certificate.getSubjectDN(name, log);
    return StringBuffer(name);
}

StringBuffer issuerOf(const Certificate& certificate) {
    LogNull log;
    XString name;
    certificate.getIssuerDN(name, log);
    return StringBuffer(name);
}

// Lower case matters to findCertBySerial, which compares this text exactly.
StringBuffer serialOf(const Certificate& certificate) {
    LogNull log;
    XString serial;
    certificate.getSerialNumber(serial, log);
    StringBuffer text(serial);
    text.toLowerCase();
    return text;
}

// A serial number whose top bit is set has a zero byte before it in DER, so "00c5" here also
// answers to "C5". One such byte is dropped, and from the certificate's side alone: a wanted
// "00c5" doesn't match an own "c5".
bool serialHexMatches(const StringBuffer& own, TextView wanted) {
    return own.equalsNoCase(wanted) ||
           (own.beginsWith("00") && StringBuffer(own.view().substr(2)).equalsNoCase(wanted));
}

// A name that has a comma in it stands between quotes.
bool hasPart(StringBuffer name, TextView part, TextView value, bool noCase = false) {
    // With a comma at the end the last part of the name looks like the others, so one pattern fits
    // both. The name is a copy, and the caller's stays as it was.
    name.append(",");
    const std::string prefix = std::string(part.view()) + '=', text(value.view());
    // The closing comma makes the value match to its end: "CN=Ann," is found in "CN=Ann, O=Acme,"
    // but not in "CN=Anna,". The second pattern finds O="Acme, Inc.", where the value itself has a
    // comma.
    for (const std::string& pattern : {prefix + text + ',', prefix + '"' + text + "\","})
        if (noCase ? name.containsNoCase(pattern) : name.contains(pattern)) return true;
    return false;
}

bool mayServeMail(const Certificate& certificate) {
    return certificate.x509()->extension("2.5.29.37").empty() ||
           certificate.x509()->hasExtendedKeyUsage(emailProtection);
}

// True when both sides agree: an expired certificate for expired, an unexpired one for valid.
// There is no value for "either", so callers that accept both walk the list twice.
bool isOf(const Certificate& certificate, CertificateSearch::Validity validity) {
    LogNull log;
    return certificate.x509()->isExpired(log) == (validity == CertificateSearch::expired);
}

// Trimmed, so that blanks around the address don't spoil the comparison in findCertByRfc822Name.
XString addressOf(const Certificate& certificate) {
    XString address;
    certificate.getRfc822Name(address);
    address.trim2();
    return address;
}

// The subject's own key id, or with ofIssuer the id of the key that signed it. Both are compared
// as base64 text by the searches below.
StringBuffer keyIdOf(const Certificate& certificate, bool ofIssuer = false) {
    LogNull log;
    StringBuffer id;
    ofIssuer ? certificate.x509()->getAuthorityKeyIdentifier(id, log)
             : certificate.x509()->getSubjectKeyIdentifier(id, log);
    return id;
}

}  // namespace

template <class Fits>
Ref<Certificate> CertificateSearch::first(Fits fits) const {
    // Tests with side effects, such as the one in getNthEmailCert, rely on this: each certificate
    // is visited at most once, in list order, and none after the first that fits.
    const auto found = std::ranges::find_if(m_all, [&](const auto& each) { return fits(*each); });
    return found == m_all.end() ? nullptr : *found;
}

Ref<Certificate> CertificateSearch::findCertByCnAndKeyId(TextView commonName, std::span<const uint8_t> subjectKeyId,
                                                         bool acceptSelfIssued, LogBase& log) const {
    LogContextExitor context(log, "findCertByCnAndKeyId");
    StringBuffer wanted;
    // keyIdOf gives text, so the bytes are put into the same form once, before the walk.
    wanted.appendBase64(subjectKeyId.data(), subjectKeyId.size());
    // Returns false whether or not it logs, so it can stand as the last operand of a test and give
    // the reason for the refusal.
    const auto skip = [&](const char* reason) {
        if (log.isVerbose()) log.LogInfo(reason);
        return false;
    };
    return first([&](const Certificate& each) {
        if (!hasPart(subjectOf(each), "CN", commonName)) return false;
        if (!keyIdOf(each).equalsSb(wanted)) return skip("Skipping because subject key identifier does not match.");
        return acceptSelfIssued || !each.isIssuerSelf() || skip("Skipping because cert is self-issued.");
    });
}

Ref<Certificate> CertificateSearch::msFindCertByHash(std::span<const uint8_t> hash, LogBase& log) const {
    LogContextExitor context(log, "msFindCertByHash");
    constexpr size_t md5Size = 16, sha1Size = 20;
    if (hash.size() != md5Size && hash.size() != sha1Size)
        return (log.LogError("Hash must be 16 bytes (md5) or 20 bytes (sha1)"), nullptr);
    return first([&](const Certificate& each) {
        // Large enough for either digest. With MD5 the last 4 bytes stay unset, and the comparison
        // below runs over the length of the wanted hash, so it doesn't read them.
        uint8_t own[sha1Size];
        const auto der = each.x509()->der();
        doHash(der.data(), der.size(), own, hash.size() == md5Size ? HashId::md5 : HashId::sha1);
        return std::equal(hash.begin(), hash.end(), own);
    });
}

Ref<Certificate> CertificateSearch::findCertBySha1Thumbprint(TextView hexadecimal, LogBase& log) const {
    LogContextExitor context(log, "findCertBySha1Thumbprint");
    StringBuffer wanted(hexadecimal);
    wanted.trim();
    wanted.removeCharOccurrences(' ');
    // A leading zero lost when the thumbprint was written as a number comes back: "A 1B" becomes
    // "A1B", then "0A1B".
    wanted.prependZeroIfOddLength();
    return first([&](const Certificate& each) {
        XString own;
        each.getSha1ThumbprintHex(own, log);
        return wanted.equalsNoCase(own);
    });
}

Ref<Certificate> CertificateSearch::findCertBySubjectKeyId(TextView base64, bool preferSelfSigned, LogBase& log) const {
    LogContextExitor context(log, "findCertBySubjectKeyId");
    // An empty id fits nothing; otherwise it would equal that of a certificate whose own id is
    // empty.
    const auto fits = [&](const Certificate& each) { return !base64.empty() && keyIdOf(each).equals(base64); };
    if (preferSelfSigned)
        if (auto found =
                first([&](const Certificate& each) { return fits(each) && keyIdOf(each, true).equals(base64); }))
            return found;
    // Reached without the preference, or when no certificate with this id names the same id as its
    // issuer's.
    return first(fits);
}

Ref<Certificate> CertificateSearch::findCertBySerial(TextView serial) const {
    return first([&](const Certificate& each) { return serialOf(each).equals(serial); });
}

Ref<Certificate> CertificateSearch::findCertBySerialAndIssuerCN(TextView serial, TextView issuer, LogBase& log) const {
    if (issuer.isNone()) return nullptr;
    const StringBuffer name(issuer);
    // The text is taken for a whole name once it contains "CN=" or "OU=". "Acme CA" is compared
    // with the common name, "CN=Acme CA, O=Acme" with the full issuer name.
    if (name.contains("CN=") || name.contains("OU=")) return findCertBySerialAndIssuerDN(serial, issuer, log);
    LogContextExitor context(log, "findCertBySerialAndIssuerCN", log.isVerbose());
    return first([&](const Certificate& each) {
        return serialHexMatches(serialOf(each), serial) && hasPart(issuerOf(each), "CN", issuer);
    });
}

Ref<Certificate> CertificateSearch::findCertBySerialAndIssuerDN(TextView serial, TextView issuer, LogBase& log) const {
    LogContextExitor context(log, "findCertBySerialAndIssuerDN", log.isVerbose());
    StringBuffer name(issuer);
    name.trim();
    return first([&](const Certificate& each) {
        return serialHexMatches(serialOf(each), serial) && issuerOf(each).equalsNoCaseSb(name);
    });
}

Ref<Certificate> CertificateSearch::msFindIssuer(const Certificate& subject, LogBase& log) const {
    LogContextExitor context(log, "msFindIssuer");
    return first([&](const Certificate& each) {
        // Both tests must hold, and the signature is verified just for candidates that pass
        // isIssuedBy. Nothing excludes the subject itself, so a self-signed certificate in the
        // list can come back as its own issuer.
        return subject.x509()->isIssuedBy(*each.x509(), log) && subject.x509()->verifyCertSignature(*each.x509(), log);
    });
}

Ref<Certificate> CertificateSearch::findCertByRfc822Name(TextView address, Validity validity, bool forMail,
                                                         LogBase& log) const {
    LogContextExitor context(log, "findCertByRfc822Name");
    return first([&](const Certificate& each) {
        return isOf(each, validity) && addressOf(each).equalsIgnoreCaseUsAscii(address) &&
               (!forMail || mayServeMail(each));
    });
}

Ref<Certificate> CertificateSearch::findCertBySubjectPart(TextView part, TextView value, Validity validity,
                                                          bool forMail, LogBase& log) const {
    return first([&](const Certificate& each) {
        StringBuffer name = subjectOf(each);
        if (!isOf(each, validity)) return false;
        // A serial number beside the common name is not its end.
        name.chopAtSubstr(" + SERIALNUMBER=", false);
        // "DN" accepts the value anywhere in the name, even in the middle of a part, while other
        // parts must match whole. Letter case is ignored for "E" alone.
        const bool found = part.view() == "DN" ? name.contains(value) : hasPart(name, part, value, part.view() == "E");
        // Whatever gets past this line matched the name and validity but has a key usage that
        // leaves out mail.
        if (!found || !forMail || mayServeMail(each)) return found;
        if (log.isVerbose()) log.LogInfo("Skipping because cert is not for secure email...");
        return false;
    });
}

Ref<Certificate> CertificateSearch::findCertBySubjectPartAnyValidity(TextView part, TextView value,
                                                                     LogBase& log) const {
    // Two walks, so a valid certificate far down the list comes before an expired one at its top.
    auto found = findCertBySubjectPart(part, value, valid, false, log);
    return found ? found : findCertBySubjectPart(part, value, expired, false, log);
}

Ref<Certificate> CertificateSearch::findCertByCommonName(TextView name, LogBase& log) const {
    return findCertBySubjectPartAnyValidity("CN", name, log);
}

Ref<Certificate> CertificateSearch::findCertByEmail(TextView address, LogBase& log) const {
    // Validity is the outer choice: a valid certificate with the address outside its subject name
    // is preferred to an expired one that has it in "E".
    for (const Validity validity : {valid, expired}) {
        if (auto found = findCertBySubjectPart("E", address, validity, false, log)) return found;
        if (auto found = findCertByRfc822Name(address, validity, false, log)) return found;
    }
    return nullptr;
}

Ref<Certificate> CertificateSearch::findCertBySubject(TextView value, LogBase& log) const {
    // Each of these three calls tries expired certificates too before the next begins, so an
    // expired match by common name wins over a valid one by organization.
    if (auto found = findCertByCommonName(value, log)) return found;
    if (auto found = findCertByEmail(value, log)) return found;
    if (auto found = findCertBySubjectPartAnyValidity("O", value, log)) return found;
    // Here validity comes before the part: a valid match by "C" wins over an expired one by "OU".
    for (const Validity validity : {valid, expired})
        for (const char* part : {"OU", "L", "ST", "C"})
            if (auto found = findCertBySubjectPart(part, value, validity, false, log)) return found;
    return nullptr;
}

Ref<Certificate> CertificateSearch::findCertForSecureEmail(TextView address, LogBase& log) const {
    LogContextExitor context(log, "findCertForSecureEmail");
    // Fitness for mail outweighs validity. The order is valid for mail, expired for mail, then
    // valid and expired without regard to purpose.
    for (const bool forMail : {true, false})
        for (const Validity validity : {valid, expired}) {
            if (auto found = findCertBySubjectPart("E", address, validity, forMail, log)) return found;
            if (auto found = findCertByRfc822Name(address, validity, forMail, log)) return found;
        }
    return nullptr;
}

Ref<Certificate> CertificateSearch::getNthEmailCert(uint32_t index, uint32_t& count, LogBase&) const {
    count = 0;
    return first([&](const Certificate& each) {
        const StringBuffer name = subjectOf(each);
        const bool hasAddress =
            name.contains(" E=") || name.beginsWith("E=") || addressOf(each).view().find('@') != std::string_view::npos;
        if (!hasAddress || !mayServeMail(each)) return false;
        // Compared before counting, so index starts at 0 and count equals it on success. With 5
        // suitable certificates, index 2 gives the third and a count of 2; index 9 gives none and
        // a count of 5.
        if (count == index) return true;
        ++count;
        return false;
    });
}

}  // namespace quarvel
