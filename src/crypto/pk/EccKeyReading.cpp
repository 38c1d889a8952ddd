// Keys on elliptic curves from SEC 1, PKCS#8, SubjectPublicKeyInfo, raw bytes, JWK, XML and SSH's files.

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/pk/EccKey.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/SshWire.h"
#include "json/api/JsonObject.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

constexpr const char* ecPublicKey = "1.2.840.10045.2.1";

bool isEcAlgorithm(const Asn1& algorithm, StringBuffer& curveOid, LogBase& log) {
    StringBuffer oid;
    if (!parseAldId(algorithm, oid, curveOid, log)) {
        log.LogError("Failed to parse AlgorithmIdentifier");
        return fail(log, "Invalid ASN.1 for ECC key.");
    }
    return oid.equals(ecPublicKey) || fail(log, "Not an ECC key.");
}

}  // namespace

bool parseAldId(const Asn1& algorithm, StringBuffer& algorithmOid, StringBuffer& curveOid, LogBase& log) {
    algorithmOid.clear();
    curveOid.clear();
    const Asn1 *first = algorithm.getAsnPart(0), *parameters = algorithm.getAsnPart(1);
    if (!first || !parameters || !first->getOid(algorithmOid)) return false;
    if (!parameters->isSequence()) return parameters->getOid(curveOid);
    // Parameters that are written out are those of a known curve, or none: whoever may choose them can forge.
    const Asn1* generator = parameters->getAsnPart(3);
    _qvEccCurve curve;
    if (!generator || !curve.loadCurveByGenerator(generator->content(), log)) return false;
    curveOid.setString(curve.oid());
    return true;
}

bool _qvEccKey::keepIf(bool loaded) {
    if (!loaded) clearKey();
    return loaded;
}

// ASN.1

bool _qvEccKey::loadEccDer(const DataBuffer& der, LogBase& log) {
    clearKey();
    const auto root = DecodeToAsn(der.bytes(), nullptr, log);
    return root ? loadAnyEccAsn(*root, log) : fail(log, "Failed to decode ECC key ASN.1");
}

bool _qvEccKey::loadAnyEccAsn(const Asn1& root, LogBase& log) {
    clearKey();
    const Asn1 *first = root.getAsnPart(0), *second = root.getAsnPart(1), *third = root.getAsnPart(2);
    if (!first) return fail(log, "Invalid ASN.1 for ECC key.");
    StringBuffer curveOid;
    if (first->isSequence()) {
        if (!isEcAlgorithm(*first, curveOid, log)) return false;
        return second && second->isBitString() ? loadEccPublicAsn(*second, curveOid, log)
                                               : fail(log, "Expected an ASN.1 bitstring.");
    }
    if (first->isBitString()) return fail(log, "The ECC curve OID is unknown.");
    if (!second) return fail(log, "Invalid ASN.1 for ECC key.");
    if (!second->isSequence()) return loadEccPrivateDer(root, "", log);

    if (!isEcAlgorithm(*second, curveOid, log)) return false;
    if (!third || !third->isOctetString()) return fail(log, "Invalid ASN.1 for ECC key.");
    const auto sec1 = DecodeToAsn(third->content(), nullptr, log);
    if (!sec1) return fail(log, "Failed to decode ECC key ASN.1");
    if (!loadEccPrivateDer(*sec1, curveOid, log)) return false;
    takePkcs8Attributes(root);
    return true;
}

bool _qvEccKey::loadEccPublicAsn(const Asn1& point, TextView curveOid, LogBase& log) {
    clearKey();
    if (log.isVerbose()) log.LogData("curveOid", curveOid);
    DataBuffer bits;
    return keepIf(curve.loadCurveByOid(curveOid, log) && point.getAsnContent(bits) &&
                  (publicPoint.loadEccPoint(bits.bytes(), log) || fail(log, "Failed to load ECC point.")));
}

bool _qvEccKey::loadEccPrivateDer(const Asn1& sec1, TextView curveOid, LogBase& log) {
    clearKey();
    return keepIf(loadSec1(sec1, curveOid, log) || fail(log, "Invalid ASN.1 for ECC private key."));
}

bool _qvEccKey::loadSec1(const Asn1& sec1, TextView curveOid, LogBase& log) {
    const Asn1 *version = sec1.getAsnPart(0), *scalar = sec1.getAsnPart(1);
    uint32_t number = 0;
    if (!sec1.isSequence() || !version || !version->isInteger() || !version->getInteger(number) || number != 1)
        return false;
    if (!scalar || !scalar->isOctetString()) return fail(log, "Did not get octets for K");
    if (scalar->content().empty()) return fail(log, "Failed to get K bytes");
    mpIntFromBytes(scalar->content(), k);

    bool hasPoint = false;
    for (int i = 2; i < sec1.numAsnParts() && !(hasPoint && curve.facts()); ++i) {
        const Asn1* inner = sec1.getAsnPart(i)->getAsnPart(0);
        if (!inner) return false;
        if (inner->isOid() && !curve.facts()) {
            StringBuffer oid;
            inner->getOid(oid);
            if (!curve.loadCurveByOid(oid, log)) return fail(log, "Failed to load curve by OID.");
        } else if (inner->isBitString() && !hasPoint) {
            DataBuffer bits;
            hasPoint = inner->getAsnContent(bits) && publicPoint.loadEccPoint(bits.bytes(), log);
            if (!hasPoint) return fail(log, "Failed to load ECC point.");
        }
    }
    if (!curve.facts() && !curveOid.empty() && !curve.loadCurveByOid(curveOid, log))
        log.LogData("oidNotFound", curveOid);
    if (!curve.facts()) return fail(log, "curve OID not found.");
    isPrivate = true;
    if (hasPoint) return true;
    if (log.isVerbose()) log.LogInfo("No public key bits found (this is not an error)");
    return genPubKey(log);
}

