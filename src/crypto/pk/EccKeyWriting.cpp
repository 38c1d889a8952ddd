// Keys on elliptic curves as SEC 1, PKCS#8, SubjectPublicKeyInfo, JWK, XML and SSH's blob.

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/EccCurveFacts.h"
#include "crypto/pk/EccKey.h"
#include "crypto/pk/SshWire.h"

namespace quarvel {

namespace {

DataBuffer numberBytes(std::string_view hex) {
    DataBuffer out;
    out.appendEncoded(hex, "hex");
    return out;
}

// The parameters of a curve as SEC 1 has them, with the small differences that old files show.
Asn1::Node parametersOf(const EccCurveFacts& curve) {
    DataBuffer a = numberBytes(curve.a), b = numberBytes(curve.b), generator;
    while (b.getSize() > 1 && b.firstByte() == 0) b.removeHead(1);
    if (curve.seed.empty()) a.keepTail(1);
    generator.appendChar(4);
    generator.appendDb(numberBytes(curve.generatorX));
    generator.appendDb(numberBytes(curve.generatorY));

    auto field = Asn1::newSequence(), coefficients = Asn1::newSequence(), parameters = Asn1::newSequence();
    field->appendPart(Asn1::newOid("1.2.840.10045.1.1"));
    field->appendPart(Asn1::newUnsignedInteger(numberBytes(curve.p).bytes()));
    coefficients->appendPart(Asn1::newOctetString(a.bytes()));
    coefficients->appendPart(Asn1::newOctetString(b.bytes()));
    if (!curve.seed.empty()) coefficients->appendPart(Asn1::newBitString(numberBytes(curve.seed).bytes()));
    parameters->appendPart(Asn1::newInteger(1));
    parameters->appendPart(std::move(field));
    parameters->appendPart(std::move(coefficients));
    parameters->appendPart(Asn1::newOctetString(generator.bytes()));
    parameters->appendPart(Asn1::newUnsignedInteger(numberBytes(curve.order).bytes()));
    parameters->appendPart(Asn1::newInteger(1));
    return parameters;
}

Asn1::Node algorithmIdentifier(Asn1::Node curve) {
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid("1.2.840.10045.2.1"));
    algorithm->appendPart(std::move(curve));
    return algorithm;
}

bool writePublicKey(const _qvEccKey& key, Asn1::Node curve, DataBuffer& out, LogBase& log) {
    DataBuffer point;
    out.clear();
    if (!key.exportPublicPoint(point, log)) return false;
    auto info = Asn1::newSequence();
    info->appendPart(algorithmIdentifier(std::move(curve)));
    info->appendPart(Asn1::newBitString(point.bytes()));
    return info->EncodeToDer(out, log);
}

bool appendBase64(const DataBuffer& bytes, StringBuffer& out) {
    return out.appendBase64(bytes.getData(), bytes.getSize());
}

}  // namespace

// ASN.1

bool _qvEccKey::toEccPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const {
    out.secureClear();
    out.setSecure(true);
    if (k.isZero()) return fail(log, "k is empty");
    // Some readers insist on the zeros in front of the scalar, others on the point.
    SecretBytes scalar;
    DataBuffer point;
    if (!mpIntToDbPadded(k, size_t(curve.size()), scalar)) return fail(log, "k is too long for its curve.");
    if (!exportPublicPoint(point, log)) return false;
    auto name = Asn1::newContextConstructed(0), publicKey = Asn1::newContextConstructed(1), key = Asn1::newSequence();
    name->appendPart(Asn1::newOid(curve.oid()));
    publicKey->appendPart(Asn1::newBitString(point.bytes()));
    key->appendPart(Asn1::newInteger(1));
    key->appendPart(Asn1::newOctetString(scalar.bytes()));
    key->appendPart(std::move(name));
    key->appendPart(std::move(publicKey));
    return key->EncodeToDer(out, log);
}

bool _qvEccKey::toEccPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const {
    out.secureClear();
    out.setSecure(true);
    if (!isPrivate) return fail(log, "Not a private key.");
    SecretBytes sec1;
    if (!toEccPkcs1PrivateKeyDer(sec1, log)) return false;
    auto info = Asn1::newSequence();
    info->appendPart(Asn1::newInteger(0));
    info->appendPart(algorithmIdentifier(Asn1::newOid(curve.oid())));
    info->appendPart(Asn1::newOctetString(sec1.bytes()));
    return appendPkcs8Attributes(*info, log) && info->EncodeToDer(out, log);
}

bool _qvEccKey::toPublicKeyDer(DataBuffer& out, LogBase& log) const {
    return curve.isWrittenOut() ? writePublicKey(*this, parametersOf(*curve.facts()), out, log)
                                : toPublicKeyDer_shortFmt(out, log);
}

