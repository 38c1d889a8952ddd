#pragma once

#include <span>

#include "core/XString.h"

namespace quarvel {

// How NTLM proves that somebody knows a password (MS-NLMP 3.3): answers to a server's challenge of 8 bytes. They are
// as good as the password to whoever guesses: no log shows them.
struct NtlmResponses {
    DataBuffer lm, nt;
};

struct NtlmV1Options {
    bool extendedSecurity = false;  // the client's challenge goes into the answer
    bool lmIsNt = false;            // no LM hash is made
    int oemCodePage = 437;
};
NtlmResponses ntlmV1Responses(const XString& password, std::span<const uint8_t> serverChallenge,
                              std::span<const uint8_t> clientChallenge, const NtlmV1Options& options);

// What the client adds to the second version's answer: the time (in units of 100 ns since 1601, lowest byte first), its
// challenge, and what the server said of itself.
void ntlmV2ClientBlock(std::span<const uint8_t> time, std::span<const uint8_t> clientChallenge,
                       std::span<const uint8_t> targetInfo, DataBuffer& out);
NtlmResponses ntlmV2Responses(const XString& userName, const XString& domain, const XString& password,
                              std::span<const uint8_t> serverChallenge, std::span<const uint8_t> clientChallenge,
                              std::span<const uint8_t> clientBlock);

}  // namespace quarvel
