#include "ssh/transport/SshTransport.h"

#include <gtest/gtest.h>
#include <pwd.h>

#include "SshServers.h"
#include "TempFolder.h"
#include "core/Logger.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/SshWire.h"
#include "ssh/transport/SshMessages.h"

namespace quarvel {
namespace {

struct Received final : SshPackets::Receiver {
    std::mutex lock;
    std::vector<std::string> messages;
    Verdict messageReceived(SshPackets::Bytes payload, LogBase&) override {
        std::lock_guard guard(lock);
        messages.emplace_back(reinterpret_cast<const char*>(payload.data()), payload.size());
        return Verdict::taken;
    }
    size_t count() {
        std::lock_guard guard(lock);
        return messages.size();
    }
};

struct SshTransportTest : TempFolder {
    _qvLogger log;
    Received received;
    Ref<SshTransport> transport = makeRef<SshTransport>();

    SshTransportTest() { transport->setReceiver(&received); }
    std::string errors() {
        StringBuffer text;
        log.LastErrorText(text);
        return text.getString();
    }
    bool connect(int port) {
        transport->settings.port = port;
        transport->settings.hostname.setString("127.0.0.1");
        return transport->sshConnectAndSetup(ConnectionSettings(), SocketParams(), log);
    }
    // The type of what the server answers; 0: nothing.
    int ask(const DataBuffer& request) {
        const size_t before = received.count();
        const SocketParams io;
        const bool isAnswered = transport->send("a request", request.bytes(), 20000, io, log) &&
                                transport->await([&] { return received.count() > before; }, 20000, io, log);
        return isAnswered ? uint8_t(received.messages.back()[0]) : 0;
    }
    // Logs in by a key that the server's folder allows.
    bool login() {
        uint8_t seed[32] = {7}, key[32], signature[64];
        ed25519KeyPairFromSeed(seed, key);
        DataBuffer service, blob, request, text;
        service.appendChar(SshMessage::serviceRequest);
        packSshCString("ssh-userauth", service);
        if (ask(service) != SshMessage::serviceAccept) return false;
        packSshCString("ssh-ed25519", blob);
        packSshStringBytes(key, blob);
        StringBuffer line("ssh-ed25519 ");
        blob.encodeDB("base64", line);
        write("authorized_keys", line.getString());
        request.appendChar(SshMessage::userauthRequest);
        for (const TextView field :
             {TextView(::getpwuid(::getuid())->pw_name), TextView("ssh-connection"), TextView("publickey")})
            packSshCString(field, request);
        packSshBool(true, request);
        packSshCString("ssh-ed25519", request);
        packSshString(blob, request);
        packSshString(transport->sessionId(), text);
        text.appendDb(request);
        ed25519Sign(text.bytes(), seed, key, signature);
        DataBuffer proof;
        packSshCString("ssh-ed25519", proof);
        packSshStringBytes(signature, proof);
        packSshString(proof, request);
        return ask(request) == SshMessage::userauthSuccess;
    }
    // Both directions have the same keys as the server.
    bool isInStep() {
        DataBuffer request;
        request.appendChar(SshMessage::globalRequest);
        packSshCString("keepalive@openssh.com", request);
        packSshBool(true, request);
        return ask(request) == SshMessage::requestFailure;
    }
};

TEST_F(SshTransportTest, AgreesWithOpenSsh) {
    const std::pair<const char*, std::vector<const char*>> options[] = {
        {"KexAlgorithms",
         {"curve25519-sha256@libssh.org", "ecdh-sha2-nistp256", "ecdh-sha2-nistp384", "ecdh-sha2-nistp521",
          "diffie-hellman-group-exchange-sha256", "diffie-hellman-group-exchange-sha1", "diffie-hellman-group14-sha1",
          "diffie-hellman-group1-sha1"}},
        {"Ciphers",
         {"chacha20-poly1305@openssh.com", "aes128-ctr", "aes192-ctr", "aes256-ctr", "aes128-cbc", "aes192-cbc",
          "aes256-cbc", "3des-cbc"}},
        {"Ciphers aes128-ctr\nMACs", {"hmac-sha1", "hmac-md5", "hmac-sha2-256", "hmac-sha2-512", "hmac-sha1-96"}},
    };
    for (auto& [option, names] : options)
        for (const char* name : names) {
            SCOPED_TRACE(name);
            const auto server = startSshd(folder, std::string(option) + " " + name);
            EXPECT_TRUE(connect(server->port)) << errors();
            EXPECT_TRUE(login()) << errors();
            EXPECT_TRUE(transport->reKey(SocketParams(), log)) << errors();
            EXPECT_TRUE(isInStep()) << errors();
        }
}

}  // namespace
}  // namespace quarvel
