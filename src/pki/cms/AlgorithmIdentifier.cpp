#include "pki/cms/AlgorithmIdentifier.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/random/Random.h"
#include "pki/cms/AsnParts.h"

namespace quarvel {

namespace {

// RC2's parameters tell the effective key length by these numbers.
struct Rc2Version {
    uint32_t version;
    int bits;
};
constexpr Rc2Version rc2Versions[] = {{160, 40}, {52, 56}, {120, 64}, {58, 128}};

int hashIdAt(const Asn1* node, TextView path) {
    StringBuffer oid;
    const int id = oidAt(node, path, oid) ? hashOidToId(oid) : HashId::none;
    return id == HashId::none ? int(HashId::sha1) : id;
}

bool hasIv(const StringBuffer& oid) {
    return std::ranges::any_of(
        std::initializer_list<TextView>{CmsOid::aes128, CmsOid::aes192, CmsOid::aes256, CmsOid::des, CmsOid::tripleDes},
        [&](TextView each) { return oid.equals(each); });
}

Asn1::Node hashAsn(int hashId, bool includeNull) {
    AlgorithmIdentifier hash;
    hash.setHashOid(hashId);
    return hash.hashAlgIdToAsn(includeNull);
}

}  // namespace

bool AlgorithmIdentifier::loadAsn(const Asn1& identifier, LogBase& log) {
    LogContextExitor context(log, "AlgorithmIdentifier_loadXml");
    *this = AlgorithmIdentifier();
    if (!isUniversal(&identifier, Asn1::Tag::sequence) || !identifier.numAsnParts())
        return fail(log, "Invalid XML for AlgorithmIdentifier");
    if (!oidAt(&identifier, "1", oid)) return fail(log, "Invalid XML(2) for AlgorithmIdentifier");
    const Asn1* parameters = identifier.getAsnPart(1);
    parametersAreNull = isUniversal(parameters, Asn1::Tag::null);
    if (log.isVerbose()) log.LogDataSb("oid", oid);

    if (oid.equals(CmsOid::rsaOaep) || oid.equals(CmsOid::rsaPss)) {
        hashId = hashIdAt(contextPart(parameters, 0), "11");
        mgfHashId = hashIdAt(contextPart(parameters, 1), "121");
        const Asn1* label = partAt(contextPart(parameters, 2), "12");
        if (isUniversal(label, Asn1::Tag::octetString)) label->getAsnContent(oaepLabel);
    } else if (oid.equals(CmsOid::rc2)) {
        const Asn1 *version = partAt(parameters, "1"), *octets = partAt(parameters, "2");
        uint32_t number = 0;
        if (!version || !version->getInteger(number) || !isUniversal(octets, Asn1::Tag::octetString)) return false;
        octets->getAsnContent(iv);
        const auto row = std::ranges::find(rc2Versions, number, &Rc2Version::version);
        if (row == std::end(rc2Versions)) return false;
        keyLength = row->bits;
    } else if (hasIv(oid) && isUniversal(parameters, Asn1::Tag::octetString)) {
        parameters->getAsnContent(iv);
    }
    return true;
}

void AlgorithmIdentifier::logAlgorithmIdentifier(LogBase& log) const {
    LogContextExitor context(log, "AlgorithmIdentifier");
    log.LogDataSb("oid", oid);
    if (keyLength) log.LogDataLong("keyLengthInBits", keyLength);
    if (!iv.isEmpty()) log.LogDataHexDb("iv", iv);
    const bool isOaep = oid.equals(CmsOid::rsaOaep);
    StringBuffer name;
    if (isOaep || oid.equals(CmsOid::rsaPss)) {
        hashIdToDisplayName(hashId, name);
        log.LogDataSb("rsaPaddingHashAlg", name);
    }
    if (isOaep) {
        hashIdToDisplayName(mgfHashId, name);
        log.LogDataSb("mgfHashAlg", name);
    }
}

void AlgorithmIdentifier::setHashOid(int id) {
    oid.weakClear();
    hashAlgToOid(id, oid);
}

bool AlgorithmIdentifier::setContentEncryption(int cipherId, int keyBits, LogBase& log) {
    *this = AlgorithmIdentifier();
    keyLength = keyBits;
    size_t ivSize = 8;
    if (cipherId == CipherId::aes) {
        keyLength = keyBits <= 128 ? 128 : keyBits <= 192 ? 192 : 256;
        oid.setString(keyLength == 128 ? CmsOid::aes128 : keyLength == 192 ? CmsOid::aes192 : CmsOid::aes256);
        ivSize = 16;
    } else if (cipherId == CipherId::des) {
        if (keyBits != 40) keyLength = 192;
        oid.setString(keyBits == 40 ? CmsOid::des : CmsOid::tripleDes);
    } else if (cipherId == CipherId::rc2) {
        // Its parameters can't tell other lengths.
        keyLength = keyBits <= 40 ? 40 : keyBits <= 56 ? 56 : keyBits <= 64 ? 64 : 128;
        oid.setString(CmsOid::rc2);
    } else if (cipherId == CipherId::arc4) {
        keyLength = std::clamp(keyBits, 40, 2048) / 8 * 8;
        oid.setString(CmsOid::rc4);
        ivSize = 0;
    } else {
        log.LogError("Unsupported encryption algorithm for PKCS7.");
        log.LogDataLong("encryptionAlgId", cipherId);
        return false;
    }
    return genRandomBytes(ivSize, iv, log);
}

Asn1::Node AlgorithmIdentifier::generateEncryptAsn(LogBase& log) const {
    auto identifier = sequenceOf(Asn1::newOid(oid));
    const auto rc2Row = std::ranges::find(rc2Versions, keyLength, &Rc2Version::bits);
    if (oid.equals(CmsOid::rsa) || oid.equals(CmsOid::rc4)) {
        identifier->appendPart(Asn1::newNull());
    } else if (oid.equals(CmsOid::rsaOaep)) {
        auto mask = sequenceOf(Asn1::newOid(CmsOid::mgf1), hashAsn(mgfHashId, true));
        identifier->appendPart(sequenceOf(contextOf(0, hashAsn(hashId, true)), contextOf(1, std::move(mask))));
    } else if (oid.equals(CmsOid::rc2) && rc2Row != std::end(rc2Versions)) {
        identifier->appendPart(sequenceOf(Asn1::newInteger(rc2Row->version), Asn1::newOctetString(iv.bytes())));
    } else if (hasIv(oid)) {
        identifier->appendPart(Asn1::newOctetString(iv.bytes()));
    } else {
        log.LogError("Unrecognized encryption algorithm OID");
        log.LogDataSb("oid", oid);
        return nullptr;
    }
    return identifier;
}

Asn1::Node AlgorithmIdentifier::hashAlgIdToAsn(bool includeNull) const {
    auto identifier = sequenceOf(Asn1::newOid(oid.isEmpty() ? TextView("1.3.14.3.2.26") : TextView(oid)));
    if (includeNull) identifier->appendPart(Asn1::newNull());
    return identifier;
}

}  // namespace quarvel
