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

    uint8_t seed[32] = {7}, publicKey[32];
    DataBuffer publicBlob;

    void SetUp() override {
        TempFolder::SetUp();
        transport->setReceiver(&received);
        ed25519KeyPairFromSeed(seed, publicKey);
        packSshCString("ssh-ed25519", publicBlob);
        packSshStringBytes(publicKey, publicBlob);
        StringBuffer line("ssh-ed25519 ");
        publicBlob.encodeDB("base64", line);
        write("authorized_keys", std::string(line.getString()) + "\n");
    }
    std::string errors() {
        StringBuffer text;
        log.LastErrorText(text);
        return text.getString();
    }
    bool connect(int port) {
        log.ClearLog();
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
    // The first answer under the new keys of both directions.
    bool offersLogin() {
        DataBuffer service;
        service.appendChar(SshMessage::serviceRequest);
        packSshCString("ssh-userauth", service);
        return ask(service) == SshMessage::serviceAccept;
    }
    // By the key that the server's folder allows.
    bool login() {
        uint8_t signature[64];
        DataBuffer request, text, proof;
        if (!offersLogin()) return false;
        request.appendChar(SshMessage::userauthRequest);
        packSshCString(::getpwuid(::getuid())->pw_name, request);
        packSshCString("ssh-connection", request);
        packSshCString("publickey", request);
        packSshBool(true, request);
        packSshCString("ssh-ed25519", request);
        packSshString(publicBlob, request);
        packSshString(transport->sessionId(), text);
        text.appendDb(request);
        ed25519Sign(text.bytes(), seed, publicKey, signature);
        packSshCString("ssh-ed25519", proof);
        packSshStringBytes(signature, proof);
        packSshString(proof, request);
        return ask(request) == SshMessage::userauthSuccess;
    }
    // Both directions have the same keys as the server.
    bool isInStep() {
        DataBuffer request;
        request.appendChar(SshMessage::globalRequest);
        packSshCString("nobody-knows-this", request);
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

TEST_F(SshTransportTest, ChecksHostKeysOfEveryKind) {
    const struct {
        const char *keyType, *algorithm, *fingerprint;
    } cases[] = {
        {"rsa", "ssh-rsa", "ssh-rsa 3072 "},
        {"rsa", "rsa-sha2-256", "ssh-rsa 3072 "},
        {"rsa", "rsa-sha2-512", "ssh-rsa 3072 "},
        {"dsa", "ssh-dss", "ssh-dss 1024 "},
        {"ecdsa -b 256", "ecdsa-sha2-nistp256", "ecdsa-sha2-nistp256 256 "},
        {"ecdsa -b 384", "ecdsa-sha2-nistp384", "ecdsa-sha2-nistp384 384 "},
        {"ecdsa -b 521", "ecdsa-sha2-nistp521", "ecdsa-sha2-nistp521 528 "},
        {"ed25519", "ssh-ed25519", "ssh-ed25519  "},
    };
    for (auto& [keyType, algorithm, expected] : cases) {
        SCOPED_TRACE(algorithm);
        const auto server = startSshd(folder, std::string("HostKeyAlgorithms ") + algorithm, keyType);
        EXPECT_TRUE(connect(server->port)) << errors();
        EXPECT_TRUE(offersLogin()) << errors();
        StringBuffer fingerprint;
        transport->getFingerprint(fingerprint);
        EXPECT_TRUE(fingerprint.beginsWith(expected)) << fingerprint.getString();
        // Of Ed25519 the bare key is digested.
        if (std::string_view(keyType) == "ed25519") continue;
        const std::string judged = runProgram("ssh-keygen -l -E md5 -f " + sshHostKey(folder, keyType));
        const std::string digest = std::string(fingerprint.getString()).substr(strlen(expected));
        EXPECT_NE(judged.find("MD5:" + digest + " "), std::string::npos) << judged;
    }
}

TEST_F(SshTransportTest, AgreesWithOthers) {
    const auto check = [&](std::unique_ptr<ServerProgram> server, bool logsIn) {
        EXPECT_TRUE(connect(server->port)) << errors();
        EXPECT_TRUE(logsIn ? login() : offersLogin()) << errors();
        if (!logsIn) return;
        EXPECT_TRUE(transport->reKey(SocketParams(), log)) << errors();
        EXPECT_TRUE(isInStep()) << errors();
    };
    check(startDropbear(folder), false);
    const std::string keys = "authorized_client_keys='" + folder + "authorized_keys'";
    for (const char* cipher : {"arcfour128", "arcfour256", "blowfish-cbc", "chacha20-poly1305@openssh.com"}) {
        SCOPED_TRACE(cipher);
        check(startAsyncSsh(folder, keys + ", encryption_algs=['" + cipher + "']"), true);
    }
    transport->settings.allowCompression = true;
    for (const char* compression : {"zlib", "zlib@openssh.com"}) {
        SCOPED_TRACE(compression);
        check(startAsyncSsh(folder, keys + ", compression_algs=['" + compression + "']"), true);
    }
    check(startSshd(folder, "Compression delayed"), true);
    transport->settings.allowCompression = false;
    check(startSshProftpd(folder, "SFTPCiphers blowfish-cbc\nSFTPDigests hmac-ripemd160"), false);
    check(startSshProftpd(folder, "SFTPCompression on"), false);
}

// A server that takes nothing but compression gets it, on a second connection.
TEST_F(SshTransportTest, OffersCompressionToWhoWantsIt) {
    const auto server = startAsyncSsh(folder, "compression_algs=['zlib']");
    EXPECT_TRUE(connect(server->port)) << errors();
    EXPECT_TRUE(offersLogin()) << errors();
    EXPECT_TRUE(transport->settings.allowCompression);
}

}  // namespace
}  // namespace quarvel
