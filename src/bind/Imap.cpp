#include "mail/api/Imap.h"

#include "api/BinData.h"
#include "api/SecureString.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/connection.h"
#include "json/api/JsonObject.h"
#include "mail/api/EmailBundle.h"
#include "mail/api/Mailboxes.h"
#include "mail/api/MessageSet.h"
#include "net/conn/api/Socket.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

namespace quarvel {

// What came before the connection was lost is there, and no success.
constexpr int fetchesMany = withAsync | setsSuccessItself;

// Mailboxes and mails on an IMAP server: Connect, Login and SelectMailbox, then Search and FetchBundle or FetchHeaders.
// A mail is known by its UID, which stays the same as long as it is in its mailbox. Only "Inbox" is there always.
static constexpr Member own[] = {
    clientIpAddress,
    connectTimeout,
    preferIpv6,
    abortCurrent,
    // False stores mails of AppendMail and AppendMime as unread. True at first.
    property<&ClsImap::get_AppendSeen, &ClsImap::put_AppendSeen>("AppendSeen"),
    // The UID that the last stored mail got there. A few servers don't tell it: then that of an earlier one, or 0.
    property<&ClsImap::get_AppendUid>("AppendUid"),
    // How Login proves who you are: "LOGIN", as at first, "PLAIN", "CRAM-MD5", "DIGEST-MD5" or "NTLM". "XOAUTH2" takes
    // an access token for the password. "NONE": the server wants no login.
    property<&ClsImap::get_AuthMethod, &ClsImap::put_AuthMethod>("AuthMethod"),
    // For "PLAIN", where one user works in the name of another: that one.
    property<&ClsImap::get_AuthzId, &ClsImap::put_AuthzId>("AuthzId"),
    // False has FetchSingle, FetchBundle and their like leave attachments on the server: GetMailNumAttach tells of
    // them, and FetchAttachment gets single ones. True at first.
    property<&ClsImap::get_AutoDownloadAttachments, &ClsImap::put_AutoDownloadAttachments>("AutoDownloadAttachments"),
    // Has Connect correct Port, Ssl and StartTls where they don't fit each other: 993 is for Ssl, 143 for StartTls. The
    // next Connect begins with what you have set. True at first.
    property<&ClsImap::get_AutoFix, &ClsImap::put_AutoFix>("AutoFix"),
    // Empty when there is no connection.
    property<&ClsImap::get_ConnectedToHost>("ConnectedToHost"),
    // The user's domain, for NTLM.
    property<&ClsImap::get_Domain, &ClsImap::put_Domain>("Domain"),
    heartbeatMs,
    // Of the selected mailbox, for SendRawCommand with CONDSTORE. Empty when the server has none.
    property<&ClsImap::get_HighestModSeq>("HighestModSeq"),
    // True collects all that is said on the connection in SessionLog.
    property<&ClsImap::get_KeepSessionLog, &ClsImap::put_KeepSessionLog>("KeepSessionLog"),
    // The mail that was stored last, as it went out.
    property<&ClsImap::get_LastAppendedMime>("LastAppendedMime"),
    // Without its secrets.
    property<&ClsImap::get_LastCommand>("LastCommand"),
    // How the server answered before the last mail was sent to it.
    property<&ClsImap::get_LastIntermediateResponse>("LastIntermediateResponse"),
    // All lines of the last answer. The last one has the reason when a method has failed.
    property<&ClsImap::get_LastResponse>("LastResponse"),
    // What stands in the first brackets of LastResponse, as in "TRYCREATE": the mailbox doesn't exist.
    property<&ClsImap::get_LastResponseCode>("LastResponseCode"),
    // Empty when nobody is logged in.
    property<&ClsImap::get_LoggedInUser>("LoggedInUser"),
    // As it was when the mailbox was selected: what comes and goes later doesn't change it. CheckForNewEmail counts
    // anew, and Search("ALL", true).Count always does.
    property<&ClsImap::get_NumMessages>("NumMessages"),
    // True leaves mails unread that are fetched. False at first: FetchSingle, FetchBundle and their like mark them as
    // read, and those that fetch headers don't.
    property<&ClsImap::get_PeekMode, &ClsImap::put_PeekMode>("PeekMode"),
    percentDoneScale,
    // 143 at first. For Ssl it is 993.
    property<&ClsImap::get_Port, &ClsImap::put_Port>("Port"),
    // Seconds for which the server may say nothing. 60 at first.
    property<&ClsImap::get_ReadTimeout, &ClsImap::put_ReadTimeout>("ReadTimeout"),
    // In which Search sends words that are no ASCII: "UTF-8" at first. "AUTO" chooses an older one by their letters,
    // for servers that know no other.
    property<&ClsImap::get_SearchCharset, &ClsImap::put_SearchCharset>("SearchCharset"),
    // Empty when none is.
    property<&ClsImap::get_SelectedMailbox>("SelectedMailbox"),
    // Has no effect.
    property<&ClsImap::get_SendBufferSize, &ClsImap::put_SendBufferSize>("SendBufferSize"),
    // What stands between the names in the path of a mailbox: "." at first. ListMailboxes learns how the server has it.
    property<&ClsImap::get_SeparatorChar, &ClsImap::put_SeparatorChar>("SeparatorChar"),
    // What was said while KeepSessionLog was on, without secrets. The mails that came are left out.
    property<&ClsImap::get_SessionLog>("SessionLog"),
    // TLS from the first byte, as at port 993. Set it before Connect.
    property<&ClsImap::get_Ssl, &ClsImap::put_Ssl>("Ssl"),
    // True when the server's certificate was found to be good.
    property<&ClsImap::get_SslServerCertVerified>("SslServerCertVerified"),
    // Begins TLS after the greeting, as at port 143. Without it the password goes out in the clear there. Set it before
    // Connect.
    property<&ClsImap::get_StartTls, &ClsImap::put_StartTls>("StartTls"),
    // The UID that the next mail would get, as of when the mailbox was selected. 0 where the server tells none.
    property<&ClsImap::get_UidNext>("UidNext"),
    // When it is another one than before, a mailbox of this name was made anew, and UIDs that you have kept are
    // worthless. After a mail was stored: that of the mailbox where it went.
    property<&ClsImap::get_UidValidity>("UidValidity"),
    uncommonOptions,
    // Opens encrypted mails with the keys in a PFX file. Call it before they are fetched.
    method<&ClsImap::AddPfxSourceData>("AddPfxSourceData"),
    // As AddPfxSourceData, by the path of the file.
    method<&ClsImap::AddPfxSourceFile>("AddPfxSourceFile"),
    // Stores a mail as it is now: one that was decrypted goes out in the clear, and one that was changed has no valid
    // signature. CopyMultiple keeps mails as they are, and AppendMime all but blank lines at their end and texts in a
    // charset that they do not name. Of a fetched mail the date goes along, and whether it was answered, flagged or a
    // draft, but no flag with a name of your own; AppendSeen says whether it counts as read. The mailbox has to exist,
    // and need not be selected.
    method<&ClsImap::AppendMail>("AppendMail", withAsync),
    // Stores the text of a mail, as Email.GetMime or FetchSingleAsMime gives it. AppendSeen says whether it counts as
    // read.
    method<&ClsImap::AppendMime>("AppendMime", withAsync),
    // With the date at which it counts as received, as in "Fri, 12 Feb 2021 08:30:00 +0100". What is no date means now.
    method<&ClsImap::AppendMimeWithDateStr>("AppendMimeWithDateStr", withAsync),
    // It counts as received at the date in its header. AppendSeen is not asked.
    method<&ClsImap::AppendMimeWithFlags>("AppendMimeWithFlags", withAsync),
    // As AppendMimeWithFlags.
    method<&ClsImap::AppendMimeWithFlagsSb>("AppendMimeWithFlagsSb", withAsync),
    // What the server can do, as a text for HasCapability.
    method<&ClsImap::Capability>("Capability", withAsync),
    // As IsConnected. The log has the answer, too.
    method<&ClsImap::CheckConnection>("CheckConnection"),
    // The UIDs of what has come since the mailbox was selected, or since the last call. Selects it anew.
    method<&ClsImap::CheckForNewEmail>("CheckForNewEmail", withAsync),
    // Forgets what SessionLog has.
    method<&ClsImap::ClearSessionLog>("ClearSessionLog"),
    // Closes the selected mailbox, whatever the name, and removes for good what is marked as deleted in it, unless
    // ExamineMailbox opened it. To open another one, SelectMailbox is enough, and removes nothing.
    method<&ClsImap::CloseMailbox>("CloseMailbox", withAsync),
    // Begins TLS if Ssl or StartTls say so. Login comes next. Ends the connection that there is. Let tasks end first:
    // those that have not begun would do their work on this server.
    method<&ClsImap::Connect>("Connect", withAsync),
    // When uid is true, id is a UID; else the place in the mailbox, from 1 on, which changes when messages go. True
    // also when there is no such UID.
    method<&ClsImap::Copy>("Copy", withAsync),
    // Copies stay on the server and keep everything: flags, date, signatures. An empty set copies nothing, with true.
    method<&ClsImap::CopyMultiple>("CopyMultiple", withAsync),
    // So many from a place in the mailbox on; the first is 1.
    method<&ClsImap::CopySequence>("CopySequence", withAsync),
    // With its path, as in "Work.2026": SeparatorChar parts the names.
    method<&ClsImap::CreateMailbox>("CreateMailbox", withAsync),
    // Also deletes the mails in it. Mailboxes below it stay.
    method<&ClsImap::DeleteMailbox>("DeleteMailbox", withAsync),
    // At once and without a word to the server, which may still hold the session for a while: Logout is politer. Ends
    // tasks that use the connection; DisconnectAsync waits for them. Always true.
    method<&ClsImap::Disconnect>("Disconnect", withAsync),
    // As SelectMailbox, to look only: nothing is marked as read, and flags can not be changed.
    method<&ClsImap::ExamineMailbox>("ExamineMailbox", withAsync),
    // Removes for good what is marked as deleted in the selected mailbox, by whomever. Those behind it change their
    // places, but not their UIDs.
    method<&ClsImap::Expunge>("Expunge", withAsync),
    // As Expunge, and the mailbox is no longer selected, also when that fails.
    method<&ClsImap::ExpungeAndClose>("ExpungeAndClose", withAsync),
    // Of a mail that has the header alone, or was fetched with AutoDownloadAttachments off; its mailbox has to be
    // selected. The first index is 0. The path is that of the new file, or a folder, where the file gets its own name
    // (see Email.OverwriteExisting).
    method<&ClsImap::FetchAttachment>("FetchAttachment", withAsync),
    // As FetchAttachment. Replaces the data that are there.
    method<&ClsImap::FetchAttachmentBd>("FetchAttachmentBd", withAsync),
    // As FetchAttachment. Empty when it failed: ask LastMethodSuccess.
    method<&ClsImap::FetchAttachmentBytes>("FetchAttachmentBytes", withAsync),
    // As FetchAttachment, of a text in this charset. Replaces the text that is there.
    method<&ClsImap::FetchAttachmentSb>("FetchAttachmentSb", withAsync),
    // As FetchAttachment, of a text in this charset.
    method<&ClsImap::FetchAttachmentString>("FetchAttachmentString", withAsync),
    // All at once, in memory. Messages that are gone are left out. When the connection is lost on the way, you get what
    // came, and LastMethodSuccess is false. Marks them as read unless PeekMode is on.
    method<&ClsImap::FetchBundle>("FetchBundle", fetchesMany),
    // As FetchBundle, the text of each mail.
    method<&ClsImap::FetchBundleAsMime>("FetchBundleAsMime", fetchesMany),
    // As FetchSequence. Replaces the numbers in both sets by the places that failed and those that were fetched. When
    // the connection is lost, those behind are in neither.
    method<&ClsImap::FetchChunk>("FetchChunk", fetchesMany),
    // As in "\Seen $Junk". Empty for a message without flags; null when there is no such message.
    method<&ClsImap::FetchFlags>("FetchFlags", withAsync),
    // Fast, also for thousands, and marks nothing as read. The mails have no text, and their NumAttachments is 0:
    // GetMailNumAttach, GetMailAttachFilename and GetMailSize know what is on the server, and FetchAttachment gets it.
    method<&ClsImap::FetchHeaders>("FetchHeaders", fetchesMany),
    // So many mails from a place in the mailbox on: the first is 1, and new ones come last. The mails know their UIDs.
    // null when there are none.
    method<&ClsImap::FetchSequence>("FetchSequence", fetchesMany),
    // As FetchSequence, the text of each mail.
    method<&ClsImap::FetchSequenceAsMime>("FetchSequenceAsMime", fetchesMany),
    // As FetchHeaders, of so many mails from a place on. The first is 1.
    method<&ClsImap::FetchSequenceHeaders>("FetchSequenceHeaders", fetchesMany),
    // When uid is true, id is a UID; else the place in the mailbox, from 1 on, which changes when messages go. Marks it
    // as read unless PeekMode is on.
    method<&ClsImap::FetchSingle>("FetchSingle", withAsync),
    // As FetchSingle, the text of the mail as the server has it. FetchSingleBd gives its very bytes.
    method<&ClsImap::FetchSingleAsMime>("FetchSingleAsMime", withAsync),
    // As FetchSingleAsMime. Replaces the text that is there.
    method<&ClsImap::FetchSingleAsMimeSb>("FetchSingleAsMimeSb", withAsync),
    // As FetchSingle, the bytes of the mail. Replaces the data that are there.
    method<&ClsImap::FetchSingleBd>("FetchSingleBd", withAsync),
    // As FetchHeaders, of one mail.
    method<&ClsImap::FetchSingleHeader>("FetchSingleHeader", withAsync),
    // The header as the server has it.
    method<&ClsImap::FetchSingleHeaderAsMime>("FetchSingleHeaderAsMime", withAsync),
    // Of the selected mailbox.
    method<&ClsImap::GetAllUids>("GetAllUids", withAsync),
    // Also of a mail whose attachments are still on the server. The first index is 0.
    method<&ClsImap::GetMailAttachFilename>("GetMailAttachFilename"),
    // Bytes. One that is still on the server counts as it is sent, a third more than the file will have. The first
    // index is 0; -1 when there is none.
    method<&ClsImap::GetMailAttachSize>("GetMailAttachSize"),
    // 1 or 0, as it was when the mail was fetched: "Seen", "Answered", "Flagged", "Deleted", "Draft", or a name of your
    // own. RefetchMailFlags asks the server again.
    method<&ClsImap::GetMailFlag>("GetMailFlag"),
    // Also of a mail whose attachments are still on the server. A mail within the mail is none: FetchSingle and
    // Email.GetAttachedMessage get it, with the files in it.
    method<&ClsImap::GetMailNumAttach>("GetMailNumAttach"),
    // Bytes of the whole mail, also when only its header was fetched.
    method<&ClsImap::GetMailSize>("GetMailSize"),
    // Of a mailbox that need not be selected, in XML: `<status messages="3" recent="0" uidnext="4" uidvalidity="1"
    // unseen="2" />`.
    method<&ClsImap::GetMailboxStatus>("GetMailboxStatus", withAsync),
    // How much room there is, in JSON: {"QUOTA":{"root":"User","resource":"STORAGE","used":1,"max":1048576}}, in KB.
    // GetQuotaRoot tells the root that a mailbox belongs to.
    method<&ClsImap::GetQuota>("GetQuota", withAsync),
    // As GetQuota, by the name of a mailbox.
    method<&ClsImap::GetQuotaRoot>("GetQuotaRoot", withAsync),
    // null when the connection has no TLS.
    method<&ClsImap::GetSslServerCert>("GetSslServerCert"),
    // As in "IDLE" or "MOVE". The second text is that of Capability.
    method<&ClsImap::HasCapability>("HasCapability"),
    // Waits until there is news, in XML: `<idle><exists>23</exists></idle>` says that there are 23 mails now.
    // `<idle></idle>`: nothing happened in this time. Call it again and again.
    method<&ClsImap::IdleCheck>("IdleCheck", withAsync),
    // False when another method has ended the state already.
    method<&ClsImap::IdleDone>("IdleDone", withAsync),
    // From now on the server tells news by itself, and IdleCheck hears them. Whatever else asks the server ends that.
    // So do servers after half an hour: begin anew before.
    method<&ClsImap::IdleStart>("IdleStart", withAsync),
    // Does not ask the server: Noop does.
    method<&ClsImap::IsConnected>("IsConnected"),
    // Does not ask the server: Noop does.
    method<&ClsImap::IsLoggedIn>("IsLoggedIn"),
    // With an empty reference, `*` finds all, "%" those that are in no other, and `Work.*` those in "Work". null when
    // it failed.
    method<&ClsImap::ListMailboxes>("ListMailboxes", withAsync),
    // As ListMailboxes, of those that Subscribe has marked.
    method<&ClsImap::ListSubscribed>("ListSubscribed", withAsync),
    // See AuthMethod. SelectMailbox comes next.
    method<&ClsImap::Login>("Login", withAsync),
    // As Login, without a copy of the password in JavaScript.
    method<&ClsImap::LoginSecure>("LoginSecure", withAsync),
    // The server ends the connection, too.
    method<&ClsImap::Logout>("Logout", withAsync),
    // The server has to know MOVE: ask HasCapability. For others there are CopyMultiple, SetFlags with "Deleted", and
    // Expunge.
    method<&ClsImap::MoveMessages>("MoveMessages", withAsync),
    // Does nothing, but shows whether the server still answers, and keeps it from ending the session. Call it every few
    // minutes.
    method<&ClsImap::Noop>("Noop", withAsync),
    // Brings up to date what GetMailFlag says. The mail's mailbox has to be selected.
    method<&ClsImap::RefetchMailFlags>("RefetchMailFlags", withAsync),
    // The mails go along, and so do the mailboxes below it. An Email that was fetched before counts as one of another
    // mailbox: fetch it again to change its flags.
    method<&ClsImap::RenameMailbox>("RenameMailbox", withAsync),
    // In the language of IMAP: ALL, UNSEEN, FROM ann@example.com SINCE 1-Feb-2026, OR SUBJECT tea BODY "green tea".
    // When uid is true it gives UIDs, else places in the mailbox. Without a hit the set's Count is 0; null: it failed.
    method<&ClsImap::Search>("Search", withAsync),
    // "Inbox" is there always. Opens it for all methods that follow; the one that was open is closed, and keeps what is
    // marked as deleted. Let tasks end first: those that have not begun would do their work in this mailbox.
    method<&ClsImap::SelectMailbox>("SelectMailbox", withAsync),
    // A command as IMAP has it, without a tag, as in "STATUS INBOX (UNSEEN)". Gives the whole answer, also a refusal
    // ("… NO …"); null when none came.
    method<&ClsImap::SendRawCommand>("SendRawCommand", withAsync),
    // As SendRawCommand. Gives bytes.
    method<&ClsImap::SendRawCommandB>("SendRawCommandB", withAsync),
    // As SendRawCommand, of bytes.
    method<&ClsImap::SendRawCommandC>("SendRawCommandC", withAsync),
    // Opens encrypted mails with the key of this certificate. Call it before they are fetched.
    method<&ClsImap::SetDecryptCert>("SetDecryptCert"),
    // As SetDecryptCert, with a key that the certificate doesn't have with it.
    method<&ClsImap::SetDecryptCert2>("SetDecryptCert2"),
    // "Seen", "Answered", "Flagged", "Deleted", "Draft" or a name of your own; 1 sets it, 0 takes it away. What is
    // marked as deleted goes with Expunge. When uid is true, id is a UID; else the place in the mailbox, from 1 on,
    // which changes when messages go.
    method<&ClsImap::SetFlag>("SetFlag", withAsync),
    // As SetFlag, for any number of messages.
    method<&ClsImap::SetFlags>("SetFlags", withAsync),
    // As SetFlag, on the server and in the mail. Fails unless the mailbox that the mail was fetched from is selected.
    method<&ClsImap::SetMailFlag>("SetMailFlag", withAsync),
    // For "STORAGE" the limit is in KB. Most servers let nobody but their keepers do it.
    method<&ClsImap::SetQuota>("SetQuota", withAsync),
    // As Search, in order: "REVERSE DATE", "FROM SUBJECT", "SIZE". The charset is that of the search words; empty:
    // "UTF-8". Not all servers know SORT.
    method<&ClsImap::Sort>("Sort", withAsync),
    // As SshAuthenticatePw, by the user's key.
    method<&ClsImap::SshAuthenticatePk>("SshAuthenticatePk", withAsync),
    // Between SshOpenTunnel and Connect.
    method<&ClsImap::SshAuthenticatePw>("SshAuthenticatePw", withAsync),
    // Also ends the connection to the mail server, and tasks that use it. One without a tunnel stays.
    method<&ClsImap::SshCloseTunnel>("SshCloseTunnel", withAsync),
    // Goes through an SSH server: first this, with its name and port, then SshAuthenticatePw or SshAuthenticatePk, then
    // Connect.
    method<&ClsImap::SshOpenTunnel>("SshOpenTunnel", withAsync),
    // As SetFlag, several at once as IMAP writes them: "\Seen \Flagged $Junk".
    method<&ClsImap::StoreFlags>("StoreFlags", withAsync),
    // Marks a mailbox for mail programs, many of which show no others.
    method<&ClsImap::Subscribe>("Subscribe", withAsync),
    // Which mails answer which: "REFERENCES" goes by their fields, "ORDEREDSUBJECT" by their subjects.
    // {"threads":[[2],[3,6,[4,23],[44,7]]]}: 6 answers 3, and 4 and 44 answer 6. The other arguments are those of Sort.
    method<&ClsImap::ThreadCmd>("ThreadCmd", withAsync),
    // The mailbox and its mails stay.
    method<&ClsImap::Unsubscribe>("Unsubscribe", withAsync),
    // Opens encrypted mails with the keys in it. Call it before they are fetched.
    method<&ClsImap::UseCertVault>("UseCertVault"),
    // Goes through an SSH server at which the other object has logged in. Connect comes next.
    method<&ClsImap::UseSsh>("UseSsh"),
    // As UseSsh, through the tunnel of a Socket.
    method<&ClsImap::UseSshTunnel>("UseSshTunnel"),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, tlsPeerMembers, own);

extern constinit const ClassBinding imapBinding = classBinding<ClsImap>("Imap", members, withEvents | withTaskCaller);

}  // namespace quarvel
