#include <algorithm>

#include "text/ContentCoding.h"
#include "tokens/pkcs11/TokenSession.h"

namespace quarvel {

namespace {

constexpr size_t maxObjects = 512;            // of one search
constexpr size_t maxAttributeSize = 1 << 20;  // bytes

void dropLeadingZeros(DataBuffer& number) {
    const auto bytes = number.bytes();
    number.removeHead(
        size_t(std::find_if(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte; }) - bytes.begin()));
}

bool sameAndKnown(const DataBuffer& a, const DataBuffer& b) { return !a.isEmpty() && a.equals(b); }

}  // namespace

bool TokenSession::Wanted::operator==(const Wanted& other) const {
    return type == other.type && id.equals(other.id) && subject.equals(other.subject) &&
           modulus.equals(other.modulus) && onlyCertificate == other.onlyCertificate;
}

bool TokenSession::findObjects(std::span<CK_ATTRIBUTE> pattern, std::vector<CK_OBJECT_HANDLE>& out, LogBase& log) {
    out.clear();
    CK_RV result = m_module->call(&CK_FUNCTION_LIST::C_FindObjectsInit, m_session, pattern.data(), pattern.size());
    if (result != CKR_OK) return failPkcs11(log, "C_FindObjectsInit failed.", result);
    out.resize(maxObjects);
    CK_ULONG count = 0;
    result = m_module->call(&CK_FUNCTION_LIST::C_FindObjects, m_session, out.data(), maxObjects, &count);
    const CK_RV finalResult = m_module->call(&CK_FUNCTION_LIST::C_FindObjectsFinal, m_session);
    out.resize(result == CKR_OK ? std::min<size_t>(count, maxObjects) : 0);
    if (result != CKR_OK) return failPkcs11(log, "C_FindObjects failed.", result);
    return finalResult == CKR_OK || failPkcs11(log, "C_FindObjectsFinal failed.", finalResult);
}

// Replaces the output; it is empty where the token has no such attribute.
CK_RV TokenSession::getAttribute(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type, DataBuffer& out) const {
    out.clear();
    CK_ATTRIBUTE attribute{type, nullptr, 0};
    const auto read = [&] {
        return m_module->call(&CK_FUNCTION_LIST::C_GetAttributeValue, m_session, object, &attribute, 1);
    };
    CK_RV result = read();
    if (result != CKR_OK) return result;
    const size_t size = attribute.ulValueLen;
    if (size > maxAttributeSize) return CKR_ATTRIBUTE_VALUE_INVALID;  // also CK_UNAVAILABLE_INFORMATION
    if (!size) return CKR_OK;
    attribute.pValue = out.getAppendPtr(size);
    result = read();
    if (result == CKR_OK) out.addToSize(std::min<size_t>(attribute.ulValueLen, size));
    return result;
}

bool TokenSession::findAllCerts(CertificateIndex::List& out, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findAllCerts");
    out.clear();
    if (!isOpen(log)) return false;
    m_keysOfLogin = 0;  // there may be new ones, too

    CK_OBJECT_CLASS objectClass = CKO_CERTIFICATE;
    CK_CERTIFICATE_TYPE type = CKC_X_509;
    CK_BBOOL onToken = 1;
    CK_ATTRIBUTE pattern[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                              {CKA_CERTIFICATE_TYPE, &type, sizeof type},
                              {CKA_TOKEN, &onToken, sizeof onToken}};
    std::vector<CK_OBJECT_HANDLE> handles;
    if (!findObjects(pattern, handles, log)) return false;
    log.LogDataInt64("numCerts", int64_t(handles.size()));

    std::vector<DataBuffer> ids;
    for (const CK_OBJECT_HANDLE handle : handles) {
        LogContextExitor certContext(log, "getCert");
        DataBuffer der;
        const CK_RV result = getAttribute(handle, CKA_VALUE, der);
        if (result != CKR_OK) return failPkcs11(log, "C_GetAttributeValue failed.", result);
        log.LogDataInt64("certDerSize", int64_t(der.getSize()));
        auto certificate = Certificate::createFromDer(der.bytes(), log);
        if (!certificate) return fail(log, "Error loading certificate object from DER.");
        out.push_back(std::move(certificate));
        getAttribute(handle, CKA_ID, ids.emplace_back());
    }

    LogContextExitor linkContext(log, "linkCertsToPkcs11Session");
    for (size_t i = 0; i < out.size(); ++i) {
        Certificate::Pkcs11Link link{Ref<Pkcs11Session>(this)};
        link.keyHandle = keyNumberOf(*out[i], ids[i], out.size() == 1, link.keyType, link.keyBits, log);
        log.LogDataBool("hasPrivateKey", link.keyHandle);
        out[i]->linkToPkcs11Session(std::move(link));
    }
    return true;
}

