#pragma once

#include "core/XString.h"
#include "io/IoParams.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

// Brings a request to a time-stamp authority and its reply back. Who speaks HTTP implements it.
class TimestampClient : public RefCountedObject {
public:
    struct Request {
        XString url;
        bool withLogin = false;  // the login goes with this request alone
        XString login;
        XBurnAfterUsing password;
        DataBuffer der;  // goes as "application/timestamp-query"
    };
    // The reply replaces the output. False, with the reason in the log, when there is none.
    virtual bool post(const Request& request, DataBuffer& reply, const _qvIoParams& io, LogBase& log) = 0;
    // Those that check the reply's signature. Certificates that come with the reply are added.
    virtual Ref<SystemCerts> certificates() = 0;
};

}  // namespace quarvel
