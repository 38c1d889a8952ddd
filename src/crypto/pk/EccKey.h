#pragma once

#include <span>

#include "crypto/pk/EccCurve.h"
#include "crypto/pk/KeyBase.h"

namespace quarvel {

class _qvPrng;
class ClsJsonObject;
class ClsXml;

// A point of a curve, by its coordinates.
class _qvEccPoint {
public:
    // 0x04, x, y (ANSI X9.63). Neither size nor place is compared with a curve: whoever computes with it checks.
    bool loadEccPoint(std::span<const uint8_t> x963, LogBase& log);
    // Appends x and y with so many bytes each. False for a point that is not set or does not fit.
    bool exportEccPoint(size_t fieldSize, DataBuffer& out, LogBase& log) const;
    void clear();

    MpInt x, y;
};

// A key on an elliptic curve: what it computes (EccKey.cpp), and its forms (EccKeyReading.cpp, EccKeyWriting.cpp).
class _qvEccKey : public _qvKeyBase {
public:
    using Bytes = std::span<const uint8_t>;

    bool isPrivate = false;
    _qvEccCurve curve;
    _qvEccPoint publicPoint;
    MpInt k;  // the private scalar

    void clearKey();
    bool copyFromEccKey(const _qvEccKey& other);
    int getBitLength() const { return curve.size() * 8; }
    void getCurveOid(StringBuffer& out) const;
    bool exportPublicPoint(DataBuffer& out, LogBase& log) const;  // appends

    // Making keys, from random bytes or from a scalar in a text encoding.
    bool generateNewKey_ecc(TextView curveName, _qvPrng& prng, LogBase& log);
    bool generateNewKey2_ecc(TextView curveName, TextView scalar, TextView encoding, LogBase& log);
    bool genPubKey(LogBase& log);

    // Signing. What is longer than the curve's field is cut to it.
    enum class Form { der, raw };  // raw: r and s side by side, each as long as the field
    bool eccSignHash(Bytes hash, _qvPrng& prng, DataBuffer& out, Form form, LogBase& log) const;
    // r and s as SSH writes them. Appends.
    bool eccSignHash_forSsh(Bytes hash, _qvPrng& prng, DataBuffer& out, LogBase& log) const;

    // Checking. These say whether the check could be made; its verdict is in valid.
    // The signature is DER or raw.
    bool eccVerifyHash(Bytes signature, Bytes hash, bool& valid, LogBase& log) const;
    // For r and s that may differ in length: r has so many bytes.
    bool eccVerifyHash(Bytes signature, size_t rSize, Bytes hash, bool& valid, LogBase& log) const;

    // The x of k times the peer's point, as long as the field. A point that is not on the curve is refused.
    bool sharedSecret(const _qvEccKey& peer, DataBuffer& out, LogBase& log) const;

    // Loading. A key that fails to load is empty. That a public point belongs to its scalar is not checked.
    bool loadAnyEccAsn(const Asn1& root, LogBase& log);  // SEC 1, PKCS#8, SubjectPublicKeyInfo
    bool loadEccDer(const DataBuffer& der, LogBase& log);
    // The curve's identifier serves where the structure has none.
    bool loadEccPrivateDer(const Asn1& sec1, TextView curveOid, LogBase& log);
    bool loadEccPublicAsn(const Asn1& point, TextView curveOid, LogBase& log);
    bool loadEccPrivateRaw(Bytes scalar, bool preferSecp256k1, LogBase& log);
    bool _loadEccPublicRaw(Bytes point, LogBase& log);  // 65, 97 or 133 bytes tell the curve
    bool loadAnyJwk_ecc(ClsJsonObject& jwk, LogBase& log);
    bool loadAnyXml(ClsXml& xml, LogBase& log);  // ECKeyValue, ECCKeyValue, ECCPublicKey
    bool loadSshPubKey(TextView curveName, Bytes point, LogBase& log);
    enum class SshPrivateForm {
        putty,   // an mpint
        openSsh  // the whole entry of a key file: type, curve, point, scalar
    };
    // Without private bytes the key is public.
    bool loadPrivateFromPuttySsh(TextView curveName, Bytes point, Bytes privateBytes, SshPrivateForm form,
                                 LogBase& log);

    // Writing. Outputs are replaced, save where "appends" is said, and empty when it fails.
    bool toEccPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const;  // SEC 1
    bool toEccPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const;
    // SubjectPublicKeyInfo, with the parameters of the curve written out where old readers may want them, and with its
    // name alone.
    bool toPublicKeyDer(DataBuffer& out, LogBase& log) const;
    bool toPublicKeyDer_shortFmt(DataBuffer& out, LogBase& log) const;
    bool toEccPrivateKeyJwk(StringBuffer& out, LogBase& log) const;
    bool toEccPublicKeyJwk(StringBuffer& out, bool thumbprintOrder, LogBase& log) const;
    bool toEccPrivateKeyXml(StringBuffer& out, LogBase& log) const;
    bool toEccPublicKeyXml(StringBuffer& out, LogBase& log) const;
    bool toEccPublicKeyXmlDSig(StringBuffer& out, LogBase& log) const;
    bool toSshPublicKeyBlob(DataBuffer& out, LogBase& log) const;
    // "ecdsa-sha2-nistp256 256 " and the MD5 digest of the blob.
    bool getSshFingerprint(StringBuffer& out, LogBase& log) const;
    // Appends, in lower case and full length.
    bool getRawHex(StringBuffer& privateHex, StringBuffer& publicHex, LogBase& log) const;

private:
    bool keepIf(bool loaded);
    bool findCurveOfPoint(size_t fieldSize);
    bool loadSec1(const Asn1& sec1, TextView curveOid, LogBase& log);
};

// The algorithm of an AlgorithmIdentifier and its curve, which parameters written out also tell.
bool parseAldId(const Asn1& algorithm, StringBuffer& algorithmOid, StringBuffer& curveOid, LogBase& log);

}  // namespace quarvel