bool _qvEccKey::toPublicKeyDer_shortFmt(DataBuffer& out, LogBase& log) const {
    return writePublicKey(*this, Asn1::newOid(curve.oid()), out, log);
}

// JWK: numbers are as long as the field.

bool _qvEccKey::toEccPublicKeyJwk(StringBuffer& out, bool thumbprintOrder, LogBase& log) const {
    const size_t size = size_t(curve.size());
    StringBuffer x, y;
    out.clear();
    if (!size || !mpIntToBase64UrlPadded(publicPoint.x, size, x) || !mpIntToBase64UrlPadded(publicPoint.y, size, y))
        return fail(log, "The ECC point does not belong to its curve.");
    out.append(thumbprintOrder ? "{\"crv\":\"" : "{\"kty\":\"EC\",\"crv\":\"");
    out.append(curve.getJwkCurveName());
    out.append(thumbprintOrder ? "\",\"kty\":\"EC\"" : "\"");
    out.append3(",\"x\":\"", x, "\"");
    return out.append3(",\"y\":\"", y, "\"}");
}

bool _qvEccKey::toEccPrivateKeyJwk(StringBuffer& out, LogBase& log) const {
    StringBuffer scalar;
    scalar.setSecure(true);
    out.setSecure(true);
    if (!toEccPublicKeyJwk(out, false, log)) return false;
    if (k.isZero() || !mpIntToBase64UrlPadded(k, size_t(curve.size()), scalar)) {
        out.clear();
        return fail(log, "Not a private key.");
    }
    out.shorten(1);
    return out.append3(",\"d\":\"", scalar, "\"}");
}

// XML

bool _qvEccKey::toEccPrivateKeyXml(StringBuffer& out, LogBase& log) const {
    SecretBytes der;
    out.clear();
    out.setSecure(true);
    if (!toEccPkcs1PrivateKeyDer(der, log)) return false;
    out.append3("<ECCKeyValue curve=\"", curve.name(), "\">");
    return appendBase64(der, out) && out.append("</ECCKeyValue>");
}

bool _qvEccKey::toEccPublicKeyXml(StringBuffer& out, LogBase& log) const {
    DataBuffer der;
    out.clear();
    if (!toPublicKeyDer(der, log)) return false;
    out.append3("<ECCPublicKey curve=\"", curve.name(), "\" x=\"");
    mpIntToHexSbPadded(publicPoint.x, size_t(curve.size()), out);
    out.append("\" y=\"");
    mpIntToHexSbPadded(publicPoint.y, size_t(curve.size()), out);
    out.append("\">");
    return appendBase64(der, out) && out.append("</ECCPublicKey>");
}

bool _qvEccKey::toEccPublicKeyXmlDSig(StringBuffer& out, LogBase& log) const {
    DataBuffer point;
    out.clear();
    if (!exportPublicPoint(point, log)) return false;
    out.append3("<ECKeyValue xmlns=\"http://www.w3.org/2009/xmldsig11#\"><NamedCurve URI=\"urn:oid:", curve.oid(),
                "\" /><PublicKey>");
    return appendBase64(point, out) && out.append("</PublicKey></ECKeyValue>");
}

// SSH

bool _qvEccKey::toSshPublicKeyBlob(DataBuffer& out, LogBase& log) const {
    DataBuffer point;
    out.clear();
    if (!exportPublicPoint(point, log)) return false;
    StringBuffer type("ecdsa-sha2-");
    type.append(curve.getSshCurveName());
    packSshStringSb(type, out);
    packSshCString(curve.getSshCurveName(), out);
    packSshString(point, out);
    return true;
}

bool _qvEccKey::getSshFingerprint(StringBuffer& out, LogBase& log) const {
    DataBuffer blob;
    out.clear();
    if (!toSshPublicKeyBlob(blob, log)) return false;
    out.append3("ecdsa-sha2-", curve.getSshCurveName(), " ");
    out.appendInt(getBitLength());
    out.appendChar(' ');
    return appendMd5Fingerprint(blob.bytes(), out);
}

bool _qvEccKey::getRawHex(StringBuffer& privateHex, StringBuffer& publicHex, LogBase& log) const {
    SecretBytes scalar;
    DataBuffer point;
    if (!mpIntToDbPadded(k, size_t(curve.size()), scalar) || !exportPublicPoint(point, log)) return false;
    privateHex.setSecure(true);
    return scalar.encodeDB("hexlower", privateHex) && point.encodeDB("hexlower", publicHex);
}

}  // namespace quarvel
