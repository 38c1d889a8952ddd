#include "net/logins/SecurityPackages.h"

#include "core/LogBase.h"

namespace quarvel {

bool QuarvelSSPI::authenticate(int packageIndex, const XString&, const XString&, const XString&, const _qvIoParams&,
                               LogBase& log) {
    log.LogError("Failed to acquire alternate credentials: package index out of range");
    log.LogDataLong("PackageIndex", packageIndex);
    log.LogDataLong("NumPackages", 0);
    return fail(log, "QuarvelSSPI.authenticate: cannot acquire alternate credentials");
}

bool QuarvelSSPI::sspiBegin(TextView packageName, const XString&, const XString&, const XString&, DataBuffer& token,
                            LogBase& log) {
    LogContextExitor context(log, "sspiBegin");
    token.clear();
    log.LogError("Failed to get SSPI package index by name");
    log.LogData("packageName", packageName);
    return false;
}

bool QuarvelSSPI::sspiNext(const DataBuffer&, DataBuffer& token, bool& finished, bool& authenticated, LogBase& log) {
    LogContextExitor context(log, "sspiNext");
    token.clear();
    finished = true;
    authenticated = false;
    return fail(log, "No SSPI package is selected.");
}

}  // namespace quarvel
