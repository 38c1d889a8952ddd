#pragma once

#include "core/XString.h"
#include "header/MimeHeader.h"

namespace quarvel {

struct HttpResult {
    int status = 0;
    MimeHeader header;
    StringBuffer finalRedirectUrl;
    bool wasRedirected = false, fromCache = false;
};

}  // namespace quarvel
