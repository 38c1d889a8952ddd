#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashNames.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "json/api/JsonObject.h"
#include "pki/keystores/Pkcs12.h"

namespace quarvel {

namespace {

constexpr const char* dataOid = "1.2.840.113549.1.7.1";
constexpr const char* envelopedDataOid = "1.2.840.113549.1.7.3";
constexpr const char* encryptedDataOid = "1.2.840.113549.1.7.6";

constexpr const char* safeBagPath = "authenticatedSafe.contentInfo[i].safeBag[j]";

// The part at the end of a way of indexes; none where there is no such way.
const Asn1* partAt(const Asn1& root, std::initializer_list<int> path) {
    const Asn1* part = &root;
    for (const int index : path)
        if (!(part = part->getAsnPart(index))) return nullptr;
    return part;
}

StringBuffer oidAt(const Asn1& root, std::initializer_list<int> path) {
    StringBuffer oid;
    if (const auto part = partAt(root, path)) part->getOid(oid);
    return oid;
}

const char* hashNameByOid(const StringBuffer& oid) {
    return oid.equals("2.16.840.1.101.3.4.2.1")   ? "sha256"
           : oid.equals("2.16.840.1.101.3.4.2.2") ? "sha384"
           : oid.equals("2.16.840.1.101.3.4.2.3") ? "sha512"
                                                  : "sha1";
}

void base64ToHex(const XString& base64, StringBuffer& out) {
    DataBuffer bytes;
    bytes.appendEncoded(base64, "base64");
    bytes.encodeDB("hex", out);
    out.toLowerCase();
}

}  // namespace

// Reads one file into a container.
class Pkcs12Reader {
public:
    Pkcs12Reader(Pkcs12& out, TextView password, LogBase& log) : m_out(out), m_log(log) { takePassword(password); }

    bool read(const DataBuffer& pfx);

private:
    void takePassword(TextView password);
    void takeOptions(ClsJsonObject& options);
    TextView contentPassword() const { return m_hasNoPassword ? TextView() : TextView(m_keyPassword); }

    bool checkIntegrity(const Asn1& pfx, const DataBuffer& content);
    bool verifyHmacIntegrity(const Asn1& pfx, const DataBuffer& content, TextView password);
    bool decrypt(const Asn1& sealed, DataBuffer& out, _qvPublicKey* key, Pkcs8Protection* protection);

    bool processContentInfo(const Asn1& info);
    bool getContent(const Asn1& info, const StringBuffer& type, DataBuffer& out);
    bool processSafeContents(const DataBuffer& der);
    bool processSafeBag(const Asn1& bag, bool before);
    bool processCertBag(const Asn1& bag, const SafeBagAttributes& attributes);
    bool processKeyBag(const Asn1& bag, const SafeBagAttributes& attributes);
    bool processShroudedKeyBag(const Asn1& bag, const SafeBagAttributes& attributes);
    void logCertificate(const Certificate& certificate);

