// What needs no mail server: mails from files and texts, keys and certificates, the way through an SSH server.

#include "mail/api/EmailBundle.h"
#include "mail/api/MailManCall.h"
#include "net/conn/api/Socket.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

namespace quarvel {

// One mail

Ref<ClsEmail> ClsMailMan::LoadEml(const XString& path) {
    MethodFrame frame(*this, "LoadEml");
    const Ref<SystemCerts> keys = getSystemCerts();
    auto email = ClsEmail::createNewCls();
    if (email->loadEml2(path, get_AutoUnwrapSecurity() ? keys.get() : nullptr, frame.log())) return email;
    frame.log().LogError("Failed to load EML file to create email object.");
    frame.log().LogDataX("filename", path);
    return nullptr;
}

Ref<ClsEmail> ClsMailMan::LoadMime(const XString& mime) {
    MethodFrame frame(*this, "LoadMime");
    frame.log().clearLastJsonData();
    LogContextExitor context(frame.log(), "loadMime2");
    const Ref<SystemCerts> keys = getSystemCerts();
    Email2::Mail mail = Email2::createFromMimeText(mime, {.keys = keys.get()}, frame.log());
    if (!mail) return (void)fail(frame.log(), "Failed to create email object from MIME string"), nullptr;
    if (get_ResetDateOnLoad()) mail->setDateNow(frame.log());
    return ClsEmail::wrapEmail2(std::move(mail));
}

Ref<ClsEmail> ClsMailMan::loadXmlEmail(TextView method, const std::function<bool(DataBuffer&, LogBase&)>& read) {
    MethodFrame frame(*this, method);
    DataBuffer xml;
    auto email = ClsEmail::createNewCls();
    const bool success = read(xml, frame.log()) && email->loadEmailXmlText(xml.text(), frame.log());
    if (!success) frame.log().LogError("Failed to load XML email");
    return frame.finish(success) ? email : nullptr;
}
Ref<ClsEmail> ClsMailMan::LoadXmlEmail(const XString& path) {
    return loadXmlEmail("LoadXmlEmail", [&](DataBuffer& xml, LogBase& log) {
        log.LogDataX("path", path);
        return xml.loadFileX(path, log) && xml.convertXmlToUtf8(log);
    });
}
Ref<ClsEmail> ClsMailMan::LoadXmlEmailString(const XString& text) {
    return loadXmlEmail("LoadXmlEmailString", [&](DataBuffer& xml, LogBase&) { return xml.appendStr(text); });
}

// Many

Ref<ClsEmailBundle> ClsMailMan::loadBundle(TextView method,
                                           const std::function<bool(ClsEmailBundle&, LogBase&)>& load) {
    MethodFrame frame(*this, method);
    auto bundle = makeRef<ClsEmailBundle>();
    bundle->setSystemCerts(getSystemCerts());
    return load(*bundle, frame.log()) ? bundle : nullptr;
}

static ClsEmailBundle::Loading loadingOf(const ClsMailMan& mailMan) {
    XString filter;
    mailMan.get_Filter(filter);
    return {.filter = StringBuffer(filter), .resetDates = mailMan.get_ResetDateOnLoad()};
}
Ref<ClsEmailBundle> ClsMailMan::LoadXmlFile(const XString& path) {
    return loadBundle("LoadXmlFile",
                      [&](auto& bundle, auto& log) { return bundle.loadXmlFile(path, loadingOf(*this), log); });
}
Ref<ClsEmailBundle> ClsMailMan::LoadXmlString(const XString& xml) {
    return loadBundle("LoadXmlString",
                      [&](auto& bundle, auto& log) { return bundle.loadXmlSb(xml, loadingOf(*this), log); });
}

// Each mail stands behind a line that begins with "From ", and such a line in a mail begins another one.
Ref<ClsEmailBundle> ClsMailMan::LoadMbx(const XString& path) {
    MethodFrame frame(*this, "LoadMbx");
    LogBase& log = frame.log();
    log.LogDataX("mbxFilename", path);
    XString filter;
    get_Filter(filter);
    if (!filter.isEmpty()) log.LogDataX("filter", filter);
    DataBuffer file;
    if (!file.loadFileX(path, log)) return (void)frame.finish(false), nullptr;
    file.replaceChar(0, '\n');
    StringBuffer text;
    text.takeDataBuffer(file);
    text.crlfToLf();
    text.replaceAllOccurrences("\n", "\r\n");

    const Ref<SystemCerts> keys = getSystemCerts();
    auto bundle = makeRef<ClsEmailBundle>();
    constexpr std::string_view lineEnd = "\r\n", border = "\r\nFrom ";
    for (std::string_view rest = text.view(); !rest.empty();) {
        const size_t end = rest.find(border);
        std::string_view mime = rest.substr(0, end == rest.npos ? end : end + lineEnd.size());
        rest.remove_prefix(mime.size());
        const size_t firstLine = mime.find(lineEnd);
        if (firstLine == mime.npos) continue;
        mime.remove_prefix(firstLine + lineEnd.size());
        DataBuffer bytes;
        bytes.borrowData(mime.data(), mime.size());
        Email2::Mail mail = Email2::createFromMimeDb(bytes, {.keys = keys.get(), .isForeign = true}, log);
        if (!mail || !passesFilter(*mail)) continue;
        if (get_ResetDateOnLoad()) mail->setDateNow(log);
        mail->prepareTransferEncodings(log);
        bundle->injectEmail(ClsEmail::wrapEmail2(std::move(mail)));
    }
    frame.finish(true);
    return bundle;
}

// Keys and certificates

bool ClsMailMan::AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceData");
    return frame.finish(addPfxSourceData(pfx, password, frame.log()));
}

