/*
 * Names the signature method and computes the signature value. signatureMethodUri and
 * signCanonical take the digest from the same signingHash and look at the same settings, so the
 * identifier and the value agree as long as the settings stay unchanged between the two calls. A
 * private key goes first, then an HMAC key, and last the key behind the certificate.
 */
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "pki/x509/DeviceSigning.h"
#include "xmldsig/SigningProfile.h"

namespace quarvel {

namespace {

constexpr const char* dsig = "http://www.w3.org/2000/09/xmldsig#";
constexpr const char* dsig11 = "http://www.w3.org/2009/xmldsig11#";
constexpr const char* more2001 = "http://www.w3.org/2001/04/xmldsig-more#";
constexpr const char* more2007 = "http://www.w3.org/2007/05/xmldsig-more#";

// Those that have an identifier; any other digest is SHA-1.
int signingHash(const XmlSignerSettings& settings) {
    const int id = hashNameToIdLenient(settings.signedInfoDigestMethod);
    for (const int known : {HashId::sha256, HashId::sha384, HashId::sha512, HashId::md5, HashId::ripemd160})
        if (id == known) return id;
    return HashId::sha1;
}

// Looks for a part of the name in any case, so "RSASSA-PSS" and "pss" both count.
bool isPss(const XmlSignerSettings& settings) { return StringBuffer(settings.signingAlg).containsNoCase("PSS"); }

// Takes the finished digest, not the text. The key's kind decides the algorithm, and pss matters
// for RSA alone.
bool signWithKey(const _qvPublicKey& key, const DataBuffer& hash, int hashId, bool pss, DataBuffer& out, LogBase& log) {
    if (const rsa_key* rsa = key.rsaKey()) {
        // The mask function uses the same hash as the signature, and the padding keeps its default
        // unless PSS is asked for.
        RsaSignature settings{.hashId = hashId, .mgfHash = hashId};
        if (pss) settings.padding = RsaPadding::pss;
        return Rsa2::padAndSignHash(hash.bytes(), *rsa, RsaHalf::privateKey, out, settings, log) ||
               fail(log, "Failed to RSA sign.");
    }
    if (const dsa_key* dsa = key.dsaKey()) {
        MpInt r, s;
        // XML signatures hold r and s side by side without lengths, so both are padded to the size
        // of q and can be split in the middle. With a q of 256 bits that is 32 + 32 = 64 bytes.
        const size_t size = dsa->q.byteCount();
        return (dsaSignHashRaw(hash.bytes(), *dsa, r, s, log) && mpIntToDbPadded(r, size, out) &&
                mpIntToDbPadded(s, size, out)) ||
               fail(log, "Unable to create DSA signature.");
    }
    const _qvEccKey* const ecc = key.eccKey();
    if (!ecc) return fail(log, "Not an ECDSA key.");
    _qvPrngR250 random;
    return ecc->eccSignHash(hash.bytes(), random, out, _qvEccKey::Form::raw, log) ||
           fail(log, "Unable to create ECDSA signature.");
}

}  // namespace

std::string signatureMethodUri(const XmlSignerSettings& settings) {
    const int hashId = signingHash(settings);
    StringBuffer hashName;
    hashIdToName(hashId, hashName);
    const std::string hash(hashName.view());
    const bool isSha1 = hashId == HashId::sha1;

    // A key that stays on its token is told by the certificate.
    _qvPublicKey ofCertificate;
    LogNull quiet;
    const _qvPublicKey* key = settings.privateKey.get();
    // The certificate is asked only when there is neither a private key nor an HMAC key, the same
    // order as in signCanonical. If its key can't be read, the choice falls through to RSA.
    if (!key && settings.hmacKey.isEmpty() && settings.certificate &&
        settings.certificate->getCertPublicKey(ofCertificate, quiet))
        key = &ofCertificate;
    if (key && key->isDsa()) return (isSha1 ? dsig : dsig11) + ("dsa-" + hash);
    // ECDSA has no identifier in the first namespace, so even SHA-1 takes the 2001 one; RIPEMD-160
    // is in the 2007 one.
    if (key && key->isEcc()) return (hashId == HashId::ripemd160 ? more2007 : more2001) + ("ecdsa-" + hash);
    if (!key && !settings.hmacKey.isEmpty()) return (isSha1 ? dsig : more2001) + ("hmac-" + hash);
    // Reached only for RSA or when no key is known. Here the hash comes first in the name, as in
    // "sha256-rsa-MGF1".
    if (isPss(settings)) return more2007 + (hash + "-rsa-MGF1");
    return (isSha1 ? dsig : more2001) + ("rsa-" + hash);
}

bool signCanonical(const XmlSignerSettings& settings, const SigningProfile& profile, TextView canonical,
                   DataBuffer& signature, LogBase& log) {
    const int hashId = signingHash(settings);
    DataBuffer hash;
    doHashToDb(canonical.data(), canonical.size(), hash, hashId);
    const Certificate* const certificate = settings.certificate.get();
    if (certificate) log.LogData("signingCertDN", nameText(certificate->x509()->subject(), settings, profile));
    if (settings.privateKey) {
        _qvPublicKey ofCertificate;
        // With both a certificate and a private key the two must belong together, else the
        // signature could not be verified with the certificate that goes along. Without a
        // certificate nothing is compared.
        if (certificate &&
            (!certificate->getCertPublicKey(ofCertificate, log) || !settings.privateKey->matches(ofCertificate, log)))
            return fail(log, "Trying to sign with a private key that does not match the certificate.");
        return signWithKey(*settings.privateKey, hash, hashId, isPss(settings), signature, log);
    }
    if (!settings.hmacKey.isEmpty()) {
        const auto key = settings.hmacKey.bytes();
        // HMAC runs over the canonical text itself and not over the digest computed above.
        return Hmac::doHmacToDb(canonical.data(), canonical.size(), key.data(), key.size(), hashId, signature) ||
               fail(log, "HMAC failed.");
    }
    // No key is at hand but the certificate has one, so the digest is handed over to be signed
    // there.
    if (certificate && certificate->hasPrivateKey(log))
        return signWithDevice(*certificate, hash, signature, {.pss = isPss(settings), .hashId = hashId}, log);
    log.LogError("No signature was created because no certificate, private key, or HMAC key was provided.");
    log.LogError("If your application called SetX509Cert, make sure it returned a success status.");
    return fail(log,
                "Make sure all previous calls to Quarvel methods involving private keys, certificates, etc, returned "
                "successful.");
}

}  // namespace quarvel
