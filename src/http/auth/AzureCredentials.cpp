#include "http/auth/AzureCredentials.h"

#include <algorithm>

#include "core/LogBase.h"
#include "core/PtrArray.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/hash/HashNames.h"
#include "crypto/hash/Hmac.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

void appendEncoded(TextView text, StringBuffer& out) {
    ContentCoding::urlEncodeRfc3986Comma(text.data(), text.size(), out);
}

// The values of the parameters that the template names, a line for each, and the token without its signature.
void buildStringToSign(const AzureSasSettings& settings, StringBuffer& toSign, StringBuffer& token, LogBase& log) {
    LogContextExitor context(log, "buildStringToSign");
    StringBuffer names(settings.stringToSign);
    size_t lineFeeds = 0;
    for (names.trim(); names.endsWith(","); names.trim(), ++lineFeeds) names.shorten(1);

    ExtPtrArraySb lines;
    names.removeCharOccurrences(' ');
    names.split(lines, ',', false, false);
    toSign.clear();
    for (int i = 0; i < lines.getSize(); ++i) {
        if (i) toSign.appendChar('\n');
        for (const auto& param : settings.params)
            if (param.name.equals(*lines.elementAt(i))) toSign.append(param.value);
    }
    toSign.appendCharN('\n', lineFeeds);

    token.clear();
    if (log.isVerbose()) log.LogDataInt64("numNames", int64_t(settings.params.size()));
    for (const auto& param : settings.params) {
        LogContextExitor each(log, "param");
        StringBuffer encoded;
        appendEncoded(param.value, encoded);
        log.LogDataSb("name", param.name);
        if (param.inToken) log.LogDataSb("paramName", param.tokenName);
        log.LogDataSb("sbValue", param.value);
        log.LogDataSb("sbUrlEncodedValue", encoded);
        if (!param.inToken) continue;
        if (!token.isEmpty()) token.appendChar('&');
        // Who wrote it so has encoded it already.
        const bool isEncoded = param.value.contains("%3A") || param.value.contains("%2F");
        if (log.isVerbose())
            log.LogInfo(isEncoded ? "including the already URL-encoded SAS token..."
                                  : "including the URL encoded SAS token...");
        token.append3(param.tokenName, "=", isEncoded ? param.value : encoded);
    }
    log.LogBracketed("finalStringToSign", toSign);
    log.LogDataSb("intermediateSasToken", token);
}

}  // namespace

AzureSasSettings::Param& AzureSasSettings::param(TextView name) {
    StringBuffer trimmed(name);
    trimmed.trim();
    for (Param& each : params)
        if (each.name.equals(trimmed)) return each;
    params.emplace_back().name.takeSb(trimmed);
    return params.back();
}

bool generateSasToken(const AzureSasSettings& settings, StringBuffer& token, LogBase& log) {
    LogContextExitor context(log, "generateSasToken");
    StringBuffer toSign;
    buildStringToSign(settings, toSign, token, log);
    log.LogDataQpSb("stringToSign_in_qp_encoding", toSign);

    const bool isServiceBus = std::ranges::any_of(settings.params, [](const auto& param) {
        return param.name.equals("resourceURI") && param.value.containsNoCase("servicebus");
    });
    DataBuffer key, mac;
    key.setSecure(true);
    if (isServiceBus)
        key.appendSb(settings.accessKey);
    else if (!decodeWholeBase64(settings.accessKey, key) || key.isEmpty())
        return (token.clear(), fail(log, "The access key is no base64."));
    if (!Hmac::doHmacToDb(toSign.getString(), toSign.getSize(), key.getData(), key.getSize(), HashId::sha256, mac)) {
        token.clear();
        return fail(log, "HMAC-SHA256 failed.");
    }
    StringBuffer signature;
    signature.appendBase64(mac.getData(), mac.getSize());
    token.append(token.isEmpty() ? "sig=" : "&sig=");
    appendEncoded(signature, token);
    return true;
}

}  // namespace quarvel
