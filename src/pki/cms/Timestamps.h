#pragma once

#include "crypto/asn1/Asn1.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class _clsCades;
class _qvIoParams;
class Pkcs7;
struct Pkcs7_SignedData;

// Time stamps by RFC 3161: asked for, checked, and placed in signatures.

struct TimestampRequest {
    TextView hashName = "sha256";  // read leniently
    TextView digest64;             // of what is to be stamped, in base64
    TextView policyOid;            // may be empty
    bool addNonce = false;
    bool requestTsaCert = false;
};
// The output is replaced by a TimeStampReq.
bool createTimestampRequest(const TimestampRequest& request, DataBuffer& out, LogBase& log);

// Gives the status of the reply: 0 and 1 for a token, which replaces the output, and 2 to 5 for a refusal; -1 for what
// cannot be read, -2 for a token whose signature is not good. With an authority given, it or somebody whom it vouches
// for must have signed; who gives one has added what belongs to it to the store.
int verifyTimestampReply(const DataBuffer& reply, SystemCerts& store, const Certificate* authority, DataBuffer& token,
                         LogBase& log);

// Whether those who signed a token, as its check found them, have certificates for time stamps: who signs with another
// one could date back as he likes.
bool isByTimestampAuthority(const Pkcs7& token, LogBase& log);

// A token for the data from the authority that the signing attributes name.
bool getTimestampToken(const DataBuffer& data, DataBuffer& token, const _clsCades& options, const _qvIoParams& io,
                       LogBase& log);

// The unsigned attributes of a signer with this signature, as a SET; none when the options name none. A time stamp that
// is wanted and cannot be had is a failure.
bool createUnauthenticatedAttributes(const DataBuffer& signature, Asn1::Node& out, const _clsCades& options,
                                     const _qvIoParams& io, LogBase& log);

// Records an unsigned attribute of a signer for LastJsonData, below the path ("pkcs7.verify.signerInfo[0]."), and
// checks the token of a time stamp, which the SignedData then holds. False for a bad one, when the options ask for good
// ones.
bool processUnauthAttr(Pkcs7_SignedData& signedData, int signerIndex, TextView oid, const Asn1& values,
                       TextView jsonPath, const _clsCades& options, LogBase& log);

}  // namespace quarvel
