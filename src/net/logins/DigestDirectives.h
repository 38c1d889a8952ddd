#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/TextView.h"

namespace quarvel {

// A list of directives as digest challenges have it: realm="a, b", nonce="x", qop="auth,auth-int". A comma inside
// quotes divides nothing. Values come without their quotes, but as they were written between them: so they are
// digested.
class DigestDirectives {
public:
    DigestDirectives() = default;
    explicit DigestDirectives(std::string_view list);
    // Those of the Digest challenge in an HTTP header field, which may hold others too: of several the one for MD5.
    static DigestDirectives ofDigestChallenge(std::string_view field);

    // Names are compared without regard to case; the last of a name counts, and none is empty.
    TextView get(std::string_view name) const;
    // What to answer to the offered qualities of protection: "auth" if it is among them.
    TextView chosenQop() const;
    const std::vector<std::pair<std::string, std::string>>& all() const { return m_directives; }

private:
    std::vector<std::pair<std::string, std::string>> m_directives;
};

}  // namespace quarvel
