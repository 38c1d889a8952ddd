#include "mail/api/MailMan.h"

#include "api/BinData.h"
#include "api/SecureString.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/connection.h"
#include "bind/mail.h"
#include "json/api/JsonObject.h"
#include "mail/api/EmailBundle.h"
#include "net/conn/api/Socket.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

namespace quarvel {

// Sends mails by SMTP, and fetches them by POP3; Imap does so by IMAP. To send, set SmtpHost, SmtpPort, SmtpUsername
// and SmtpPassword, and call SendEmail. To fetch, set MailHost, PopUsername and PopPassword, and call CopyMail.
// Connecting and logging in happens by itself.
static constexpr Member own[] = {
    clientIpAddress,
    connectFailReason,
    connectTimeout,
    preferIpv6,
    abortCurrent,
    // Sends nothing when the server refuses one recipient. Otherwise the others get the mail.
    property<&ClsMailMan::get_AllOrNone, &ClsMailMan::put_AllOrNone>("AllOrNone"),
    // Corrects ports and ways of TLS that don't go together, in the properties, too: port 465 with SmtpSsl, for
    // instance. Another host or port begins with the TLS that you have set. True at first.
    property<&ClsMailMan::get_AutoFix, &ClsMailMan::put_AutoFix>("AutoFix"),
    // Gives each mail a new Message-ID when it is sent; the Email then has it, too. True at first.
    property<&ClsMailMan::get_AutoGenMessageId, &ClsMailMan::put_AutoGenMessageId>("AutoGenMessageId"),
    // Sends RSET before each further mail on a connection, for servers that want it.
    property<&ClsMailMan::get_AutoSmtpRset, &ClsMailMan::put_AutoSmtpRset>("AutoSmtpRset"),
    // Opens signed and encrypted mails when they are fetched. True at first.
    property<&ClsMailMan::get_AutoUnwrapSecurity, &ClsMailMan::put_AutoUnwrapSecurity>("AutoUnwrapSecurity"),
    // A name of your own for the mail, which reports on its delivery repeat.
    property<&ClsMailMan::get_DsnEnvid, &ClsMailMan::put_DsnEnvid>("DsnEnvid"),
    // When the server shall report: "SUCCESS,FAILURE,DELAY", some of these, or "NEVER". Empty: as it does by itself.
    // IsSmtpDsnCapable tells whether it can.
    property<&ClsMailMan::get_DsnNotify, &ClsMailMan::put_DsnNotify>("DsnNotify"),
    // What reports have of the mail: "FULL" or "HDRS".
    property<&ClsMailMan::get_DsnRet, &ClsMailMan::put_DsnRet>("DsnRet"),
    // Signed mails bring the certificates that vouch for the signer's. True at first.
    property<&ClsMailMan::get_EmbedCertChain, &ClsMailMan::put_EmbedCertChain>("EmbedCertChain"),
    // Which mails CopyMail, GetHeaders and the methods that load bundles give, as in `From contains "@example.com" and
    // not (Subject like "offer*")`. A name is that of a header field, or "body". Empty: all.
    property<&ClsMailMan::get_Filter, &ClsMailMan::put_Filter>("Filter"),
    heartbeatMs,
    // The name by which this machine greets the SMTP server. Empty: its own.
    property<&ClsMailMan::get_HeloHostname, &ClsMailMan::put_HeloHostname>("HeloHostname"),
    // Ends the POP3 session after each method that deletes, since servers delete only then. False waits for
    // Pop3EndSession, and is faster for many. True at first.
    property<&ClsMailMan::get_ImmediateDelete, &ClsMailMan::put_ImmediateDelete>("ImmediateDelete"),
    // As EmbedCertChain, with the root. True at first.
    property<&ClsMailMan::get_IncludeRootCert, &ClsMailMan::put_IncludeRootCert>("IncludeRootCert"),
    // Whether the connection is there, logged in or not.
    property<&ClsMailMan::get_IsPop3Connected>("IsPop3Connected"),
    // Whether the connection is there, logged in or not. Sending makes one by itself.
    property<&ClsMailMan::get_IsSmtpConnected>("IsSmtpConnected"),
    // The number that the server's last reply began with: 250 is well, from 400 on it is not. 0: there was none.
    property<&ClsMailMan::get_LastSmtpStatus>("LastSmtpStatus"),
    // The server's last reply.
    property<&ClsMailMan::get_LastSmtpStatusMsg>("LastSmtpStatusMsg"),
    // A file to which all is added that the POP3 server says: all mails, too.
    property<&ClsMailMan::get_LogMailReceivedFilename, &ClsMailMan::put_LogMailReceivedFilename>(
        "LogMailReceivedFilename"),
    // A file to which all mails are added that are sent.
    property<&ClsMailMan::get_LogMailSentFilename, &ClsMailMan::put_LogMailSentFilename>("LogMailSentFilename"),
    // The POP3 server. Mails are sent to SmtpHost.
    property<&ClsMailMan::get_MailHost, &ClsMailMan::put_MailHost>("MailHost"),
    // 110 at first, 995 with PopSsl.
    property<&ClsMailMan::get_MailPort, &ClsMailMan::put_MailPort>("MailPort"),
    // How many mails CopyMail and TransferMail fetch (the last ones), and GetAllHeaders (the first ones). 0: all.
    property<&ClsMailMan::get_MaxCount, &ClsMailMan::put_MaxCount>("MaxCount"),
    // In place of a password, beside the user name, for both servers. OAuth2 gets one.
    property<&ClsMailMan::get_OAuth2AccessToken, &ClsMailMan::put_OAuth2AccessToken>("OAuth2AccessToken"),
    // Signed mails have the text within the signature: only programs that know signatures can show it.
    property<&ClsMailMan::get_OpaqueSigning, &ClsMailMan::put_OpaqueSigning>("OpaqueSigning"),
    // Of encrypted mails: "smime.p7m" at first. Empty: none.
    property<&ClsMailMan::get_P7mEncryptAttachFilename, &ClsMailMan::put_P7mEncryptAttachFilename>(
        "P7mEncryptAttachFilename"),
    // Of mails with OpaqueSigning: "smime.p7m" at first. Empty: none.
    property<&ClsMailMan::get_P7mSigAttachFilename, &ClsMailMan::put_P7mSigAttachFilename>("P7mSigAttachFilename"),
    // Of the signature: "smime.p7s" at first. Empty: none.
    property<&ClsMailMan::get_P7sSigAttachFilename, &ClsMailMan::put_P7sSigAttachFilename>("P7sSigAttachFilename"),
    percentDoneScale,
    // Another number after each login, and 0 without one. Numbers of messages hold for one session alone.
    property<&ClsMailMan::get_Pop3SessionId>("Pop3SessionId"),
    // What was said since the connection was made, without passwords.
    property<&ClsMailMan::get_Pop3SessionLog>("Pop3SessionLog"),
    // Logs in by NTLM.
    property<&ClsMailMan::get_Pop3SPA, &ClsMailMan::put_Pop3SPA>("Pop3SPA"),
    // False also without TLS.
    property<&ClsMailMan::get_Pop3SslServerCertVerified>("Pop3SslServerCertVerified"),
    // Begins TLS on a connection that was made in the clear, and gives up where that fails.
    property<&ClsMailMan::get_Pop3Stls, &ClsMailMan::put_Pop3Stls>("Pop3Stls"),
    // Blanks around it are taken off.
    property<&ClsMailMan::get_PopPassword, &ClsMailMan::put_PopPassword>("PopPassword"),
    // The same in base64.
    property<&ClsMailMan::get_PopPasswordBase64, &ClsMailMan::put_PopPasswordBase64>("PopPasswordBase64"),
    // TLS from the start, as on port 995.
    property<&ClsMailMan::get_PopSsl, &ClsMailMan::put_PopSsl>("PopSsl"),
    property<&ClsMailMan::get_PopUsername, &ClsMailMan::put_PopUsername>("PopUsername"),
    // Seconds without a word from the server after which a method gives up. 30 at first.
    property<&ClsMailMan::get_ReadTimeout, &ClsMailMan::put_ReadTimeout>("ReadTimeout"),
    // Gives the mails of LoadMime, LoadMbx, LoadXmlFile and LoadXmlString the date of today.
    property<&ClsMailMan::get_ResetDateOnLoad, &ClsMailMan::put_ResetDateOnLoad>("ResetDateOnLoad"),
    // Bytes that go out at a time.
    property<&ClsMailMan::get_SendBufferSize, &ClsMailMan::put_SendBufferSize>("SendBufferSize"),
    // With Email.FileDistList everybody gets a mail of his own. False sends one to a hundred at a time, who don't see
    // each other. True at first.
    property<&ClsMailMan::get_SendIndividual, &ClsMailMan::put_SendIndividual>("SendIndividual"),
    // Leaves out mails of more bytes in CopyMail and TransferMail. 0: none.
    property<&ClsMailMan::get_SizeLimit, &ClsMailMan::put_SizeLimit>("SizeLimit"),
    // "PLAIN", "LOGIN", "CRAM-MD5", "NTLM" or "XOAUTH2"; "NONE" never logs in. Empty, as at first: the best that the
    // server knows.
    property<&ClsMailMan::get_SmtpAuthMethod, &ClsMailMan::put_SmtpAuthMethod>("SmtpAuthMethod"),
    // Why the last method failed: "AuthFailure" (wrong password), "ConnectFailed", "StartTlsFailed", "FromFailure" (the
    // sender is refused), "NoValidRecipients", "SomeBadRecipients", "DataFailure" (the mail is refused), "Timeout",
    // "ConnectionLost", "Aborted" and others; "Success" when it worked. VerifySmtpConnection and VerifySmtpLogin tell
    // it in LastErrorText alone.
    property<&ClsMailMan::get_SmtpFailReason>("SmtpFailReason"),
    // "localhost" at first.
    property<&ClsMailMan::get_SmtpHost, &ClsMailMan::put_SmtpHost>("SmtpHost"),
    // The Windows domain, for NTLM.
    property<&ClsMailMan::get_SmtpLoginDomain, &ClsMailMan::put_SmtpLoginDomain>("SmtpLoginDomain"),
    // Goes out only to a server that has proven who it is, or in the clear where it offers no TLS: StartTLS or SmtpSsl
    // rules that out.
    property<&ClsMailMan::get_SmtpPassword, &ClsMailMan::put_SmtpPassword>("SmtpPassword"),
    // Sends several commands at once where the server allows it. True at first.
    property<&ClsMailMan::get_SmtpPipelining, &ClsMailMan::put_SmtpPipelining>("SmtpPipelining"),
    // 25 at first. Programs send by 587 (StartTLS) or 465 (SmtpSsl).
    property<&ClsMailMan::get_SmtpPort, &ClsMailMan::put_SmtpPort>("SmtpPort"),
    // What was said since the connection was made, without passwords.
    property<&ClsMailMan::get_SmtpSessionLog>("SmtpSessionLog"),
    // TLS from the start, as on port 465.
    property<&ClsMailMan::get_SmtpSsl, &ClsMailMan::put_SmtpSsl>("SmtpSsl"),
    // False also without TLS.
    property<&ClsMailMan::get_SmtpSslServerCertVerified>("SmtpSslServerCertVerified"),
    // Without one, there is no login.
    property<&ClsMailMan::get_SmtpUsername, &ClsMailMan::put_SmtpUsername>("SmtpUsername"),
    // Begins TLS on a connection that was made in the clear, as on port 587, and gives up where that fails.
    property<&ClsMailMan::get_StartTLS, &ClsMailMan::put_StartTLS>("StartTLS"),
    // Begins TLS where the server offers it. Without a user name any certificate will do then, in spite of
    // RequireSslCertVerify; StartTLS insists on a good one. True at first.
    property<&ClsMailMan::get_StartTLSifPossible, &ClsMailMan::put_StartTLSifPossible>("StartTLSifPossible"),
    uncommonOptions,
    // Where the POP3 server offers it, proves to know the password without sending it.
    property<&ClsMailMan::get_UseApop, &ClsMailMan::put_UseApop>("UseApop"),
    // How many mails there are, and -1 when that failed. An open session shows the mailbox as it was when it began:
    // call Pop3EndSession first to learn of new ones.
    method<&ClsMailMan::CheckMail>("CheckMail", withAsync | setsSuccessItself | succeedsUnlessNegative),
    // Empties GetBadEmailAddrs.
    method<&ClsMailMan::ClearBadEmailAddresses>("ClearBadEmailAddresses"),
    method<&ClsMailMan::ClearPop3SessionLog>("ClearPop3SessionLog"),
    method<&ClsMailMan::ClearSmtpSessionLog>("ClearSmtpSessionLog"),
    // Sending leaves the connection open for the next mail; servers close it after a while. Waits for tasks that are
    // sending. Those whose server says nothing for two seconds end, unless it has all of a mail and may still take it;
    // CloseSmtpConnectionAsync waits for them, too.
    method<&ClsMailMan::CloseSmtpConnection>("CloseSmtpConnection", withAsync),
    // All mails, which stay on the server; see MaxCount, SizeLimit and Filter. When not all could be fetched, there are
    // those that could, and LastMethodSuccess is false. New ones show after Pop3EndSession.
    method<&ClsMailMan::CopyMail>("CopyMail", withAsync | setsSuccessItself),
    // Deletes on the server the mails of a bundle that came from there. See ImmediateDelete.
    method<&ClsMailMan::DeleteBundle>("DeleteBundle", withAsync),
    // The first is 1. It is gone when the session ends (Pop3EndSession), which you have begun: Pop3BeginSession. For
    // tasks take an object for each account: they act on whatever session is open then.
    method<&ClsMailMan::DeleteByMsgnum>("DeleteByMsgnum", withAsync),
    // See ImmediateDelete.
    method<&ClsMailMan::DeleteByUidl>("DeleteByUidl", withAsync),
    // By its Uidl. True also when it is gone already. See ImmediateDelete.
    method<&ClsMailMan::DeleteEmail>("DeleteEmail", withAsync),
    // By their ids, of which those that are gone do no harm. See ImmediateDelete.
    method<&ClsMailMan::DeleteMultiple>("DeleteMultiple", withAsync),
    // The first is 1. Numbers hold for one session, which you have begun: Pop3BeginSession.
    method<&ClsMailMan::FetchByMsgnum>("FetchByMsgnum", withAsync),
    // By its id; see GetUidls. It stays on the server.
    method<&ClsMailMan::FetchEmail>("FetchEmail", withAsync),
    // The bytes as the server has them. Empty when that failed.
    method<&ClsMailMan::FetchMime>("FetchMime", withAsync),
    // As FetchMime. Replaces what is in the BinData.
    method<&ClsMailMan::FetchMimeBd>("FetchMimeBd", withAsync),
    // As FetchByMsgnum, the bytes.
    method<&ClsMailMan::FetchMimeByMsgnum>("FetchMimeByMsgnum", withAsync),
    // By their ids. When not all could be fetched, there are those that could, and LastMethodSuccess is false; ids that
    // the server doesn't know are passed over.
    method<&ClsMailMan::FetchMultiple>("FetchMultiple", withAsync | setsSuccessItself),
    // As FetchMultiple, the headers with so many lines of the text.
    method<&ClsMailMan::FetchMultipleHeaders>("FetchMultipleHeaders", withAsync | setsSuccessItself),
    // As FetchMultiple, as text. FetchMime has the bytes.
    method<&ClsMailMan::FetchMultipleMime>("FetchMultipleMime", withAsync | setsSuccessItself),
    // The header with so many lines of the text, of a mail by its number, of which the first is 1. GetFullEmail fetches
    // the rest.
    method<&ClsMailMan::FetchSingleHeader>("FetchSingleHeader", withAsync),
    // As FetchSingleHeader, by its id.
    method<&ClsMailMan::FetchSingleHeaderByUidl>("FetchSingleHeaderByUidl", withAsync),
    // The headers of all mails, with so many lines of the text.
    method<&ClsMailMan::GetAllHeaders>("GetAllHeaders", withAsync | setsSuccessItself),
    // Whom the server refused when the last mail was sent.
    method<&ClsMailMan::GetBadEmailAddrs>("GetBadEmailAddrs"),
    // The whole mail, of which there is the header.
    method<&ClsMailMan::GetFullEmail>("GetFullEmail", withAsync),
    // The headers from one number up to another, with so many lines of the text. Here the first is 0.
    method<&ClsMailMan::GetHeaders>("GetHeaders", withAsync | setsSuccessItself),
    // As CheckMail.
    method<&ClsMailMan::GetMailboxCount>("GetMailboxCount", withAsync | setsSuccessItself | succeedsUnlessNegative),
    // Id and size of each mail: `<mailbox count="1" size="42"><email uidl="…" size="42" /></mailbox>`.
    method<&ClsMailMan::GetMailboxInfoXml>("GetMailboxInfoXml", withAsync),
    // Bytes of all mails, and 0 when that failed: LastMethodSuccess tells.
    method<&ClsMailMan::GetMailboxSize>("GetMailboxSize", withAsync | setsSuccessItself),
    // Null without TLS.
    method<&ClsMailMan::GetPop3SslServerCert>("GetPop3SslServerCert"),
    // Whom the server took when the last mail was sent. Whether it reached them is for others to say: their bounces
    // come later.
    method<&ClsMailMan::GetSentToEmailAddrs>("GetSentToEmailAddrs"),
    // Bytes, and 0 when that failed: LastMethodSuccess tells.
    method<&ClsMailMan::GetSizeByUidl>("GetSizeByUidl", withAsync | setsSuccessItself | succeedsUnlessNegative),
    // Null without TLS.
    method<&ClsMailMan::GetSmtpSslServerCert>("GetSmtpSslServerCert"),
    // The ids of all mails. They stay the same as long as a mail is there, unlike its number.
    method<&ClsMailMan::GetUidls>("GetUidls", withAsync),
    // Whether the server reports on deliveries as DsnNotify says. False also when it can't be reached:
    // LastMethodSuccess tells.
    method<&ClsMailMan::IsSmtpDsnCapable>("IsSmtpDsnCapable", withAsync | setsSuccessItself),
    // Null when the file can't be read.
    method<&ClsMailMan::LoadEml>("LoadEml"),
    // A mailbox file with many mails, as Unix and many programs have it.
    method<&ClsMailMan::LoadMbx>("LoadMbx"),
    // From the text of a mail.
    method<&ClsMailMan::LoadMime>("LoadMime"),
    // What Email.SaveXml has written. Null also for a file that is cut off.
    method<&ClsMailMan::LoadXmlEmail>("LoadXmlEmail"),
    // What Email.GetXml gave.
    method<&ClsMailMan::LoadXmlEmailString>("LoadXmlEmailString"),
    // What EmailBundle.SaveXml has written. Null also for a file that is cut off.
    method<&ClsMailMan::LoadXmlFile>("LoadXmlFile"),
    // What EmailBundle.GetXml gave.
    method<&ClsMailMan::LoadXmlString>("LoadXmlString"),
    // The server that takes the mail for an address. Null when its domain is unknown.
    method<&ClsMailMan::MxLookup>("MxLookup"),
    // As MxLookup, all of them, the first choice first.
    method<&ClsMailMan::MxLookupAll>("MxLookupAll"),
    // Connects and logs in, if that is not done yet. Sending does it by itself.
    method<&ClsMailMan::OpenSmtpConnection>("OpenSmtpConnection", withAsync),
    // Logs in after Pop3Connect. Other methods do both by themselves.
    method<&ClsMailMan::Pop3Authenticate>("Pop3Authenticate", withAsync),
    // Connects and logs in, if that is not done yet. Only methods that take a number need it.
    method<&ClsMailMan::Pop3BeginSession>("Pop3BeginSession", withAsync),
    // Without a login.
    method<&ClsMailMan::Pop3Connect>("Pop3Connect", withAsync),
    // The server now deletes what was marked. False when the connection was lost before: then it deletes nothing. Tasks
    // that use the session end, with the same effect; Pop3EndSessionAsync waits for them.
    method<&ClsMailMan::Pop3EndSession>("Pop3EndSession", withAsync),
    // Ends without a word: the server deletes nothing.
    method<&ClsMailMan::Pop3EndSessionNoQuit>("Pop3EndSessionNoQuit", withAsync),
    // Keeps the session alive.
    method<&ClsMailMan::Pop3Noop>("Pop3Noop", withAsync),
    // Takes back what was marked for deletion.
    method<&ClsMailMan::Pop3Reset>("Pop3Reset", withAsync),
    // Gives the reply, and null when that says "-ERR".
    method<&ClsMailMan::Pop3SendRawCommand>("Pop3SendRawCommand", withAsync),
    // A plain text to one or more addresses by that server, with the login and port that are set.
    method<&ClsMailMan::QuickSend>("QuickSend", withAsync),
    // The mail as SendEmail would send it: signed, encrypted, and with its patterns replaced. To send it take
    // RenderToMimeBytes.
    method<&ClsMailMan::RenderToMime>("RenderToMime"),
    // As RenderToMimeBytes, added to what is there.
    method<&ClsMailMan::RenderToMimeBd>("RenderToMimeBd"),
    // As RenderToMime, for SendMimeBytes and Dkim.DkimSign.
    method<&ClsMailMan::RenderToMimeBytes>("RenderToMimeBytes"),
    // As RenderToMime, added to the text that is there.
    method<&ClsMailMan::RenderToMimeSb>("RenderToMimeSb"),
    // One mail after the other. The first that can't be sent ends it: those before have gone out.
    method<&ClsMailMan::SendBundle>("SendBundle", withAsync),
    // True when the server took the mail for one recipient at least: GetBadEmailAddrs has the others, or set AllOrNone.
    // The connection stays open for the next mail. An Email can be changed as soon as SendEmailAsync has given its
    // task.
    method<&ClsMailMan::SendEmail>("SendEmail", withAsync),
    // A mail as it is. It goes to the recipients that are named here, separated by commas, whatever its header says.
    // Bytes other than UTF-8 need SendMimeBytes.
    method<&ClsMailMan::SendMime>("SendMime", withAsync),
    // As SendMimeBytes.
    method<&ClsMailMan::SendMimeBd>("SendMimeBd", withAsync),
    // As SendMime, from bytes: what Dkim has signed, or an .eml file has.
    method<&ClsMailMan::SendMimeBytes>("SendMimeBytes", withAsync),
    // As SendMime, to all addresses of a text file with one a line.
    method<&ClsMailMan::SendMimeToList>("SendMimeToList", withAsync),
    // For "pop3" or "smtp".
    method<&ClsMailMan::SetPassword>("SetPassword"),
    // Logs in after SmtpConnect. Sending does both by itself.
    method<&ClsMailMan::SmtpAuthenticate>("SmtpAuthenticate", withAsync),
    // Without a login.
    method<&ClsMailMan::SmtpConnect>("SmtpConnect", withAsync),
    // Keeps the connection alive.
    method<&ClsMailMan::SmtpNoop>("SmtpNoop", withAsync),
    // Ends what SmtpSendRawCommand has begun.
    method<&ClsMailMan::SmtpReset>("SmtpReset", withAsync),
    // Gives the server's reply, whatever that says. Logs don't show what follows "AUTH".
    method<&ClsMailMan::SmtpSendRawCommand>("SmtpSendRawCommand", withAsync),
    // Logs in after SshOpenTunnel, with a private key.
    method<&ClsMailMan::SshAuthenticatePk>("SshAuthenticatePk", withAsync),
    // Logs in after SshOpenTunnel.
    method<&ClsMailMan::SshAuthenticatePw>("SshAuthenticatePw", withAsync),
    // Connections are direct again. Tasks that use the tunnel end.
    method<&ClsMailMan::SshCloseTunnel>("SshCloseTunnel", withAsync),
    // From now on both mail servers are reached through that SSH server, once you have logged in there:
    // SshAuthenticatePw.
    method<&ClsMailMan::SshOpenTunnel>("SshOpenTunnel", withAsync),
    // As CopyMail, and deletes on the server what was fetched. See ImmediateDelete.
    method<&ClsMailMan::TransferMail>("TransferMail", withAsync | setsSuccessItself),
    // As FetchMultipleMime, and deletes on the server what was fetched.
    method<&ClsMailMan::TransferMultipleMime>("TransferMultipleMime", withAsync | setsSuccessItself),
    // Reaches both mail servers through the connection of an Ssh object that has logged in.
    method<&ClsMailMan::UseSsh>("UseSsh"),
    // As UseSsh, through the SSH connection of a Socket.
    method<&ClsMailMan::UseSshTunnel>("UseSshTunnel"),
    // On a new connection, which stays. What was marked for deletion on the old one is not deleted.
    method<&ClsMailMan::VerifyPopConnection>("VerifyPopConnection", withAsync),
    // As VerifyPopConnection, with a login.
    method<&ClsMailMan::VerifyPopLogin>("VerifyPopLogin", withAsync),
    // Asks the server whether it would take the mail's recipients, and puts those into badAddresses that it refuses:
    // true with these, too. Many servers take everybody at this point, and some take such questions for spying.
    method<&ClsMailMan::VerifyRecips>("VerifyRecips", withAsync),
    // On a connection of its own.
    method<&ClsMailMan::VerifySmtpConnection>("VerifySmtpConnection", withAsync),
    // As VerifySmtpConnection, with a login.
    method<&ClsMailMan::VerifySmtpLogin>("VerifySmtpLogin", withAsync),
    // The last reply and the login of the last method, for programs.
    method<&ClsMailMan::LastJsonData>("LastJsonData"),
};
static constexpr auto members = together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, tlsPeerMembers,
                                         keyMembers<ClsMailMan>, decryptMembers<ClsMailMan>, own);

extern constinit const ClassBinding mailManBinding =
    classBinding<ClsMailMan>("MailMan", members, withEvents | withTaskCaller);

}  // namespace quarvel
