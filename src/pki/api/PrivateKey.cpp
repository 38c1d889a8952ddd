#include "pki/api/PrivateKey.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "json/api/JsonObject.h"

namespace quarvel {

template <class Load>
bool ClsPrivateKey::loadWith(LogBase& log, Load load) {
    CritSecExitor lock(*this);
    m_key.clearPublicKey();
    if (!load()) return (m_key.clearPublicKey(), false);
    if (m_key.isPrivateKey()) return true;
    m_key.clearPublicKey();
    return fail(log, "This is a public key, not a private one.");
}

// For other classes

bool ClsPrivateKey::setPrivateKey(const _qvPublicKey& key, LogBase& log) {
    return loadWith(log, [&] { return m_key.copyFromPublicKey(key, log); });
}

bool ClsPrivateKey::copyPrivateKeyTo(_qvPublicKey& out, LogBase& log) const {
    CritSecExitor lock(*this);
    if (!m_key.isEmpty()) return out.copyFromPublicKey(m_key, log);
    return fail(log, "No private key.");
}

bool ClsPrivateKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
    LogContextExitor context(log, "loadAnyDer");
    return loadWith(log, [&] { return m_key.loadAnyDer(der, log); });
}

bool ClsPrivateKey::loadPrivateKeyPem(TextView text, LogBase& log) {
    return loadWith(log, [&] { return m_key.loadAnyString(true, text, nullptr, log); });
}

bool ClsPrivateKey::loadPrivateKey(const DataBuffer& data, TextView password, LogBase& log) {
    return loadWith(log, [&] { return m_key.loadAnyFormat(data, password, log); });
}

bool ClsPrivateKey::loadPkcs8Encrypted(const DataBuffer& der, TextView password, LogBase& log) {
    return loadWith(log, [&] { return m_key.loadProtectedDer(der.bytes(), password, log); });
}

bool ClsPrivateKey::loadJwk(TextView text, LogBase& log) {
    return loadWith(log, [&] {
        auto jwk = makeRef<ClsJsonObject>();
        return jwk->loadJson(text, log) && m_key.loadAnyJwk(*jwk, log);
    });
}

// The writers of the container make texts of 8 bits; these are theirs for API texts.
template <class Write>
static bool writeText(XString& out, Write write) {
    StringBuffer text;
    text.setSecure(true);
    out.secureClear();
    out.setSecure(true);
    return write(text) && out.takeUtf8Sb(text);
}

bool ClsPrivateKey::getJwk(XString& out, LogBase& log) const {
    CritSecExitor lock(*this);
    return writeText(out, [&](StringBuffer& text) { return m_key.toPrivKeyJwk(text, log); });
}

bool ClsPrivateKey::getXml(XString& out, LogBase& log) const {
    CritSecExitor lock(*this);
    return writeText(out, [&](StringBuffer& text) { return m_key.toPrivKeyXml(text, log); });
}

bool ClsPrivateKey::getPrivateKeyDer(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(*this);
    return m_key.toPrivKeyDer(true, out, log);
}

bool ClsPrivateKey::getPkcs8Der(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(*this);
    return m_key.toPrivKeyDer(false, out, log);
}

bool ClsPrivateKey::toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log) const {
    SecretBytes pkcs8;
    return getPkcs8Der(pkcs8, log) && encapsulateJks(pkcs8, password, out, log);
}

// What JavaScript sees

void ClsPrivateKey::get_EncryptAlg(XString& out) const { out.setFromSbUtf8(m_encryptAlg.snapshot()); }

void ClsPrivateKey::put_EncryptAlg(const XString& given) {
    StringBuffer name(given);
    name.trim();
    name.toLowerCase();
    for (const char* known : {"3des", "des3", "aes128", "aes192", "aes256"})
        if (name.equals(known)) m_encryptAlg.change([&](StringBuffer& value) { value = name; });
}

bool ClsPrivateKey::LoadPem(const XString& text) {
    MethodFrame frame(*this, "LoadPem");
    return frame.finish(loadPrivateKeyPem(text, frame.log()));
}

bool ClsPrivateKey::LoadEncryptedPem(const XString& text, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadEncryptedPem");
    return frame.finish(loadWith(frame.log(), [&] { return m_key.loadAnyString(true, text, password, frame.log()); }));
}

bool ClsPrivateKey::LoadAnyDer(const DataBuffer& der) {
    MethodFrame frame(*this, "LoadAnyDer");
    return frame.finish(loadAnyDer(der, frame.log()));
}

bool ClsPrivateKey::LoadPkcs8Encrypted(const DataBuffer& der, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPkcs8Encrypted");
    return frame.finish(loadPkcs8Encrypted(der, password, frame.log()));
}

bool ClsPrivateKey::LoadJwk(const XString& jwk) {
    MethodFrame frame(*this, "LoadJwk");
    return frame.finish(loadJwk(jwk, frame.log()));
}

bool ClsPrivateKey::GetPem(XString& out) {
    MethodFrame frame(*this, "GetPem");
    return frame.finish(
        writeText(out, [&](StringBuffer& text) { return m_key.toPrivateKeyPem(false, text, frame.log()); }));
}

bool ClsPrivateKey::GetEncryptedPem(const XBurnAfterUsing& password, XString& out) {
    MethodFrame frame(*this, "GetEncryptedPem");
    if (password.isEmpty()) {
        frame.log().LogError("An empty password protects nothing.");
        return frame.finish(false);
    }
    const KeyEncryption encryption = keyEncryptionByName(m_encryptAlg.snapshot());
    return frame.finish(writeText(out, [&](StringBuffer& text) {
        return m_key.toPrivateKeyEncryptedPem(false, password, encryption, text, frame.log());
    }));
}

bool ClsPrivateKey::GetPkcs8Der(DataBuffer& out) {
    MethodFrame frame(*this, "GetPkcs8Der");
    return frame.finish(getPkcs8Der(out, frame.log()));
}

bool ClsPrivateKey::GetJwk(XString& out) {
    MethodFrame frame(*this, "GetJwk");
    return frame.finish(getJwk(out, frame.log()));
}

bool ClsPrivateKey::GetXml(XString& out) {
    MethodFrame frame(*this, "GetXml");
    return frame.finish(getXml(out, frame.log()));
}

}  // namespace quarvel
