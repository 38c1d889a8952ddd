#include "crypto/pk/DsaKey.h"

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/Montgomery.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

constexpr const char* idDsa = "1.2.840.10040.4.1";

Asn1::Node dsaAlgorithm(const dsa_key& key, LogBase& log) {
    auto algorithm = Asn1::newSequence(), parameters = Asn1::newSequence();
    for (const MpInt* number : {&key.p, &key.q, &key.g}) parameters->appendPart(Asn1::newMpInt(*number, log));
    algorithm->appendPart(Asn1::newOid(idDsa));
    algorithm->appendPart(std::move(parameters));
    return algorithm;
}

void integerToDer(const MpInt& number, DataBuffer& out, LogBase& log) {
    Asn1::newMpInt(number, log)->EncodeToDer(out, log);
}

// What a string holds when that is one INTEGER, and nothing more.
bool readInteger(std::span<const uint8_t> der, MpInt& out, LogBase& log) {
    size_t consumed = 0;
    const auto number = DecodeToAsn(der, &consumed, log);
    return number && consumed == der.size() && number->isInteger() && number->getMpInt(out) && !out.isZero();
}

// Clears the outputs of writers, which may hold a private key.
void begin(DataBuffer& out) {
    out.secureClear();
    out.setSecure(true);
}

template <class Write>
bool writeXml(const char* root, std::initializer_list<std::pair<const char*, const MpInt*>> numbers, StringBuffer& out,
              Write writeNumber) {
    out.setSecure(true);
    out.append3("<", root, ">");
    for (auto& [tag, number] : numbers) {
        out.append3("<", tag, ">");
        if (number->isZero() || !writeNumber(*number)) {
            out.secureClear();
            return false;
        }
        out.append3("</", tag, ">");
    }
    return out.append3("</", root, ">");
}

}  // namespace

void dsa_key::clear() {
    isPrivate = false;
    groupSize = 20;
    for (MpInt* number : {&p, &q, &g, &y, &x}) *number = MpInt();
    pkcs8Attributes.clear();
}

bool dsa_key::hasUsualSizes() const {
    return p.bitCount() <= maxGroupBits && q.bitCount() <= 512 && x.bitCount() <= 512;
}

bool dsa_key::copyFrom(const dsa_key& other) {
    *this = other;
    return true;
}

bool dsa_key::finishLoading(bool loaded) {
    if (!loaded) clear();
    if (loaded) groupSize = int(q.byteCount());
    return loaded;
}

// Reading

bool dsa_key::loadAnyXml(ClsXml& xml, LogBase& log) {
    LogContextExitor context(log, "loadAnyXml");
    clear();
    if (!readKeyXmlNumber(xml, "P", p, log)) return fail(log, "Unable to find P");
    if (!readKeyXmlNumber(xml, "Q", q, log) || !readKeyXmlNumber(xml, "G", g, log) ||
        !readKeyXmlNumber(xml, "Y", y, log))
        return finishLoading(false);
    isPrivate = xml.hasChildWithTagUtf8("*:X");
    return finishLoading(!isPrivate || readKeyXmlNumber(xml, "X", x, log));
}

bool dsa_key::loadDsaPkcs1Asn(const Asn1& root, LogBase& log) {
    LogContextExitor context(log, "loadDsaPkcs1Asn");
    clear();
    if (!root.isSequence() || root.numAsnParts() != 6) return fail(log, "Invalid ASN.1 for DSA key");
    int part = 1;
    for (MpInt* number : {&p, &q, &g, &y, &x})
        if (!root.getAsnPart(part++)->getMpInt(*number) || number->isZero())
            return finishLoading(fail(log, "Failed to parse DSA bignums"));
    isPrivate = true;
    return finishLoading(true);
}

