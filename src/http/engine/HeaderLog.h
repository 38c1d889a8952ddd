#pragma once

#include "core/LogBase.h"

namespace quarvel {

// Logs the header of a request or an answer without the credentials, cookies and signatures that stand in it.
void logHttpHeader(TextView tag, TextView header, LogBase& log);

}  // namespace quarvel
