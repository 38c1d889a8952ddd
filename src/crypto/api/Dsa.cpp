#include "crypto/api/Dsa.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/api/WholeText.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/pk/DsaEngine.h"
#include "text/Encode.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

bool encode(const DataBuffer& bytes, const XString& encoding, XString& out) {
    StringBuffer text;
    return _clsEncode::encodeById(_clsEncode::encodingIdFromName(encoding), bytes.bytes(), text) &&
           out.setFromUtf8(text);
}

}  // namespace

// The content

void ClsDsa::get_Hash(DataBuffer& out) const {
    CritSecExitor lock(*this);
    out.copyFrom(m_hash);
}

void ClsDsa::put_Hash(const DataBuffer& hash) {
    CritSecExitor lock(*this);
    m_hash.copyFrom(hash);
}

void ClsDsa::get_Signature(DataBuffer& out) const {
    CritSecExitor lock(*this);
    out.copyFrom(m_signature);
}

void ClsDsa::put_Signature(const DataBuffer& signature) {
    CritSecExitor lock(*this);
    m_signature.copyFrom(signature);
}

void ClsDsa::getHex(MpInt dsa_key::*number, XString& out) const {
    CritSecExitor lock(*this);
    StringBuffer digits;
    digits.setSecure(true);
    out.setSecure(number == &dsa_key::x);
    if (const dsa_key* key = m_key.dsaKey()) mpIntToHexSb(key->*number, digits);
    out.setFromUtf8(digits);
}

dsa_key* ClsDsa::heldKey(LogBase& log) {
    dsa_key* key = m_key.dsaKey();
    if (!key) log.LogError("No DSA key has been loaded yet.");
    return key;
}

dsa_key& ClsDsa::newKey() {
    m_key.initNewKey(_qvPublicKey::dsa);
    return *m_key.dsaKey();
}

// Making keys

bool ClsDsa::GenKey(int modulusBits) {
    MethodFrame frame(*this, "GenKey");
    LogBase& log = frame.log();
    const int groupBits = m_groupBits, modulusBytes = modulusBits / 8 + (modulusBits % 8 > 0);
    log.LogDataLong("numbits", modulusBits);
    log.LogDataLong("numBytes", modulusBytes);
    log.LogDataLong("groupsize", groupBits);
    dsa_key& key = newKey();
    if (!dsaGenerateKey(groupBits / 8, modulusBytes, key, log)) return frame.finish(false);
    log.LogInfo("Verifying DSA key...");
    const bool valid = dsaVerifyKey(key, log);
    if (valid) log.LogInfo("Key verified.");
    return frame.finish(valid);
}

bool ClsDsa::makeFromParams(const DataBuffer& der, LogBase& log) {
    return dsaGenerateKeyFromParams(der, m_groupBits / 8, newKey(), log);
}

bool ClsDsa::makeFromPemParams(TextView text, LogBase& log) {
    PemCoder pem;
    return pem.loadPemSb(text, log) && makeFromParams(pem.der, log);
}

bool ClsDsa::GenKeyFromParamsDer(const DataBuffer& der) {
    MethodFrame frame(*this, "GenKeyFromParamsDer");
    return frame.finish(makeFromParams(der, frame.log()));
}

bool ClsDsa::GenKeyFromParamsDerFile(const XString& path) {
    MethodFrame frame(*this, "GenKeyFromParamsDerFile");
    DataBuffer der;
    return frame.finish(der.loadFileX(path, frame.log()) && makeFromParams(der, frame.log()));
}

bool ClsDsa::GenKeyFromParamsPem(const XString& pem) {
    MethodFrame frame(*this, "GenKeyFromParamsPem");
    return frame.finish(makeFromPemParams(pem, frame.log()));
}

bool ClsDsa::GenKeyFromParamsPemFile(const XString& path) {
    MethodFrame frame(*this, "GenKeyFromParamsPemFile");
    StringBuffer pem;
    return frame.finish(pem.loadFromFile(path, &frame.log()) && makeFromPemParams(pem, frame.log()));
}

