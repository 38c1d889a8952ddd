#include "pki/api/XmlCertVault.h"

#include "core/MethodFrame.h"
#include "io/FileSys.h"
#include "pki/api/Pfx.h"

namespace quarvel {

bool SystemCertsHolder::useCertVault(ClsXmlCertVault& vault, LogBase& log) {
    return getSystemCerts()->addCertVault(vault.getCertMgr(), log);
}

void ClsXmlCertVault::get_MasterPassword(XString& out) const {
    out.setSecure(true);
    m_masterPassword.read([&](const XString& password) { out.copyFromX(password); });
}

void ClsXmlCertVault::put_MasterPassword(const XBurnAfterUsing& password) {
    m_masterPassword.change([&](XString& held) { held.copyFromX(password); });
}

bool ClsXmlCertVault::AddPemFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPemFile");
    return frame.finish(m_vault->importPemFile(path, password, nullptr, frame.log()));
}

bool ClsXmlCertVault::AddPfx(ClsPfx& pfx) {
    MethodFrame frame(*this, "AddPfx");
    const auto certificates = pfx.certificates();
    if (certificates.empty()) return frame.finish(fail(frame.log(), "There is no certificate."));
    for (const auto& certificate : certificates) m_vault->addCertificate(certificate, frame.log());
    return frame.finish(true);
}

bool ClsXmlCertVault::LoadXmlFile(const XString& path) {
    MethodFrame frame(*this, "LoadXmlFile");
    const bool success = m_vault->loadXml(path, m_masterPassword.snapshot(), frame.log());
    m_unreadPath = success ? XString() : path;
    return frame.finish(success);
}

bool ClsXmlCertVault::SaveXmlFile(const XString& path) {
    MethodFrame frame(*this, "SaveXmlFile");
    if (!m_unreadPath.isEmpty() && path.equalsX(m_unreadPath) && FileSys::fileExists(path, nullptr, frame.log()))
        return frame.finish(fail(frame.log(), "The vault in this file could not be read, so it is not replaced."));
    return frame.finish(m_vault->saveXml(path, m_masterPassword.snapshot(), frame.log()));
}

}  // namespace quarvel