bool dsa_key::loadDsaPkcs8Asn(const Asn1& root, LogBase& log) {
    LogContextExitor context(log, "loadDsaPkcs8Asn");
    clear();
    const Asn1* first = root.getAsnPart(0);
    if (!first) return fail(log, "Invalid PKCS8 ASN.1 for DSA key");
    const bool isPublic = first->isSequence();
    const Asn1 *algorithm = root.getAsnPart(isPublic ? 0 : 1), *data = root.getAsnPart(isPublic ? 1 : 2);
    const Asn1* parameters = algorithm ? algorithm->getAsnPart(1) : nullptr;
    StringBuffer oid;
    if (!data || !algorithm || !algorithm->getAsnPart(0) || !algorithm->getAsnPart(0)->getOid(oid))
        return fail(log, "Invalid PKCS8 ASN.1 for DSA key");
    if (!oid.equals(idDsa)) return fail(log, "The OID is not for DSA.");
    if (!parameters || parameters->numAsnParts() < 3) return fail(log, "Invalid PKCS8 ASN.1 for DSA key");
    int part = 0;
    for (MpInt* number : {&p, &q, &g})
        if (!parameters->getAsnPart(part++)->getMpInt(*number))
            return finishLoading(fail(log, "Failed to parse DSS param bignums"));

    if (isPublic) {
        const bool isWhole = data->isBitString() && data->content().size() > 1 && data->content()[0] == 0;
        return finishLoading((isWhole && readInteger(data->content().subspan(1), y, log)) ||
                             fail(log, "Failed to parse DSA public key from bitstring."));
    }
    if (!data->isOctetString() || data->content().empty())
        return finishLoading(fail(log, "Failed to parse DSA private key from octet string."));
    // Old files have the number's bytes alone.
    LogNull quiet;
    if (!readInteger(data->content(), x, quiet)) mpIntFromBytes(data->content(), x);
    isPrivate = true;
    takePkcs8Attributes(root);
    return finishLoading((hasUsualSizes() && secretPowerMod(g, x, std::max(x.bitCount(), q.bitCount()), p, y)) ||
                         fail(log, "The numbers of the DSA key are not valid."));
}

// Writing

bool dsa_key::toDsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "toDsaPkcs1PrivateKeyDer");
    begin(out);
    if (!isPrivate) return fail(log, "Not a private key.");
    const auto sequence = Asn1::newSequence();
    sequence->appendPart(Asn1::newInteger(0));
    for (const MpInt* number : {&p, &q, &g, &y, &x}) sequence->appendPart(Asn1::newMpInt(*number, log));
    return sequence->EncodeToDer(out, log);
}

bool dsa_key::toDsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "toDsaPkcs8PrivateKeyDer");
    begin(out);
    if (!isPrivate) return fail(log, "Not a private key.");
    SecretBytes secret;
    integerToDer(x, secret, log);
    const auto info = Asn1::newSequence();
    info->appendPart(Asn1::newInteger(0));
    info->appendPart(dsaAlgorithm(*this, log));
    info->appendPart(Asn1::newOctetString(secret.bytes()));
    return appendPkcs8Attributes(*info, log) && info->EncodeToDer(out, log);
}

bool dsa_key::toDsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "toDsaPkcs8PublicKeyDer");
    begin(out);
    DataBuffer number;
    integerToDer(y, number, log);
    const auto info = Asn1::newSequence();
    info->appendPart(dsaAlgorithm(*this, log));
    info->appendPart(Asn1::newBitString(number.bytes()));
    return info->EncodeToDer(out, log);
}

bool dsa_key::toDsaKeyXml(bool wantPrivate, StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "toDsaKeyXml");
    out.clear();
    if (wantPrivate && !isPrivate) return fail(log, "Not a private key.");
    const auto writeNumber = [&](const MpInt& number) {
        SecretBytes bytes;
        return mpIntToPositiveDb(number, bytes) && out.appendBase64(bytes.getData(), bytes.getSize());
    };
    if (!wantPrivate) return writeXml("DSAPublicKey", {{"P", &p}, {"Q", &q}, {"G", &g}, {"Y", &y}}, out, writeNumber);
    return writeXml("DSAKeyValue", {{"P", &p}, {"Q", &q}, {"G", &g}, {"Y", &y}, {"X", &x}}, out, writeNumber);
}

bool dsaKeyToXml(const dsa_key& key, bool publicOnly, StringBuffer& out, LogBase& log) {
    out.clear();
    const auto writeNumber = [&](const MpInt& number) { return mpIntToBase64(number, 0, false, out); };
    if (!publicOnly && !key.isPrivate) return fail(log, "Not a private key.");
    if (publicOnly)
        return writeXml("DSAKeyValue", {{"P", &key.p}, {"Q", &key.q}, {"G", &key.g}, {"Y", &key.y}}, out, writeNumber);
    return writeXml("DSAKeyValue", {{"P", &key.p}, {"Q", &key.q}, {"G", &key.g}, {"Y", &key.y}, {"X", &key.x}}, out,
                    writeNumber);
}

}  // namespace quarvel