// Raw bytes

bool _qvEccKey::loadEccPrivateRaw(Bytes scalar, bool preferSecp256k1, LogBase& log) {
    clearKey();
    const char* name = scalar.size() == 32   ? preferSecp256k1 ? "secp256k1" : "secp256r1"
                       : scalar.size() == 48 ? "secp384r1"
                       : scalar.size() == 66 ? "secp521r1"
                                             : nullptr;
    if (!name) return fail(log, "Invalid ECC key size.");
    mpIntFromBytes(scalar, k);
    isPrivate = true;
    return keepIf(curve.loadCurveByName(name, log) &&
                  (genPubKey(log) || fail(log, "Failed to generate EC public key from private.")));
}

bool _qvEccKey::_loadEccPublicRaw(Bytes point, LogBase& log) {
    clearKey();
    if (point.empty()) return false;
    if (point[0] != 4) return fail(log, "Not a raw ECC public key.");
    log.LogDataLong("szRawPublicKey", int64_t(point.size()));
    const char* name = point.size() == 65    ? "secp256r1"
                       : point.size() == 97  ? "secp384r1"
                       : point.size() == 133 ? "secp521r1"
                                             : nullptr;
    return name ? loadSshPubKey(name, point, log) : fail(log, "Invalid ECC public key size.");
}

// JWK and XML

bool _qvEccKey::loadAnyJwk_ecc(ClsJsonObject& jwk, LogBase& log) {
    clearKey();
    StringBuffer name;
    if (!jwk.getStringOf("crv", name, log)) return fail(log, "JWK crv member in ECC key is missing");
    if (!curve.loadCurveByName(name, log)) {
        log.LogDataSb("crv", name);
        return fail(log, "Invalid ECC curve name");
    }
    isPrivate = jwk.hasMember("d", log);
    return keepIf((!isPrivate || jwkGetMpInt(jwk, "d", k, log)) && jwkGetMpInt(jwk, "x", publicPoint.x, log) &&
                  jwkGetMpInt(jwk, "y", publicPoint.y, log));
}

bool _qvEccKey::loadAnyXml(ClsXml& xml, LogBase& log) {
    clearKey();
    StringBuffer text;
    text.setSecure(true);
    SecretBytes bytes;
    if (xml.getChildContentUtf8("*:PublicKey", text, false)) {
        StringBuffer curveOid;
        xml.getChildAttrValueUtf8("*:NamedCurve", "URI", curveOid);
        curveOid.replaceFirstOccurrence("urn:oid:", "", false);
        return (decodeWholeBase64(text, bytes) || fail(log, "The key is no base64.")) &&
               loadSshPubKey(curveOid, bytes.bytes(), log);
    }
    xml.getContentSb(text);
    return (decodeWholeBase64(text, bytes) || fail(log, "The key is no base64.")) && loadEccDer(bytes, log);
}

// SSH

bool _qvEccKey::loadSshPubKey(TextView curveName, Bytes point, LogBase& log) {
    clearKey();
    return keepIf(curve.loadCurveByName(curveName, log) &&
                  (publicPoint.loadEccPoint(point, log) || fail(log, "Failed to load ECC point.")));
}

bool _qvEccKey::loadPrivateFromPuttySsh(TextView curveName, Bytes point, Bytes privateBytes, SshPrivateForm form,
                                        LogBase& log) {
    if (!loadSshPubKey(curveName, point, log)) return false;
    // Curves that SSH does not know go by the name of a NIST curve.
    if (!findCurveOfPoint(point.size() / 2)) return keepIf(fail(log, "The ECC point is on no known curve."));
    if (privateBytes.empty()) return true;
    ByteReader in(privateBytes);
    if (form == SshPrivateForm::openSsh) {
        StringBuffer keyType, name;
        ByteReader embeddedPoint;
        if (!parseSshString(in, keyType)) return keepIf(fail(log, "no long curve name"));
        log.LogDataSb("curveName", keyType);
        if (!parseSshString(in, name)) return keepIf(fail(log, "no alt curve name"));
        log.LogDataSb("altCurveName", name);
        if (!in.prefixed32(embeddedPoint)) return keepIf(fail(log, "no embedded ecc point"));
        if (in.atEnd()) return keepIf(fail(log, "no private key within ecdsa private key blob"));
    }
    isPrivate = parseSshMpint(in, k, log) && !k.isZero();
    return keepIf(isPrivate || fail(log, form == SshPrivateForm::openSsh ? "Failed to parse private key bytes"
                                                                         : "Failed to parse private key mp_int"));
}

}  // namespace quarvel
