#include "http/api/AuthAzureAD.h"

#include "http/api/SocketEndpoint.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {

void ClsAuthAzureAD::get_AccessToken(XString& out) const { out.setFromUtf8(m_token.get().text); }

bool ClsAuthAzureAD::ObtainAccessToken(ClsSocket& connection, ProgressEvent* progress) {
    PeerCall call(*this, "ObtainAccessToken", progress);
    const AzureAdClient client = m_client.snapshot();
    AccessToken token;
    m_token.clear();
    RestExchange exchange;
    if (!client.checkSettings(call.log()) || !useConnectionOnce(exchange, connection, call.log()) ||
        !client.requestToken(exchange, token, call.io, call.log()))
        return call.finish(false);
    return call.finish(m_token.take(std::move(token), call.log()));
}

}  // namespace quarvel
