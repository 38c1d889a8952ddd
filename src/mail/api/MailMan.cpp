#include "mail/api/MailMan.h"

#include <algorithm>

#include "api/SecureString.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"

namespace quarvel {

namespace {

// What people copy from a browser's address line
StringBuffer bareHost(const XString& text) {
    StringBuffer host(text);
    host.toLowerCase();
    host.replaceFirstOccurrence("http://", "", false);
    host.replaceFirstOccurrence("https://", "", false);
    host.trim();
    return host;
}

}  // namespace

size_t ClsMailMan::getHeapSize() const {
    return getStoreHeapSize() + m_smtp.sessionLog.getSize() + m_pop.sessionLog.getSize();
}

// Of both sessions

void ClsMailMan::put_OAuth2AccessToken(const XBurnAfterUsing& token) {
    m_smtpSettings.change([&](auto& settings) { settings.accessToken.set(token); });
    m_popSettings.change([&](auto& settings) { settings.accessToken.set(token); });
}

void ClsMailMan::put_ReadTimeout(int seconds) {
    const uint32_t ms = uint32_t(std::clamp(seconds, 0, INT32_MAX / 1000)) * 1000;
    setSmtp(&SmtpSettings::idleTimeoutMs, ms);
    setPop(&PopSettings::idleTimeoutMs, ms);
}

void ClsMailMan::put_SoRcvBuf(int size) {
    _clsTls::put_SoRcvBuf(size);
    LogNull quiet;
    if (size <= 0) return;
    for (Socket2* connection : {&m_smtp.connection(), &m_pop.connection()})
        connection->setSoRcvBuf(uint32_t(size), quiet);
}

void ClsMailMan::put_SoSndBuf(int size) {
    _clsTls::put_SoSndBuf(size);
    LogNull quiet;
    if (size <= 0) return;
    for (Socket2* connection : {&m_smtp.connection(), &m_pop.connection()})
        connection->setSoSndBuf(uint32_t(size), quiet);
}

bool ClsMailMan::SetPassword(const XString& protocol, ClsSecureString& password) {
    MethodFrame frame(*this, "SetPassword", MethodFrame::brief);
    XBurnAfterUsing text;
    password.getSecureString(text, frame.log());
    if (protocol.containsSubstringNoCaseUtf8("pop"))
        put_PopPassword(text);
    else
        put_SmtpPassword(text);
    return true;
}

// SMTP

int ClsMailMan::get_LastSmtpStatus() const { return read(m_smtp.state, &SmtpConnImpl::State::lastStatus); }

void ClsMailMan::get_SmtpSessionLog(XString& out) const {
    StringBuffer text;
    m_smtp.sessionLog.get(text);
    out.takeUtf8Sb(text);
}

void ClsMailMan::put_SmtpAuthMethod(const XString& text) {
    StringBuffer method(text);
    method.trim();
    method.toUpperCase();
    if (method.containsChar(' ')) {
        const char* chosen = "";
        for (const char* each : {"NTLM", "PLAIN", "LOGIN"})
            if (method.contains(each)) chosen = each;
        method.setString(chosen);
    }
    setSmtp(&SmtpSettings::authMethod, method);
}

void ClsMailMan::put_SmtpHost(const XString& text) {
    StringBuffer host = bareHost(text);
    host.removeCharOccurrences('/');
    host.trim();
    setHost(m_smtpSettings, host);
}

void ClsMailMan::put_SmtpPassword(const XBurnAfterUsing& password) {
    m_smtpSettings.change([&](auto& settings) { settings.password.set(password); });
}

void ClsMailMan::put_SmtpPort(int port) { setPort(m_smtpSettings, port); }

void ClsMailMan::put_SendBufferSize(int size) {
    setSmtp(&SmtpSettings::sendBufferSize, size < 1 ? 65535 : std::clamp(size, 300, 3'000'000));
}

// POP3

void ClsMailMan::put_MailHost(const XString& host) { setHost(m_popSettings, bareHost(host)); }

void ClsMailMan::put_MailPort(int port) { setPort(m_popSettings, port); }

void ClsMailMan::put_PopUsername(const XString& text) {
    XString name(text);
    name.trim2();
    setPop(&PopSettings::username, name);
}

void ClsMailMan::get_Pop3SessionLog(XString& out) const {
    StringBuffer text;
    m_pop.sessionLog.get(text);
    out.takeUtf8Sb(text);
}

void ClsMailMan::get_PopPassword(XString& out) const {
    m_popSettings.read([&](auto& settings) { settings.password.get(out); });
}

void ClsMailMan::put_PopPassword(const XBurnAfterUsing& password) {
    XBurnAfterUsing text(password);
    text.trim2();
    m_popSettings.change([&](auto& settings) { settings.password.set(text); });
}

void ClsMailMan::get_PopPasswordBase64(XString& out) const {
    XString password;
    get_PopPassword(password);
    out.setSecure(true);
    out.clear();
    out.getUtf8SbRw().appendBase64(password.getUtf8(), password.getSizeUtf8());
}

void ClsMailMan::put_PopPasswordBase64(const XBurnAfterUsing& base64) {
    SecretBytes password;
    LogNull quiet;
    base64.getUtf8Sb().decodeBinary("base64", password, quiet);
    m_popSettings.change([&](auto& settings) { settings.password.set(password.text()); });
}

}  // namespace quarvel
