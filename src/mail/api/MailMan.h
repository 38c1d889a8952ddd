#pragma once

#include "mail/pop3/PopSession.h"
#include "mail/smtp/SmtpSession.h"
#include "net/transport/Turn.h"
#include "net/transport/api/ConnectionBase.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsEmail;
class ClsEmailBundle;
class ClsSecureString;
class ClsStringArray;
class ClsStringBuilder;
class ClsPrivateKey;
class ClsSocket;
class ClsSsh;
class ClsSshKey;
class ClsXmlCertVault;
class Email2;
class MimeSealing;
class PeerCall;
class PopCall;
class SmtpCall;
struct MxRecord;

// Sends mails by SMTP and fetches them by POP3. Each of the two has a session that stays between calls; one call at a
// time uses it, the other session meanwhile too. MailManCall.h has the frames of such calls.
//
// The members are in sources by theme: MailMan.cpp has the settings, MailManSessions.cpp what the SMTP session does
// beside sending, MailManSending.cpp sends, MailManLists.cpp does so to many, MailManQueue.cpp leaves it to a service.
// MailManMailbox.cpp has the POP3 session, MailManFetching.cpp fetches and deletes mails, MailManLoading.cpp loads them
// from files, and has certificates and tunnels.
class ClsMailMan final : public _clsTls {
public:
    void keepSettings(KeptSettings& kept) const override {
        _clsTls::keepSettings(kept.keep(m_options, m_smtpSettings, m_popSettings));
    }
    static Ref<ClsMailMan> createNewCls() { return makeRef<ClsMailMan>(); }

    size_t getHeapSize() const override;

    // Of both sessions
    bool get_AutoFix() const { return option(&Options::autoFix); }
    void put_AutoFix(bool fix) { setOption(&Options::autoFix, fix); }
    void get_OAuth2AccessToken(XString& out) const { getSecret(&SmtpSettings::accessToken, out); }
    void put_OAuth2AccessToken(const XBurnAfterUsing& token);
    int get_ReadTimeout() const { return int(smtp(&SmtpSettings::idleTimeoutMs) / 1000); }  // in seconds
    void put_ReadTimeout(int seconds);
    void put_SoRcvBuf(int size) override;
    void put_SoSndBuf(int size) override;
    bool SetPassword(const XString& protocol, ClsSecureString& password);

    // The SMTP server, and the session with it
    bool get_AutoSmtpRset() const { return smtp(&SmtpSettings::autoRset); }
    void put_AutoSmtpRset(bool reset) { setSmtp(&SmtpSettings::autoRset, reset); }
    void get_HeloHostname(XString& out) const { getSmtp(&SmtpSettings::heloHostname, out); }
    void put_HeloHostname(const XString& name) { setSmtp(&SmtpSettings::heloHostname, name); }
    bool get_IsSmtpConnected() const { return m_smtp.isConnected(); }
    int get_LastSmtpStatus() const;
    void get_LastSmtpStatusMsg(XString& out) const { getState(&SmtpConnImpl::State::lastStatusMsg, out); }
    void get_SmtpAuthMethod(XString& out) const { getSmtp(&SmtpSettings::authMethod, out); }
    void put_SmtpAuthMethod(const XString& method);
    void get_SmtpFailReason(XString& out) const { getState(&SmtpConnImpl::State::failReason, out); }
    void get_SmtpHost(XString& out) const { getSmtp(&SmtpSettings::host, out); }
    void put_SmtpHost(const XString& host);
    void get_SmtpLoginDomain(XString& out) const { getSmtp(&SmtpSettings::loginDomain, out); }
    void put_SmtpLoginDomain(const XString& domain) { setSmtp(&SmtpSettings::loginDomain, domain); }
    void get_SmtpPassword(XString& out) const { getSecret(&SmtpSettings::password, out); }
    void put_SmtpPassword(const XBurnAfterUsing& password);
    bool get_SmtpPipelining() const { return smtp(&SmtpSettings::pipelining); }
    void put_SmtpPipelining(bool allow) { setSmtp(&SmtpSettings::pipelining, allow); }
    int get_SmtpPort() const { return smtp(&SmtpSettings::port); }
    void put_SmtpPort(int port);
    void get_SmtpSessionLog(XString& out) const;
    bool get_SmtpSsl() const { return smtp(&SmtpSettings::ssl); }
    void put_SmtpSsl(bool tls) {
        m_smtpSettings.change([=](auto& all) { all.ssl = all.own.ssl = tls; });
    }
    bool get_SmtpSslServerCertVerified() const { return m_smtp.connection().isServerCertVerified(); }
    void get_SmtpUsername(XString& out) const { getSmtp(&SmtpSettings::username, out); }
    void put_SmtpUsername(const XString& name) { setSmtp(&SmtpSettings::username, name); }
    bool get_StartTLS() const { return smtp(&SmtpSettings::startTls); }
    void put_StartTLS(bool start) {
        m_smtpSettings.change([=](auto& all) { all.startTls = all.own.startTls = start; });
    }
    bool get_StartTLSifPossible() const { return smtp(&SmtpSettings::startTlsIfPossible); }
    void put_StartTLSifPossible(bool start) { setSmtp(&SmtpSettings::startTlsIfPossible, start); }

