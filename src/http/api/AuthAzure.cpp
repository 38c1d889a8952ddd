#include "http/api/AuthAzure.h"

#include "core/MethodFrame.h"

namespace quarvel {

void ClsAuthAzureSAS::get_AccessKey(XString& out) const {
    out.setSecure(true);
    m_settings.read([&](auto& all) { out.setFromUtf8(all.accessKey); });
}

void ClsAuthAzureSAS::put_AccessKey(const XString& key) {
    m_settings.change([&](auto& all) { all.accessKey.setString(key); });
}

void ClsAuthAzureSAS::get_StringToSign(XString& out) const {
    m_settings.read([&](auto& all) { out.setFromUtf8(all.stringToSign); });
}

void ClsAuthAzureSAS::put_StringToSign(const XString& names) {
    m_settings.change([&](auto& all) { all.stringToSign.setString(names); });
}

void ClsAuthAzureSAS::Clear() {
    MethodFrame frame(*this, "Clear");
    m_settings.change([](auto& all) { all.params.clear(); });
}

bool ClsAuthAzureSAS::GenerateToken(XString& out) {
    MethodFrame frame(*this, "GenerateToken");
    StringBuffer token;
    return frame.finish(generateSasToken(settings(), token, frame.log()) && out.setFromUtf8(token));
}

bool ClsAuthAzureSAS::SetNonTokenParam(const XString& name, const XString& value) {
    MethodFrame frame(*this, "SetNonTokenParam");
    return m_settings.change([&](auto& all) { return all.param(name).value.setString(value); });
}

bool ClsAuthAzureSAS::SetTokenParam(const XString& name, const XString& tokenName, const XString& value) {
    MethodFrame frame(*this, "SetTokenParam");
    return m_settings.change([&](auto& all) {
        AzureSasSettings::Param& param = all.param(name);
        param.inToken = true;
        return param.tokenName.setString(tokenName) && param.value.setString(value);
    });
}

}  // namespace quarvel
