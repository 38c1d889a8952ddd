#pragma once

#include "core/TextView.h"

namespace quarvel {

class LogBase;
class StringBuffer;

// Answers to the challenges of mail servers.

// DIGEST-MD5, RFC 2831. The challenge comes in base64, the answer goes out as text: whoever sends it encodes it. The
// second output is what the server has to answer in turn (rspauth), which proves that it knows the password too.
// Service: "imap", "smtp" … Its own nonce is random unless one is given. False only without random bytes.
struct DigestMd5Login {
    TextView userName, password, service;
    TextView method = "AUTHENTICATE";
};
bool digestMd5_calc(const DigestMd5Login& login, TextView challenge, StringBuffer& out, StringBuffer& rspauth,
                    LogBase& log, TextView cnonce = {});

// CRAM-MD5, RFC 2195. The challenge is decoded already. Appends.
void cramMd5Response(TextView userName, TextView password, TextView challenge, StringBuffer& out);
void hmacMd5Hex(TextView password, TextView challenge, StringBuffer& out);

}  // namespace quarvel