bool ClsMailMan::AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceFile");
    frame.log().LogDataX("path", path);
    return frame.finish(addPfxSourceFile(path, password, frame.log()));
}

bool ClsMailMan::SetDecryptCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetDecryptCert");
    mergeSysCerts(cert, frame.log());
    return frame.finish(getSystemCerts()->addCertificate(cert.getCertPtr(), frame.log()));
}

bool ClsMailMan::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetDecryptCert2");
    const bool matches = cert.setPrivateKey(key, frame.log());
    mergeSysCerts(cert, frame.log());
    return frame.finish(matches && getSystemCerts()->addCertificate(cert.getCertPtr(), frame.log()));
}

bool ClsMailMan::UseCertVault(ClsXmlCertVault& vault) {
    CritSecPairExitor lock(*this, vault);
    MethodFrame frame(*this, "UseCertVault");
    return frame.finish(useCertVault(vault, frame.log()));
}

// Through an SSH server. Both sessions have the same tunnel, and wait for each other's calls here.

bool ClsMailMan::runTunnel(TextView method, ProgressEvent* progress, const std::function<bool(PeerCall&)>& run) {
    PeerCall call(*this, method, progress);
    if (!call.takeTurn(m_smtpTurn)) return call.finish(false);
    const Turn pop(m_popTurn, 0, call.io, call.log());
    return call.finish(pop && run(call));
}

bool ClsMailMan::useTunnel(TextView method, const std::function<Ref<SshConnection>(LogBase&)>& find) {
    return runTunnel(method, nullptr, [&](PeerCall& call) {
        const Ref<SshConnection> tunnel = find(call.log());
        if (!tunnel) return false;
        m_smtp.connection().setSshTunnel(tunnel);
        m_pop.connection().setSshTunnel(tunnel);
        return true;
    });
}

bool ClsMailMan::UseSsh(ClsSsh& ssh) {
    return useTunnel("UseSsh", [&](LogBase& log) {
        Ref<SshConnection> tunnel = ssh.getSshTransport();
        ssh.put_StderrToStdout(false);
        if (!tunnel) log.LogError("No SSH transport exists (the SSH object was not connected to an SSH server).");
        return tunnel;
    });
}

bool ClsMailMan::UseSshTunnel(ClsSocket& socket) {
    return useTunnel("UseSshChannel", [&](LogBase& log) {
        Ref<SshConnection> tunnel = socket.getSshTransport();
        if (!tunnel) log.LogError("No SSH tunnel established in the passed-in socket.");
        return tunnel;
    });
}

bool ClsMailMan::SshOpenTunnel(const XString& host, int port, ProgressEvent* progress) {
    return runTunnel("SshOpenTunnel", progress, [&](PeerCall& call) {
        if (!m_smtp.connection().sshTunnel(host, port, settings(), call.io, call.log())) return false;
        m_pop.connection().setSshTunnel(m_smtp.connection().getSshTunnel());
        return true;
    });
}

bool ClsMailMan::SshAuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress) {
    return runTunnel("SshAuthenticatePw", progress, [&](PeerCall& call) {
        return m_smtp.connection().sshAuthenticatePw(login, password, call.io, call.log());
    });
}

bool ClsMailMan::SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* progress) {
    return runTunnel("SshAuthenticatePk", progress, [&](PeerCall& call) {
        _qvPublicKey held;
        return key.copyKeyTo(held, call.log()) &&
               m_smtp.connection().sshAuthenticatePk(login, held, call.io, call.log());
    });
}

bool ClsMailMan::SshCloseTunnel(ProgressEvent* progress) {
    if (!m_smtp.connection().hasTunnel() && !m_pop.connection().hasTunnel())
        return PeerCall(*this, "SshCloseTunnel", progress).finish(true);
    const TurnLine::Closing smtp(m_smtpTurn), pop(m_popTurn);
    return runTunnel("SshCloseTunnel", progress, [&](PeerCall& call) {
        m_smtp.connection().sshCloseTunnel(call.io, call.log());
        m_pop.connection().sshCloseTunnel(call.io, call.log());
        return true;
    });
}

}  // namespace quarvel
