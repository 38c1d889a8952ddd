#pragma once

#include "core/DataBuffer.h"
#include "core/Ref.h"
#include "io/IoParams.h"

namespace quarvel {

class Certificate;

// Brings what authorities say of revoked certificates. Who speaks HTTP implements it. The addresses come from
// certificates that nobody may have checked, so that nothing of the application's goes there: no login, no cookie, no
// header field, no client certificate.
class RevocationClient : public RefCountedObject {
public:
    // A responder's reply to an OCSP request, whatever it says.
    virtual bool askResponder(TextView url, const DataBuffer& request, DataBuffer& reply, const _qvIoParams& io,
                              LogBase& log) = 0;
    // An authority's list of revoked certificates, as it is served.
    virtual bool fetchCrl(TextView url, DataBuffer& crl, const _qvIoParams& io, LogBase& log) = 0;
    // Both replace the output. False, with the reason in the log, when nothing came.
};

// Asks the responder at an address, as getOcspUrl gives it, whether a certificate was revoked. Gives an OcspVerdict,
// and the reply (DER), which is worth keeping where the verdict is ocspGood.
int askOcspResponder(RevocationClient& client, TextView url, const Certificate& certificate, const Certificate& issuer,
                     DataBuffer& reply, const _qvIoParams& io, LogBase& log);

}  // namespace quarvel
