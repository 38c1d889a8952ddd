#include "http/api/RestAuth.h"

#include "api/SecureString.h"
#include "core/MethodFrame.h"
#include "http/auth/AwsHosts.h"

// Who signs the requests

namespace quarvel {

namespace {

template <class Holder>
bool readToken(const Ref<Holder>& holder, StringBuffer& out) {
    XString token;
    token.setSecure(true);
    if (holder) holder->get_AccessToken(token);
    out.setString(token);
    return bool(holder);
}

// What a host of Amazon's says of itself wins over the credentials: they would sign for another region or service.
void fitToHost(AwsCredentials& credentials, TextView host, LogBase& log) {
    if (!isAwsHost(host)) return;
    const TextView region = awsRegionOf(host), service = awsServiceOf(host);
    StringBuffer known(credentials.region.isEmpty() ? TextView("us-east-1") : TextView(credentials.region));
    known.trim();
    if (!region.empty() && !known.equalsNoCase(region)) {
        LogContextExitor context(log, "validateAwsRegionConsistency");
        log.LogError("Inconsistency between AwsAuth.Region and region in domain.");
        log.LogDataSb("AwsAuth.Region", known);
        log.LogData("domain", host);
        log.LogError("Auto-correcting AwsAuth.Region to match domain.");
        credentials.region.setString(region);
    }
    known = credentials.serviceName;
    known.trim();
    if (service.empty() || known.equalsNoCase(service)) return;
    if (service.view() != "ses") {
        LogContextExitor context(log, "validateAwsServiceConsistency");
        log.LogError("Inconsistency between AwsAuth.ServiceName and AWS sub-domain.");
        log.LogDataSb("AwsAuth.ServiceName", known);
        log.LogData("domain", host);
        log.LogError("Auto-correcting AwsAuth.ServiceName to match domain.");
    }
    credentials.serviceName.setString(service);
}

}  // namespace

void ClsRest::Auth::setBasic(TextView login, TextView password, LogBase& log) {
    for (auto& [text, secret] : {std::pair(login, &m_login), std::pair(password, &m_password)}) {
        secret->secureClear();
        if (!text.empty()) secret->setSecString(m_key, text, log);
    }
}

void ClsRest::Auth::fill(TextView host, RestSigning& signing, LogBase& log) {
    if (aws) {
        LogNull quiet;  // it was told when it connected
        signing.aws = aws->credentials();
        fitToHost(*signing.aws, host, quiet);
    }
    if (azureStorage) signing.azureStorage = azureStorage->credentials();
    if (azureSas) signing.azureSas = azureSas->settings();
    if (oauth1) signing.oauth1 = [holder = oauth1](const auto& use) { return holder->use(use); };
    signing.oauth1InQuery = oauth1InQuery;
    signing.hasGoogle = readToken(google, signing.googleToken);
    signing.hasAzureAd = readToken(azureAd, signing.azureAdToken);
    signing.hasOAuth2 = readToken(oauth2, signing.oauth2Token);
    XString type;
    if (oauth2) oauth2->get_TokenType(type);
    signing.oauth2TokenType.setString(type);
    if (!m_login.isEmpty()) m_login.getSecStringSb(m_key, signing.basicLogin, log);
    if (!m_password.isEmpty()) m_password.getSecStringSb(m_key, signing.basicPassword, log);
}

void ClsRest::checkAws(TextView host, LogBase& log) {
    const Ref<ClsAuthAws> aws = m_auth->read([](auto& auth) { return auth.aws; });
    if (!aws) return;
    AwsCredentials credentials = aws->credentials();
    fitToHost(credentials, host, log);
}

template <class Set>
bool ClsRest::setAuth(TextView method, Set set) {
    MethodFrame frame(*this, method);
    m_auth->change([&](Auth& auth) { set(auth, frame.log()); });
    return frame.finish(true);
}

bool ClsRest::SetAuthAws(ClsAuthAws& auth) {
    MethodFrame frame(*this, "SetAuthAws");
    m_auth->change([&](Auth& all) { all.aws = Ref<ClsAuthAws>(&auth); });
    checkAws(m_exchange.endpoint().host, frame.log());
    return frame.finish(true);
}

bool ClsRest::SetAuthAzureSas(ClsAuthAzureSAS& auth) {
    return setAuth("SetAuthAzureSas", [&](Auth& all, LogBase&) { all.azureSas = Ref<ClsAuthAzureSAS>(&auth); });
}

bool ClsRest::SetAuthAzureStorage(ClsAuthAzureStorage& auth) {
    return setAuth("SetAuthAzureStorage",
                   [&](Auth& all, LogBase&) { all.azureStorage = Ref<ClsAuthAzureStorage>(&auth); });
}

bool ClsRest::SetAuthAzureAD(ClsAuthAzureAD& auth) {
    return setAuth("SetAuthAzureAD", [&](Auth& all, LogBase&) { all.azureAd = Ref<ClsAuthAzureAD>(&auth); });
}

bool ClsRest::SetAuthGoogle(ClsAuthGoogle& auth) {
    return setAuth("SetAuthGoogle", [&](Auth& all, LogBase&) { all.google = Ref<ClsAuthGoogle>(&auth); });
}

bool ClsRest::SetAuthOAuth2(ClsOAuth2& auth) {
    return setAuth("SetAuthOAuth2", [&](Auth& all, LogBase&) { all.oauth2 = Ref<ClsOAuth2>(&auth); });
}

bool ClsRest::SetAuthOAuth1(ClsOAuth1& auth, bool useQueryParams) {
    return setAuth("SetAuthOAuth1", [&](Auth& all, LogBase&) {
        all.oauth1 = Ref<ClsOAuth1>(&auth);
        all.oauth1InQuery = useQueryParams;
    });
}

bool ClsRest::SetAuthBasic(const XString& login, const XBurnAfterUsing& password) {
    return setAuth("SetAuthBasic", [&](Auth& all, LogBase& log) { all.setBasic(login, password, log); });
}

bool ClsRest::SetAuthBasicSecure(ClsSecureString& login, ClsSecureString& password) {
    LogNull log;
    XString name, word;
    login.getSecureString(name, log);
    password.getSecureString(word, log);
    return setAuth("SetAuthBasicSecure", [&](Auth& all, LogBase& log) { all.setBasic(name, word, log); });
}

bool ClsRest::ClearAuth() {
    change([](Next& next) {
        // A signature's time and digest say nothing of the next request, and S3 refuses those that are not signed.
        for (const char* name : {"Authorization", "x-amz-date", "x-amz-content-sha256"})
            next.request.header.removeMimeField(name, true);
    });
    return setAuth("ClearAuth", [](Auth& all, LogBase&) { all = {}; });
}

}  // namespace quarvel
