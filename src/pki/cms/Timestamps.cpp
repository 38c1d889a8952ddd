#include "pki/cms/Timestamps.h"

#include "core/LogBase.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/DerReader.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/random/Random.h"
#include "json/api/JsonObject.h"
#include "pki/cms/AlgorithmIdentifier.h"
#include "pki/cms/AsnParts.h"
#include "pki/cms/Cades.h"
#include "pki/cms/CmsParts.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/SignedAttributes.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

constexpr const char* timestampTokenOid = "1.2.840.113549.1.9.16.2.14";
constexpr const char* timeStampingOid = "1.3.6.1.5.5.7.3.8";  // what a certificate may be for

struct TimestampStatus {
    enum : int { granted = 0, grantedWithMods = 1, unreadable = -1, badSignature = -2 };
    static bool hasToken(int status) { return status == granted || status == grantedWithMods; }
};

// What an authority says of a digest: the content of its token.
struct TstInfo {
    StringBuffer policyOid, hashOid, genTime;
    DataBuffer digest, serialNumber, nonce;

    bool load(std::span<const uint8_t> der) {
        DerReader info, imprint, algorithm;
        DerElement version, element;
        const auto readOid = [&](DerReader& in, StringBuffer& out) {
            return in.next(DerTag::oid, element) && oidToDotted(element.content, out);
        };
        const auto readBytes = [&](DerReader& in, uint8_t tag, DataBuffer& out) {
            return in.next(tag, element) && out.append(element.content);
        };
        const bool ok = DerReader(der).enter(DerTag::sequence, info) && info.next(DerTag::integer, version) &&
                        readOid(info, policyOid) && info.enter(DerTag::sequence, imprint) &&
                        imprint.enter(DerTag::sequence, algorithm) && readOid(algorithm, hashOid) &&
                        readBytes(imprint, DerTag::octetString, digest) &&
                        readBytes(info, DerTag::integer, serialNumber) && info.next(DerTag::generalizedTime, element) &&
                        genTime.setString(element.text());
        // What is left, the accuracy and others, may be missing; the only number among it is the nonce.
        while (ok && info.next(element))
            if (element.tag == DerTag::integer) nonce.append(element.content);
        return ok;
    }

    int hashId() const { return hashOidToId(hashOid); }
    bool isAbout(const DataBuffer& data) const {
        if (!hashId()) return false;
        DataBuffer expected;
        doHashToDb(data.getData(), data.getSize(), expected, hashId());
        return expected.equals(digest);
    }
};

TextView statusMeaning(int status) {
    constexpr const char* meanings[] = {"granted", "grantedWithMods",   "rejection",
                                        "waiting", "revocationWarning", "revocationNotification"};
    return size_t(status) < std::size(meanings) ? meanings[status] : "unknown";
}

// { { status, … }, … } or { status, … }: the number that is there, recorded.
int readStatus(DerReader info, LogBase& log) {
    DerElement number;
    if (!info.next(DerTag::integer, number) || number.content.empty() || number.content.size() > 3) {
        log.LogError("Unexpected ASN.1");
        return TimestampStatus::unreadable;
    }
    int status = 0;
    for (uint8_t octet : number.content) status = status << 8 | octet;
    log.LogDataLong("PKI_status", status);
    log.updateLastJsonInt("timestampReply.pkiStatus.value", status);
    log.updateLastJsonData("timestampReply.pkiStatus.meaning", statusMeaning(status));
    return status;
}

// The authority itself, or somebody with a certificate from it for this very purpose: it also issues those of others.
bool isVouchedFor(const Ref<Certificate>& signer, const Certificate& authority, SystemCerts& store, LogBase& log) {
    const auto isAuthority = [&](const Certificate& certificate) {
        return std::ranges::equal(certificate.x509()->der(), authority.x509()->der());
    };
    if (!signer || isAuthority(*signer)) return bool(signer);
    ExtPtrArrayRc<Certificate> chain;
    bool reachesRoot = false;
    if (!signer->x509()->hasExtendedKeyUsage(timeStampingOid) ||
        !store.buildCertChain(signer, true, chain, reachesRoot, log))
        return false;
    for (int i = 1; i < chain.getSize(); ++i)
        if (isAuthority(*chain.elementAt(i))) return true;
    return false;
}

bool isSignedBy(const Pkcs7& token, const Certificate& authority, LogBase& log) {
    for (int i = 0; i < token.getNumSignerCerts(); ++i)
        if (isVouchedFor(token.getSignerCert(i), authority, *token.store(), log)) return true;
    return fail(log, "The timestamp token was not signed by the given authority.");
}

