/*
 * Checks argon2() against known tags and against settings it has to refuse. Both tests go through
 * tag(), which hashes with one fixed salt and returns the result as lowercase hex, so success and
 * refusal are compared as plain strings.
 */
#include <gtest/gtest.h>

#include "core/Logger.h"
#include "crypto/pk/Argon2.h"

using namespace quarvel;

static std::string tag(TextView password, const Argon2Settings& settings, LogBase& log) {
    DataBuffer salt, out;
    StringBuffer hex;
    salt.appendStr("somesalt");
    // Hex is written only on success, so a refusal comes back as an empty string.
    if (argon2({reinterpret_cast<const uint8_t*>(password.data()), password.size()}, salt.bytes(), out, settings, log))
        out.toHexSb(hex);
    hex.toLowerCase();
    return std::string(hex.view());
}

// Debian's program argon2 gave these: "argon2 somesalt -id -k 130 -t 2 -p 3 -l 64 -v 13 -r".
TEST(Argon2, MatchesTheReference) {
    LogNull log;
    // The numbers follow the order of the command line: -k 130 -t 2 -p 3 -l 64 is {argon2id, 130,
    // 2, 3, 64}, and 64 octets of tag make 128 hex digits.
    const std::pair<Argon2Settings, const char*> samples[] = {
        {{Argon2Settings::argon2i, 64, 3, 2, 80},
         "a9c5422b0a89d33cf759788833ae38586632b94fcaa1625561a94214f3322f00da9598b8005e59773f7384567e140232c9dc32984b4f"
         "dffef71118514fe94526cd3f53240cc6ee99086c3d56552e4c3e"},
        {{Argon2Settings::argon2id, 130, 2, 3, 64},
         "762ff6b6f0e3ce3e9158584dd957c7f5a43d99f0872eddcdd5c25a91dc6f4a011094e3ff0d673ff74e0ac593f7287d126c799f74be79"
         "9bb6f16d268dca5035a0"},
        {{Argon2Settings::argon2id, 8, 1, 1, 16}, "9339c750ad80744f49510d89cf02f010"},
        {{Argon2Settings::argon2d, 2048, 2, 4, 32}, "88b9a788457fd8f9828dd01eb24f5441006e6d68cebe2295f5d0fab86a21594f"},
    };
    for (auto& [settings, expected] : samples) EXPECT_EQ(tag("päss", settings, log), expected);
}

TEST(Argon2, RefusesWhatWouldNeverEnd) {
    _qvLogger log;
    // Each lane needs 8 blocks of memory, so 15 is one too few for 2 lanes. In the last entry 8 *
    // 0x24000000 is 0x120000000, which cut to 32 bits equals the memory given, so the product has
    // to be formed in a wider type.
    const Argon2Settings refused[] = {
        {Argon2Settings::argon2id, 0, 0, 0},        {Argon2Settings::argon2id, 15, 1, 2},
        {Argon2Settings::argon2id, 8192, 0, 1},     {Argon2Settings::argon2id, 8192, 1u << 31, 1},
        {Argon2Settings::argon2id, 1u << 31, 1, 1}, {Argon2Settings::argon2id, 0x20000000, 1, 0x24000000},
    };
    for (const Argon2Settings& settings : refused) EXPECT_EQ(tag("", settings, log), "");
}
