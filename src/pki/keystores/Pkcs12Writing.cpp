#include <algorithm>

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashNames.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/random/Random.h"
#include "pki/cms/CmsParts.h"
#include "pki/keystores/PbeEncryption.h"

namespace quarvel {

namespace {

Asn1::Node sequenceOf(Asn1::Node first, Asn1::Node second) {
    auto sequence = Asn1::newSequence();
    sequence->appendPart(std::move(first));
    sequence->appendPart(std::move(second));
    return sequence;
}

// SEQUENCE { type, [0] { value } }
Asn1::Node typedValue(const char* oid, Asn1::Node value) {
    auto tagged = Asn1::newContextConstructed(0);
    tagged->appendPart(std::move(value));
    return sequenceOf(Asn1::newOid(oid), std::move(tagged));
}

Asn1::Node makeCertSafeBag(const Certificate& certificate, LogBase& log) {
    auto bag = typedValue("1.2.840.113549.1.12.10.1.3",
                          typedValue("1.2.840.113549.1.9.22.1", Asn1::newOctetString(certificate.x509()->der())));
    CritSecExitor lock(certificate);
    if (certificate.bagAttributes().hasAny()) {
        auto attributes = Asn1::newSet();
        certificate.bagAttributes().addSafeBagAttrsToAsn(*attributes, log);
        bag->appendPart(std::move(attributes));
    }
    return bag;
}

Asn1::Node makePrivateKeySafeBag(const UnshroudedKey2& key, TextView password, const PbeEncryption& how, LogBase& log) {
    SecretBytes pkcs8;
    DataBuffer encrypted;
    if (!key.key.toPrivKeyDer(false, pkcs8, log))
        return (log.LogError("Failed to create PKCS8 formatted private key."), nullptr);
    if (!how.passwordEncryptData(pkcs8, password, encrypted, log))
        return (log.LogError("Failed to encrypt PKCS8 private key."), nullptr);
    auto bag = typedValue("1.2.840.113549.1.12.10.1.2",
                          sequenceOf(how.algorithmAsn(), Asn1::newOctetString(encrypted.bytes())));
    auto attributes = Asn1::newSet();
    key.attributes().addSafeBagAttrsToAsn(*attributes, log);
    bag->appendPart(std::move(attributes));
    return bag;
}

// The integrity of the whole file hangs on the password.
Asn1::Node macData(const DataBuffer& content, TextView password, LogBase& log) {
    DataBuffer salt, mac;
    SecretBytes key;
    if (!genRandomBytes(20, salt, log) ||
        !deriveKey_pfx(password, Pkcs12Password::whole, salt, Pkcs12KeyId::mac, PbeEncryption::rounds, "sha1", 20,
                       key) ||
        !Hmac::doHmacToDb(content.getData(), content.getSize(), key.getData(), key.getSize(), HashId::sha1, mac))
        return nullptr;
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid("1.3.14.3.2.26"));
    auto data = sequenceOf(sequenceOf(std::move(algorithm), Asn1::newOctetString(mac.bytes())),
                           Asn1::newOctetString(salt.bytes()));
    data->appendPart(Asn1::newInteger(PbeEncryption::rounds));
    return data;
}

}  // namespace

bool Pkcs12::writeCertSafeContents(bool reversed, DataBuffer& out, LogBase& log) const {
    auto bags = Asn1::newSequence();
    const auto add = [&](const auto& certificate) { bags->appendPart(makeCertSafeBag(*certificate, log)); };
    if (reversed)
        std::for_each(m_certs.rbegin(), m_certs.rend(), add);
    else
        std::ranges::for_each(m_certs, add);
    return bags->EncodeToDer(out, log);
}

bool Pkcs12::writePrivateKeySafeContents(TextView password, DataBuffer& out, const PbeEncryption& how,
                                         LogBase& log) const {
    auto bags = Asn1::newSequence();
    for (const auto& key : m_keys)
        if (!bags->appendPart(makePrivateKeySafeBag(*key, password, how, log))) return false;
    log.LogDataLong("numPrivateKeySafeBags", bags->numAsnParts());
    return m_keys.empty() || bags->EncodeToDer(out, log);
}

bool Pkcs12::writeAuthenticatedSafe(TextView password, DataBuffer& out, const PbeEncryption& how, LogBase& log) const {
    LogContextExitor context(log, "writeAuthenticatedSafe");
    const bool certsFirst = log.hasOption("LegacyOrder");
    DataBuffer certs, keys;
    if (!writeCertSafeContents(certsFirst, certs, log)) return fail(log, "Failed to create certificate SafeContents");
    if (!writePrivateKeySafeContents(password, keys, how, log))
        return fail(log, "Failed to create private key SafeContents");
    const DataBuffer &plain = certsFirst ? certs : keys, &sealed = certsFirst ? keys : certs;
    auto safe = Asn1::newSequence();
    if (!plain.isEmpty()) safe->appendPart(createDataContentInfo(plain.bytes()));
    if (!sealed.isEmpty() && !safe->appendPart(createPbeEncryptedData(sealed, password, how, log))) return false;
    return safe->EncodeToDer(out, log);
}

bool Pkcs12::pkcs12ToDb(TextView givenPassword, DataBuffer& out, const Pkcs12Algorithms& algorithms,
                        LogBase& log) const {
    LogContextExitor context(log, "pkcs12ToDb");
    const TextView password = wholePassword(givenPassword);
    out.clear();
    if (m_certs.empty()) return fail(log, "No certificates are contained within this PKCS12.");
    PbeEncryption how;
    DataBuffer safe;
    if (!how.choose(algorithms, log)) return false;
    if (!writeAuthenticatedSafe(password, safe, how, log)) return fail(log, "Failed to write AuthenticatedSafe");
    auto pfx = sequenceOf(Asn1::newInteger(3), createDataContentInfo(safe.bytes()));
    return pfx->appendPart(macData(safe, password, log)) && pfx->EncodeToDer(out, log);
}

}  // namespace quarvel
