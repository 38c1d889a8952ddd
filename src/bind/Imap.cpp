#include "mail/api/Imap.h"

#include "api/SecureString.h"
#include "bind/connection.h"
#include "json/api/JsonObject.h"
#include "mail/api/Mailboxes.h"
#include "mail/api/MessageSet.h"
#include "net/conn/api/Socket.h"
#include "pki/api/XmlCertVault.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

namespace quarvel {

static constexpr Member own[] = {
    clientIpAddress,
    connectTimeout,
    preferIpv6,
    property<&ClsImap::get_AbortCurrent, &ClsImap::put_AbortCurrent>("AbortCurrent"),
    property<&ClsImap::get_AppendSeen, &ClsImap::put_AppendSeen>("AppendSeen"),
    property<&ClsImap::get_AppendUid>("AppendUid"),
    property<&ClsImap::get_AuthMethod, &ClsImap::put_AuthMethod>("AuthMethod"),
    property<&ClsImap::get_AuthzId, &ClsImap::put_AuthzId>("AuthzId"),
    property<&ClsImap::get_AutoDownloadAttachments, &ClsImap::put_AutoDownloadAttachments>("AutoDownloadAttachments"),
    property<&ClsImap::get_AutoFix, &ClsImap::put_AutoFix>("AutoFix"),
    property<&ClsImap::get_ConnectedToHost>("ConnectedToHost"),
    property<&ClsImap::get_Domain, &ClsImap::put_Domain>("Domain"),
    property<&ClsImap::get_HeartbeatMs, &ClsImap::put_HeartbeatMs>("HeartbeatMs"),
    property<&ClsImap::get_HighestModSeq>("HighestModSeq"),
    property<&ClsImap::get_KeepSessionLog, &ClsImap::put_KeepSessionLog>("KeepSessionLog"),
    property<&ClsImap::get_LastAppendedMime>("LastAppendedMime"),
    property<&ClsImap::get_LastCommand>("LastCommand"),
    property<&ClsImap::get_LastIntermediateResponse>("LastIntermediateResponse"),
    property<&ClsImap::get_LastResponse>("LastResponse"),
    property<&ClsImap::get_LastResponseCode>("LastResponseCode"),
    property<&ClsImap::get_LoggedInUser>("LoggedInUser"),
    property<&ClsImap::get_NumMessages>("NumMessages"),
    property<&ClsImap::get_PeekMode, &ClsImap::put_PeekMode>("PeekMode"),
    property<&ClsImap::get_PercentDoneScale, &ClsImap::put_PercentDoneScale>("PercentDoneScale"),
    property<&ClsImap::get_Port, &ClsImap::put_Port>("Port"),
    property<&ClsImap::get_ReadTimeout, &ClsImap::put_ReadTimeout>("ReadTimeout"),
    property<&ClsImap::get_SearchCharset, &ClsImap::put_SearchCharset>("SearchCharset"),
    property<&ClsImap::get_SelectedMailbox>("SelectedMailbox"),
    property<&ClsImap::get_SendBufferSize, &ClsImap::put_SendBufferSize>("SendBufferSize"),
    property<&ClsImap::get_SeparatorChar, &ClsImap::put_SeparatorChar>("SeparatorChar"),
    property<&ClsImap::get_SessionLog>("SessionLog"),
    property<&ClsImap::get_Ssl, &ClsImap::put_Ssl>("Ssl"),
    property<&ClsImap::get_SslServerCertVerified>("SslServerCertVerified"),
    property<&ClsImap::get_StartTls, &ClsImap::put_StartTls>("StartTls"),
    property<&ClsImap::get_UidNext>("UidNext"),
    property<&ClsImap::get_UidValidity>("UidValidity"),
    property<&ClsImap::get_UncommonOptions, &ClsImap::put_UncommonOptions>("UncommonOptions"),
    method<&ClsImap::AddPfxSourceData>("AddPfxSourceData"),
    method<&ClsImap::AddPfxSourceFile>("AddPfxSourceFile"),
    method<&ClsImap::Capability>("Capability", withAsync),
    method<&ClsImap::CheckConnection>("CheckConnection"),
    method<&ClsImap::CheckForNewEmail>("CheckForNewEmail", withAsync),
    method<&ClsImap::ClearSessionLog>("ClearSessionLog"),
    method<&ClsImap::CloseMailbox>("CloseMailbox", withAsync),
    method<&ClsImap::Connect>("Connect", withAsync),
    method<&ClsImap::Copy>("Copy", withAsync),
    method<&ClsImap::CopyMultiple>("CopyMultiple", withAsync),
    method<&ClsImap::CopySequence>("CopySequence", withAsync),
    method<&ClsImap::CreateMailbox>("CreateMailbox", withAsync),
    method<&ClsImap::DeleteMailbox>("DeleteMailbox", withAsync),
    method<&ClsImap::Disconnect>("Disconnect", withAsync),
    method<&ClsImap::ExamineMailbox>("ExamineMailbox", withAsync),
    method<&ClsImap::Expunge>("Expunge", withAsync),
    method<&ClsImap::ExpungeAndClose>("ExpungeAndClose", withAsync),
    method<&ClsImap::GetAllUids>("GetAllUids", withAsync),
    method<&ClsImap::GetMailboxStatus>("GetMailboxStatus", withAsync),
    method<&ClsImap::GetQuota>("GetQuota", withAsync),
    method<&ClsImap::GetQuotaRoot>("GetQuotaRoot", withAsync),
    method<&ClsImap::GetSslServerCert>("GetSslServerCert"),
    method<&ClsImap::HasCapability>("HasCapability"),
    method<&ClsImap::IdleCheck>("IdleCheck", withAsync),
    method<&ClsImap::IdleDone>("IdleDone", withAsync),
    method<&ClsImap::IdleStart>("IdleStart", withAsync),
    method<&ClsImap::IsConnected>("IsConnected"),
    method<&ClsImap::IsLoggedIn>("IsLoggedIn"),
    method<&ClsImap::ListMailboxes>("ListMailboxes", withAsync),
    method<&ClsImap::ListSubscribed>("ListSubscribed", withAsync),
    method<&ClsImap::Login>("Login", withAsync),
    method<&ClsImap::LoginSecure>("LoginSecure", withAsync),
    method<&ClsImap::Logout>("Logout", withAsync),
    method<&ClsImap::MoveMessages>("MoveMessages", withAsync),
    method<&ClsImap::Noop>("Noop", withAsync),
    method<&ClsImap::RenameMailbox>("RenameMailbox", withAsync),
    method<&ClsImap::Search>("Search", withAsync),
    method<&ClsImap::SelectMailbox>("SelectMailbox", withAsync),
    method<&ClsImap::SendRawCommand>("SendRawCommand", withAsync),
    method<&ClsImap::SendRawCommandB>("SendRawCommandB", withAsync),
    method<&ClsImap::SendRawCommandC>("SendRawCommandC", withAsync),
    method<&ClsImap::SetQuota>("SetQuota", withAsync),
    method<&ClsImap::Sort>("Sort", withAsync),
    method<&ClsImap::SshAuthenticatePk>("SshAuthenticatePk", withAsync),
    method<&ClsImap::SshAuthenticatePw>("SshAuthenticatePw", withAsync),
    method<&ClsImap::SshCloseTunnel>("SshCloseTunnel", withAsync),
    method<&ClsImap::SshOpenTunnel>("SshOpenTunnel", withAsync),
    method<&ClsImap::Subscribe>("Subscribe", withAsync),
    method<&ClsImap::ThreadCmd>("ThreadCmd", withAsync),
    method<&ClsImap::Unsubscribe>("Unsubscribe", withAsync),
    method<&ClsImap::UseCertVault>("UseCertVault"),
    method<&ClsImap::UseSsh>("UseSsh"),
    method<&ClsImap::UseSshTunnel>("UseSshTunnel"),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, tlsPeerMembers, own);

extern constinit const ClassBinding imapBinding = classBinding<ClsImap>("Imap", members, withEvents | withTaskCaller);

}  // namespace quarvel
