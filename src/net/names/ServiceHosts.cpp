#include "net/names/ServiceHosts.h"

#include "core/StringBuffer.h"
#include "platform/Settings.h"

namespace quarvel {

void serviceHost(ServiceHost service, StringBuffer& out) {
    static constexpr struct {
        const char* setting;
        const char* host;
    } services[] = {
        {"SharePointLogin", "login.microsoftonline.com"},
        {"DomainWithoutTls13", "yahoo.com"},
        {"AwsDomain", "amazonaws.com"},
        {"DropboxLabel", "dropboxapi"},
        {"MwsNorthAmerica", "mws.amazonservices"},
        {"MwsEurope", "mws-eu.amazonservices"},
        {"RestDebugHost", "debug.invalid"},
        {"GoogleAccounts", "accounts.google.com"},
        {"GoogleTokens", "www.googleapis.com"},
        {"AzureAdLogin", "login.microsoftonline.com"},
        {"GoogleName", "google"},
        {"WixAuthorization", ".wix.com"},
        {"WixTokens", "wix.com"},
        {"WixApi", "wixapis.com"},
        {"Wish", "merchant.wish.com"},
        {"Ebay", "ebay.com"},
        {"Xero", "xero.com"},
        {"Fitbit", "fitbit.com"},
        {"GetGo", "getgo.com"},
        {"Intuit", "intuit.com"},
        {"IntuitName", "intuit"},
        {"Datev", "datev.de"},
        {"DropboxName", "dropbox"},
        {"VideoReview", ""},
        {"WebMailDaemon", "mailer-daemon@aol.com"},
        {"WebMailDomain", "aol.com"},
        {"StartTlsOn587", "gmail,office365,outlook,yahoo,mail.me.com"},
        {"StartTlsOn25", "outlook"},
        {"OfficeMail", "office365"},
        {"OldSubmissionHost", "smtp.live.com"},
        {"NewSubmissionHost", "smtp-mail.outlook.com"},
        {"WebMailBadCredentials", "support.google.com/mail/?p=BadCredentials"},
        {"PopHintHost", "pop.gmail.com"},
        {"ImapTlsHost", "imap.gmail.com"},
        {"ImapTlsDomain", "gmail.com"},
        {"ImapPlainDomain", ""},
    };
    auto& known = services[size_t(service)];
    const auto chosen = platform::readSetting("CURRENT_USER/Software/quarvel/ServiceHosts", known.setting);
    out.setString(chosen.value_or(known.host));
}

void serviceUrl(ServiceHost service, TextView path, StringBuffer& out) {
    serviceHost(service, out);
    if (!out.contains("://")) out.prepend("https://");
    out.append(path);
}

}  // namespace quarvel
