#include "pki/keystores/PbeEncryption.h"

#include "core/LogBase.h"
#include "crypto/cipher/PasswordEncryption.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/hash/PasswordKeys.h"
#include "crypto/random/Random.h"
#include "pki/cms/CmsParts.h"

namespace quarvel {

bool PbeEncryption::choose(const Pkcs12Algorithms& names, LogBase& log) {
    m_isPbes2 = names.keyEncryption.containsNoCase("pbes2");
    if (m_isPbes2) return setPbes2(names, log);
    m_pkcs12 = {};
    m_pkcs12.rounds = rounds;
    return genRandomBytes(8, m_pkcs12.salt, log);
}

// Ciphers and PRFs have names such as "aes192-cbc" and "hmacWithSha512", or are told by their identifiers.
bool PbeEncryption::setPbes2(const Pkcs12Algorithms& names, LogBase& log) {
    StringBuffer cipher(names.pbes2Cipher), prf(names.pbes2Prf);
    cipher.toLowerCase();
    prf.toLowerCase();
    for (const char c : {'-', '_'}) prf.removeCharOccurrences(c);
    const auto isCipher = [&](const char* oid, const char* word, const char* size) {
        return cipher.equals(oid) || (cipher.contains(word) && cipher.contains(size));
    };
    const auto isPrf = [&](const char* oid, const char* word) { return prf.equals(oid) || prf.contains(word); };

    m_pbes2 = {};
    m_pbes2.rounds = rounds;
    if (isCipher("1.2.840.113549.3.7", "des", ""))
        m_pbes2.how = {CipherId::tripleDes, 192, 8};
    else if (isCipher("2.16.840.1.101.3.4.1.2", "aes", "128"))
        m_pbes2.how = {CipherId::aes, 128, 16};
    else if (isCipher("2.16.840.1.101.3.4.1.22", "aes", "192"))
        m_pbes2.how = {CipherId::aes, 192, 16};
    else if (cipher.equals("2.16.840.1.101.3.4.1.42") || !cipher.containsChar('.'))
        m_pbes2.how = {CipherId::aes, 256, 16};
    else
        return fail(log, "Unrecognized Encryption OID");

    if (isPrf("1.2.840.113549.2.10", "sha384"))
        m_pbes2.prfHash.setString("sha384");
    else if (isPrf("1.2.840.113549.2.11", "sha512"))
        m_pbes2.prfHash.setString("sha512");
    else if (isPrf("1.2.840.113549.2.7", "sha1"))
        m_pbes2.prfHash.setString("sha1");
    else if (prf.equals("1.2.840.113549.2.9") || !prf.containsChar('.'))
        m_pbes2.prfHash.setString("sha256");
    else
        return fail(log, "Unsupported HMAC-hash OID");
    return genRandomBytes(size_t(m_pbes2.how.ivSize), m_pbes2.iv, log) && genRandomBytes(8, m_pbes2.salt, log);
}

Asn1::Node PbeEncryption::algorithmAsn() const {
    if (m_isPbes2) return pbes2AlgorithmAsn(m_pbes2);
    auto parameters = Asn1::newSequence();
    parameters->appendPart(Asn1::newOctetString(m_pkcs12.salt.bytes()));
    parameters->appendPart(Asn1::newInteger(m_pkcs12.rounds));
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid("1.2.840.113549.1.12.1.3"));
    algorithm->appendPart(std::move(parameters));
    return algorithm;
}

bool PbeEncryption::passwordEncryptData(const DataBuffer& plain, TextView password, DataBuffer& out,
                                        LogBase& log) const {
    LogContextExitor context(log, "passwordEncryptData");
    if (!m_isPbes2) return encryptPkcs12(plain, password, out, m_pkcs12, log);
    return Pbes2Encrypt(plain, out, upToZero(password), m_pbes2.prfHash, m_pbes2.how.cipherId, m_pbes2.how.keyBits, 0,
                        m_pbes2.salt, int(m_pbes2.rounds), m_pbes2.iv, log);
}

Asn1::Node createPbeEncryptedData(const DataBuffer& plain, TextView password, const PbeEncryption& how, LogBase& log) {
    DataBuffer encrypted;
    if (!how.passwordEncryptData(plain, password, encrypted, log)) {
        log.LogError("Failed to PBE encrypt data for PCKS7 EncryptedData.");
        return nullptr;
    }
    auto content = Asn1::newSequence();
    content->appendPart(Asn1::newOid("1.2.840.113549.1.7.1"));
    content->appendPart(how.algorithmAsn());
    content->appendPart(Asn1::newContextPrimitive(0, encrypted.bytes()));
    auto data = Asn1::newSequence();
    data->appendPart(Asn1::newInteger(0));
    data->appendPart(std::move(content));
    return createContentInfo("1.2.840.113549.1.7.6", std::move(data));
}

}  // namespace quarvel