bool ClsDsa::SetKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& x) {
    MethodFrame frame(*this, "SetKeyExplicit");
    return frame.finish(dsaSetKeyExplicit(groupBytes, p, q, g, x, newKey(), frame.log()));
}

bool ClsDsa::SetPubKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& y) {
    MethodFrame frame(*this, "SetPubKeyExplicit");
    return frame.finish(dsaSetPubKeyExplicit(groupBytes, p, q, g, y, newKey(), frame.log()));
}

// Loading

bool ClsDsa::FromDer(const DataBuffer& der) {
    MethodFrame frame(*this, "FromDer");
    return frame.finish(m_key.loadAnyDer(der, frame.log()));
}

bool ClsDsa::FromPublicDer(const DataBuffer& der) {
    MethodFrame frame(*this, "FromPublicDer");
    return frame.finish(m_key.loadAnyDer(der, frame.log()));
}

bool ClsDsa::FromDerFile(const XString& path) {
    MethodFrame frame(*this, "FromDerFile");
    SecretBytes der;
    return frame.finish(der.loadFileX(path, frame.log()) && m_key.loadAnyDer(der, frame.log()));
}

bool ClsDsa::FromPublicDerFile(const XString& path) {
    MethodFrame frame(*this, "FromPublicDerFile");
    frame.log().LogDataX("path", path);
    DataBuffer der;
    return frame.finish(der.loadFileX(path, frame.log()) && m_key.loadAnyDer(der, frame.log()));
}

bool ClsDsa::FromPem(const XString& pem) {
    MethodFrame frame(*this, "FromPem");
    return frame.finish(m_key.loadPem(pem, nullptr, false, frame.log()));
}

bool ClsDsa::FromPublicPem(const XString& pem) {
    MethodFrame frame(*this, "FromPublicPem");
    return frame.finish(m_key.loadPem(pem, nullptr, false, frame.log()));
}

bool ClsDsa::FromEncryptedPem(const XString& pem, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "FromEncryptedPem");
    return frame.finish(m_key.loadPem(pem, password, false, frame.log()));
}

bool ClsDsa::FromXml(const XString& text) {
    MethodFrame frame(*this, "FromXml");
    auto xml = ClsXml::createNewCls();
    return frame.finish(xml->loadXmlSb(TextView(text), true, frame.log()) && m_key.loadAnyXml(*xml, frame.log()));
}

// Saving

bool ClsDsa::ToDer(DataBuffer& out) {
    MethodFrame frame(*this, "ToDer");
    return frame.finish(m_key.toPrivKeyDer(true, out, frame.log()));
}

bool ClsDsa::ToDerFile(const XString& path) {
    MethodFrame frame(*this, "ToDerFile");
    SecretBytes der;
    return frame.finish(m_key.toPrivKeyDer(true, der, frame.log()) && der.saveToFileUtf8(path, frame.log()));
}

bool ClsDsa::ToPem(XString& out) {
    MethodFrame frame(*this, "ToPem");
    StringBuffer pem;
    return frame.finish(m_key.toPrivateKeyPem(true, pem, frame.log()) && out.takeUtf8Sb(pem));
}

bool ClsDsa::ToEncryptedPem(const XBurnAfterUsing& password, XString& out) {
    MethodFrame frame(*this, "ToEncryptedPem");
    if (password.isEmpty()) return frame.finish(fail(frame.log(), "An empty password protects nothing."));
    StringBuffer pem;
    return frame.finish(m_key.toPrivateKeyEncryptedPem(true, password, KeyEncryption(), pem, frame.log()) &&
                        out.takeUtf8Sb(pem));
}

bool ClsDsa::ToPublicDer(DataBuffer& out) {
    MethodFrame frame(*this, "ToPublicDer");
    return frame.finish(m_key.toPubKeyDer(false, out, frame.log()));
}

bool ClsDsa::ToPublicDerFile(const XString& path) {
    MethodFrame frame(*this, "ToPublicDerFile");
    DataBuffer der;
    return frame.finish(m_key.toPubKeyDer(false, der, frame.log()) && der.saveToFileUtf8(path, frame.log()));
}