    void ClearSmtpSessionLog() { m_smtp.sessionLog.clear(); }
    bool CloseSmtpConnection(ProgressEvent* progress);
    Ref<ClsCert> GetSmtpSslServerCert();
    bool IsSmtpDsnCapable(ProgressEvent* progress);
    bool MxLookup(const XString& address, XString& out);
    Ref<ClsStringArray> MxLookupAll(const XString& address);
    bool OpenSmtpConnection(ProgressEvent* progress);
    bool SmtpAuthenticate(ProgressEvent* progress);
    bool SmtpConnect(ProgressEvent* progress);
    bool SmtpNoop(ProgressEvent* progress);
    bool SmtpReset(ProgressEvent* progress);
    bool SmtpSendRawCommand(const XString& command, const XString& charset, bool base64, XString& out,
                            ProgressEvent* progress);
    bool VerifySmtpConnection(ProgressEvent* progress);
    bool VerifySmtpLogin(ProgressEvent* progress);

    // Sending
    bool get_AllOrNone() const { return smtp(&SmtpSettings::allOrNone); }
    void put_AllOrNone(bool all) { setSmtp(&SmtpSettings::allOrNone, all); }
    bool get_AutoGenMessageId() const { return option(&Options::autoGenMessageId); }
    void put_AutoGenMessageId(bool generate) { setOption(&Options::autoGenMessageId, generate); }
    void get_DsnEnvid(XString& out) const { getSmtp(&SmtpSettings::dsnEnvid, out); }
    void put_DsnEnvid(const XString& id) { setSmtp(&SmtpSettings::dsnEnvid, id); }
    void get_DsnNotify(XString& out) const { getSmtp(&SmtpSettings::dsnNotify, out); }
    void put_DsnNotify(const XString& when) { setSmtp(&SmtpSettings::dsnNotify, when); }
    void get_DsnRet(XString& out) const { getSmtp(&SmtpSettings::dsnRet, out); }
    void put_DsnRet(const XString& what) { setSmtp(&SmtpSettings::dsnRet, what); }
    bool get_EmbedCertChain() const { return option(&Options::embedCertChain); }
    void put_EmbedCertChain(bool embed) { setOption(&Options::embedCertChain, embed); }
    bool get_IncludeRootCert() const { return option(&Options::includeRootCert); }
    void put_IncludeRootCert(bool include) { setOption(&Options::includeRootCert, include); }
    void get_LogMailSentFilename(XString& out) const { getSmtp(&SmtpSettings::sentMailLog, out); }
    void put_LogMailSentFilename(const XString& path) { setSmtp(&SmtpSettings::sentMailLog, path); }
    bool get_OpaqueSigning() const { return option(&Options::opaqueSigning); }
    void put_OpaqueSigning(bool opaque) { setOption(&Options::opaqueSigning, opaque); }
    void get_P7mEncryptAttachFilename(XString& out) const { getOption(&Options::p7mEncryptFilename, out); }
    void put_P7mEncryptAttachFilename(const XString& name) { setOption(&Options::p7mEncryptFilename, name); }
    void get_P7mSigAttachFilename(XString& out) const { getOption(&Options::p7mSigFilename, out); }
    void put_P7mSigAttachFilename(const XString& name) { setOption(&Options::p7mSigFilename, name); }
    void get_P7sSigAttachFilename(XString& out) const { getOption(&Options::p7sSigFilename, out); }
    void put_P7sSigAttachFilename(const XString& name) { setOption(&Options::p7sSigFilename, name); }
    int get_SendBufferSize() const { return smtp(&SmtpSettings::sendBufferSize); }
    void put_SendBufferSize(int size);
    bool get_SendIndividual() const { return option(&Options::sendIndividual); }
    void put_SendIndividual(bool individual) { setOption(&Options::sendIndividual, individual); }

