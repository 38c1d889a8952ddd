#include "http/api/AuthAzureAD.h"

#include "core/MethodFrame.h"
#include "http/api/SocketEndpoint.h"

namespace quarvel {

void ClsAuthAzureAD::get_AccessToken(XString& out) const {
    m_token.read([&](auto& token) { out.setFromUtf8(token.text); });
}

void ClsAuthAzureAD::put_AccessToken(const XString& token) {
    m_token.change([&](auto& own) { own.text.setString(token); });
}

bool ClsAuthAzureAD::ObtainAccessToken(ClsSocket& connection, ProgressEvent* progress) {
    MethodFrame frame(*this, "ObtainAccessToken", MethodFrame::waiting);
    ProgressMonitor monitor(*this, progress);
    const AzureAdClient client = m_client.snapshot();
    AccessToken token;
    m_token.change([&](auto& own) { own = token; });
    RestExchange exchange;
    if (!client.checkSettings(frame.log()) || !useConnectionOnce(exchange, connection, frame.log()) ||
        !client.requestToken(exchange, token, SocketParams(&monitor), frame.log()))
        return frame.finish(false);
    m_token.change([&](auto& own) { own = std::move(token); });
    return frame.finish(true);
}

}  // namespace quarvel
