#include "net/logins/NtlmResponses.h"

#include <algorithm>

#include "crypto/Secrets.h"
#include "crypto/cipher/CryptDes.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Md4.h"
#include "crypto/hash/Md5.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

// DES under a key of 56 bits, which stand seven to a byte.
void desBlock(const uint8_t* key, const uint8_t* in, DataBuffer& out) {
    LogNull log;
    _qvSymSettings settings;
    uint8_t spread[8];
    for (int i = 0; i < 8; ++i) {
        const int before = i ? key[i - 1] : 0, here = i < 7 ? key[i] : 0;
        spread[i] = uint8_t((before << (8 - i) | here >> i) & 0xFE);
    }
    settings.key.append(spread, sizeof spread);
    wipeMemory(spread, sizeof spread);
    settings.cipherMode = CipherMode::ecb;
    settings.keyLength = 64;
    _qvCryptDes des;
    des.initCrypt(true, settings, nullptr, log);
    des.encryptBlock(in, out.getAppendPtr(8));
    out.addToSize(8);
}

// The 16 bytes of a hash are three keys, filled up with zeros.
void desLong(const SecretBytes& hash, const uint8_t* challenge, DataBuffer& out) {
    SecretBytes keys;
    keys.appendDb(hash);
    keys.appendCharN(0, 21 - std::min<size_t>(hash.getSize(), 21));
    for (size_t i = 0; i < 21; i += 7) desBlock(keys.getData() + i, challenge, out);
}

SecretBytes ntHash(const XString& password) {
    SecretBytes hash;
    _qvMd4().digestUtf16(password, hash);
    return hash;
}

SecretBytes lmHash(const XString& password, int oemCodePage) {
    XBurnAfterUsing upper;
    upper.copyFromX(password);
    upper.toUpperCase();
    SecretBytes text, hash;
    upper.getConverted(oemCodePage, text);
    text.appendCharN(0, 14);
    for (size_t i = 0; i < 14; i += 7) desBlock(text.getData() + i, reinterpret_cast<const uint8_t*>("KGS!@#$%"), hash);
    return hash;
}

void appendHmac(const SecretBytes& key, Bytes first, Bytes second, DataBuffer& out) {
    SecretBytes message;
    message.append(first);
    message.append(second);
    Hmac::hmacMd5(key.getData(), key.getSize(), message.getData(), message.getSize(), out.getAppendPtr(16));
    out.addToSize(16);
}

}  // namespace

NtlmResponses ntlmV1Responses(const XString& password, Bytes serverChallenge, Bytes clientChallenge,
                              const NtlmV1Options& options) {
    NtlmResponses responses;
    if (options.extendedSecurity) {
        uint8_t digest[16];
        _qvMd5 md5;
        md5.update(serverChallenge);
        md5.update(clientChallenge);
        md5.final(digest);
        desLong(ntHash(password), digest, responses.nt);
        responses.lm.append(clientChallenge);
        responses.lm.appendCharN(0, 16);
        return responses;
    }
    desLong(ntHash(password), serverChallenge.data(), responses.nt);
    if (options.lmIsNt)
        responses.lm.appendDb(responses.nt);
    else
        desLong(lmHash(password, options.oemCodePage), serverChallenge.data(), responses.lm);
    return responses;
}

void ntlmV2ClientBlock(Bytes time, Bytes clientChallenge, Bytes targetInfo, DataBuffer& out) {
    out.appendTwoBytes(1, 1);
    out.appendCharN(0, 6);
    out.append(time);
    out.append(clientChallenge);
    out.appendCharN(0, 4);
    out.append(targetInfo);
    out.appendCharN(0, 4);
}

NtlmResponses ntlmV2Responses(const XString& userName, const XString& domain, const XString& password,
                              Bytes serverChallenge, Bytes clientChallenge, Bytes clientBlock) {
    XString name(userName);
    name.toUpperCase();
    name.appendX(domain);
    DataBuffer identity;
    name.getUtf16Db(false, identity);
    SecretBytes key;
    appendHmac(ntHash(password), identity.bytes(), {}, key);

    NtlmResponses responses;
    appendHmac(key, serverChallenge, clientBlock, responses.nt);
    responses.nt.append(clientBlock);
    appendHmac(key, serverChallenge, clientChallenge, responses.lm);
    responses.lm.append(clientChallenge);
    return responses;
}

}  // namespace quarvel
