#pragma once

#include "net/transport/tls/TlsMessages.h"

namespace quarvel {

class SystemCerts;

// Whether a received chain can be trusted. One path is checked: from the peer's own certificate, the first in the
// list, by way of other received ones and those at hand, to a root that is trusted here. On success the list becomes
// that path. The store may be null. Nothing is said of host names, nor of revocation.
bool validateServerCerts(TlsCertificateList& certificates, SystemCerts* store, LogBase& log);
// The same for a client. Its root must have one of these names, unless there are none.
bool validateClientCerts(TlsCertificateList& certificates, const std::vector<StringBuffer>& acceptableCaNames,
                         SystemCerts* store, LogBase& log);

}  // namespace quarvel
