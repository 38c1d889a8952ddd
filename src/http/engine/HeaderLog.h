#pragma once

#include "core/LogBase.h"

namespace quarvel {

// The header of a request or an answer without the credentials, cookies and signatures that stand in it.
std::string httpHeaderForLog(TextView header);
void logHttpHeader(TextView tag, TextView header, LogBase& log);

}  // namespace quarvel