    Pkcs12& m_out;
    LogBase& m_log;
    XBurnAfterUsing m_macPassword, m_keyPassword;
    PasswordWork m_work;
    bool m_hasNoPassword = false;  // not even an empty one
    bool m_checksMac = true;
    bool m_isPasswordKnown = false;  // the MAC has told that this is it
    bool m_skipsUnreadable = false;
};

void Pkcs12Reader::takePassword(TextView password) {
    m_hasNoPassword = password.isNone();
    m_checksMac = !password.isNone();
    const TextView text = wholePassword(password);
    m_macPassword.setFromUtf8(text);
    m_keyPassword.setFromUtf8(text);

    StringBuffer trimmed;
    trimmed.setSecure(true);
    trimmed.setString(text);
    trimmed.trim();
    LogNull quiet;
    const auto options = makeRef<ClsJsonObject>();
    if (trimmed.beginsWith("{") && trimmed.endsWith("}") && options->loadJson(trimmed, quiet)) takeOptions(*options);
}

void Pkcs12Reader::takeOptions(ClsJsonObject& options) {
    LogNull quiet;
    StringBuffer integrity, privKeys, skip;
    for (auto* secret : {&integrity, &privKeys}) secret->setSecure(true);
    m_checksMac = options.getStringOf("integrity", integrity, quiet);
    options.getStringOf("privKeys", privKeys, quiet);
    options.getStringOf("skipPrivateKeys", skip, quiet);
    m_macPassword.setFromUtf8(integrity);
    m_keyPassword.setFromUtf8(privKeys);
    m_skipsUnreadable = skip.equalsNoCase("true");
}

// The MAC

bool Pkcs12Reader::verifyHmacIntegrity(const Asn1& pfx, const DataBuffer& content, TextView password) {
    LogContextExitor context(m_log, "verifyHmacIntegrity");
    const Asn1* stored = partAt(pfx, {2, 0, 1});
    const Asn1* saltPart = partAt(pfx, {2, 1});
    const Asn1* roundsPart = partAt(pfx, {2, 2});
    uint32_t rounds = 1;
    DataBuffer salt, expected;
    if (!stored || !stored->getAsnContent(expected)) return fail(m_log, "Unexpected ASN.1 (4)");
    if (!saltPart || !saltPart->getAsnContent(salt)) return fail(m_log, "Unexpected ASN.1 (5)");
    if (roundsPart && !roundsPart->getInteger(rounds)) return fail(m_log, "Unexpected ASN.1 (5)");
    const StringBuffer oid = oidAt(pfx, {2, 0, 0, 0});
    m_log.LogDataHexDb("saltHex", salt);
    m_log.LogDataUint32("numIterations", rounds);
    m_log.LogDataSb("macHashOid", oid);

    const char* hashName = hashNameByOid(oid);
    const int hashId = hashNameToId(hashName);
    const size_t size = hashLen(hashId);
    SecretBytes key;
    DataBuffer computed;
    for (const auto form : {Pkcs12Password::cut, Pkcs12Password::whole}) {
        if (form == Pkcs12Password::whole) {
            if (password.size() < 32) break;
            m_log.LogInfo("Retrying with no long password truncation..");
        }
        computed.clear();
        if (!m_work.take(rounds, hashName, size, m_log)) return false;
        if (!deriveKey_pfx(password, form, salt, Pkcs12KeyId::mac, rounds, hashName, size, key)) return false;
        Hmac::doHmacToDb(content.getData(), content.getSize(), key.getData(), key.getSize(), hashId, computed);
        if (expected.getSize() == size && equalInConstantTime(computed.getData(), expected.getData(), size))
            return (m_log.LogInfo("Password and HMAC verified."), true);
    }
    return (m_log.LogInfo("Failed to verify PFX HMAC with password."), false);
}

bool Pkcs12Reader::checkIntegrity(const Asn1& pfx, const DataBuffer& content) {
    if (!m_checksMac) return true;
    if (pfx.numAsnParts() != 3) return (m_log.LogInfo("PFX does not have MacData for integrity verification."), true);
    m_isPasswordKnown = verifyHmacIntegrity(pfx, content, m_macPassword);
    if (!m_isPasswordKnown && m_macPassword.isEmpty()) {
        m_log.LogInfo("Retry with NULL password instead of zero-length password.");
        m_isPasswordKnown = m_hasNoPassword = verifyHmacIntegrity(pfx, content, nullptr);
    }
    return m_isPasswordKnown || fail(m_log, "PFX/PKCS12 integrity verification failed.");
}

// Where no MAC tells which of the two it is, an empty password may mean none at all.
bool Pkcs12Reader::decrypt(const Asn1& sealed, DataBuffer& out, _qvPublicKey* key, Pkcs8Protection* protection) {
    if (pkcs8_decrypt(sealed, contentPassword(), out, key, protection, m_work, m_log)) return true;
    if (m_isPasswordKnown || m_hasNoPassword || !m_keyPassword.isEmpty()) return false;
    m_log.LogInfo("Retry with NULL password instead of zero-length password.");
    return pkcs8_decrypt(sealed, nullptr, out, key, protection, m_work, m_log);
}

// The layers of the file

bool Pkcs12Reader::read(const DataBuffer& pfx) {
    LogContextExitor context(m_log, "loadPkcs12Inner");
    const auto root = DecodeToAsn(pfx.bytes(), nullptr, m_log);
    const Asn1* safe = root ? partAt(*root, {1, 1, 0}) : nullptr;
    SecretBytes content;
    if (!safe || !oidAt(*root, {1, 0}).equals(dataOid) || !safe->getAsnContent(content) || content.isEmpty())
        return fail(m_log, "Failed to get authenticated safe.");
    if (!checkIntegrity(*root, content)) return false;

    LogContextExitor safeContext(m_log, "authenticatedSafe");
    const auto infos = DecodeToAsn(content.bytes(), nullptr, m_log);
    if (!infos || !infos->isSequence()) return fail(m_log, "Failed to get authenticated safe.");
    if (m_log.isVerbose()) m_log.LogDataLong("nContentInfos", infos->numAsnParts());
    for (int i = 0; i < infos->numAsnParts(); ++i) {
        m_log.setLastJsonI(i);
        if (!processContentInfo(*infos->getAsnPart(i))) return false;
    }
    return true;
}

bool Pkcs12Reader::getContent(const Asn1& info, const StringBuffer& type, DataBuffer& out) {
    if (type.equals(dataOid)) {
        const Asn1* octets = partAt(info, {1, 0});
        return octets && octets->getAsnContent(out);
    }
    // Other envelopes are for the holders of certificates, and a password opens none.
    const Asn1* sealed = type.equals(encryptedDataOid) ? partAt(info, {1, 0, 1}) : nullptr;
    return (sealed && decrypt(*sealed, out, nullptr, nullptr)) ||
           fail(m_log, "Failed to load PKCS7 and convert to XML");
}

bool Pkcs12Reader::processContentInfo(const Asn1& info) {
    LogContextExitor context(m_log, "ContentInfo");
    static constexpr struct {
        const char *oid, *name, *text;
    } types[] = {{dataOid, "Data", "PKCS7_DATA"},
                 {encryptedDataOid, "EncryptedData", "PKCS7_ENCRYPTED_DATA"},
                 {envelopedDataOid, "EnvelopedData", "PKCS7_ENVELOPED_DATA"}};
    const StringBuffer oid = oidAt(info, {0});
    for (const auto& type : types) {
        if (!oid.equals(type.oid)) continue;
        m_log.LogInfo(type.text);
        m_log.updateLastJsonData("authenticatedSafe.contentInfo[i].type", type.name);
        SecretBytes content;
        if (getContent(info, oid, content) && processSafeContents(content)) return true;
        if (m_skipsUnreadable) return true;
        StringBuffer message("Failed to process ");
        message.append(type.text);
        return fail(m_log, message);
    }
    m_log.LogError("Unanticipated PKCS7 type.");
    m_log.LogDataSb("Pkcs7_type", oid);
    return false;
}

bool Pkcs12Reader::processSafeContents(const DataBuffer& der) {
    const auto bags = DecodeToAsn(der.bytes(), nullptr, m_log);
    if (!bags || !bags->isSequence()) return fail(m_log, "Failed to decode SafeContents DER");
    bool result = true;  // of the last bag that was read
    for (int j = 0; j < bags->numAsnParts(); ++j) {
        LogContextExitor context(m_log, "SafeBag");
        m_log.setLastJsonJ(j);
        result = processSafeBag(*bags->getAsnPart(j), result);
    }
    return result;
}

// The bags

bool Pkcs12Reader::processSafeBag(const Asn1& bag, bool before) {
    using Process = bool (Pkcs12Reader::*)(const Asn1&, const SafeBagAttributes&);
    static constexpr struct {
        const char *oid, *type, *context;
        Process process;  // none: passed over
        const char* failure;
    } kinds[] = {
        {"1.2.840.113549.1.12.10.1.1", "keyBag", "KeyBag", &Pkcs12Reader::processKeyBag, "Failed to process KeyBag."},
        {"1.2.840.113549.1.12.10.1.2", "pkcs8ShroudedKeyBag", "Pkcs8ShroudedKeyBag",
         &Pkcs12Reader::processShroudedKeyBag, "Failed to process Pkcs8ShroudedKeyBag."},
        {"1.2.840.113549.1.12.10.1.3", "certBag", "CertBag", &Pkcs12Reader::processCertBag,
         "Failed to process CertBag."},
        {"1.2.840.113549.1.12.10.1.4", "crlBag", "CrlBag", nullptr, nullptr},
        {"1.2.840.113549.1.12.10.1.5", "secretBag", "SecretBag", nullptr, nullptr},
        {"1.2.840.113549.1.12.10.1.6", "safeContentsBag", "SaveContentsBag", nullptr, nullptr}};
    const StringBuffer oid = oidAt(bag, {0});
    m_log.LogDataSb("SafeBagOid", oid);
    for (const auto& kind : kinds) {
        if (!oid.equals(kind.oid)) continue;
        LogContextExitor context(m_log, kind.context);
        m_log.LogInfo(kind.context);
        m_log.updateLastJsonDataPrefixed(safeBagPath, "type", kind.type);
        if (!kind.process) return before;
        SafeBagAttributes attributes;
        attributes.getSafeBagAttributes(bag, kind.process == &Pkcs12Reader::processCertBag, m_log);
        return (this->*kind.process)(bag, attributes) || fail(m_log, kind.failure);
    }
    return fail(m_log, "Unrecognized SafeBag OID");
}

bool Pkcs12Reader::processCertBag(const Asn1& bag, const SafeBagAttributes& attributes) {
    const Asn1* octets = partAt(bag, {1, 0, 1, 0});
    DataBuffer der;
    if (!octets || !octets->getAsnContent(der) || der.isEmpty()) return false;
    auto certificate = Certificate::createFromDer(der.bytes(), m_log);
    if (!certificate) return false;
    certificate->bagAttributes().copyFrom(attributes);
    logCertificate(*certificate);
    m_out.appendCert(std::move(certificate));
    return true;
}

void Pkcs12Reader::logCertificate(const Certificate& certificate) {
    XString text;
    StringBuffer serial, hex;
    if (certificate.getSubjectPart("CN", text, m_log)) m_log.LogDataX("cert_CN", text);
    if (certificate.getSubjectPart("E", text, m_log)) m_log.LogDataX("cert_E", text);
    certificate.getSubjectDnValues(text, m_log);
    m_log.LogDataX("cert_DN", text);
    m_log.updateLastJsonDataPrefixed(safeBagPath, "subject", text);
    certificate.getSerialNumber(text, m_log);
    serial.setString(text);
    serial.toLowerCase();
    m_log.LogDataSb("serial", serial);
    m_log.updateLastJsonDataPrefixed(safeBagPath, "serialNumber", serial);
    if (!m_log.isVerbose()) return;
    if (certificate.getSubjectKeyIdentifier(text, m_log)) {
        base64ToHex(text, hex);
        m_log.LogDataSb("SubjectKeyIdentifier", hex);
        m_log.updateLastJsonDataPrefixed(safeBagPath, "subjectKeyId", hex);
    } else {
        m_log.LogInfo("No subject key identifier extension found.");
    }
    hex.clear();
    if (certificate.getAuthorityKeyIdentifier(text, m_log)) {
        base64ToHex(text, hex);
        m_log.LogDataSb("AuthorityKeyIdentifier", hex);
        m_log.updateLastJsonDataPrefixed(safeBagPath, "authorityKeyId", hex);
    } else {
        m_log.LogInfo("No authority key identifier extension found.");
    }
}

bool Pkcs12Reader::processKeyBag(const Asn1& bag, const SafeBagAttributes& attributes) {
    const Asn1* info = partAt(bag, {1, 0});
    const Asn1* algorithm = info ? info->getAsnPart(1) : nullptr;
    if (!algorithm || !algorithm->isSequence())
        return fail(m_log, "Failed to navigate to AlgorithmIdentifier in KeyBag.");
    auto key = std::make_unique<UnshroudedKey2>();
    if (!key->key.loadAnyAsn(*info, m_log) || !key->key.isPrivateKey()) return false;
    key->attributes().copyFrom(attributes);
    m_out.appendKey(std::move(key));
    return true;
}

bool Pkcs12Reader::processShroudedKeyBag(const Asn1& bag, const SafeBagAttributes& attributes) {
    const Asn1* info = partAt(bag, {1, 0});
    const StringBuffer oid = info ? oidAt(*info, {0, 0}) : StringBuffer();
    if (oid.isEmpty()) return fail(m_log, "Failed to navigate to AlgorithmIdentifier in Pkcs8ShroudedKeyBag.");
    const bool isPbes2 = oid.equals("1.2.840.113549.1.5.13");
    auto& found = m_out.m_algorithms;
    found.keyEncryption.setString(isPbes2                                 ? TextView("pbes2")
                                  : oid.equals("1.2.840.113549.1.12.1.3") ? TextView("pbeWithSHAAnd3_KeyTripleDES_CBC")
                                                                          : TextView(oid));
    auto key = std::make_unique<UnshroudedKey2>();
    SecretBytes der;
    Pkcs8Protection protection;
    const bool ok = decrypt(*info, der, &key->key, &protection) && key->key.isPrivateKey();
    if (!ok)
        return fail(m_log, isPbes2 ? "Decrypted DER is invalid. The PFX password is most likely invalid."
                                   : "Decrypted DER is invalid.  The PFX password is likely incorrect..");
    if (isPbes2) {
        found.pbes2Cipher = protection.cipherName;
        found.pbes2Prf = protection.prfName;
    }
    key->attributes().copyFrom(attributes);
    m_out.appendKey(std::move(key));
    return true;
}

bool Pkcs12::pkcs12FromDb(const DataBuffer& pfx, TextView password, LogBase& log) {
    LogContextExitor context(log, "pkcs12FromDb");
    clearAll();
    if (!Pkcs12Reader(*this, password, log).read(pfx)) return false;
    giveKeysToCerts(log);
    return true;
}

}  // namespace quarvel
