#include "pki/keystores/Pkcs12.h"

#include "core/LogBase.h"
#include "core/TextHash.h"

namespace quarvel {

namespace {

std::string_view derOf(const Certificate& certificate) {
    const auto der = certificate.x509()->der();
    return {reinterpret_cast<const char*>(der.data()), der.size()};
}

std::string publicValue(const _qvPublicKey& key) {
    StringBuffer text;
    key.getKeyModulus(text);
    return std::string(text.view());
}

DataBuffer localKeyIdOf(const Certificate& certificate) {
    CritSecExitor lock(certificate);
    return DataBuffer(certificate.bagAttributes().localKeyId);
}

}  // namespace

TextView wholePassword(TextView password) {
    constexpr std::string_view ending = ".NO_TRUNCATE_64";
    const std::string_view text = password.view();
    return text.ends_with(ending) ? TextView(text.data(), text.size() - ending.size()) : password;
}

void Pkcs12::clearAll() {
    m_certsByDer.clear();
    m_knownKeys.clear();
    m_certs.clear();
    m_keys.clear();
}

Ref<Certificate> Pkcs12::getCert(int index) const {
    return index >= 0 && index < numCerts() ? m_certs[size_t(index)] : nullptr;
}

const UnshroudedKey2* Pkcs12::keyAt(int index) const {
    return index >= 0 && index < numKeys() ? m_keys[size_t(index)].get() : nullptr;
}

Ref<Certificate> Pkcs12::findCertByLocalKeyId(std::span<const uint8_t> id) const {
    for (const auto& certificate : m_certs)
        if (!id.empty() && localKeyIdOf(*certificate).equalsBytes(id.data(), id.size())) return certificate;
    return nullptr;
}

Ref<Certificate> Pkcs12::getPrimaryCert(LogBase& log) const {
    LogContextExitor context(log, "getPrimaryCert");
    log.LogDataLong("numCerts", numCerts());
    for (const auto& certificate : m_certs) {
        XString serial, issuer;
        certificate->getSerialNumber(serial, log);
        certificate->getIssuerPart("CN", issuer, log);
        const bool hasKey = certificate->hasPrivateKey(log);
        log.LogDataX("SerialNumber", serial);
        log.LogDataX("IssuerCN", issuer);
        log.LogDataLong("HasPrivateKey", hasKey);
        if (hasKey) return certificate;
    }
    return getCert(0);
}

void Pkcs12::appendCert(Ref<Certificate> certificate) {
    m_certsByDer.emplace(derOf(*certificate), certificate);
    m_certs.push_back(std::move(certificate));
}

void Pkcs12::appendKey(std::unique_ptr<UnshroudedKey2> key) {
    m_knownKeys.insert(publicValue(key->key));
    m_keys.push_back(std::move(key));
}

void Pkcs12::addKeyIfNew(std::unique_ptr<UnshroudedKey2> key) {
    if (!m_knownKeys.contains(publicValue(key->key))) appendKey(std::move(key));
}

void Pkcs12::addCertIfNew(const Ref<Certificate>& certificate, LogBase& log) {
    const auto found = m_certsByDer.find(derOf(*certificate));
    // A copy, since others go on using the certificate, and its attributes here are this file's.
    if (found == m_certsByDer.end()) return appendCert(certificate->copy(log));
    Certificate& there = *found->second;
    if (&there == certificate.get()) return;
    there.takeKeyFrom(*certificate, log);
    SafeBagAttributes attributes;
    {
        CritSecExitor lock(*certificate);
        attributes.copyFrom(certificate->bagAttributes());
    }
    CritSecExitor lock(there);
    if (!there.bagAttributes().hasAny()) there.bagAttributes().copyFrom(attributes);
}

bool Pkcs12::addKeyWithChain(std::unique_ptr<UnshroudedKey2> key, const Certs& chain, LogBase& log) {
    if (chain.empty()) return fail(log, "Certificate chain is empty.");
    if (key->attributes().localKeyId.isEmpty() && !key->setLocalKeyIdFromPublicKey(log)) return false;
    if (!chain.front()->setPrivateKey(key->key, log)) return false;
    for (const auto& certificate : chain) addCertIfNew(certificate, log);
    const auto own = m_certsByDer.find(derOf(*chain.front()))->second;
    {
        CritSecExitor lock(*own);
        own->bagAttributes().localKeyId.copyFrom(key->attributes().localKeyId);
    }
    addKeyIfNew(std::move(key));
    return true;
}

// A key goes to the first certificate that it belongs to, and to the one that the file names for it, when it belongs to
// that one too: identifiers repeat in real files.
void Pkcs12::giveKeysToCerts(LogBase& log) {
    LogContextExitor context(log, "populateWithKeys");
    log.LogDataLong("numPrivateKeys", numKeys());
    if (m_keys.empty()) return;
    LogNull quiet;
    std::unordered_map<std::string, Ref<Certificate>, TextHash> byValue, byId;
    for (const auto& certificate : m_certs) {
        StringBuffer value;
        if (certificate->getKeyModulus(value, quiet)) byValue.emplace(value.view(), certificate);
        const DataBuffer id = localKeyIdOf(*certificate);
        if (!id.isEmpty()) byId.emplace(id.text(), certificate);
    }
    for (const auto& key : m_keys) {
        LogContextExitor keyContext(log, "privateKey");
        key->key.logKeyType(log);
        const auto own = byValue.find(publicValue(key->key));
        if (own != byValue.end() && own->second->setPrivateKey(key->key, log))
            log.LogInfo("Assigned private key to certificate based on public key bytes.");
        const auto named = byId.find(std::string(key->attributes().localKeyId.text()));
        if (named != byId.end() && named->second->setPrivateKey(key->key, quiet))
            log.LogInfo("Assigned private key to certificate based on matching local key ID.");
    }
}

bool Pkcs12::getSafeBagAttribute(bool ofKey, int index, TextView name, XString& out, LogBase& log) const {
    LogContextExitor context(log, "getSafeBagAttribute");
    out.clear();
    if (ofKey) {
        if (const auto key = keyAt(index)) return key->attributes().getByName(name, out, log);
    } else if (const auto certificate = getCert(index)) {
        CritSecExitor lock(*certificate);
        return certificate->bagAttributes().getByName(name, out, log);
    }
    log.LogError(ofKey ? "No private key at the given index." : "No certificate at the given index.");
    log.LogDataLong("index", index);
    return false;
}

bool Pkcs12::setSafeBagAttribute(bool ofKey, int index, TextView name, TextView value, TextView encoding,
                                 LogBase& log) {
    LogContextExitor context(log, "setSafeBagAttribute");
    if (ofKey) {
        if (keyAt(index)) return m_keys[size_t(index)]->attributes().setByName(name, value, encoding, log);
    } else if (const auto certificate = getCert(index)) {
        CritSecExitor lock(*certificate);
        return certificate->bagAttributes().setByName(name, value, encoding, log);
    }
    log.LogError(ofKey ? "No private key at the given index." : "No certificate at the given index.");
    log.LogDataLong("index", index);
    return false;
}

}  // namespace quarvel