int checkToken(std::span<const uint8_t> der, SystemCerts& store, const Certificate* authority, LogBase& log) {
    Pkcs7 token;
    if (!token.loadPkcs7Der(der, Pkcs7::signedDataType, &store, log)) {
        log.LogError("Failed to load timestamp DER.");
        return TimestampStatus::unreadable;
    }
    DataBuffer info;
    if (!token.verifyOpaqueSignature(info, _clsCades(), _qvIoParams(), log) ||
        !(authority ? isSignedBy(token, *authority, log) : isByTimestampAuthority(token, log))) {
        if (token.getNumSignerCerts() == 0)
            log.LogError("The time-stamp authority's certificate is missing: ask for it by requestTsaCert.");
        log.LogError("Timestamp token verification failed.");
        return TimestampStatus::badSignature;
    }
    log.LogDataBase64("timestampTokenOriginalData", info.getData(), info.getSize());
    log.LogInfo("Timestamp token signature is valid.");
    return TimestampStatus::granted;
}

// Some authorities sign the whole reply, status and all.
int readSignedReply(const DataBuffer& reply, SystemCerts& store, const Certificate* authority, LogBase& log) {
    log.LogInfo("This is PKCS7 signedData.");
    Pkcs7 message;
    DataBuffer contents;
    if (!message.loadPkcs7Der(reply, Pkcs7::signedDataType, &store, log) ||
        !message.verifyOpaqueSignature(contents, _clsCades(), _qvIoParams(), log) ||
        !(authority ? isSignedBy(message, *authority, log) : isByTimestampAuthority(message, log))) {
        log.LogError("Unexpected ASN.1");
        return TimestampStatus::unreadable;
    }
    log.LogInfo("Extracted contents of PKCS7 signed data.");
    log.LogDataBase64("contents", contents.getData(), contents.getSize());
    DerReader parts;
    if (!DerReader(contents.bytes()).enter(DerTag::sequence, parts)) {
        log.LogError("Failed to ASN.1 decode inner timestamp reply.");
        return TimestampStatus::unreadable;
    }
    return readStatus(parts, log);
}

void writeRequest(int hashId, std::span<const uint8_t> digest, TextView policyOid, const DataBuffer& nonce,
                  bool requestTsaCert, DataBuffer& out, LogBase& log) {
    AlgorithmIdentifier algorithm;
    algorithm.setHashOid(hashId);
    auto request =
        sequenceOf(Asn1::newInteger(1), sequenceOf(algorithm.hashAlgIdToAsn(true), Asn1::newOctetString(digest)));
    if (!policyOid.empty()) request->appendPart(Asn1::newOid(policyOid));
    if (!nonce.isEmpty()) request->appendPart(Asn1::newUnsignedInteger(nonce.bytes()));
    request->appendPart(Asn1::newBoolean(requestTsaCert));
    out.clear();
    request->EncodeToDer(out, log);
}

// Twelve bytes as they will stand in the number: positive, without a leading zero.
bool makeNonce(DataBuffer& nonce, LogBase& log) {
    do {
        nonce.clear();
        if (!genRandomBytes(12, nonce, log)) return false;
        nonce.getData()[0] &= 0x7F;
    } while (!nonce.firstByte());
    return true;
}

// The members "timestampToken" of the signing attributes.
class TimestampSettings {
public:
    explicit TimestampSettings(const _clsCades& options) : m_json(makeRef<ClsJsonObject>()) {
        LogNull quiet;
        m_json->loadJson(options.signingAttributes.getUtf8Sb(), quiet);
    }

    bool isOn(TextView name, bool usual = false) const {
        LogNull quiet;
        return m_json->hasMember(path(name), quiet) ? m_json->boolOf(path(name), quiet) : usual;
    }
    // False when there is no such member.
    bool get(TextView name, StringBuffer& out) const {
        LogNull quiet;
        return m_json->getStringOf(path(name), out, quiet);
    }
    bool getHash(int& hashId, LogBase& log) const {
        StringBuffer name;
        hashId = HashId::none;
        if (get("hashAlg", name) && !findHashOrNone(name, hashId, log)) return false;
        if (hashId == HashId::none) hashId = HashId::sha256;
        return true;
    }

private:
    static std::string path(TextView name) { return "timestampToken." + std::string(name.view()); }

    const Ref<ClsJsonObject> m_json;
};

// A reply to another request, which somebody kept or sent in between, is worth nothing.
bool answers(const DataBuffer& token, int hashId, const DataBuffer& digest, const DataBuffer& nonce, LogBase& log) {
    Pkcs7 message;
    TstInfo info;
    SilentLog silence(log);
    LogNull quiet;
    return message.loadPkcs7Der(token, Pkcs7::signedDataType, nullptr, quiet) && message.signedData() &&
           info.load(message.signedData()->content.bytes()) && info.hashId() == hashId && info.digest.equals(digest) &&
           (nonce.isEmpty() || info.nonce.equals(nonce));
}

