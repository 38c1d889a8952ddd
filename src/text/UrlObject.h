#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;

class UrlObject {
public:
    bool loadUrl(TextView url, LogBase& log);
    StringBuffer host, path, query, fragment, login, password;
    int port = 80;
    bool tls = false;
};

}  // namespace quarvel
