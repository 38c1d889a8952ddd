#pragma once

#include "mail/imap/ImapMessages.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsEmail;
class ClsEmailBundle;
class ClsJsonObject;
class ClsMailboxes;
class ClsMessageSet;
class ClsPrivateKey;
class ClsSecureString;
class ClsSocket;
class ClsSsh;
class ClsSshKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;

// Mailboxes and messages on an IMAP server.
//
// The members take turns at the one connection, and nothing else waits: settings and what is known of the session
// answer meanwhile. Who calls something during IdleCheck ends that.
class ClsImap final : public _clsTls {
public:
    void keepSettings(KeptSettings& kept) const override { _clsTls::keepSettings(kept.keep(m_session.settings)); }
    ClsImap() {
        m_session.setIsAwaited([this] { return m_turn.isAwaited(); });
    }

    bool get_AppendSeen() const { return setting(&ImapSettings::appendSeen); }
    void put_AppendSeen(bool seen) { set(&ImapSettings::appendSeen, seen); }
    uint32_t get_AppendUid() const { return known(&ImapState::appendUid); }
    void get_AuthMethod(XString& out) const { out = setting(&ImapSettings::authMethod); }
    void put_AuthMethod(const XString& method) { set(&ImapSettings::authMethod, method); }
    void get_AuthzId(XString& out) const { out = setting(&ImapSettings::authzId); }
    void put_AuthzId(const XString& id) { set(&ImapSettings::authzId, id); }
    bool get_AutoDownloadAttachments() const { return setting(&ImapSettings::autoDownloadAttachments); }
    void put_AutoDownloadAttachments(bool download) { set(&ImapSettings::autoDownloadAttachments, download); }
    bool get_AutoFix() const { return setting(&ImapSettings::autoFix); }
    void put_AutoFix(bool fix) { set(&ImapSettings::autoFix, fix); }
    void get_ConnectedToHost(XString& out) const { getKnown(&ImapState::connectedToHost, out); }
    void get_Domain(XString& out) const { out = setting(&ImapSettings::domain); }
    void put_Domain(const XString& domain) { set(&ImapSettings::domain, domain); }
    void get_HighestModSeq(XString& out) const { getKnown(&ImapState::highestModSeq, out); }
    bool get_KeepSessionLog() const { return setting(&ImapSettings::keepSessionLog); }
    void put_KeepSessionLog(bool keep) { set(&ImapSettings::keepSessionLog, keep); }
    void get_LastAppendedMime(XString& out) const;
    void get_LastCommand(XString& out) const { getKnown(&ImapState::lastCommand, out); }
    void get_LastIntermediateResponse(XString& out) const { getKnown(&ImapState::lastIntermediateResponse, out); }
    void get_LastResponse(XString& out) const { getKnown(&ImapState::lastResponse, out); }
    void get_LastResponseCode(XString& out) const { getKnown(&ImapState::lastResponseCode, out); }
    void get_LoggedInUser(XString& out) const { getKnown(&ImapState::loggedInUser, out); }
    uint32_t get_NumMessages() const { return known(&ImapState::numMessages); }
    // On in a mailbox that is open for reading alone
    bool get_PeekMode() const { return setting(&ImapSettings::peekMode); }
    void put_PeekMode(bool peek) { set(&ImapSettings::peekMode, peek || known(&ImapState::isReadOnly)); }
    int get_Port() const { return setting(&ImapSettings::port); }
    void put_Port(int port) {
        if (port) m_session.settings.change([=](auto& all) { all.port = all.own.port = port; });
    }
    int get_ReadTimeout() const { return int(setting(&ImapSettings::readTimeoutMs) / 1000); }
    void put_ReadTimeout(int seconds);
    void get_SearchCharset(XString& out) const { out.setFromUtf8(setting(&ImapSettings::searchCharset)); }
    void put_SearchCharset(const XString& charset);
    void get_SelectedMailbox(XString& out) const { getKnown(&ImapState::selectedMailbox, out); }
    int get_SendBufferSize() const { return m_sendBufferSize; }
    void put_SendBufferSize(int size) { m_sendBufferSize = size <= 0 ? 65535 : std::clamp(size, 300, 3000000); }
    void get_SeparatorChar(XString& out) const;
    void put_SeparatorChar(const XString& separator);
    void get_SessionLog(XString& out) const;
    bool get_Ssl() const { return setting(&ImapSettings::ssl); }
    void put_Ssl(bool ssl) {
        m_session.settings.change([=](auto& all) { all.ssl = all.own.ssl = ssl; });
    }
    bool get_SslServerCertVerified() const;
    bool get_StartTls() const { return setting(&ImapSettings::startTls); }
    void put_StartTls(bool startTls) {
        m_session.settings.change([=](auto& all) { all.startTls = all.own.startTls = startTls; });
    }
    uint32_t get_UidNext() const { return known(&ImapState::uidNext); }
    uint32_t get_UidValidity() const { return known(&ImapState::uidValidity); }
    // An open connection takes these at once.
    void put_SoRcvBuf(int size) override;
    void put_SoSndBuf(int size) override;

