#pragma once

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

struct OAuth1Params {
    StringBuffer consumerKey, consumerSecret, token, tokenSecret, realm, callback, verifier, signatureMethod;
    DataBuffer rsaKeyDer;
};

}  // namespace quarvel
