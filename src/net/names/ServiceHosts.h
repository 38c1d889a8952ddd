#pragma once

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// The public services that the module knows by host name. The user's settings can name another host for each, with or
// without "http://" or "https://" in front:
//
//     [CURRENT_USER/Software/quarvel/ServiceHosts]
//     SharePointLogin = http://localhost:8080
//
// A new service is a line in ServiceHosts.cpp.
enum class ServiceHost {
    sharePointLogin,
    domainWithoutTls13,  // whose servers are spoken to in TLS 1.2
    awsDomain,           // in the names of its hosts, as the next one
    dropboxLabel,
    mwsNorthAmerica,  // how the names of its hosts begin, as the next one
    mwsEurope,
    restDebugHost,  // of requests that go nowhere
    googleAccounts,
    googleTokens,
    azureAdLogin,

    // By which sign-ins with OAuth 2.0 know providers that want something else: a part of their addresses
    googleName,
    wixAuthorization,
    wixTokens,
    wixApi,
    wish,
    ebay,
    xero,
    fitbit,
    getGo,
    intuit,
    intuitName,
    datev,
    dropboxName,
    videoReview,

    // A provider of web mail that tells of lost mail in its own way
    webMailDaemon,
    webMailDomain,

    // Mail servers of which people often get the port or TLS wrong: parts of their names, several with commas between
    startTlsOn587,
    startTlsOn25,
    officeMail,
    oldSubmissionHost,  // has another name now: the next one
    newSubmissionHost,
    webMailBadCredentials,  // in the refusal of a provider that wants other logins
    popHintHost,

    // A mail service that talks IMAP by TLS alone, and one (none, unless the settings name it) that wants passwords
    // with quotes or backslashes in another way
    imapTlsHost,
    imapTlsDomain,
    imapPlainDomain,
};

// These replace the output. The host is as it is written in the settings.
void serviceHost(ServiceHost service, StringBuffer& out);
// The URL of a path there; without a scheme it is an https URL.
void serviceUrl(ServiceHost service, TextView path, StringBuffer& out);

}  // namespace quarvel