// Records the value of an attribute below a path.
void recordValue(const Asn1& value, const std::string& path, LogBase& log) {
    if (isUniversal(&value, Asn1::Tag::sequence)) {
        DataBuffer der;
        StringBuffer base64;
        value.EncodeToDer(der, log);
        der.encodeDB("base64", base64);
        log.updateLastJsonData(path + "der", base64);
        return;
    }
    StringBuffer text, content;
    value.toXml(text);
    auto xml = ClsXml::createNewCls();
    if (!xml->loadXmlSb(text, false, log)) return;
    xml->getContentSb(content);
    const std::string name = xml->tagEqualsUtf8("ia5") ? "value" : std::string(xml->getTagPtr());
    log.updateLastJsonData(path + name, content);
}

// The token of a time stamp in a signature.
class TokenCheck {
public:
    TokenCheck(Pkcs7_SignedData& signedData, const std::string& path, const _clsCades& options, LogBase& log)
        : m_signedData(signedData), m_path(path), m_options(options), m_log(log) {}

    bool check(const Asn1& value, const DataBuffer& signature) {
        LogContextExitor context(m_log, "validateTimestampToken");
        m_signedData.timestampToken = std::make_unique<Pkcs7>(m_path + "verify.");
        Pkcs7& token = *m_signedData.timestampToken;
        DataBuffer der, content;
        value.EncodeToDer(der, m_log);
        if (!token.loadPkcs7Der(der, Pkcs7::signedDataType, m_signedData.store.get(), m_log))
            return fail(m_log, "Failed to create PKCS7 from DER.");
        if (!token.signedData()) return fail(m_log, "The timestamp token is not a CMS SignedData.");
        const bool isSigned = token.verifyOpaqueSignature(content, m_options, _qvIoParams(), m_log);
        m_log.updateLastJsonBool(m_path + "timestampSignatureVerified", isSigned);
        const bool valid = isSigned && checkInfo(content, signature) && isByTimestampAuthority(token, m_log);
        m_log.LogDataBool("timestampTokenValidated", valid);
        return valid;
    }

private:
    bool checkInfo(const DataBuffer& content, const DataBuffer& signature) {
        TstInfo info;
        if (!info.load(content.bytes())) return fail(m_log, "The timestamp token holds no TSTInfo.");
        const bool matches = info.isAbout(signature);
        StringBuffer hashName(info.hashOid);
        if (info.hashId()) {
            hashIdToDisplayNameNoDash(info.hashId(), hashName);
            hashName.toLowerCase();
        }
        record("tsaPolicyId", info.policyOid);
        record("messageImprint.hashAlg", hashName);
        record("messageImprint.digest", info.digest, "base64");
        m_log.updateLastJsonBool(m_path + "tstInfo.messageImprint.digestMatches", matches);
        record("serialNumber", info.serialNumber, "hex");
        record("genTime", info.genTime);
        if (!matches) return fail(m_log, "imprint hash does not match the hash of the signature.");
        m_log.LogInfo("imprint hash is correctly equal to the hash of the signature.");
        return true;
    }

    void record(const char* name, TextView value) { m_log.updateLastJsonData(m_path + "tstInfo." + name, value); }
    void record(const char* name, const DataBuffer& bytes, TextView encoding) {
        StringBuffer text;
        bytes.encodeDB(encoding, text);
        record(name, text);
    }

    Pkcs7_SignedData& m_signedData;
    const std::string& m_path;
    const _clsCades& m_options;
    LogBase& m_log;
};

}  // namespace

bool isByTimestampAuthority(const Pkcs7& token, LogBase& log) {
    for (int i = 0; i < token.getNumSignerCerts(); ++i) {
        const auto signer = token.getSignerCert(i);
        if (!signer || !signer->x509()->hasExtendedKeyUsage(timeStampingOid))
            return fail(log, "The certificate that signed the timestamp token is not for time stamps.");
    }
    return token.getNumSignerCerts() > 0;
}

bool createTimestampRequest(const TimestampRequest& request, DataBuffer& out, LogBase& log) {
    out.clear();
    log.LogData("hashAlg", request.hashName);
    log.LogData("hashVal64", request.digest64);
    log.LogData("policyOid", request.policyOid);
    log.LogDataBool("addNonce", request.addNonce);
    log.LogDataBool("reqTsaCert", request.requestTsaCert);
    DataBuffer digest, nonce;
    StringBuffer policy(request.policyOid);
    policy.trim();
    if (!decodeWholeBase64(request.digest64, digest) || digest.isEmpty()) return fail(log, "The digest is no base64.");
    if (request.addNonce && !makeNonce(nonce, log)) return false;
    int hashId;
    if (!findHash(request.hashName, hashId, log)) return false;
    writeRequest(hashId, digest.bytes(), policy, nonce, request.requestTsaCert, out, log);
    return true;
}