bool ClsDsa::ToPublicPem(XString& out) {
    MethodFrame frame(*this, "ToPublicPem");
    StringBuffer pem;
    return frame.finish(m_key.toPublicKeyPem(pem, frame.log()) && out.takeUtf8Sb(pem));
}

bool ClsDsa::ToXml(bool publicOnly, XString& out) {
    MethodFrame frame(*this, "ToXml");
    const dsa_key* key = heldKey(frame.log());
    StringBuffer xml;
    return frame.finish(key && dsaKeyToXml(*key, publicOnly, xml, frame.log()) && out.takeUtf8Sb(xml));
}

// Signatures

bool ClsDsa::SignHash() {
    MethodFrame frame(*this, "SignHash");
    const dsa_key* key = heldKey(frame.log());
    if (!key) return frame.finish(false);
    if (m_hash.isEmpty()) return frame.finish(fail(frame.log(), "No hash has been set."));
    return frame.finish(dsaSignHashDer(m_hash.bytes(), *key, m_signature, frame.log()));
}

bool ClsDsa::Verify() {
    MethodFrame frame(*this, "Verify");
    LogBase& log = frame.log();
    const dsa_key* key = heldKey(log);
    if (!key) return frame.finish(false);
    if (m_hash.isEmpty()) return frame.finish(fail(log, "No hash has been set."));
    if (m_signature.isEmpty()) return frame.finish(fail(log, "No signature has been set."));
    bool valid = false;
    if (!dsaVerifyDerSig(m_signature.bytes(), m_hash.bytes(), *key, valid, log))
        return frame.finish(fail(log, "Failed to verify DSA signature."));
    return frame.finish(valid || fail(log, "DSA signature is invalid."));
}

bool ClsDsa::VerifyKey() {
    MethodFrame frame(*this, "VerifyKey");
    const dsa_key* key = heldKey(frame.log());
    return frame.finish(key && dsaVerifyKey(*key, frame.log()));
}

// Encoded forms

bool ClsDsa::GetEncodedHash(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncodedHash");
    return frame.finish(encode(m_hash, encoding, out));
}

bool ClsDsa::GetEncodedSignature(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncodedSignature");
    return frame.finish(encode(m_signature, encoding, out));
}

bool ClsDsa::setDecoded(const XString& encoding, const XString& text, DataBuffer& out, LogBase& log) {
    out.clear();
    if (decodeWholeText(text, encoding, out)) return true;
    out.clear();
    return fail(log, "The text is not in the given encoding.");
}

bool ClsDsa::SetEncodedHash(const XString& encoding, const XString& hash) {
    MethodFrame frame(*this, "SetEncodedHash");
    return frame.finish(setDecoded(encoding, hash, m_hash, frame.log()));
}

bool ClsDsa::SetEncodedSignature(const XString& encoding, const XString& signature) {
    MethodFrame frame(*this, "SetEncodedSignature");
    return frame.finish(setDecoded(encoding, signature, m_signature, frame.log()));
}

bool ClsDsa::SetEncodedSignatureRS(const XString& encoding, const XString& r, const XString& s) {
    MethodFrame frame(*this, "SetEncodedSignatureRS");
    LogBase& log = frame.log();
    m_signature.clear();
    const auto numbers = Asn1::newSequence();
    for (const XString* text : {&r, &s}) {
        DataBuffer bytes;
        if (!setDecoded(encoding, *text, bytes, log)) return frame.finish(false);
        numbers->appendPart(Asn1::newUnsignedInteger(bytes.bytes()));
    }
    return frame.finish(numbers->EncodeToDer(m_signature, log));
}

// Text files

bool ClsDsa::LoadText(const XString& path, XString& out) {
    MethodFrame frame(*this, "LoadText");
    DataBuffer text;
    text.setSecure(true);
    return frame.finish(text.loadFileX(path, frame.log()) && out.takeAnsiDb(text));
}

bool ClsDsa::SaveText(const XString& text, const XString& path) {
    MethodFrame frame(*this, "SaveText");
    return frame.finish(StringBuffer(text).saveToFile(path, &frame.log()));
}

}  // namespace quarvel
