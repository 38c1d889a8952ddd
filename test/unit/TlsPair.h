#pragma once

#include <fstream>
#include <thread>

#include "ScriptedCarrier.h"
#include "net/transport/ConnectionSettings.h"
#include "net/transport/tls/TlsEndpoint.h"
#include "net/transport/tls/TlsProtocol.h"
#include "pki/x509/CertMgr.h"

// Client and server of TLS in one process, without a network.
namespace tls_pair {

using namespace quarvel;

struct Errors : LogBase {
    void LogError(TextView error) override { text.append(error.view()).append("\n"); }
    std::string text;
};

// A certificate with its key.
inline Ref<const SharedCertChain> loadChain(const std::string& name) {
    LogNull log;
    std::string pem;
    for (const char* ending : {".pem", ".key"}) {
        std::ifstream file(std::string(TEST_DATA) + "/certificates/" + name + ending);
        pem.append(std::istreambuf_iterator<char>(file), {});
    }
    Ref<Certificate> own;
    CertMgr().importPemFile(pem, "", &own, log);
    return makeRef<SharedCertChain>(std::vector{own});
}

// One side of a connection, with the log and the findings of its last call.
struct Side {
    explicit Side(Ref<Carrier> carrier) : endpoint(carrier), tls(endpoint) {}
    template <class Call>
    bool run(Call call) {
        log.text.clear();
        return call(tls, io, log);
    }

    ConnectionSettings settings;
    TlsEndpoint endpoint;
    TlsProtocol tls;
    SocketParams io;
    Errors log;
};

struct TlsPair {
    TlsPair() { ScriptedCarrier::join(*clientEnd, *serverEnd); }

    // Both at once, each in its thread.
    template <class Client, class Server>
    bool both(Client clientCall, Server serverCall) {
        bool served = false;
        std::thread other([&] { served = server.run(serverCall); });
        const bool success = client.run(clientCall);
        other.join();
        return success && served;
    }
    bool shakeHands(const char* certificate = "server", const char* host = "localhost") {
        return both([&](TlsProtocol& tls, auto& io,
                        auto& log) { return tls.clientHandshake(host, client.settings, 5000, io, log); },
                    [&](TlsProtocol& tls, auto& io, auto& log) {
                        return tls.serverHandshake(loadChain(certificate), server.settings, 5000, io, log);
                    });
    }
    // What one side says, the other hears.
    static bool talk(Side& from, Side& to, size_t size) {
        DataBuffer sent, received;
        for (size_t i = 0; i < size; ++i) sent.appendChar(uint8_t(i * 31 >> 3));
        if (!from.tls.sendApplicationData(sent.bytes(), 5000, from.io, from.log)) return false;
        while (received.getSize() < size)
            if (!to.tls.receiveApplicationData(received, 5000, to.io, to.log)) return false;
        return received.equals(sent);
    }
    bool talkBothWays() { return talk(client, server, 40000) && talk(server, client, 1); }
    std::string errors() const { return "client: " + client.log.text + "server: " + server.log.text; }

    Ref<ScriptedCarrier> clientEnd = makeRef<ScriptedCarrier>(), serverEnd = makeRef<ScriptedCarrier>();
    Side client{clientEnd}, server{serverEnd};
};

}  // namespace tls_pair
