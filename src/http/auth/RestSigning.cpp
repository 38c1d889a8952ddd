/*
 * Signs an outgoing REST request by writing credentials into its RestHead. signParams comes first
 * and does work just for OAuth 1.0a values that travel as parameters; signHeader then writes the
 * fields of the other schemes. By then head.target, head.bodyDigest and Content-Type must be
 * final, since the AWS signing reads them. service() looks at the same settings without a request
 * and tells what signing will want of it, such as a length or a body digest. addOAuth1, addAws and
 * addTokens return false when they cannot sign, and signHeader stops at the first of these.
 */
#include "http/auth/RestSigning.h"

#include <ctime>

#include "core/LogBase.h"
#include "io/DateParser.h"
#include "text/CharsetChoice.h"
#include "text/ContentCoding.h"

namespace quarvel {
namespace {

void replaceField(RestHead& head, TextView name, TextView value, LogBase& log) {
    head.header.replaceMimeFieldUtf8(name, value, log);
}

void removeFields(RestHead& head, std::initializer_list<const char*> names) {
    for (const char* name : names) head.header.removeMimeField(name, true);
}

// addOAuth1 takes these out of head.params once it has signed, so that values of an earlier
// signature do not go out beside the new ones.
constexpr const char* oauth1Names[] = {"realm",           "oauth_callback",         "oauth_consumer_key", "oauth_nonce",
                                       "oauth_signature", "oauth_signature_method", "oauth_timestamp",    "oauth_token",
                                       "oauth_verifier",  "oauth_version"};

// The parameters of the request itself, in the charset in which they go out
void addSignedParams(const RestHead& head, const _qvParamSet& params, _qvParamSet& out, LogBase& log) {
    // The signature has to cover the bytes that are sent, so a charset named in Content-Type
    // decides here. No charset, UTF-8 or a name that setByName refuses leaves the text as it is.
    StringBuffer charset;
    head.header.getSubFieldUtf8("Content-Type", "charset", charset);
    charset.trim();
    if (log.isVerbose() && !charset.isEmpty()) log.LogDataSb("charsetFromContentType", charset);
    _qvCharset named;
    const bool converts = !charset.isEmpty() && !charset.beginsWithNoCase("utf-8") && named.setByName(charset);
    for (const StringPair& param : params) {
        StringBuffer name(param.getKeySb()), value(param.getValueSb());
        // OAuth 1.0a does not sign realm, and the oauth_ values to sign come from OAuth1Params,
        // not from the request.
        if (name.isEmpty() || name.equals("realm") || name.beginsWith("oauth_")) continue;
        if (converts)
            for (StringBuffer* text : {&name, &value}) text->convertEncoding(codepage::utf8, named.getCodePage(), &log);
        out.addParam(name, value, true);
    }
}

}  // namespace

bool RestSigning::isEmpty() const {
    // A flag counts even when its token is empty, so that a missing token is not mistaken for
    // having no signer. A password without a login counts as nothing.
    return !oauth1 && basicLogin.isEmpty() && !azureSas && !aws && !hasGoogle && !hasOAuth2 && !hasAzureAd &&
           !azureStorage;
}

RestService RestSigning::service() const {
    RestService service;
    service.wantsLength = azureStorage.has_value();
    if (!aws) return service;
    const bool isV4 = aws->signatureVersion == 4;
    service.signsBody = true;
    service.path = aws->isS3Service() ? RestService::Path::noBlanks : RestService::Path::encoded;
    service.digest = isV4 ? RestService::Digest::sha256 : RestService::Digest::md5;
    service.knownDigest = isV4 ? aws->precomputedSha256 : aws->precomputedMd5;
    // Hex in small letters, as the signer writes its own hashes. An MD5 digest keeps its case,
    // because base64 in a Content-MD5 field depends on it.
    if (isV4) service.knownDigest.toLowerCase();
    return service;
}

bool RestSigning::signParams(RestHead& head, LogBase& log) {
    // True at once unless OAuth 1.0a goes into the query. signHeader tests the opposite, so one of
    // the two calls runs addOAuth1 and the other leaves it alone.
    return !oauth1 || !oauth1InQuery || addOAuth1(head, log) || fail(log, "Unable to add OAuth1 header.");
}

bool RestSigning::signHeader(RestHead& head, LogBase& log) {
    if (oauth1 && !oauth1InQuery && !addOAuth1(head, log)) return fail(log, "Unable to add OAuth1 header..");
    // A shared access signature is not counted: Basic may be written first and is then replaced by
    // it. With one of the schemes listed here, the login is ignored.
    const bool hasOther = oauth1 || hasOAuth2 || aws || hasAzureAd || azureStorage || hasGoogle;
    if (!hasOther && !basicLogin.isEmpty()) addBasic(head, log);
    if (azureSas) {
        LogContextExitor context(log, "addAzureSasAuthorization");
        log.LogInfo("Using Azure SAS Authorization...");
        StringBuffer token;
        // A failure here is logged but does not end the signing; the steps below still run.
        if (generateSasToken(*azureSas, token, log))
            replaceField(head, "Authorization", "SharedAccessSignature " + std::string(token.view()), log);
        else
            log.LogError("Failed to generate SAS token.");
    }
    if (aws && !addAws(head, log)) return fail(log, "Unable to add AWS authorization header.");
    if (!addTokens(head, log)) return false;
    return !azureStorage || addAuthAzureStorage(*azureStorage, head, log) ||
           fail(log, "Unable to add Azure authorization.");
}

// OAuth 1.0a (RFC 5849), as a field or as parameters
bool RestSigning::addOAuth1(RestHead& head, LogBase& log) {
    LogContextExitor context(log, "addOAuth1Authorization");
    // Needed in both modes: with the values in the query, an old field would otherwise stay in the
    // header.
    removeFields(head, {"Authorization"});
    const std::string_view path = head.path;
    // Without a question mark find gives npos, which min turns into the path's length, so the
    // query is empty and the path whole. For "/a?b=1" question is 2 and the query starts at 3.
    const size_t question = std::min(path.find('?'), path.size());
    _qvParamSet requestParams, inPath;
    inPath.addQueryParams(path.substr(std::min(question + 1, path.size())), false);
    addSignedParams(head, inPath, requestParams, log);
    addSignedParams(head, head.params, requestParams, log);
    StringBuffer url(head.tls ? "https://" : "http://");
    StringBuffer host(head.host);
    host.toLowerCase();
    url.append(host);
    if (head.port != (head.tls ? 443 : 80)) url.append2(":", std::to_string(head.port));
    url.append2(path.starts_with('/') ? "" : "/", path.substr(0, question));
    if (log.isVerbose()) log.LogDataSb("oauth1_url", url);

    // Work on the shared parameters stays inside this call, whose result is the method's own.
    // Method, URL, request parameters, timestamp and nonce have to be set before oauth1_generate
    // signs them.
    return oauth1([&](OAuth1Params& params) {
        constexpr int usualNonce = 32;
        // The nonce left from before sets the size of the next one: 40 characters ask genNonce for
        // 20, none or a single one for 32.
        const int nonceSize = int(params.nonce.getSize() / 2);
        params.method.setString(head.verb);
        params.url = url;
        params.extraParams = requestParams;
        params.genTimestamp();
        if (!params.genNonce(nonceSize ? nonceSize : usualNonce, log) || !params.oauth1_generate(log)) return false;

        for (const char* name : oauth1Names) head.params.removeParam(name, true);
        // A verifier means that the user's consent has come back, so the callback is no longer
        // sent.
        const bool asksFirst = params.verifier.isEmpty();
        if (oauth1InQuery) {
            const std::pair<const char*, const StringBuffer*> added[] = {
                {"realm", &params.realm},
                {"oauth_callback", asksFirst ? &params.callback : nullptr},
                {"oauth_consumer_key", &params.consumerKey},
                {"oauth_nonce", &params.nonce},
                {"oauth_signature", &params.signature},
                {"oauth_signature_method", &params.signatureMethod},
                {"oauth_timestamp", &params.timestamp},
                {"oauth_token", &params.token},
                {"oauth_verifier", &params.verifier},
                {"oauth_version", &params.version},
            };
            for (const auto& [name, value] : added)
                if (value && !value->isEmpty()) head.params.addParam(name, *value, false);
            return true;
        }
        std::string value = "OAuth ";
        const std::pair<const char*, const StringBuffer*> items[] = {
            {"oauth_token", &params.token},
            {"oauth_nonce", &params.nonce},
            {"oauth_consumer_key", &params.consumerKey},
            {"oauth_signature_method", &params.signatureMethod},
            {"oauth_timestamp", &params.timestamp},
            {"oauth_version", &params.version},
            {" realm", &params.realm},
            {"oauth_callback", asksFirst ? &params.callback : nullptr},
            {"oauth_signature", &params.signature},
            {"oauth_verifier", &params.verifier},
        };
        // Empty until an item has been written, so that skipped items leave no stray comma.
        const char* separator = "";
        for (const auto& [name, content] : items) {
            if (!content || content->isEmpty()) continue;
            // Encoded in a copy, so that params keeps the plain value. Base64 in a signature may
            // hold "+" and "=", which go out as "%2B" and "%3D".
            StringBuffer encoded(*content);
            ContentCoding::urlEncodeSbRfc3986Comma(encoded);
            value += std::string(separator) + name + "=\"" + std::string(encoded.view()) + "\"";
            separator = ", ";
        }
        replaceField(head, "Authorization", value, log);
        return true;
    });
}

void RestSigning::addBasic(RestHead& head, LogBase& log) const {
    const bool isLocal = head.host.equalsNoCase("localhost") || head.host.equals("127.0.0.1");
    // A refusal does not fail the request, which goes on without the field.
    if (!head.isPrivate && !isLocal && !log.hasOption("AllowInsecureBasicAuth")) {
        log.LogError("Quarvel disallows using Basic authentication over a non-secure connection.");
        removeFields(head, {"Authorization"});  // an earlier request may have left it there
        return;
    }
    StringBuffer login, value("Basic ");
    login.setSecure(true);
    value.setSecure(true);
    // "user" and "pass" give "Basic dXNlcjpwYXNz". Base64 can be turned back into the password,
    // hence the secure flag on both buffers.
    login.append3(basicLogin, ":", basicPassword);
    value.appendBase64(login.getString(), login.getSize());
    replaceField(head, "Authorization", value, log);
}

bool RestSigning::addAws(RestHead& head, LogBase& log) const {
    LogContextExitor context(log, "addAuthAws");
    const bool isV4 = aws->signatureVersion == 4;
    removeFields(head, {"Date", "Authorization"});
    head.header.setAllowEncoding(false);  // what is signed is what goes out
    // awsAuthHeaderV4 signs a Content-MD5 field that it finds, so whether it stays must be settled
    // before that call.
    if (isV4 && !log.hasOption("AllowAwsV4ContentMD5")) removeFields(head, {"Content-MD5"});
    StringBuffer digest(head.bodyDigest), value, date;
    digest.trim();
    // Version 2 signs the digest as an argument, and the field has to show the same text.
    if (!isV4 && !digest.isEmpty()) replaceField(head, "Content-MD5", digest, log);
    _qvDateParser::generateCurrentGmtDateRFC822(date);
    date.replaceAllOccurrences("+0000", "GMT");
    log.LogDataLong("AwsSignatureVersion", aws->signatureVersion);

    const size_t question = std::min(head.target.view().find('?'), head.target.getSize());
    StringBuffer path(head.target.view().substr(0, question)), query;
    bool success;
    if (isV4) {
        _qvAwsS3::buildAwsCanonicalQueryParams(head.target.view().substr(std::min(question + 1, head.target.getSize())),
                                               query, log);
        // All but S3 sign the path as it is sent, encoded once more.
        path.percentEncodeUrl();
        // "%20" becomes "%2520" here, while S3 keeps "%20".
        if (!aws->isS3Service()) path.replaceAllOccurrences("%", "%25");
        // The payload is passed empty, so a body counts just through digest and needs
        // head.bodyDigest beforehand. When digest is empty, the signer fills it with the hash of
        // no bytes. It also adds x-amz-date and x-amz-content-sha256 to the header.
        success = aws->signer().awsAuthHeaderV4(head.verb, path, query, head.header, {}, digest, value, log);
    } else {
        StringBuffer type, signedMd5;
        head.header.getMimeFieldUtf8("Content-Type", type);
        success = aws->signer().awsAuthHeaderV2(head.verb, head.header, aws->canonicalizedResourceV2, {}, digest, type,
                                                date, signedMd5, value, log);
    }
    if (!success) return fail(log, "Failed to add AWS authentication.");
    // This can wait until after the signing: version 4 does not sign Date, and version 2 was given
    // this same text.
    replaceField(head, "Date", date, log);
    replaceField(head, "Authorization", value, log);
    return true;
}

bool RestSigning::addTokens(RestHead& head, LogBase& log) const {
    const auto addBearer = [&](const StringBuffer& token, const char* missing) {
        if (token.isEmpty()) return fail(log, missing);
        replaceField(head, "Authorization", "Bearer " + std::string(token.view()), log);
        return true;
    };
    if (hasGoogle && !addBearer(googleToken, "No Google API access token.")) return false;
    if (hasOAuth2) {
        // An empty type is taken for Bearer. An empty token skips this test, so that addBearer
        // reports the missing token.
        if (!oauth2Token.isEmpty() && !oauth2TokenType.isEmpty() && !oauth2TokenType.equalsNoCase("Bearer")) {
            log.LogDataSb("token_type", oauth2TokenType);
            return fail(log, "Unrecognized token type");
        }
        if (!addBearer(oauth2Token, "No OAuth2 access token.")) return false;
    }
    return !hasAzureAd || addBearer(azureAdToken, "No Azure AD access token.");
}

}  // namespace quarvel
