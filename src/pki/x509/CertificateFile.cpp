/*
 * Reads certificates and private keys from PEM, DER or base64, and writes a certificate as PEM
 * with a description in front. load chooses by the content: PEM goes to loadPem, which sends block
 * after block to addPemBlock, and the rest goes to addDer, which tells a single certificate from a
 * PKCS #7 message. Both loadPem and load empty the lists before they fill them. Keys come from PEM
 * blocks only, and giveKeys runs after the last block because a key may stand before its
 * certificate.
 */
#include "pki/x509/CertificateFile.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/DerReader.h"
#include "crypto/asn1/PemBlocks.h"

namespace quarvel {

namespace {

// The certificates of a CMS message, signed or not; anything else has none.
bool readPkcs7(DerReader contentInfo, std::vector<Ref<Certificate>>& out, bool& hasOthers, LogBase& log) {
    DerReader tagged, signedData, certificates;
    DerElement type, skipped, certificate;
    StringBuffer oid;
    if (!contentInfo.next(DerTag::oid, type) || !oidToDotted(type.content, oid) ||
        !oid.equals("1.2.840.113549.1.7.2") || !contentInfo.enter(DerTag::contextConstructed(0), tagged) ||
        !tagged.enter(DerTag::sequence, signedData))
        return false;
    // Version, digests and content stand in front.
    for (int i = 0; i < 3; ++i)
        if (!signedData.next(skipped)) return false;
    // The certificates are an optional field of the message, so their absence is not treated as a
    // failure.
    signedData.enter(DerTag::contextConstructed(0), certificates);
    while (signedData.next(skipped)) hasOthers = hasOthers || !skipped.content.empty();  // revoked ones, and signers
    while (certificates.next(certificate)) {
        if (certificate.tag != DerTag::sequence) continue;  // forms of old that nobody uses
        auto read = Certificate::createFromDer(certificate.whole, log);
        if (!read) return false;
        out.push_back(std::move(read));
    }
    // The loop also ends at an element that cannot be read, and atEnd tells that from a list read
    // to its end.
    return certificates.atEnd();
}

}  // namespace

bool hasPemMarker(TextView text) { return text.view().find("-----BEGIN ") != std::string_view::npos; }

bool CertificateFile::addDer(std::span<const uint8_t> der, LogBase& log) {
    DerReader parts;
    // The outer sequence of a certificate begins with another sequence, that of a CMS message with
    // an OID, so the first inner tag decides.
    if (DerReader(der).enter(DerTag::sequence, parts) && parts.peek() == DerTag::oid)
        return readPkcs7(parts, certificates, hasOthers, log) || fail(log, "This is no list of certificates.");
    auto certificate = Certificate::createFromDer(der, log);
    if (!certificate) return false;
    certificates.push_back(std::move(certificate));
    return true;
}

bool CertificateFile::addPemBlock(const PemCoder& pem, TextView password, LogBase& log) {
    // The test of the ending also admits longer labels such as "X509 CERTIFICATE".
    if (pem.label.endsWith("CERTIFICATE") || pem.label.equals("PKCS7") || pem.label.equals("CMS")) {
        const size_t before = certificates.size();
        if (!addDer(pem.der.bytes(), log)) return false;
        const size_t attributes = pem.before.view().find("Bag Attributes");
        // The text before a block describes one certificate. A PKCS #7 block may add several or
        // none, and then back() would not be the one that is meant.
        if (attributes != std::string_view::npos && certificates.size() == before + 1)
            certificates.back()->bagAttributes().setBagAttributes(pem.before.view().substr(attributes), log);
        return true;
    }
    // The assignment is also the result, true: a block of another kind is noted but does not fail
    // the load.
    if (!pem.label.endsWith("PRIVATE KEY")) return hasOthers = true;
    auto key = std::make_unique<UnshroudedKey2>();
    // Without a password a key that cannot be loaded is skipped and the load goes on; with one,
    // the whole load fails.
    if (!key->key.loadPemBlock(pem, password, log)) return password.isNone();
    keys.push_back(std::move(key));
    return true;
}

// Pairs keys and certificates by equal modulus. Several certificates may get the same key, as
// after a renewal, and a key that fits none just stays in the list.
void CertificateFile::giveKeys() {
    LogNull quiet;
    for (const auto& key : keys) {
        StringBuffer wanted, own;
        key->key.getKeyModulus(wanted);
        for (const auto& certificate : certificates)
            if (certificate->getKeyModulus(own, quiet) && own.equals(wanted))
                certificate->setPrivateKey(key->key, quiet);
    }
}

bool CertificateFile::loadPem(TextView text, TextView password, LogBase& log) {
    LogContextExitor context(log, "loadPem");
    certificates.clear();
    keys.clear();
    hasOthers = false;
    PemCoder pem(text);
    while (pem.next(log))
        if (!addPemBlock(pem, password, log)) return false;
    // The loop above ends at the end of the text as well as at damage, so this has to be asked
    // afterwards.
    if (pem.isDamaged()) return false;
    if (certificates.empty() && keys.empty())
        return fail(log, "The PEM text holds neither a certificate nor a private key.");
    giveKeys();
    return true;
}

bool CertificateFile::load(const DataBuffer& bytes, TextView password, LogBase& log) {
    if (hasPemMarker(bytes.text())) return loadPem(bytes.text(), password, log);
    certificates.clear();
    keys.clear();
    hasOthers = false;
    // DER begins with the byte 0x30, while the base64 of such bytes begins with "M", since the
    // upper six bits of 0x30 are 12. The first byte thus tells the two apart.
    if (bytes.firstByte() == DerTag::sequence) return addDer(bytes.bytes(), log);
    DataBuffer der;
    if (!der.appendEncoded(bytes.text(), "base64") || der.isEmpty())
        return fail(log, "This is no certificate: neither PEM, DER nor base64.");
    return addDer(der.bytes(), log);
}

bool CertificateFile::loadFile(TextView path, TextView password, LogBase& log) {
    DataBuffer bytes;
    // Set before the file is read, as its bytes may include a private key.
    bytes.setSecure(true);
    return bytes.loadFileUtf8(path, log) && load(bytes, password, log);
}

// Gives null when there are no certificates.
Ref<Certificate> CertificateFile::primary() const {
    LogNull quiet;
    const auto found = std::ranges::find_if(certificates, [&](auto& each) { return each->hasPrivateKey(quiet); });
    return found != certificates.end() ? *found : certificates.empty() ? nullptr : certificates.front();
}

void convertDnToSlashForm(XString& name) {
    // A separator counts only together with a known attribute after it, so commas inside values
    // stay: "C=US, O=Example, Inc., CN=Name" becomes "C=US/O=Example, Inc./CN=Name". The first
    // attribute has no separator, which is why the labels in appendDescribedPem end in a slash.
    for (const char* attribute :
         {"CN", "SN", "SERIALNUMBER", "C", "L", "ST", "S", "STREET", "O", "OU", "T", "G", "E", "UID", "DC"}) {
        StringBuffer from(", "), to("/");
        from.append2(attribute, "=");
        to.append2(attribute, "=");
        name.getUtf8SbRw().replaceFirstOccurrence(from, to, false);
    }
}

void appendDescribedPem(const Certificate& certificate, StringBuffer& out, LogBase& log) {
    const auto appendName = [&](const char* label, XString& name) {
        if (name.isEmpty()) return;
        convertDnToSlashForm(name);
        out.append(label);
        // Where char is signed, the bytes of UTF-8 letters beyond ASCII are negative and would
        // count as less than a space; the cast keeps them.
        for (const char c : name.view())
            out.appendChar(uint8_t(c) < ' ' ? ' ' : uint8_t(c));  // one line, whatever it says
        out.appendCrlf();
    };
    {
        // The lock is for the bag attributes only and ends with this block.
        CritSecExitor lock(certificate);
        certificate.bagAttributes().exportPemBagAttributes(out, log);
    }
    XString subject, issuer;
    certificate.getSubjectDN(subject, log);
    certificate.getIssuerDN(issuer, log);
    appendName("subject=/", subject);
    if (!certificate.isIssuerSelf()) appendName("issuer=/", issuer);
    certificate.toPem(out);
}

}  // namespace quarvel
