#include "http/api/AuthGoogle.h"

#include "http/api/SocketEndpoint.h"
#include "net/transport/api/PeerCall.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

void ClsAuthGoogle::get_AccessToken(XString& out) const { out.setFromUtf8(m_token.get().text); }

void ClsAuthGoogle::put_ExpireNumSeconds(int seconds) {
    m_account.change([=](auto& account) { account.expireNumSeconds = std::clamp(seconds, 1, 3600); });
}

void ClsAuthGoogle::put_Iat(int64_t unixSeconds) {
    m_account.change([=](auto& account) { account.issuedAt = unixSeconds; });
}

int ClsAuthGoogle::get_NumSecondsRemaining() const {
    AccessToken token = m_token.get();
    token.lifetime = get_ExpireNumSeconds();
    return token.getSecondsRemaining();
}

void ClsAuthGoogle::keepSettings(KeptSettings& kept) const {
    ClsBase::keepSettings(m_token.keepIn(kept.keep(m_account, m_p12)));
}

Ref<ClsPfx> ClsAuthGoogle::GetP12() { return m_p12.snapshot(); }

bool ClsAuthGoogle::SetP12(ClsPfx& key) {
    Ref<ClsPfx> held(&key);  // the former one is released outside the lock
    m_p12.change([&](auto& own) { std::swap(own, held); });
    m_token.nameAnother();
    return true;
}

bool ClsAuthGoogle::ObtainAccessToken(ClsSocket& connection, ProgressEvent* progress) {
    PeerCall call(*this, "ObtainAccessToken", progress);
    const GoogleAccount account = m_account.snapshot();
    const Ref<ClsPfx> p12 = m_p12.snapshot();
    AccessToken token;
    m_token.clear();

    const bool usesP12 = p12 && account.jsonKey.isEmpty();
    _qvPublicKey key;
    if (usesP12) {
        LogContextExitor context(call.log(), "usingP12");
        const Ref<ClsPrivateKey> first = p12->pfxGetPrivateKey(0, call.log());
        if (!first || !first->copyPrivateKeyTo(key, call.log())) {
            call.log().LogError("Failed to use private key.");
            return call.finish(false);
        }
    }
    StringBuffer assertion;
    RestExchange exchange;
    if (!account.makeAssertion(usesP12 ? &key : nullptr, assertion, call.log()) ||
        !useConnectionOnce(exchange, connection, call.log()) ||
        !requestGoogleToken(assertion, exchange, token, call.io, call.log()))
        return call.finish(false);
    return call.finish(m_token.take(std::move(token), call.log()));
}

}  // namespace quarvel
