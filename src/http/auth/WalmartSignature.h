#pragma once

#include "core/StringBuffer.h"
#include "core/TextView.h"

namespace quarvel {

class LogBase;

struct WalmartRequest {
    TextView url, consumerId, method;
};
// JSON with the signature, the time and a correlation id, as a marketplace's request wants them. The private key is any
// text that holds one.
bool walmartSignature(const WalmartRequest& request, TextView privateKey, StringBuffer& json, LogBase& log);

}  // namespace quarvel
