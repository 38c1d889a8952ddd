#include "http/api/AuthAzureAD.h"

#include "http/api/SocketEndpoint.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {

void ClsAuthAzureAD::get_AccessToken(XString& out) const {
    m_token.read([&](auto& token) { out.setFromUtf8(token.text); });
}

void ClsAuthAzureAD::put_AccessToken(const XString& token) {
    m_token.change([&](auto& own) { own.text.setString(token); });
}

bool ClsAuthAzureAD::ObtainAccessToken(ClsSocket& connection, ProgressEvent* progress) {
    PeerCall call(*this, "ObtainAccessToken", progress);
    const AzureAdClient client = m_client.snapshot();
    AccessToken token;
    m_token.change([&](auto& own) { own = token; });
    RestExchange exchange;
    if (!client.checkSettings(call.log()) || !useConnectionOnce(exchange, connection, call.log()) ||
        !client.requestToken(exchange, token, call.io, call.log()))
        return call.finish(false);
    m_token.change([&](auto& own) { own = std::move(token); });
    return call.finish(true);
}

}  // namespace quarvel
