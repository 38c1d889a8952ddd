#pragma once

#include "net/transport/ConnectionSettings.h"

namespace quarvel {

class LogBase;

// The proxy that this system names for a host: in the user's settings file, else in the variables http_proxy,
// https_proxy and no_proxy of the environment. Sets host and port, and a login that comes with them. False: none.
bool findSystemProxy(TextView host, bool tls, ConnectionSettings::HttpProxy& proxy, LogBase& log);

// Whether a list like no_proxy has the host: names with all below them, addresses, nets ("10.0.0.0/8"), or "*".
bool isOnNoProxyList(TextView host, TextView list);

}  // namespace quarvel