int verifyTimestampReply(const DataBuffer& reply, SystemCerts& store, const Certificate* authority, DataBuffer& token,
                         LogBase& log) {
    LogContextExitor context(log, "verifyTimestampReply");
    token.clear();
    log.LogDataInt64("szReply", int64_t(reply.getSize()));
    if (log.isVerbose() && reply.getSize() < 50000) log.LogDataBase64("tspReply", reply.getData(), reply.getSize());
    DerReader parts, statusInfo;
    if (!DerReader(reply.bytes()).enter(DerTag::sequence, parts)) {
        log.LogError("Failed to ASN.1 decode timestamp reply.");
        return TimestampStatus::unreadable;
    }
    if (parts.peek() == DerTag::oid) return readSignedReply(reply, store, authority, log);
    parts.enter(DerTag::sequence, statusInfo);
    const int status = readStatus(statusInfo, log);
    if (!TimestampStatus::hasToken(status)) return status;
    DerElement signedToken;
    if (!parts.next(DerTag::sequence, signedToken)) {
        log.LogError("Unexpected ASN.1 (2)");
        return TimestampStatus::unreadable;
    }
    if (const int verdict = checkToken(signedToken.whole, store, authority, log); verdict < 0) return verdict;
    token.append(signedToken.whole);
    return status;
}

bool getTimestampToken(const DataBuffer& data, DataBuffer& token, const _clsCades& options, const _qvIoParams& io,
                       LogBase& log) {
    LogContextExitor context(log, "getTimestampToken");
    token.clear();
    const TimestampSettings settings(options);
    StringBuffer url, policy, login, password;
    password.setSecure(true);
    if (!settings.get("tsaUrl", url) || url.isEmpty())
        return fail(log,
                    "timestampToken.tsaUrl is missing.  (The SigningAttributes property must include a "
                    "timestampToken.tsaUrl member.)");
    if (!options.timestampClient) return fail(log, "There is no HTTP object to ask for a timestamp.");
    settings.get("policyOid", policy);
    policy.trim();

    DataBuffer digest, nonce, reply;
    int hashId;
    if (!settings.getHash(hashId, log)) return false;
    doHashToDb(data.getData(), data.getSize(), digest, hashId);
    if (settings.isOn("addNonce") && !makeNonce(nonce, log)) return false;
    TimestampClient::Request request;
    request.url.setFromUtf8(url);
    writeRequest(hashId, digest.bytes(), policy, nonce, settings.isOn("requestTsaCert", true), request.der, log);
    request.withLogin = settings.get("tsaUsername", login) && settings.get("tsaPassword", password);
    if (request.withLogin) {
        request.login.setFromUtf8(login);
        request.password.setFromUtf8(password);
    }
    if (!options.timestampClient->post(request, reply, io, log)) return false;
    auto store = options.timestampClient->certificates();
    if (!store) store = makeRef<SystemCerts>();
    if (!TimestampStatus::hasToken(verifyTimestampReply(reply, *store, nullptr, token, log))) {
        token.clear();
        return fail(log, "Timestamp server reply does not indicate success.");
    }
    if (answers(token, hashId, digest, nonce, log)) return true;
    token.clear();
    return fail(log, "The timestamp token belongs to another request.");
}

bool createUnauthenticatedAttributes(const DataBuffer& signature, Asn1::Node& out, const _clsCades& options,
                                     const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "createUnauthenticatedAttributes");
    out.reset();
    if (!TimestampSettings(options).isOn("enabled")) return true;
    DataBuffer der;
    if (!getTimestampToken(signature, der, options, io, log)) return false;
    auto values = createEncoded(Asn1::Class::universal, Asn1::Tag::set, der);
    out = Asn1::newSet();
    return out->appendPart(sequenceOf(Asn1::newOid(timestampTokenOid), std::move(values)));
}

bool processUnauthAttr(Pkcs7_SignedData& signedData, int signerIndex, TextView oid, const Asn1& values,
                       TextView jsonPath, const _clsCades& options, LogBase& log) {
    LogContextExitor context(log, "processUnauthAttr");
    const std::string path = std::string(jsonPath.view()) + "unauthAttr.\"" + std::string(oid.view()) + "\".";
    StringBuffer name;
    attributeOidToName(oid, name);
    if (!name.equals(oid)) log.updateLastJsonData(path + "name", name);
    const Asn1* value = values.getAsnPart(0);
    if (!value) return true;
    recordValue(*value, path, log);
    if (oid.view() != timestampTokenOid || !isUniversal(value, Asn1::Tag::sequence)) return true;
    const bool valid =
        size_t(signerIndex) < signedData.signers.size() &&
        TokenCheck(signedData, path, options, log).check(*value, signedData.signers[size_t(signerIndex)].signature);
    return valid || !options.getValidateTimestampTokens();
}

}  // namespace quarvel