    // The session
    bool Connect(const XString& hostname, ProgressEvent* progress);
    bool Disconnect(ProgressEvent* progress);
    bool Login(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress);
    bool LoginSecure(ClsSecureString& login, ClsSecureString& password, ProgressEvent* progress);
    bool Logout(ProgressEvent* progress);
    bool IsConnected() const { return m_session.isConnected(); }
    bool CheckConnection();
    bool IsLoggedIn() const { return m_session.isLoggedIn(); }
    bool Noop(ProgressEvent* progress);
    bool Capability(XString& out, ProgressEvent* progress);
    bool HasCapability(const XString& name, const XString& capabilityResponse);
    bool SendRawCommand(const XString& command, XString& out, ProgressEvent* progress);
    bool SendRawCommandB(const XString& command, DataBuffer& out, ProgressEvent* progress);
    bool SendRawCommandC(const DataBuffer& command, DataBuffer& out, ProgressEvent* progress);
    void ClearSessionLog() { m_session.clearSessionLog(); }

    // Certificates, and connections through an SSH server
    bool AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password);
    bool AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password);
    Ref<ClsCert> GetSslServerCert();
    bool UseCertVault(ClsXmlCertVault& vault);
    bool UseSsh(ClsSsh& ssh);
    bool UseSshTunnel(ClsSocket& tunnel);
    bool SshOpenTunnel(const XString& hostname, int port, ProgressEvent* progress);
    bool SshAuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress);
    bool SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* progress);
    bool SshCloseTunnel(ProgressEvent* progress);

    // Mailboxes
    bool SelectMailbox(const XString& name, ProgressEvent* progress);
    bool ExamineMailbox(const XString& name, ProgressEvent* progress);
    bool CloseMailbox(const XString& name, ProgressEvent* progress);
    bool CreateMailbox(const XString& name, ProgressEvent* progress);
    bool DeleteMailbox(const XString& name, ProgressEvent* progress);
    bool RenameMailbox(const XString& from, const XString& to, ProgressEvent* progress);
    bool Subscribe(const XString& name, ProgressEvent* progress);
    bool Unsubscribe(const XString& name, ProgressEvent* progress);
    Ref<ClsMailboxes> ListMailboxes(const XString& reference, const XString& pattern, ProgressEvent* progress);
    Ref<ClsMailboxes> ListSubscribed(const XString& reference, const XString& pattern, ProgressEvent* progress);
    bool GetMailboxStatus(const XString& name, XString& out, ProgressEvent* progress);
    bool GetQuota(const XString& root, XString& out, ProgressEvent* progress);
    bool GetQuotaRoot(const XString& mailbox, XString& out, ProgressEvent* progress);
    bool SetQuota(const XString& root, const XString& resource, int limit, ProgressEvent* progress);

    // Messages
    Ref<ClsMessageSet> Search(const XString& criteria, bool uid, ProgressEvent* progress);
    Ref<ClsMessageSet> Sort(const XString& sortCriteria, const XString& charset, const XString& searchCriteria,
                            bool uid, ProgressEvent* progress);
    Ref<ClsJsonObject> ThreadCmd(const XString& algorithm, const XString& charset, const XString& searchCriteria,
                                 bool uid, ProgressEvent* progress);
    Ref<ClsMessageSet> GetAllUids(ProgressEvent* progress);
    Ref<ClsMessageSet> CheckForNewEmail(ProgressEvent* progress);
    bool Copy(uint32_t id, bool uid, const XString& mailbox, ProgressEvent* progress);
    bool CopyMultiple(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* progress);
    bool CopySequence(uint32_t start, int count, const XString& mailbox, ProgressEvent* progress);
    bool MoveMessages(ClsMessageSet& messages, const XString& mailbox, ProgressEvent* progress);
    bool Expunge(ProgressEvent* progress);
    bool ExpungeAndClose(ProgressEvent* progress);

    // Fetching. A mail tells by fields of its own where it comes from (ImapFields.h).
    Ref<ClsEmail> FetchSingle(uint32_t id, bool uid, ProgressEvent* progress);
    bool FetchSingleAsMime(uint32_t id, bool uid, XString& out, ProgressEvent* progress);
    bool FetchSingleAsMimeSb(uint32_t id, bool uid, ClsStringBuilder& out, ProgressEvent* progress);
    bool FetchSingleBd(uint32_t id, bool uid, ClsBinData& out, ProgressEvent* progress);
    Ref<ClsEmail> FetchSingleHeader(uint32_t id, bool uid, ProgressEvent* progress);
    bool FetchSingleHeaderAsMime(uint32_t id, bool uid, XString& out, ProgressEvent* progress);
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key);
    // Many. What is gone is left out; when the connection is lost, there is what came, and LastMethodSuccess is false.
    Ref<ClsEmailBundle> FetchBundle(ClsMessageSet& messages, ProgressEvent* progress);
    Ref<ClsStringArray> FetchBundleAsMime(ClsMessageSet& messages, ProgressEvent* progress);
    Ref<ClsEmailBundle> FetchSequence(uint32_t start, int count, ProgressEvent* progress);
    Ref<ClsStringArray> FetchSequenceAsMime(uint32_t start, int count, ProgressEvent* progress);
    Ref<ClsEmailBundle> FetchChunk(uint32_t start, int count, ClsMessageSet& failed, ClsMessageSet& fetched,
                                   ProgressEvent* progress);
    Ref<ClsEmailBundle> FetchHeaders(ClsMessageSet& messages, ProgressEvent* progress);
    Ref<ClsEmailBundle> FetchSequenceHeaders(uint32_t start, int count, ProgressEvent* progress);

    // Attachments, numbered from 0: of the mail, where it has them, else from the server
    bool FetchAttachment(ClsEmail& email, int index, const XString& path, ProgressEvent* progress);
    bool FetchAttachmentBd(ClsEmail& email, int index, ClsBinData& out, ProgressEvent* progress);
    bool FetchAttachmentBytes(ClsEmail& email, int index, DataBuffer& out, ProgressEvent* progress);
    bool FetchAttachmentSb(ClsEmail& email, int index, const XString& charset, ClsStringBuilder& out,
                           ProgressEvent* progress);
    bool FetchAttachmentString(ClsEmail& email, int index, const XString& charset, XString& out,
                               ProgressEvent* progress);
    bool GetMailAttachFilename(ClsEmail& email, int index, XString& out);
    int64_t GetMailAttachSize(ClsEmail& email, int index);
    int GetMailFlag(ClsEmail& email, const XString& flag);
    int GetMailNumAttach(ClsEmail& email);
    int64_t GetMailSize(ClsEmail& email);

    // Storing mails, and flags
    bool AppendMail(const XString& mailbox, ClsEmail& email, ProgressEvent* progress);
    bool AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* progress);
    bool AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& date,
                               ProgressEvent* progress);
    bool AppendMimeWithFlags(const XString& mailbox, const XString& mime, bool seen, bool flagged, bool answered,
                             bool draft, ProgressEvent* progress);
    bool AppendMimeWithFlagsSb(const XString& mailbox, ClsStringBuilder& mime, bool seen, bool flagged, bool answered,
                               bool draft, ProgressEvent* progress);
    bool SetFlag(uint32_t id, bool uid, const XString& flag, int value, ProgressEvent* progress);
    bool SetFlags(ClsMessageSet& messages, const XString& flag, int value, ProgressEvent* progress);
    bool StoreFlags(uint32_t id, bool uid, const XString& flags, int value, ProgressEvent* progress);
    bool SetMailFlag(ClsEmail& email, const XString& flag, int value, ProgressEvent* progress);
    bool FetchFlags(uint32_t id, bool uid, XString& out, ProgressEvent* progress);
    bool RefetchMailFlags(ClsEmail& email, ProgressEvent* progress);

    // Waiting for news
    bool IdleStart(ProgressEvent* progress);
    bool IdleCheck(int timeoutMs, XString& out, ProgressEvent* progress);
    bool IdleDone(ProgressEvent* progress);