    void ClearBadEmailAddresses();
    Ref<ClsStringArray> GetBadEmailAddrs();
    Ref<ClsStringArray> GetSentToEmailAddrs();
    bool QuickSend(const XString& from, const XString& to, const XString& subject, const XString& body,
                   const XString& smtpServer, ProgressEvent* progress);
    bool RenderToMime(ClsEmail& email, XString& out);
    bool RenderToMimeBd(ClsEmail& email, ClsBinData& out);
    bool RenderToMimeBytes(ClsEmail& email, DataBuffer& out);
    bool RenderToMimeSb(ClsEmail& email, ClsStringBuilder& out);
    bool SendBundle(ClsEmailBundle& bundle, ProgressEvent* progress);
    bool SendEmail(ClsEmail& email, ProgressEvent* progress);
    bool SendMime(const XString& from, const XString& recipients, const XString& mime, ProgressEvent* progress);
    bool SendMimeBd(const XString& from, const XString& recipients, ClsBinData& mime, ProgressEvent* progress);
    bool SendMimeBytes(const XString& from, const XString& recipients, const DataBuffer& mime, ProgressEvent* progress);
    // JavaScript names a file instead (Email's FileDistList).
    bool SendToDistributionList(ClsEmail& email, ClsStringArray& list, ProgressEvent* progress);
    bool SendMimeToList(const XString& from, const XString& listPath, const XString& mime, ProgressEvent* progress);
    bool VerifyRecips(ClsEmail& email, ClsStringArray& badAddresses, ProgressEvent* progress);

    // The POP3 server
    void get_LogMailReceivedFilename(XString& out) const { getPop(&PopSettings::receivedLog, out); }
    void put_LogMailReceivedFilename(const XString& path) { setPop(&PopSettings::receivedLog, path); }
    void get_MailHost(XString& out) const { getPop(&PopSettings::host, out); }
    void put_MailHost(const XString& host);
    int get_MailPort() const { return pop(&PopSettings::port); }
    void put_MailPort(int port);
    bool get_Pop3SPA() const { return pop(&PopSettings::spa); }
    void put_Pop3SPA(bool use) { setPop(&PopSettings::spa, use); }
    bool get_Pop3Stls() const { return pop(&PopSettings::stls); }
    void put_Pop3Stls(bool start) {
        m_popSettings.change([=](auto& all) { all.stls = all.own.stls = start; });
    }
    void get_PopPassword(XString& out) const;
    void put_PopPassword(const XBurnAfterUsing& password);
    void get_PopPasswordBase64(XString& out) const;
    void put_PopPasswordBase64(const XBurnAfterUsing& password);
    bool get_PopSsl() const { return pop(&PopSettings::ssl); }
    void put_PopSsl(bool tls) {
        m_popSettings.change([=](auto& all) { all.ssl = all.own.ssl = tls; });
    }
    void get_PopUsername(XString& out) const { getPop(&PopSettings::username, out); }
    void put_PopUsername(const XString& name);
    bool get_UseApop() const { return pop(&PopSettings::useApop); }
    void put_UseApop(bool use) { setPop(&PopSettings::useApop, use); }

    // The session with it
    bool get_IsPop3Connected() const { return m_pop.isConnected(); }
    int get_Pop3SessionId() const { return m_pop.getSessionId(); }
    void get_Pop3SessionLog(XString& out) const;
    bool get_Pop3SslServerCertVerified() const { return m_pop.connection().isServerCertVerified(); }

