#pragma once

#include "core/TextView.h"

namespace quarvel {

class LogBase;
class StringBuffer;

// Digest authentication, RFC 2617: quality "auth", by MD5 or MD5-sess.
struct DigestRequest {
    TextView login, password, method, uri;
};

// Gives the value of an Authorization field for a challenge, the value of a WWW-Authenticate or Proxy-Authenticate
// field. Its own nonce is random unless one is given.
bool calcDigestAuthHeader(const DigestRequest& request, TextView challenge, StringBuffer& out, LogBase& log,
                          TextView cnonce = {});

}  // namespace quarvel
