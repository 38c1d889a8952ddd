#pragma once

#include "core/ParamSet.h"

namespace quarvel {

class LogBase;

// Signs a request to the Amazon Marketplace Web Service: "Timestamp" and "Signature" become parameters of it, in place
// of those that are there. The parameters come out sorted.
bool addMwsSignature(TextView verb, TextView host, TextView path, TextView secretKey, _qvParamSet& params,
                     LogBase& log);

}  // namespace quarvel
