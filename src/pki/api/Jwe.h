#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsBinData;

// Encrypted tokens in compact form (JWE). The key has the length that the header's "alg" names; for PBES2 it is the
// UTF-8 bytes of a password.
class ClsJwe final : public ClsBase {
public:
    bool EncryptJwe(const XString& header, ClsBinData& payload, ClsBinData& key, XString& out);
    // Empties the payload when it fails.
    bool DecryptJwe(const XString& jwe, ClsBinData& key, ClsBinData& payload);
};

}  // namespace quarvel
