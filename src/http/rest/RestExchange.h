#pragma once

#include <functional>
#include <memory>

#include "core/ParamSet.h"
#include "header/MimeHeader.h"
#include "net/conn/Socket2.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

class RestExchange;

// Signs a request when its head is assembled.
class RestSigner {
public:
    virtual ~RestSigner() = default;
    virtual bool sign(RestExchange& exchange, TextView verb, TextView path, const DataBuffer* body, LogBase& log) = 0;
};

class RestExchange {
public:
    bool connect(TextView host, int port, bool tls, const ConnectionSettings& settings, const SocketParams& io, LogBase& log);
    bool sendRequest(TextView verb, TextView path, _qvDataSource* body, const SocketParams& io, LogBase& log);
    int readResponseHeader(const SocketParams& io, LogBase& log);
    bool readResponseBody(_qvOutput& out, const SocketParams& io, LogBase& log);

    MimeHeader requestHeader, responseHeader;
    _qvParamSet queryParams, pathParams;

private:
    Ref<Socket2> m_connection;
    TlsSessionInfo m_session;
    std::unique_ptr<RestSigner> m_signer;
};

}  // namespace quarvel
