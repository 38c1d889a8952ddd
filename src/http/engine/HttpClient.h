#pragma once

#include <vector>

#include "core/Guarded.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpResult.h"
#include "net/conn/Socket2.h"
#include "text/UrlObject.h"

namespace quarvel {

class HttpConnection;

class HttpClient {
public:
    bool httpRequestStr(TextView verb, TextView url, XString& body, const HttpControl& control,
                        const ConnectionSettings& settings, SocketParams& io, LogBase& log);
    void disconnectAll(ProgressMonitor* monitor, LogBase& log);
    HttpResult lastResult() const { return m_last.snapshot(); }

private:
    QuarvelCritSec m_lock;
    std::vector<Ref<Socket2>> m_pool;
    Guarded<HttpResult> m_last;
};

}  // namespace quarvel
