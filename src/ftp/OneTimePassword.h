#pragma once

#include "core/XString.h"

namespace quarvel {

// One-time passwords (RFC 2289): the server tells a count and a seed, and who logs in answers with what only the pass
// phrase gives.
struct OtpChallenge {
    StringBuffer algorithm, seed;
    int count = 0;

    // Finds one in a reply.
    bool parse(TextView reply);
};

// Replaces the output: sixteen digits in hexadecimal, in groups of four.
void computeOtpResponse(TextView passPhrase, const OtpChallenge& challenge, StringBuffer& out);

}  // namespace quarvel
