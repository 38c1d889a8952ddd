// RSA keys as PKCS#1, PKCS#8, SubjectPublicKeyInfo and XML.

#include <array>

#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/HashNames.h"
#include "crypto/pk/RsaKey.h"

namespace quarvel {

namespace {

constexpr const char* rsaEncryption = "1.2.840.113549.1.1.1";
constexpr const char* rsaPss = "1.2.840.113549.1.1.10";

// Keys that are marked for OAEP or PSS alone are RSA keys all the same.
bool isRsaAlgorithm(const Asn1& algorithm) {
    StringBuffer oid;
    return algorithm.getAsnPart(0) && algorithm.getAsnPart(0)->getOid(oid) &&
           (oid.equals(rsaEncryption) || oid.equals("1.2.840.113549.1.1.7") || oid.equals(rsaPss) ||
            oid.equals("2.5.8.1.1"));
}

Asn1::Node rsaAlgorithm(const rsa_key& key, LogBase& log) {
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid(key.isForPss ? rsaPss : rsaEncryption));
    if (!key.isForPss)
        algorithm->appendPart(Asn1::newNull());
    else if (!key.pssParameters.empty())
        algorithm->appendPart(DecodeToAsn(key.pssParameters, nullptr, log));
    return algorithm;
}

void readPssParameters(const Asn1& algorithm, rsa_key& key, LogBase& log) {
    StringBuffer oid;
    key.isForPss = algorithm.getAsnPart(0)->getOid(oid) && oid.equals(rsaPss);
    const Asn1* parameters = algorithm.getAsnPart(1);
    DataBuffer der;
    if (!key.isForPss || !parameters || !parameters->isSequence() || !parameters->EncodeToDer(der, log)) return;
    key.pssParameters.assign(der.getData(), der.getData() + der.getSize());
}

// The numbers behind n and e, in the order of PKCS#1.
template <class Key>
auto privateNumbers(Key& key) {
    return std::array{&key.d, &key.p, &key.q, &key.dP, &key.dQ, &key.qInv};
}

bool writeNumbers(const rsa_key& key, bool withPrivate, DataBuffer& out, LogBase& log) {
    auto sequence = Asn1::newSequence();
    bool complete = !withPrivate || sequence->appendPart(Asn1::newInteger(0));
    complete = complete && sequence->appendPart(Asn1::newMpInt(key.n, log)) &&
               sequence->appendPart(Asn1::newMpInt(key.e, log));
    if (withPrivate)
        for (const MpInt* number : privateNumbers(key))
            complete = complete && sequence->appendPart(Asn1::newMpInt(*number, log));
    return complete && sequence->EncodeToDer(out, log);
}

bool appendXmlNumber(TextView tag, const MpInt& number, StringBuffer& out) {
    return out.append3("<", tag, ">") && mpIntToBase64(number, 0, false, out) && out.append3("</", tag, ">");
}

}  // namespace

bool rsa_key::loadRsaDer(const DataBuffer& der, LogBase& log) {
    clear();
    auto root = DecodeToAsn(der.bytes(), nullptr, log);
    return root && loadRsaAsn(*root, log);
}

bool rsa_key::loadRsaAsn(const Asn1& root, LogBase& log) {
    clear();
    const Asn1 *first = root.getAsnPart(0), *second = root.getAsnPart(1);
    if (!root.isSequence() || !second) return fail(log, "Invalid ASN.1 for RSA key.");

    // Both outer forms hold one of the inner ones in a string.
    const bool isSpki = first->isSequence(), isPkcs8 = !isSpki && second->isSequence();
    if (isSpki || isPkcs8) {
        const Asn1* inner = root.getAsnPart(isSpki ? 1 : 2);
        if (!isRsaAlgorithm(isSpki ? *first : *second)) return fail(log, "Not an RSA key.");
        if (!inner || !(isSpki ? inner->isBitString() : inner->isOctetString()) || inner->content().size() < 2)
            return fail(log, "Invalid ASN.1 for RSA key.");
        auto numbers = DecodeToAsn(inner->content().subspan(isSpki ? 1 : 0), nullptr, log);
        if (!numbers || !numbers->getAsnPart(1) || !numbers->getAsnPart(1)->isInteger() || !loadRsaAsn(*numbers, log) ||
            isPrivate != isPkcs8) {
            clear();
            return fail(log, "Invalid ASN.1 for RSA key.");
        }
        readPssParameters(isSpki ? *first : *second, *this, log);
        if (isPkcs8) takePkcs8Attributes(root);
        return true;
    }

    const int count = root.numAsnParts();
    if (count > 9) return fail(log, "RSA keys with more than two primes are not supported.");
    bool complete = count == 2 || count == 9;
    const int start = count == 9;
    complete = complete && root.getAsnPart(start)->getMpInt(n) && root.getAsnPart(start + 1)->getMpInt(e);
    if (complete && count == 9) {
        int part = 3;
        for (MpInt* number : privateNumbers(*this)) complete = complete && root.getAsnPart(part++)->getMpInt(*number);
        isPrivate = true;
    }
    if (complete && isSound(log)) return true;
    clear();
    if (!complete) log.LogError("Invalid ASN.1 for RSA key.");
    return false;
}