uint64_t TokenSession::keyNumberOf(const Certificate& certificate, const DataBuffer& id, bool onlyCertificate,
                                   int& keyType, int& keyBits, LogBase& log) {
    LogContextExitor context(log, "findPrivKeyHandle");
    keyType = certificate.getPublicKeyType(keyBits, log);
    if (!m_userLoggedIn) return fail(log, "The PKCS11 session must be logged-in to get private keys.");
    if (keyType != _qvPublicKey::rsa && keyType != _qvPublicKey::ecc) {
        log.LogDataLong("certKeyType", keyType);
        return fail(log, "Only EC and RSA keys are supported on PKCS11.");
    }
    Wanted wanted;
    wanted.type = keyType == _qvPublicKey::rsa ? CKK_RSA : CKK_EC;
    wanted.id.append(id.bytes());
    wanted.onlyCertificate = onlyCertificate;
    certificate.getPartDer(Certificate::Part::subject, wanted.subject, log);
    StringBuffer modulus;
    if (wanted.type == CKK_RSA && certificate.getKeyModulus(modulus, log)) {
        ContentCoding::decodeBase64ToDb(modulus, wanted.modulus);
        dropLeadingZeros(wanted.modulus);
    }
    if (!findKey(wanted, log)) return 0;
    auto at = std::find(m_wanted.begin(), m_wanted.end(), wanted);
    if (at == m_wanted.end()) at = m_wanted.insert(at, std::move(wanted));
    return uint64_t(at - m_wanted.begin()) + 1;
}

CK_OBJECT_HANDLE TokenSession::findKey(const Wanted& wanted, LogBase& log) {
    if (!readKeys(log)) return 0;
    const auto first = [&](auto fits) -> CK_OBJECT_HANDLE {
        for (const Key& key : m_keys)
            if (key.type == wanted.type && fits(key)) return key.handle;
        return 0;
    };
    const auto byId = [&](const Key& key) { return sameAndKnown(key.id, wanted.id); };
    if (wanted.type != CKK_RSA) return first(byId);

    if (const auto handle = first([&](const Key& key) { return sameAndKnown(key.modulus, wanted.modulus); }))
        return handle;
    // Two certificates may have one subject, or by mistake one identifier: these count only for want of a modulus.
    const auto unknown = [&](const Key& key) { return key.modulus.isEmpty() || wanted.modulus.isEmpty(); };
    if (const auto handle = first([&](const Key& key) { return unknown(key) && byId(key); })) return handle;
    if (const auto handle =
            first([&](const Key& key) { return unknown(key) && sameAndKnown(key.subject, wanted.subject); }))
        return handle;
    const auto isRsa = [](const Key& key) { return key.type == CKK_RSA; };
    const bool onlyPair = wanted.onlyCertificate && std::count_if(m_keys.begin(), m_keys.end(), isRsa) == 1;
    return onlyPair ? first(unknown) : 0;  // a key of another modulus makes signatures that nobody can verify
}

bool TokenSession::readKeys(LogBase& log) {
    const uint64_t logins = loginCount();
    if (m_keysOfLogin == logins) return true;
    LogContextExitor context(log, "readPrivateKeys");
    m_keys.clear();
    m_keysOfLogin = 0;
    for (const CK_KEY_TYPE type : {CKK_RSA, CKK_EC}) {
        CK_OBJECT_CLASS objectClass = CKO_PRIVATE_KEY;
        CK_KEY_TYPE keyType = type;
        CK_BBOOL onToken = 1;
        CK_ATTRIBUTE pattern[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                  {CKA_KEY_TYPE, &keyType, sizeof keyType},
                                  {CKA_TOKEN, &onToken, sizeof onToken}};
        std::vector<CK_OBJECT_HANDLE> handles;
        if (!findObjects(pattern, handles, log)) return false;
        log.LogDataInt64(type == CKK_RSA ? "numRsaKeys" : "numEcKeys", int64_t(handles.size()));
        for (const CK_OBJECT_HANDLE handle : handles) {
            Key key{handle, type, {}, {}, {}};
            getAttribute(handle, CKA_ID, key.id);
            getAttribute(handle, CKA_SUBJECT, key.subject);
            if (type == CKK_RSA) getAttribute(handle, CKA_MODULUS, key.modulus);
            dropLeadingZeros(key.modulus);
            m_keys.push_back(std::move(key));
        }
    }
    m_keysOfLogin = logins;
    return true;
}

}  // namespace quarvel