    void ClearPop3SessionLog() { m_pop.sessionLog.clear(); }
    Ref<ClsCert> GetPop3SslServerCert();
    bool Pop3Authenticate(ProgressEvent* progress);
    bool Pop3BeginSession(ProgressEvent* progress);
    bool Pop3Connect(ProgressEvent* progress);
    bool Pop3EndSession(ProgressEvent* progress);
    bool Pop3EndSessionNoQuit(ProgressEvent* progress);
    bool Pop3Noop(ProgressEvent* progress);
    bool Pop3Reset(ProgressEvent* progress);
    bool Pop3SendRawCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* progress);
    bool VerifyPopConnection(ProgressEvent* progress);
    bool VerifyPopLogin(ProgressEvent* progress);

    // Its mailbox
    int CheckMail(ProgressEvent* progress);
    int GetMailboxCount(ProgressEvent* progress);
    bool GetMailboxInfoXml(XString& out, ProgressEvent* progress);
    uint32_t GetMailboxSize(ProgressEvent* progress);
    int GetSizeByUidl(const XString& uidl, ProgressEvent* progress);
    Ref<ClsStringArray> GetUidls(ProgressEvent* progress);

    Ref<ClsEmail> FetchByMsgnum(int number, ProgressEvent* progress);
    Ref<ClsEmail> FetchEmail(const XString& uidl, ProgressEvent* progress);
    bool FetchMime(const XString& uidl, DataBuffer& out, ProgressEvent* progress);
    bool FetchMimeBd(const XString& uidl, ClsBinData& out, ProgressEvent* progress);
    bool FetchMimeByMsgnum(int number, DataBuffer& out, ProgressEvent* progress);
    Ref<ClsEmail> FetchSingleHeader(int bodyLines, int number, ProgressEvent* progress);
    Ref<ClsEmail> FetchSingleHeaderByUidl(int bodyLines, const XString& uidl, ProgressEvent* progress);
    Ref<ClsEmail> GetFullEmail(ClsEmail& email, ProgressEvent* progress);

    // Many mails. When not all can be had, there are those that could, and LastMethodSuccess is false.
    Ref<ClsEmailBundle> CopyMail(ProgressEvent* progress);
    Ref<ClsEmailBundle> FetchMultiple(ClsStringArray& uidls, ProgressEvent* progress);
    Ref<ClsEmailBundle> FetchMultipleHeaders(ClsStringArray& uidls, int bodyLines, ProgressEvent* progress);
    Ref<ClsStringArray> FetchMultipleMime(ClsStringArray& uidls, ProgressEvent* progress);
    Ref<ClsEmailBundle> GetAllHeaders(int bodyLines, ProgressEvent* progress);
    Ref<ClsEmailBundle> GetHeaders(int bodyLines, int first, int last, ProgressEvent* progress);
    Ref<ClsEmailBundle> TransferMail(ProgressEvent* progress);
    Ref<ClsStringArray> TransferMultipleMime(ClsStringArray& uidls, ProgressEvent* progress);

    bool DeleteBundle(ClsEmailBundle& bundle, ProgressEvent* progress);
    bool DeleteByMsgnum(int number, ProgressEvent* progress);
    bool DeleteByUidl(const XString& uidl, ProgressEvent* progress);
    bool DeleteEmail(ClsEmail& email, ProgressEvent* progress);
    bool DeleteMultiple(ClsStringArray& uidls, ProgressEvent* progress);

    // Fetching and loading
    bool get_AutoUnwrapSecurity() const { return option(&Options::autoUnwrapSecurity); }
    void put_AutoUnwrapSecurity(bool unwrap) { setOption(&Options::autoUnwrapSecurity, unwrap); }
    void get_Filter(XString& out) const { getOption(&Options::filter, out); }
    void put_Filter(const XString& expression) { setOption(&Options::filter, expression); }
    bool get_ImmediateDelete() const { return option(&Options::immediateDelete); }
    void put_ImmediateDelete(bool immediate) { setOption(&Options::immediateDelete, immediate); }
    int get_MaxCount() const { return option(&Options::maxCount); }
    void put_MaxCount(int count) { setOption(&Options::maxCount, count); }
    bool get_ResetDateOnLoad() const { return option(&Options::resetDateOnLoad); }
    void put_ResetDateOnLoad(bool reset) { setOption(&Options::resetDateOnLoad, reset); }
    int get_SizeLimit() const { return option(&Options::sizeLimit); }
    void put_SizeLimit(int bytes) { setOption(&Options::sizeLimit, bytes); }

    Ref<ClsEmail> LoadEml(const XString& path);
    Ref<ClsEmailBundle> LoadMbx(const XString& path);
    Ref<ClsEmail> LoadMime(const XString& mime);
    Ref<ClsEmail> LoadXmlEmail(const XString& path);
    Ref<ClsEmail> LoadXmlEmailString(const XString& xml);
    Ref<ClsEmailBundle> LoadXmlFile(const XString& path);
    Ref<ClsEmailBundle> LoadXmlString(const XString& xml);

    // Keys that open mails, and sign them
    bool AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password);
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key);
    bool UseCertVault(ClsXmlCertVault& vault);

    // Both sessions through an SSH server
    bool SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* progress);
    bool SshAuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress);
    bool SshCloseTunnel(ProgressEvent* progress);
    bool SshOpenTunnel(const XString& host, int port, ProgressEvent* progress);
    bool UseSsh(ClsSsh& ssh);
    bool UseSshTunnel(ClsSocket& tunnel);

