#include "pki/api/PublicKey.h"

#include "core/MethodFrame.h"
#include "xml/api/Xml.h"

namespace quarvel {

template <class Load>
bool ClsPublicKey::loadWith(LogBase& log, Load load) {
    _qvPublicKey loaded;
    DataBuffer publicHalf;
    CritSecExitor lock(*this);
    m_key.clearPublicKey();
    return load(loaded) && loaded.toPubKeyDer(false, publicHalf, log) && m_key.loadAnyDer(publicHalf, log);
}

bool ClsPublicKey::setPublicKey(const _qvPublicKey& key, LogBase& log) {
    return loadWith(log, [&](_qvPublicKey& loaded) { return loaded.copyFromPublicKey(key, log); });
}

bool ClsPublicKey::copyPublicKeyTo(_qvPublicKey& out, LogBase& log) const {
    CritSecExitor lock(*this);
    if (!m_key.isEmpty()) return out.copyFromPublicKey(m_key, log);
    return fail(log, "No public key.");
}

bool ClsPublicKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
    LogContextExitor context(log, "loadAnyDer");
    return loadWith(log, [&](_qvPublicKey& loaded) { return loaded.loadAnyDer(der, log); });
}

bool ClsPublicKey::loadXml(TextView text, LogBase& log) {
    return loadWith(log, [&](_qvPublicKey& loaded) {
        auto xml = ClsXml::createNewCls();
        return xml->loadXmlSb(text, true, log) ? loaded.loadAnyXml(*xml, log) : fail(log, "This is no XML.");
    });
}

// RSA keys have two XML forms: this is the one that .NET and XML signatures read.
bool ClsPublicKey::getXml(XString& out, LogBase& log) const {
    CritSecExitor lock(*this);
    StringBuffer xml;
    out.clear();
    return (m_key.isRsa() ? m_key.rsaKey()->toRsaPublicKeyXml(xml, log) : m_key.toPubKeyXml(xml, log)) &&
           out.takeUtf8Sb(xml);
}

void ClsPublicKey::get_KeyType(XString& out) const {
    CritSecExitor lock(*this);
    out.setFromUtf8(m_key.isRsa()       ? "rsa"
                    : m_key.isDsa()     ? "dsa"
                    : m_key.isEcc()     ? "ecc"
                    : m_key.isEd25519() ? "ed25519"
                                        : "empty");
}

bool ClsPublicKey::LoadPem(const XString& text) {
    MethodFrame frame(*this, "LoadPem");
    return frame.finish(loadWith(
        frame.log(), [&](_qvPublicKey& loaded) { return loaded.loadAnyString(false, text, nullptr, frame.log()); }));
}

bool ClsPublicKey::LoadXml(const XString& xml) {
    MethodFrame frame(*this, "LoadXml");
    return frame.finish(loadXml(xml, frame.log()));
}

bool ClsPublicKey::LoadAnyDer(const DataBuffer& der) {
    MethodFrame frame(*this, "LoadAnyDer");
    return frame.finish(loadAnyDer(der, frame.log()));
}

bool ClsPublicKey::GetPem(XString& out) {
    MethodFrame frame(*this, "GetPem");
    StringBuffer pem;
    out.clear();
    return frame.finish(m_key.toPublicKeyPem(pem, frame.log()) && out.takeUtf8Sb(pem));
}

bool ClsPublicKey::GetXml(XString& out) {
    MethodFrame frame(*this, "GetXml");
    return frame.finish(getXml(out, frame.log()));
}

}  // namespace quarvel
