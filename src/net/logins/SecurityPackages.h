#pragma once

#include "core/DataBuffer.h"
#include "core/XString.h"

namespace quarvel {

class LogBase;
class _qvIoParams;

// Carries the tokens of a security package to a server, and its answers back.
class PackageExchange3 {
public:
    virtual ~PackageExchange3() = default;
    virtual bool exchangePackage(const DataBuffer& /*token*/, DataBuffer& /*answer*/, const _qvIoParams&, LogBase&) {
        return false;
    }
    virtual bool sendFinal(const DataBuffer& /*token*/, const _qvIoParams&, LogBase&) { return false; }
};

// Logins that a system does by itself, with the account of who works on it. This system has no such packages: callers
// ask for the index of one, are told that there is none, and use their own mechanisms.
class QuarvelSSPI {
public:
    int getPackageIndex(TextView) const { return -1; }
    void setPackageExchange(PackageExchange3&) {}
    bool authenticate(int packageIndex, const XString& domain, const XString& userName, const XString& password,
                      const _qvIoParams& io, LogBase& log);
    bool sspiBegin(TextView packageName, const XString& domain, const XString& userName, const XString& password,
                   DataBuffer& token, LogBase& log);
    bool sspiNext(const DataBuffer& serverToken, DataBuffer& token, bool& finished, bool& authenticated, LogBase& log);
};

}  // namespace quarvel