bool rsa_key::isSound(LogBase& log) const {
    if (n.isZero() || e.isZero()) return fail(log, "An RSA key without modulus or exponent.");
    if (!isPrivate) return true;
    for (const MpInt* number : privateNumbers(*this))
        if (number->isZero()) return fail(log, "RSA keys without their primes are not supported.");
    MpInt product;
    if (mp_mul(p, q, product) != MP_OKAY || mp_cmp(product, n) != MP_EQ)
        return fail(log, "The primes of the RSA key do not belong to its modulus.");
    return true;
}

bool rsa_key::toRsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const {
    if (!isPrivate) return fail(log, "Not a private key.");
    out.setSecure(true);
    return writeNumbers(*this, true, out, log);
}

bool rsa_key::toRsaPkcs1PublicKeyDer(DataBuffer& out, LogBase& log) const {
    return writeNumbers(*this, false, out, log);
}

bool rsa_key::toRsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const {
    DataBuffer numbers;
    if (!toRsaPkcs1PrivateKeyDer(numbers, log)) return false;
    auto info = Asn1::newSequence();
    info->appendPart(Asn1::newInteger(0));
    info->appendPart(rsaAlgorithm(*this, log));
    info->appendPart(Asn1::newOctetString(numbers.bytes()));
    out.setSecure(true);
    return appendPkcs8Attributes(*info, log) && info->EncodeToDer(out, log);
}

bool rsa_key::toRsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const {
    DataBuffer numbers;
    if (!toRsaPkcs1PublicKeyDer(numbers, log)) return false;
    auto info = Asn1::newSequence();
    info->appendPart(rsaAlgorithm(*this, log));
    info->appendPart(Asn1::newBitString(numbers.bytes()));
    return info->EncodeToDer(out, log);
}

Asn1::Node pssAlgorithmAsn(int hashId, uint32_t saltLength) {
    const auto node = [](Asn1::Node parent, Asn1::Node first, Asn1::Node second = nullptr) {
        parent->appendPart(std::move(first));
        if (second) parent->appendPart(std::move(second));
        return parent;
    };
    Oid oid;
    hashIdToOidArcs(hashId, oid);
    const auto hash = [&] { return node(Asn1::newSequence(), Asn1::newOid(oid)); };
    auto parameters = node(
        Asn1::newSequence(), node(Asn1::newContextConstructed(0), hash()),
        node(Asn1::newContextConstructed(1), node(Asn1::newSequence(), Asn1::newOid("1.2.840.113549.1.1.8"), hash())));
    parameters->appendPart(node(Asn1::newContextConstructed(2), Asn1::newInteger(saltLength)));
    return node(Asn1::newSequence(), Asn1::newOid(rsaPss), std::move(parameters));
}

bool rsa_key::toRsaPrivateKeyXml(StringBuffer& out, LogBase& log) const {
    out.clear();
    if (!isPrivate) return fail(log, "Not a private key.");
    out.setSecure(true);
    const std::pair<const char*, const MpInt*> numbers[] = {{"Modulus", &n},     {"Exponent", &e}, {"P", &p},
                                                            {"Q", &q},           {"DP", &dP},      {"DQ", &dQ},
                                                            {"InverseQ", &qInv}, {"D", &d}};
    out.append("<RSAKeyValue>");
    for (auto& [tag, number] : numbers)
        if (!appendXmlNumber(tag, *number, out)) return (out.secureClear(), false);
    return out.append("</RSAKeyValue>");
}

bool rsa_key::toRsaPublicKeyXml(StringBuffer& out, LogBase& log) const {
    out.clear();
    if (n.isZero()) return fail(log, "No RSA key.");
    out.setString("<RSAKeyValue>");
    if (appendXmlNumber("Modulus", n, out) && appendXmlNumber("Exponent", e, out)) return out.append("</RSAKeyValue>");
    out.clear();
    return false;
}

}  // namespace quarvel
