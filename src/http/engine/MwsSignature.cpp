#include "http/engine/MwsSignature.h"

#include "core/Format.h"
#include "core/LogBase.h"
#include "crypto/hash/Hmac.h"
#include "io/SysTime.h"
#include "text/ContentCoding.h"

namespace quarvel {
namespace {

void appendEncoded(const StringBuffer& text, StringBuffer& out) {
    ContentCoding::urlEncodeRfc3986(text.getString(), text.getSize(), out);
}

}  // namespace

bool addMwsSignature(TextView verb, TextView host, TextView path, TextView secretKey, _qvParamSet& params,
                     LogBase& log) {
    params.removeParam("Signature", true);
    params.removeParam("Timestamp", true);
    QuarvelSysTime now;
    now.getCurrentGmt();
    StringBuffer timestamp;
    formatToSb(timestamp, "%04d-%02d-%02dT%02d:%02d:%02dZ", now.year, now.month, now.day, now.hour, now.minute,
               now.second);
    log.LogDataSb("timestamp", timestamp);
    params.addParam("Timestamp", timestamp, true);
    params.sortByName(true);

    StringBuffer text;
    for (TextView line : {verb, host, path}) text.append2(line, "\n");
    const char* separator = "";
    for (auto& param : params) {
        text.append(std::exchange(separator, "&"));
        appendEncoded(param.getKeySb(), text);
        text.appendChar('=');
        appendEncoded(param.getValueSb(), text);
    }
    log.LogBracketed("stringToSign", text);

    uint8_t mac[32];
    Hmac::hmacSha256(secretKey.data(), secretKey.size(), text.getString(), text.getSize(), mac);
    StringBuffer signature;
    signature.appendBase64(mac, sizeof mac);
    return params.addParam("Signature", signature, true);
}

}  // namespace quarvel
