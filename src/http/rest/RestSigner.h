#pragma once

#include "core/ParamSet.h"
#include "header/MimeHeader.h"

namespace quarvel {

// The head of a request while it is assembled: what a signer sees of it, and may change.
struct RestHead {
    TextView verb;
    TextView path;  // as the caller gave it
    MimeHeader& header;
    _qvParamSet& params;    // of the query, or of a form
    StringBuffer target{};  // the path with its query, once the parameters have joined it
    TextView bodyDigest{};  // as RestService wants it; empty when nobody knows
    uint64_t bodyLength = 0;
    MimeHeader::SkippedFields skips{};  // fields that the request has, and that don't go out

    StringBuffer host{};  // that the connection was opened to
    int port = 0;
    bool tls = false;
    bool isPrivate = false;  // nobody on the way can read it: TLS, an SSH tunnel, or nothing is sent at all
};

// What a service asks of its requests besides the signature.
struct RestService {
    enum class Path : uint8_t { asGiven, noBlanks, encoded } path = Path::asGiven;
    enum class Digest : uint8_t { none, md5, sha256 } digest = Digest::none;  // base64, hexadecimal
    StringBuffer knownDigest;  // of the body that is to come; else it is computed
    bool signsBody = false;    // large bodies wait for "100 Continue", and requests without one have no type
    bool wantsLength = false;  // no chunked streams
};

// Signs requests. The exchange calls it for each head that it assembles, so that no time, nonce or signature is used
// twice. False, with the reason in the log, and nothing is sent.
class RestSigner {
public:
    virtual ~RestSigner() = default;
    virtual RestService service() const { return {}; }
    // Before the parameters join the path
    virtual bool signParams(RestHead& /*head*/, LogBase&) { return true; }
    // When all is known but the fields that it adds
    virtual bool signHeader(RestHead& head, LogBase& log) = 0;
};

}  // namespace quarvel
