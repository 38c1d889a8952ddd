// What a program sets for signing, encrypting and opening.

#include "core/Ascii.h"
#include "crypto/cipher/Crypt.h"
#include "mail/mime/api/Mime.h"

namespace quarvel {

void ClsMime::get_CmsOptions(XString& out) const {
    m_settings.read([&](auto& settings) { settings.cades.get_CmsOptions(out); });
}
void ClsMime::put_CmsOptions(const XString& json) {
    m_settings.change([&](auto& settings) { settings.cades.put_CmsOptions(json); });
}

void ClsMime::get_OaepHash(XString& out) const { setting(&Settings::oaepHash).getName(out); }
void ClsMime::put_OaepHash(const XString& name) {
    m_settings.change([&](auto& settings) { settings.oaepHash.choose(name); });
}
void ClsMime::get_OaepMgfHash(XString& out) const { setting(&Settings::oaepMgfHash).getName(out); }
void ClsMime::put_OaepMgfHash(const XString& name) {
    m_settings.change([&](auto& settings) { settings.oaepMgfHash.choose(name); });
}
bool ClsMime::get_OaepPadding() const { return setting(&Settings::oaep); }
void ClsMime::put_OaepPadding(bool oaep) {
    m_settings.change([&](auto& settings) { settings.oaep = oaep; });
}

void ClsMime::get_Pkcs7CryptAlg(XString& out) const { setting(&Settings::cipher).getName(out); }
void ClsMime::put_Pkcs7CryptAlg(const XString& name) {
    m_settings.change([&](auto& settings) { settings.cipher.choose(name); });
}
int ClsMime::get_Pkcs7KeyLength() const { return setting(&Settings::keyBits); }
void ClsMime::put_Pkcs7KeyLength(int bits) {
    m_settings.change([&](auto& settings) { settings.keyBits = bits; });
}

void ClsMime::get_SigningAlg(XString& out) const {
    out.setFromUtf8(setting(&Settings::pss) ? "RSASSA-PSS" : "PKCS1-V1_5");
}
void ClsMime::put_SigningAlg(const XString& name) {
    m_settings.change([&](auto& settings) { settings.pss = name.containsSubstringNoCaseUtf8("pss"); });
}
void ClsMime::get_SigningHashAlg(XString& out) const { setting(&Settings::signingHash).getName(out); }
void ClsMime::put_SigningHashAlg(const XString& name) {
    m_settings.change([&](auto& settings) { settings.signingHash.choose(name); });
}

bool ClsMime::get_UnwrapExtras() const { return setting(&Settings::unwrapExtras); }
void ClsMime::put_UnwrapExtras(bool extras) {
    m_settings.change([&](auto& settings) { settings.unwrapExtras = extras; });
}
bool ClsMime::get_UseXPkcs7() const { return setting(&Settings::xPkcs7); }
void ClsMime::put_UseXPkcs7(bool use) {
    m_settings.change([&](auto& settings) { settings.xPkcs7 = use; });
}

}  // namespace quarvel
