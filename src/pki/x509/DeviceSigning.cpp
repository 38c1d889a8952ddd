/*
 * Signs a hash with a private key that can't be taken from its device, and checks the result
 * against the certificate. signWithDevice tries the smart card minidriver, then PKCS #11, then the
 * key's provider; the Outcome of each attempt decides whether the next one follows. A signature is
 * handed out after isOfCertificate has accepted it, and is cleared otherwise. Decryption takes the
 * provider's way alone, and signaturePairToDer is a separate step for callers that need DER.
 */
#include "pki/x509/DeviceSigning.h"

#include "crypto/hash/HashNames.h"
#include "crypto/pk/RsaEngine.h"

namespace quarvel {

namespace {

// tryNext passes the work to the next way in signWithDevice. refused ends it all, because the next
// way would present the same rejected PIN again and use up another attempt.
enum class Outcome { signedIt, tryNext, refused };

constexpr int normalUser = 1;

Outcome signWithCard(const Certificate::MinidriverLink& link, const XString& pin, const DataBuffer& hash,
                     DataBuffer& signature, const DeviceSignature& settings, LogBase& log) {
    LogContextExitor context(log, settings.cardContext);
    constexpr const char* failure = "Failed to sign using ScMinidriver session.";
    MinidriverSession& card = *link.session;
    const CritSecExitor lock(card);  // some cards take a PIN for one signature alone: it must be this one
    // A card that wants a login for every signature counts as not logged in, even if its session
    // says otherwise, so the PIN is presented again.
    const bool wasLoggedIn = card.isPinAuthenticated() && !card.mustLoginEveryTime(log);
    if (wasLoggedIn) {
        log.LogInfo("Already PIN authenticated with the smartcard.");
    } else if (pin.isEmpty()) {
        // Not a failure yet: signing is tried without a login, and if the card declines, the next
        // way gets its turn.
        log.LogInfo("No smartcard PIN was set.");
    } else if (!card.multiPinAuthenticate(pin, log)) {
        log.LogError(failure);
        return Outcome::refused;
    }
    StringBuffer hashName("none");
    if (settings.hashId != HashId::none) hashIdToDisplayName(settings.hashId, hashName);
    // Kept as a function because it may run twice, before and after a renewed login, with the same
    // arguments.
    const auto sign = [&] {
        return card.scSignData(link.containerIndex, link.keyExchange, hash, signature,
                               {.paddingScheme = settings.pss ? "PSS" : "PKCS", .paddingHash = hashName}, log);
    };
    if (sign()) return Outcome::signedIt;
    // Others who use the card may have ended the login.
    if (wasLoggedIn && !card.isPinAuthenticated() && !pin.isEmpty()) {
        // Reached when an earlier login was relied upon, has since gone and there is a PIN to
        // renew it. A failure with the login intact has another cause, and one right after a fresh
        // login isn't answered with the PIN a second time.
        if (!card.multiPinAuthenticate(pin, log)) {
            log.LogError(failure);
            return Outcome::refused;
        }
        if (sign()) return Outcome::signedIt;
    }
    log.LogError(failure);
    // No PIN was rejected on the way here, so another way may still be tried.
    return Outcome::tryNext;
}

Outcome signWithToken(const Certificate::Pkcs11Link& link, const XString& pin, const DataBuffer& hash,
                      DataBuffer& signature, const DeviceSignature& settings, LogBase& log) {
    LogContextExitor context(log, settings.tokenContext);
    constexpr const char* failure = "Failed to sign using the PKCS11 session.";
    Pkcs11Session& token = *link.session;
    // Somebody else may do it at the same time: then the login is refused, and there.
    const auto logIn = [&] { return token.pkcs11Login(normalUser, pin, false, log) || token.isUserLoggedIn(); };
    if (token.isUserLoggedIn()) {
        log.LogInfo("Already PIN authenticated with the smart card");
        // The existing login is enough to sign, but should it turn out to have ended, there is no
        // PIN for the retry below.
        if (pin.isEmpty()) log.LogInfo("Warning: Smart card PIN is not set.");
    } else if (!pin.isEmpty()) {
        log.LogInfo("Smart card PIN authentication by PKCS11...");
        if (!logIn()) {
            log.LogError(failure);
            return Outcome::refused;
        }
    }
    auto sign = [&] {
        // PKCS #1 v1.5 signs a DigestInfo, the digest with its algorithm in front: 32 bytes of
        // SHA-256 become 51. PSS and keys other than RSA take the bare digest, and without a hash
        // id the bytes go as they are.
        const bool wrapped = settings.hashId != HashId::none && !settings.pss && link.keyType == _qvPublicKey::rsa;
        return token.pkcs11_sign(link.keyHandle, hash, signature,
                                 {.keyType = link.keyType,
                                  .hashId = settings.hashId,
                                  .pss = settings.pss,
                                  .pssHashId = settings.hashId,
                                  .asnEncode = wrapped},
                                 log);
    };
    if (sign()) return Outcome::signedIt;
    // The token may have ended a login that the session still believed in.
    if (token.lastResult() == Pkcs11Session::notLoggedIn && !pin.isEmpty()) {
        LogContextExitor retry(log, "retryLogin");
        // Has to come before logIn, which also accepts a session that says it is logged in. With
        // the stale state still there, a failed login would pass for a success.
        token.forgetLogin();
        if (!logIn()) {
            log.LogError("Login retry failed.");
            log.LogError(failure);
            return Outcome::refused;
        }
        log.LogInfo("Login retry succeeded.  Trying to sign again.");
        if (sign()) return Outcome::signedIt;
    }
    log.LogError(failure);
    return Outcome::tryNext;
}

// Keys are found by a number alone, and a card or token may have another one under it. Some modules report success with
// whatever stands in the buffer.
bool isOfCertificate(const DataBuffer& signature, const DataBuffer& hash, const Certificate& certificate,
                     const DeviceSignature& settings, LogBase& log) {
    _qvPublicKey key;
    LogNull quiet;
    bool valid = true;
    if (!certificate.getCertPublicKey(key, quiet)) return true;
    if (key.isEcc()) {
        // r and s stand behind each other at equal length, so 64 bytes make two numbers of 32. The
        // call has to succeed and also leave valid true, which is read after it returns.
        valid = key.eccKey()->eccVerifyHash(signature.bytes(), signature.getSize() / 2, hash.bytes(), valid, quiet) &&
                valid;
    } else if (key.isRsa()) {
        const rsa_key& rsa = *key.rsaKey();
        DataBuffer expected, content;
        // The modulus length in whole bytes, rounded up: 2048 bits give 256, and so do 2047. A
        // signature of another length is rejected before any RSA work.
        valid = signature.getSize() == size_t(rsa.getModulusBitLen() + 7) / 8;
        if (settings.pss) {
            valid = valid &&
                    Rsa2::verifyRsaPss(signature.bytes(), hash.bytes(), rsa, settings.hashId, settings.hashId, quiet);
        } else {
            // What the signature must contain once opened with the public key: the given bytes
            // themselves without a hash id, else their DigestInfo. The comparison below covers all
            // of it.
            valid = valid && (settings.hashId == HashId::none
                                  ? expected.append(hash.bytes())
                                  : Rsa2::makeDigestInfo(hash.bytes(), settings.hashId, expected, quiet));
            valid = valid &&
                    Rsa2::unsignSslSig(signature.bytes(), {}, rsa, RsaPadding::pkcs1, HashId::none, content, quiet) &&
                    content.equals(expected);
        }
    }
    return valid || fail(log, "The device has signed with another key than the certificate's.");
}

}  // namespace

bool signWithDevice(const Certificate& certificate, const DataBuffer& hash, DataBuffer& signature,
                    const DeviceSignature& settings, LogBase& log) {
    XString pin;
    // Set before the PIN is read, so the string is already marked when the PIN goes into it.
    pin.setSecure(true);
    LogNull quiet;
    certificate.getSmartCardPin(pin, quiet);

    // Starts as tryNext, so a certificate without a card or token, or with those ways switched off
    // by an option, goes straight on to its provider.
    Outcome outcome = Outcome::tryNext;
    const auto card = certificate.minidriverLink();
    if (card.session && !log.hasOption("NoScMinidriver"))
        outcome = signWithCard(card, pin, hash, signature, settings, log);
    // A key handle of 0 is the invalid one in PKCS #11, so such a link is passed over.
    const auto token = certificate.pkcs11Link();
    if (outcome == Outcome::tryNext && token.session && token.keyHandle && !log.hasOption("NoPkcs11"))
        outcome = signWithToken(token, pin, hash, signature, settings, log);
    if (outcome == Outcome::tryNext)
        if (const auto key = certificate.providerKey())
            outcome = key->msCngSignWithCert(certificate, hash, signature,
                                             {.hashId = settings.hashId, .pss = settings.pss}, log)
                          ? Outcome::signedIt
                          : Outcome::tryNext;
    // A signature by a different key ends the call as well: the outcome stays signedIt, so no
    // further way is tried, and isOfCertificate has logged the reason.
    if (outcome == Outcome::signedIt && isOfCertificate(signature, hash, certificate, settings, log)) return true;
    signature.clear();
    // The message is for the case that no way worked. After a refused PIN the log already has its
    // error, and false is returned without another.
    return outcome == Outcome::tryNext && fail(log, "Failed to sign using CNG/Crypto API.");
}

bool decryptWithProvider(const Certificate& certificate, const DataBuffer& encrypted, DataBuffer& out,
                         const RsaEncryption& settings, LogBase& log) {
    // Emptied first, so that nothing from an earlier call remains when there is no provider key.
    out.clear();
    const auto key = certificate.providerKey();
    if (!key) return fail(log, "The private key stays on its card or token, which doesn't decrypt.");
    return key->msCngDecryptWithCert(
        certificate, encrypted, out,
        {.oaep = settings.padding == RsaPadding::oaep, .hashId = settings.oaepHash, .label = settings.label}, log);
}

bool signaturePairToDer(DataBuffer& signature, LogBase& log) {
    const auto numbers = signature.bytes();
    // An odd length can't be split into two equal halves, and an empty signature has no numbers at
    // all.
    if (numbers.empty() || numbers.size() % 2) return fail(log, "The device gave no pair of numbers as a signature.");
    const auto pair = Asn1::newSequence();
    // Unsigned matters: a number whose first byte is 80 or more would read as negative in DER
    // without a zero byte before it.
    pair->appendPart(Asn1::newUnsignedInteger(numbers.first(numbers.size() / 2)));
    pair->appendPart(Asn1::newUnsignedInteger(numbers.last(numbers.size() / 2)));
    // A buffer of its own, since numbers still points into signature while the pair is built; the
    // signature is replaced at the very end.
    DataBuffer der;
    pair->EncodeToDer(der, log);
    signature.takeDb(der);
    return true;
}

}  // namespace quarvel
