#pragma once

#include "core/ClsBase.h"

namespace quarvel {

// Signatures that need no object of their own.
class ClsAuthUtil final : public ClsBase {
public:
    bool WalmartSignature(const XString& requestUrl, const XString& consumerId, const XString& privateKey,
                          const XString& requestMethod, XString& out);
};

}  // namespace quarvel
