#include "mail/api/MailMan.h"

#include "api/BinData.h"
#include "api/SecureString.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/connection.h"
#include "json/api/JsonObject.h"
#include "mail/api/EmailBundle.h"

namespace quarvel {

static constexpr Member own[] = {
    clientIpAddress,
    connectFailReason,
    connectTimeout,
    preferIpv6,
    property<&ClsMailMan::get_AbortCurrent, &ClsMailMan::put_AbortCurrent>("AbortCurrent"),
    property<&ClsMailMan::get_AllOrNone, &ClsMailMan::put_AllOrNone>("AllOrNone"),
    property<&ClsMailMan::get_AutoFix, &ClsMailMan::put_AutoFix>("AutoFix"),
    property<&ClsMailMan::get_AutoGenMessageId, &ClsMailMan::put_AutoGenMessageId>("AutoGenMessageId"),
    property<&ClsMailMan::get_AutoSmtpRset, &ClsMailMan::put_AutoSmtpRset>("AutoSmtpRset"),
    property<&ClsMailMan::get_AutoUnwrapSecurity, &ClsMailMan::put_AutoUnwrapSecurity>("AutoUnwrapSecurity"),
    property<&ClsMailMan::get_DsnEnvid, &ClsMailMan::put_DsnEnvid>("DsnEnvid"),
    property<&ClsMailMan::get_DsnNotify, &ClsMailMan::put_DsnNotify>("DsnNotify"),
    property<&ClsMailMan::get_DsnRet, &ClsMailMan::put_DsnRet>("DsnRet"),
    property<&ClsMailMan::get_EmbedCertChain, &ClsMailMan::put_EmbedCertChain>("EmbedCertChain"),
    property<&ClsMailMan::get_Filter, &ClsMailMan::put_Filter>("Filter"),
    property<&ClsMailMan::get_HeartbeatMs, &ClsMailMan::put_HeartbeatMs>("HeartbeatMs"),
    property<&ClsMailMan::get_HeloHostname, &ClsMailMan::put_HeloHostname>("HeloHostname"),
    property<&ClsMailMan::get_ImmediateDelete, &ClsMailMan::put_ImmediateDelete>("ImmediateDelete"),
    property<&ClsMailMan::get_IncludeRootCert, &ClsMailMan::put_IncludeRootCert>("IncludeRootCert"),
    property<&ClsMailMan::get_IsSmtpConnected>("IsSmtpConnected"),
    property<&ClsMailMan::get_LastSmtpStatus>("LastSmtpStatus"),
    property<&ClsMailMan::get_LastSmtpStatusMsg>("LastSmtpStatusMsg"),
    property<&ClsMailMan::get_LogMailReceivedFilename, &ClsMailMan::put_LogMailReceivedFilename>(
        "LogMailReceivedFilename"),
    property<&ClsMailMan::get_LogMailSentFilename, &ClsMailMan::put_LogMailSentFilename>("LogMailSentFilename"),
    property<&ClsMailMan::get_MailHost, &ClsMailMan::put_MailHost>("MailHost"),
    property<&ClsMailMan::get_MailPort, &ClsMailMan::put_MailPort>("MailPort"),
    property<&ClsMailMan::get_MaxCount, &ClsMailMan::put_MaxCount>("MaxCount"),
    property<&ClsMailMan::get_OAuth2AccessToken, &ClsMailMan::put_OAuth2AccessToken>("OAuth2AccessToken"),
    property<&ClsMailMan::get_OpaqueSigning, &ClsMailMan::put_OpaqueSigning>("OpaqueSigning"),
    property<&ClsMailMan::get_P7mEncryptAttachFilename, &ClsMailMan::put_P7mEncryptAttachFilename>(
        "P7mEncryptAttachFilename"),
    property<&ClsMailMan::get_P7mSigAttachFilename, &ClsMailMan::put_P7mSigAttachFilename>("P7mSigAttachFilename"),
    property<&ClsMailMan::get_P7sSigAttachFilename, &ClsMailMan::put_P7sSigAttachFilename>("P7sSigAttachFilename"),
    property<&ClsMailMan::get_PercentDoneScale, &ClsMailMan::put_PercentDoneScale>("PercentDoneScale"),
    property<&ClsMailMan::get_Pop3SPA, &ClsMailMan::put_Pop3SPA>("Pop3SPA"),
    property<&ClsMailMan::get_Pop3Stls, &ClsMailMan::put_Pop3Stls>("Pop3Stls"),
    property<&ClsMailMan::get_PopPassword, &ClsMailMan::put_PopPassword>("PopPassword"),
    property<&ClsMailMan::get_PopPasswordBase64, &ClsMailMan::put_PopPasswordBase64>("PopPasswordBase64"),
    property<&ClsMailMan::get_PopSsl, &ClsMailMan::put_PopSsl>("PopSsl"),
    property<&ClsMailMan::get_PopUsername, &ClsMailMan::put_PopUsername>("PopUsername"),
    property<&ClsMailMan::get_ReadTimeout, &ClsMailMan::put_ReadTimeout>("ReadTimeout"),
    property<&ClsMailMan::get_ResetDateOnLoad, &ClsMailMan::put_ResetDateOnLoad>("ResetDateOnLoad"),
    property<&ClsMailMan::get_SendBufferSize, &ClsMailMan::put_SendBufferSize>("SendBufferSize"),
    property<&ClsMailMan::get_SendIndividual, &ClsMailMan::put_SendIndividual>("SendIndividual"),
    property<&ClsMailMan::get_SizeLimit, &ClsMailMan::put_SizeLimit>("SizeLimit"),
    property<&ClsMailMan::get_SmtpAuthMethod, &ClsMailMan::put_SmtpAuthMethod>("SmtpAuthMethod"),
    property<&ClsMailMan::get_SmtpFailReason>("SmtpFailReason"),
    property<&ClsMailMan::get_SmtpHost, &ClsMailMan::put_SmtpHost>("SmtpHost"),
    property<&ClsMailMan::get_SmtpLoginDomain, &ClsMailMan::put_SmtpLoginDomain>("SmtpLoginDomain"),
    property<&ClsMailMan::get_SmtpPassword, &ClsMailMan::put_SmtpPassword>("SmtpPassword"),
    property<&ClsMailMan::get_SmtpPipelining, &ClsMailMan::put_SmtpPipelining>("SmtpPipelining"),
    property<&ClsMailMan::get_SmtpPort, &ClsMailMan::put_SmtpPort>("SmtpPort"),
    property<&ClsMailMan::get_SmtpSessionLog>("SmtpSessionLog"),
    property<&ClsMailMan::get_SmtpSsl, &ClsMailMan::put_SmtpSsl>("SmtpSsl"),
    property<&ClsMailMan::get_SmtpSslServerCertVerified>("SmtpSslServerCertVerified"),
    property<&ClsMailMan::get_SmtpUsername, &ClsMailMan::put_SmtpUsername>("SmtpUsername"),
    property<&ClsMailMan::get_StartTLS, &ClsMailMan::put_StartTLS>("StartTLS"),
    property<&ClsMailMan::get_StartTLSifPossible, &ClsMailMan::put_StartTLSifPossible>("StartTLSifPossible"),
    property<&ClsMailMan::get_UncommonOptions, &ClsMailMan::put_UncommonOptions>("UncommonOptions"),
    property<&ClsMailMan::get_UseApop, &ClsMailMan::put_UseApop>("UseApop"),
    method<&ClsMailMan::ClearBadEmailAddresses>("ClearBadEmailAddresses"),
    method<&ClsMailMan::ClearSmtpSessionLog>("ClearSmtpSessionLog"),
    method<&ClsMailMan::CloseSmtpConnection>("CloseSmtpConnection", withAsync),
    method<&ClsMailMan::GetBadEmailAddrs>("GetBadEmailAddrs"),
    method<&ClsMailMan::GetSentToEmailAddrs>("GetSentToEmailAddrs"),
    method<&ClsMailMan::GetSmtpSslServerCert>("GetSmtpSslServerCert"),
    method<&ClsMailMan::IsSmtpDsnCapable>("IsSmtpDsnCapable", withAsync | setsSuccessItself),
    method<&ClsMailMan::MxLookup>("MxLookup"),
    method<&ClsMailMan::MxLookupAll>("MxLookupAll"),
    method<&ClsMailMan::OpenSmtpConnection>("OpenSmtpConnection", withAsync),
    method<&ClsMailMan::QuickSend>("QuickSend", withAsync),
    method<&ClsMailMan::RenderToMime>("RenderToMime"),
    method<&ClsMailMan::RenderToMimeBd>("RenderToMimeBd"),
    method<&ClsMailMan::RenderToMimeBytes>("RenderToMimeBytes"),
    method<&ClsMailMan::RenderToMimeSb>("RenderToMimeSb"),
    method<&ClsMailMan::SendBundle>("SendBundle", withAsync),
    method<&ClsMailMan::SendEmail>("SendEmail", withAsync),
    method<&ClsMailMan::SendMime>("SendMime", withAsync),
    method<&ClsMailMan::SendMimeBd>("SendMimeBd", withAsync),
    method<&ClsMailMan::SendMimeBytes>("SendMimeBytes", withAsync),
    method<&ClsMailMan::SendMimeToList>("SendMimeToList", withAsync),
    method<&ClsMailMan::SetPassword>("SetPassword"),
    method<&ClsMailMan::SmtpAuthenticate>("SmtpAuthenticate", withAsync),
    method<&ClsMailMan::SmtpConnect>("SmtpConnect", withAsync),
    method<&ClsMailMan::SmtpNoop>("SmtpNoop", withAsync),
    method<&ClsMailMan::SmtpReset>("SmtpReset", withAsync),
    method<&ClsMailMan::SmtpSendRawCommand>("SmtpSendRawCommand", withAsync),
    method<&ClsMailMan::VerifyRecips>("VerifyRecips", withAsync),
    method<&ClsMailMan::VerifySmtpConnection>("VerifySmtpConnection", withAsync),
    method<&ClsMailMan::VerifySmtpLogin>("VerifySmtpLogin", withAsync),
    method<&ClsMailMan::LastJsonData>("LastJsonData"),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, tlsPeerMembers, own);

extern constinit const ClassBinding mailManBinding =
    classBinding<ClsMailMan>("MailMan", members, withEvents | withTaskCaller);

}  // namespace quarvel
