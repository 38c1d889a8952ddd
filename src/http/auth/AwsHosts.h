#pragma once

#include "core/TextView.h"

namespace quarvel {

// Whether a host is one of Amazon Web Services.
bool isAwsHost(TextView host);
// What the name of such a host says of its region and its service; empty where it says nothing.
TextView awsRegionOf(TextView host);
TextView awsServiceOf(TextView host);

}  // namespace quarvel
