#include "http/auth/OAuth2Settings.h"

#include "json/api/JsonObject.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {

namespace {

enum class Letters { exact, anyCase };

bool isAt(const StringBuffer& endpoint, ServiceHost provider, Letters letters = Letters::exact) {
    StringBuffer name;
    serviceHost(provider, name);
    if (name.isEmpty()) return false;
    return letters == Letters::exact ? endpoint.contains(name) : endpoint.containsNoCase(name);
}

}  // namespace

bool OAuth2Settings::isGoogle() const { return isAt(authorizationEndpoint, ServiceHost::googleName, Letters::anyCase); }

bool OAuth2Settings::isWix() const { return isAt(authorizationEndpoint, ServiceHost::wixAuthorization); }

bool OAuth2Settings::isWixTokenEndpoint() const {
    return isAt(tokenEndpoint, ServiceHost::wixTokens) || isAt(tokenEndpoint, ServiceHost::wixApi);
}

bool OAuth2Settings::wantsGet() const {
    return options.containsNoCase("EXCHANGE_CODE_FOR_TOKEN_USING_GET") || isAt(tokenEndpoint, ServiceHost::wish);
}

bool OAuth2Settings::wantsBasicAuth(Request request) const {
    const auto at = [&](ServiceHost provider) { return isAt(tokenEndpoint, provider); };
    if (useBasicAuth || at(ServiceHost::ebay) || at(ServiceHost::videoReview)) return true;
    if (request == Request::refresh) return at(ServiceHost::xero);
    return at(ServiceHost::fitbit) || at(ServiceHost::intuit) || at(ServiceHost::getGo) || at(ServiceHost::datev);
}

bool OAuth2Settings::wantsScope(Request request) const {
    if (request == Request::refresh) return !options.containsNoCase("OAUTH2_REFRESH_NO_SCOPE");
    for (ServiceHost provider : {ServiceHost::dropboxName, ServiceHost::intuitName, ServiceHost::datev})
        if (isAt(tokenEndpoint, provider, Letters::anyCase)) return false;
    return !options.containsNoCase("NO_OAUTH2_SCOPE");
}

bool OAuth2Settings::refreshesWithScope() const { return isAt(tokenEndpoint, ServiceHost::ebay); }

void OAuth2Tokens::readResponse(TextView contentType, LogBase& log) {
    LogNull quiet;
    StringBuffer body(response), type(contentType), refresh;
    body.setSecure(true);
    refresh.setSecure(true);
    body.trim();
    accessToken.clear();
    tokenType.clear();
    if (type.containsNoCase("json") || body.beginsWith("{")) {
        const auto json = makeRef<ClsJsonObject>();
        if (!json->loadJson(body, log)) return;
        const std::string prefix = json->hasMember("access_token", quiet) ? "" : "data.";
        json->getStringOf(prefix + "access_token", accessToken, quiet);
        json->getStringOf(prefix + "refresh_token", refresh, quiet);
        json->getStringOf(prefix + "token_type", tokenType, quiet);
    } else if (type.containsNoCase("text/plain") || type.containsNoCase("application/x-www-form-urlencoded")) {
        _qvParamSet params;
        params.addQueryParams(body, false);
        params.getParamValue("access_token", accessToken);
        params.getParamValue("refresh_token", refresh);
        params.getParamValue("token_type", tokenType);
    }
    for (StringBuffer* text : {&accessToken, &refresh, &tokenType}) text->trim();
    if (!accessToken.isEmpty() && !refresh.isEmpty()) refreshToken = refresh;
}

}  // namespace quarvel