private:
    friend class PopCall;
    friend class SmtpCall;

    // What belongs to neither session
    struct Options {
        bool autoFix = true;
        bool autoGenMessageId = true, sendIndividual = true;
        bool opaqueSigning = false, embedCertChain = true, includeRootCert = true;
        XString p7mEncryptFilename = "smime.p7m", p7mSigFilename = "smime.p7m", p7sSigFilename = "smime.p7s";
        bool autoUnwrapSecurity = true, resetDateOnLoad = false, immediateDelete = true;
        int maxCount = 0, sizeLimit = 0;  // 0: no limit
        XString filter;
    };
    // Whom the server refused, and to whom the last mails went
    struct Addresses {
        ExtPtrArraySb bad, sentTo;
    };

    template <class Settings, class T>
    static T read(const Guarded<Settings>& settings, T Settings::*field) {
        return settings.read([&](auto& all) { return all.*field; });
    }
    template <class Settings, class T>
    static void read(const Guarded<Settings>& settings, T Settings::*field, XString& out) {
        settings.read([&](auto& all) { out.setFromUtf8(all.*field); });
    }
    template <class Settings, class T, class Value>
    static void write(Guarded<Settings>& settings, T Settings::*field, const Value& value) {
        settings.change([&](auto& all) { all.*field = T(value); });
    }
    // Another host or port begins with the TLS that the program has chosen, not with what the last one needed.
    template <class Settings>
    static void setHost(Guarded<Settings>& settings, TextView host) {
        settings.change([&](auto& all) {
            if (!all.host.equalsNoCase(host)) all.forgetServer();
            all.host.setString(host);
        });
    }
    template <class Settings>
    static void setPort(Guarded<Settings>& settings, int port) {
        settings.change([=](auto& all) {
            if (port && port != all.port) all.forgetServer();
            if (port) all.port = port;
        });
    }
    template <class T>
    T option(T Options::*field) const {
        return read(m_options, field);
    }
    void getOption(XString Options::*field, XString& out) const { read(m_options, field, out); }
    template <class T, class Value>
    void setOption(T Options::*field, const Value& value) {
        write(m_options, field, value);
    }
    template <class T>
    T smtp(T SmtpSettings::*field) const {
        return read(m_smtpSettings, field);
    }
    template <class T>
    void getSmtp(T SmtpSettings::*field, XString& out) const {
        read(m_smtpSettings, field, out);
    }
    void getSecret(KeptPassword SmtpSettings::*field, XString& out) const {
        m_smtpSettings.read([&](auto& all) { (all.*field).get(out); });
    }
    template <class T, class Value>
    void setSmtp(T SmtpSettings::*field, const Value& value) {
        write(m_smtpSettings, field, value);
    }
    void getState(StringBuffer SmtpConnImpl::State::*field, XString& out) const { read(m_smtp.state, field, out); }
    template <class T>
    T pop(T PopSettings::*field) const {
        return read(m_popSettings, field);
    }
    template <class T>
    void getPop(T PopSettings::*field, XString& out) const {
        read(m_popSettings, field, out);
    }
    template <class T, class Value>
    void setPop(T PopSettings::*field, const Value& value) {
        write(m_popSettings, field, value);
    }

    // A mail as it goes out: the program's own stays as it is, save for a new Message-ID.
    using Mail = std::unique_ptr<Email2>;
    Mail copyToSend(ClsEmail& email, LogBase& log);
    Mail sealToSend(Email2& plain, const MimeSealing& how, LogBase& log);
    Mail prepareToSend(ClsEmail& email, LogBase& log);  // both
    bool renderToMime(ClsEmail& email, DataBuffer& out, LogBase& log);
    bool renderToText(ClsEmail& email, XString& out, LogBase& log);

    bool sendMail(SmtpCall& call, Email2& mail, SmtpSend& send);
    bool sendEmailInner(SmtpCall& call, ClsEmail& email, bool isAlone);
    bool sendMimeInner(SmtpCall& call, TextView from, TextView recipients, std::span<const uint8_t> mime);
    bool sendToListFile(SmtpCall& call, ClsEmail& email, const XString& listPath);
    bool sendToDL(SmtpCall& call, ClsEmail& email, const ExtPtrArraySb& list);
    static bool hasOnlyVisible(TextView sender, TextView recipients, LogBase& log);
    static void setSender(TextView text, SmtpSend& send, LogBase& log);
    void publish(SmtpSend& send);
    Ref<ClsStringArray> copyOf(ExtPtrArraySb Addresses::*list) const;

    // Mails that a service sends later
    bool sendQ(SmtpCall& call, ClsEmail& email);
    bool spoolqSend(SmtpCall& call, TextView file);
    static bool isQueued(TextView from, TextView recipients, TextView mime);

    bool verifySmtp(TextView method, bool withLogin, ProgressEvent* progress);
    static bool lookUpMx(const XString& address, std::vector<MxRecord>& out, LogBase& log);

    Ref<ClsCert> getServerCert(TextView method, Socket2& connection);

    int mailboxCount(TextView method, ProgressEvent* progress);
    bool endPopSession(TextView method, bool withQuit, ProgressEvent* progress);
    bool verifyPop(TextView method, bool withLogin, ProgressEvent* progress);

    Ref<ClsEmail> fetchByUidl(PopCall& call, TextView uidl);
    bool fetchMimeByUidl(PopCall& call, TextView uidl, DataBuffer& out);
    bool passesFilter(Email2& mail) const;
    Ref<ClsEmailBundle> fetchAll(TextView method, bool deletes, ProgressEvent* progress);
    Ref<ClsEmailBundle> fetchHeaders(PopCall& call, int bodyLines, std::span<const int> numbers);
    Ref<ClsStringArray> fetchMimes(TextView method, ClsStringArray& uidls, bool deletes, ProgressEvent* progress);
    bool deleteEach(PopCall& call, const std::vector<std::string>& uidls);
    bool endDeleting(PopCall& call);

    Ref<ClsEmailBundle> loadBundle(TextView method, const std::function<bool(ClsEmailBundle&, LogBase&)>& load);
    Ref<ClsEmail> loadXmlEmail(TextView method, const std::function<bool(DataBuffer&, LogBase&)>& read);
    bool useTunnel(TextView method, const std::function<Ref<SshConnection>(LogBase&)>& find);
    bool runTunnel(TextView method, ProgressEvent* progress, const std::function<bool(PeerCall&)>& run);

    Guarded<Options> m_options;
    Guarded<SmtpSettings> m_smtpSettings;
    Guarded<PopSettings> m_popSettings;

    TurnLine m_smtpTurn;  // of the session
    SmtpConnImpl m_smtp;
    Guarded<Addresses> m_addresses;

    TurnLine m_popTurn;
    Pop3 m_pop;
};

}  // namespace quarvel