private:
    template <class T>
    T setting(T ImapSettings::*field) const {
        return m_session.settings.read([&](auto& all) { return all.*field; });
    }
    template <class T, class Value>
    void set(T ImapSettings::*field, const Value& value) {
        m_session.settings.change([&](auto& all) { all.*field = value; });
    }
    template <class T>
    T known(T ImapState::*field) const {
        return m_session.state.read([&](auto& all) { return all.*field; });
    }
    void getKnown(StringBuffer ImapState::*field, XString& out) const {
        m_session.state.read([&](auto& all) { out.setFromUtf8(all.*field); });
    }

    // The frame of a member that talks to the server. The work gets what the session wants last: the connection's
    // parameters and the log.
    template <class Work>
    bool run(TextView method, ProgressEvent* progress, Work work) {
        PeerCall call(*this, method, progress);
        return call.finish(call.takeTurn(m_turn) && work(call.io, call.log()));
    }
    template <class Find>
    Ref<ClsMessageSet> find(TextView method, bool uid, ProgressEvent* progress, Find find);
    Ref<ClsMailboxes> list(TextView method, const XString& reference, const XString& pattern, bool subscribedOnly,
                           ProgressEvent* progress);
    bool sendRaw(TextView method, TextView command, ProgressEvent* progress, StringBuffer& response);

    bool fetchAsText(TextView method, ImapMessageId id, XString& out, ProgressEvent* progress);
    Ref<ClsEmail> fetchEmail(ImapMessages& messages, ImapMessageId id, ImapMsgSummary* structure, LogBase& log);
    struct Many;
    template <class Take>
    bool fetchMany(Many& many, const SocketParams& io, LogBase& log, Take take);
    bool chooseRange(Many& many, LogBase& log) const;
    Ref<ClsEmailBundle> fetchToBundle(TextView method, Many& many, ProgressEvent* progress);
    Ref<ClsStringArray> fetchAsMime(TextView method, Many& many, ProgressEvent* progress);
    Ref<ClsEmailBundle> fetchHeaders(TextView method, Many& many, ProgressEvent* progress);
    template <class Own, class Take>
    bool fetchAttachment(TextView method, ClsEmail& email, int index, ProgressEvent* progress, Own own, Take take,
                         const char* obstacle = nullptr);
    bool fetchAttachmentBytes(TextView method, ClsEmail& email, int index, DataBuffer& out, ProgressEvent* progress);
    bool fetchAttachmentText(TextView method, ClsEmail& email, int index, const XString& charset, XString& out,
                             ProgressEvent* progress);
    bool appendWithFlags(TextView method, const XString& mailbox, const XString& mime, ImapMessages::Append how,
                         ProgressEvent* progress);
    bool append(TextView method, const XString& mailbox, DataBuffer& mime, const ImapMessages::Append& how,
                ProgressEvent* progress);
    bool setFlag(TextView method, TextView set, bool uid, TextView flag, bool on, ProgressEvent* progress);

    TurnLine m_turn;
    _qvImap m_session;
    std::atomic<int> m_sendBufferSize{32767};  // kept for programs that set it
};

}  // namespace quarvel
