#pragma once

#include "xmldsig/ReferenceData.h"

namespace quarvel {

// What a signature covers, and how.
struct SignedReference : ReferenceTransforms {
    std::string id, digestMethod, digestValue;
    int hashId() const;
    // From the element's text
    static SignedReference parse(std::string_view text);
};

struct SignedInfo {
    std::string canonicalization, prefixList, signatureMethod;
    std::vector<SignedReference> references;

    // From the element's text. False for what is none.
    bool parse(std::string_view text, LogBase& log);
};

}  // namespace quarvel
