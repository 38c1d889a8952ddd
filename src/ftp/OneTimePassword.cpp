#include "ftp/OneTimePassword.h"

#include <cstdio>

#include "crypto/hash/HashDispatch.h"

namespace quarvel {

namespace {

constexpr size_t foldedSize = 8;

// A digest's halves are put over each other. SHA-1 has five words, of which the RFC turns the bytes round.
void fold(const uint8_t* digest, int hashId, uint8_t* out) {
    if (hashId != HashId::sha1) {
        for (size_t i = 0; i < foldedSize; ++i) out[i] = digest[i] ^ digest[i + foldedSize];
        return;
    }
    for (size_t i = 0; i < 4; ++i) {
        out[3 - i] = digest[i] ^ digest[i + 8] ^ digest[i + 16];
        out[7 - i] = digest[i + 4] ^ digest[i + 12];
    }
}

}  // namespace

bool OtpChallenge::parse(TextView reply) {
    const StringBuffer text(reply);
    if (!text.containsNoCase("required for skey")) return false;
    const char* start = text.findSubstr("otp-md");
    if (!start) start = text.findSubstr("otp-sha1");
    if (!start) return false;
    const std::string words(start);
    char name[32], seedText[32];
    if (std::sscanf(words.c_str(), "%31s %d %31s", name, &count, seedText) != 3) return false;
    algorithm.setString(name);
    seed.setString(seedText);
    return true;
}

void computeOtpResponse(TextView passPhrase, const OtpChallenge& challenge, StringBuffer& out) {
    const int hashId = challenge.algorithm.containsNoCase("md5")   ? HashId::md5
                       : challenge.algorithm.containsNoCase("md4") ? HashId::md4
                                                                   : HashId::sha1;
    StringBuffer start;
    start.setSecure(true);
    start.append(challenge.seed);
    start.toLowerLatin1();
    start.append(passPhrase);
    uint8_t digest[20], folded[foldedSize];
    doHash(start.getString(), start.getSize(), digest, hashId);
    fold(digest, hashId, folded);
    for (int i = 0; i < challenge.count; ++i) {
        doHash(folded, foldedSize, digest, hashId);
        fold(digest, hashId, folded);
    }
    out.clear();
    for (size_t i = 0; i < foldedSize; ++i) {
        out.appendHex(folded[i], false, 2);
        if (i % 2) out.appendChar(' ');
    }
}

}  // namespace quarvel
