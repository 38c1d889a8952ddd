/*
 * Signs consumer id, URL, method and time with an RSA private key and SHA-256, and writes the
 * result as JSON together with a random correlation id.
 */
#include "http/auth/WalmartSignature.h"

#include <ctime>

#include "core/LogBase.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/RsaSettings.h"
#include "crypto/random/Random.h"

namespace quarvel {

bool walmartSignature(const WalmartRequest& request, TextView privateKey, StringBuffer& json, LogBase& log) {
    // Whole seconds with three zeros behind them make milliseconds: 1700000000 gives
    // "1700000000000". The JSON repeats the signed text, so both show one time.
    const std::string timestamp = std::to_string(std::time(nullptr)) + "000";
    DataBuffer text, signature, id;
    // Order and line ends are part of what is signed: id, URL, method, each trimmed.
    for (TextView part : {request.consumerId, request.url, request.method}) {
        StringBuffer line(part);
        line.trim();
        text.appendSb(line);
        text.appendChar('\n');
    }
    text.appendStr(timestamp + "\n");

    _qvPublicKey key;
    if (!key.loadAnyString(true, privateKey, {}, log) || !key.isPrivateKey()) return fail(log, "Invalid private key.");
    if (!key.isRsa()) return fail(log, "Failed to import private key.");
    if (!rsaSignData(text, "SHA256", *key.rsaKey(), signature, {}, log))
        return fail(log, "Failed to RSA sign the string.");
    if (!genRandomBytes(8, id, log)) return false;
    json.setString("{ \"signature\": \"");
    signature.encodeDB("base64", json);
    json.append3("\", \"timestamp\": \"", timestamp, "\", \"correlation_id\": \"");
    id.encodeDB("hex", json);
    return json.append("\" }");
}

}  // namespace quarvel
