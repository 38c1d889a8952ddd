#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "net/transport/ConnectionSettings.h"

namespace quarvel {

// The base of every class that connects: it keeps the settings, whose members stand in bind/connection.h.
class _clsTcp : public ClsBase {
public:
    void get_SocksHostname(XString& out) const { text(out, [](auto& s) -> auto& { return s.socks.hostname; }); }
    void put_SocksHostname(const XString& host) {
        m_settings.change([&](auto& s) { s.socks.hostname = host; });
    }
    int get_SocksPort() const {
        return m_settings.read([](auto& s) { return s.socks.port; });
    }
    void put_SocksPort(int port) {
        m_settings.change([&](auto& s) { s.socks.port = port; });
    }
    virtual void put_SoRcvBuf(int size) {
        m_settings.change([&](auto& s) { s.receiveBufferSize = size; });
    }
    int get_SoRcvBuf() const {
        return m_settings.read([](auto& s) { return s.receiveBufferSize; });
    }

protected:
    template <class Field>
    void text(XString& out, Field field) const {
        m_settings.read([&](auto& s) { out = field(s); });
    }
    Guarded<ConnectionSettings> m_settings;
};

class _clsTls : public _clsTcp, public SystemCertsHolder {
public:
    bool get_RequireSslCertVerify() const {
        return m_settings.read([](auto& s) { return s.tls.requireCertVerify; });
    }
    void put_RequireSslCertVerify(bool verify) {
        m_settings.change([&](auto& s) { s.tls.requireCertVerify = verify; });
    }
};

}  // namespace quarvel
