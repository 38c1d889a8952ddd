#include "ssh/transport/SshTransport.h"

#include <gtest/gtest.h>

#include <thread>

#include "ScriptedCarrier.h"
#include "SshServers.h"
#include "TempFolder.h"
#include "core/Logger.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/KeyHolder.h"
#include "ssh/transport/SshCarrier.h"
#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshMessages.h"

namespace quarvel {
namespace {

struct SshTransportTest : TempFolder {
    _qvLogger log;
    const SocketParams io;
    Ref<SshTransport> transport = makeRef<SshTransport>();
    Ref<SshConnection> connection;

    std::string errors() {
        StringBuffer text;
        log.LastErrorText(text);
        return text.getString();
    }
    bool connect(int port) {
        log.ClearLog();
        connection = nullptr;
        transport->settings.port = port;
        transport->settings.hostname.setString("127.0.0.1");
        return transport->sshConnectAndSetup(ConnectionSettings(), io, log);
    }
    // The first answer under the new keys of both directions
    bool offersLogin() {
        connection = makeRef<SshConnection>(transport);
        StringBuffer methods;
        return SshLogin(*connection, io, log).getAuthMethods(methods);
    }
    bool login() {
        connection = makeRef<SshConnection>(transport);
        _qvPublicKey key;
        return loadKey(key) && SshLogin(*connection, io, log).sshAuthenticatePk(XString(sshLoginName()), key);
    }
    bool loadKey(_qvPublicKey& key) {
        DataBuffer file;
        return file.loadFileUtf8(sshLoginKey(folder), log) && key.loadAnyFormat(file, log);
    }
    // Both directions have the same keys as the server: it opens a channel, or says why not.
    bool isInStep() {
        SshChannel::Refusal refusal;
        return connection->openChannel(SshChannelOpening(), 20000, io, log, &refusal) || refusal.code;
    }
};

TEST_F(SshTransportTest, AgreesWithOpenSsh) {
    const std::pair<const char*, std::vector<const char*>> options[] = {
        {"KexAlgorithms",
         {"curve25519-sha256", "curve25519-sha256@libssh.org", "ecdh-sha2-nistp256", "ecdh-sha2-nistp384",
          "ecdh-sha2-nistp521", "diffie-hellman-group-exchange-sha256", "diffie-hellman-group-exchange-sha1",
          "diffie-hellman-group14-sha1", "diffie-hellman-group1-sha1"}},
        {"Ciphers",
         {"chacha20-poly1305@openssh.com", "aes128-ctr", "aes192-ctr", "aes256-ctr", "aes128-cbc", "aes192-cbc",
          "aes256-cbc", "3des-cbc"}},
        // It has its own.
        {"Ciphers chacha20-poly1305@openssh.com\nMACs", {"hmac-sha2-256-etm@openssh.com"}},
        {"Ciphers aes128-ctr\nMACs", {"hmac-sha1", "hmac-md5", "hmac-sha2-256", "hmac-sha2-512", "hmac-sha1-96"}},
    };
    for (auto& [option, names] : options)
        for (const char* name : names) {
            SCOPED_TRACE(name);
            const auto server = startSshd(folder, std::string(option) + " " + name);
            EXPECT_TRUE(connect(server->port)) << errors();
            EXPECT_TRUE(login()) << errors();
            EXPECT_TRUE(transport->reKey(io, log)) << errors();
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
        EXPECT_TRUE(transport->reKey(io, log)) << errors();
        EXPECT_TRUE(isInStep()) << errors();
    };
    check(startDropbear(folder), false);
    sshLoginKey(folder);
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

// What goes up comes back as its digest, with so many numbers behind it.
bool isAnsweredRightly(const Ref<SshConnection>& connection, char letter) {
    constexpr size_t size = 3'000'000;
    constexpr int count = 400'000;
    LogNull log;
    const SocketParams io;
    const std::string sent(size, letter);
    DataBuffer digest, received;
    StringBuffer expected;
    doHashToDb(sent.data(), size, digest, HashId::sha256);
    digest.toHexSb(expected);
    expected.toLowerCase();
    expected.append("  -\n");
    for (int i = 1; i <= count; ++i) {
        expected.appendInt(i);
        expected.append("\n");
    }
    const auto channel = connection->openChannel(SshChannelOpening(), 60000, io, log);
    size_t sentCount = 0;
    if (!channel || !channel->sendReqExec("sha256sum; seq 1 " + std::to_string(count), 60000, io, log) ||
        !channel->send({reinterpret_cast<const uint8_t*>(sent.data()), size}, sentCount, 60000, io, log) ||
        !channel->sendEof(log))
        return false;
    const auto hasNews = [](const auto& status) { return status.dataSize > 0 || status.isClosed(); };
    while (channel->await(hasNews, 60000, io, log) && channel->take(received) > 0) {
    }
    return received.text() == TextView(expected).view();
}

// Both sides renew the keys all the time, and nobody who sends or receives is disturbed; nor is he through a second
// server, whose connection runs in a channel of the first.
TEST_F(SshTransportTest, RenewsKeysWhileTenChannelsAreBusy) {
    const auto server = startSshd(folder, "RekeyLimit 1M"), second = startSshd(folder, "RekeyLimit 1M");
    ASSERT_TRUE(connect(server->port) && login()) << errors();
    for (const bool isDirect : {true, false}) {
        SCOPED_TRACE(isDirect);
        const Ref<SshTransport> first = transport;
        if (!isDirect) {
            transport = makeRef<SshTransport>();
            const auto connectThrough = [&, way = connection](const SocketParams& channelIo, LogBase& channelLog) {
                return Ref<Carrier>(SshCarrier::connect(way, "127.0.0.1", second->port, 20000, channelIo, channelLog));
            };
            ASSERT_TRUE(transport->sshConnectAndSetup(connectThrough, io, log) && login()) << errors();
        }
        std::atomic<int> busy = 10, right = 0, renewed = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < 10; ++i)
            threads.emplace_back([&, i] {
                right += isAnsweredRightly(connection, char('a' + i));
                --busy;
            });
        // Without a pause the servers might have no time for anything but keys.
        for (; busy > 0 && transport->reKey(io, log) && first->reKey(io, log); ++renewed)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        for (auto& thread : threads) thread.join();
        EXPECT_EQ(right, 10);
        EXPECT_GT(renewed, 3);
        EXPECT_TRUE(transport->isConnected(log)) << errors();
    }
}

// What a server may say before it says who it is.
TEST_F(SshTransportTest, ReadsIdentifications) {
    const struct {
        std::string said;
        const char* error;  // none: the version is read
    } cases[] = {
        {"SSH-2.0-x\r\n", nullptr},
        {"SSH-1.99-x\n", nullptr},
        {"Welcome!\r\n\r\nSSH-2.0-x y\r\n", nullptr},
        {"SSH-1.5-x\r\n", "The older SSH v1.* protocol is not supported."},
        {"220 ftp ready\r\n", "You are trying to connect to an FTP server."},
        {std::string(9000, 'x'), "The server's first line is too long."},
        {std::string(1100, '\n'), "The server sends too many lines before its version."},
        {"SSH-2.0-x", "Failed to read initial server version string"},
    };
    for (auto& [said, error] : cases) {
        SCOPED_TRACE(said.substr(0, 30));
        log.ClearLog();
        const auto connectScript = [script = said](const SocketParams&, LogBase&) {
            auto server = makeRef<ScriptedCarrier>();
            server->arrives(script);
            server->closes();
            return Ref<Carrier>(server);
        };
        EXPECT_FALSE(transport->sshConnectAndSetup(connectScript, io, log));
        EXPECT_NE(errors().find(error ? error : "The SSH connection was closed."), std::string::npos) << errors();
        EXPECT_TRUE(error || transport->serverVersion().beginsWith("SSH-"));
    }
}

// Beside the first keys nothing may come, where both sides know why: OpenSSH judges that we count as it does.
TEST_F(SshTransportTest, HearsWhatAStrangerPutsBeforeTheKeys) {
    const uint8_t ignore[] = {SshMessage::ignore, 0, 0, 0, 0};
    for (const bool isStrict : {true, false})
        for (const bool comesFirst : {true, false}) {
            SCOPED_TRACE(std::to_string(isStrict) + std::to_string(comesFirst));
            log.ClearLog();
            SshOffer offer(SshSettings(), "", log);
            if (isStrict) offer.kexMethods += ",kex-strict-s-v00@openssh.com";
            SshPacketWriter writer;
            DataBuffer kexInit, said;
            ASSERT_TRUE(offer.build_kexInit(kexInit, log));
            said.append("SSH-2.0-x\r\n", 11);
            ASSERT_TRUE((!comesFirst || writer.write(ignore, said, log)) && writer.write(kexInit.bytes(), said, log) &&
                        writer.write(ignore, said, log));
            const auto connectScript = [&](const SocketParams&, LogBase&) {
                auto server = makeRef<ScriptedCarrier>();
                server->arrives(said.text());
                server->closes();
                return Ref<Carrier>(server);
            };
            EXPECT_FALSE(transport->sshConnectAndSetup(connectScript, io, log));
            const char* const error = !isStrict    ? "The SSH connection was closed."
                                      : comesFirst ? "The server's first message is no KEXINIT."
                                                   : "A message came that is no part of the first key exchange.";
            EXPECT_NE(errors().find(error), std::string::npos) << errors();
        }
}

// Cuts or changes what arrives behind a number of bytes.
class Damage final : public Carrier {
public:
    Damage(Ref<Carrier> below, size_t at, bool cuts) : m_below(std::move(below)), m_at(at), m_cuts(cuts) {}
    bool receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) override {
        if (m_cuts && m_received >= m_at) return !(io.found.closed = true);
        if (m_cuts) most = std::min(most, m_at - m_received);
        const size_t start = out.getSize();
        if (!m_below->receive(most, out, timeoutMs, io, log)) return false;
        const size_t count = out.getSize() - start;
        if (!m_cuts && m_at >= m_received && m_at < m_received + count) out.getData()[start + m_at - m_received] ^= 4;
        m_received += count;
        return true;
    }
    bool send(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
              LogBase& log) override {
        return m_below->send(bytes, sent, timeoutMs, io, log);
    }
    bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) override {
        return m_below->waitReadable(timeoutMs, io, log);
    }
    bool isConnected(LogBase& log) override { return m_below->isConnected(log); }
    bool close(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) override {
        return m_below->close(waitMs, abortive, io, log);
    }
    Carrier* below() const override { return m_below.get(); }

private:
    const Ref<Carrier> m_below;
    const size_t m_at;
    const bool m_cuts;
    size_t m_received = 0;
};

// Wherever something is cut off or changed, the connection ends, and the log says why. What no key protects yet may
// change unseen where it means nothing: the padding of the first packets.
TEST_F(SshTransportTest, EndsWhereSomethingIsDamaged) {
    const auto server = startSshd(folder);
    transport->idleTimeoutMs = 200;
    for (size_t at = 1; at < 1350; at += 37)
        for (const bool cuts : {true, false}) {
            SCOPED_TRACE(std::to_string(at) + (cuts ? " cut" : " changed"));
            log.ClearLog();
            connection = nullptr;
            const auto connectDamaged = [&](const SocketParams& io, LogBase& socketLog) {
                auto socket = makeRef<QuarvelSocket>();
                EXPECT_TRUE(socket->connectSocket("127.0.0.1", server->port, {}, io, socketLog));
                return Ref<Carrier>(makeRef<Damage>(socket, at, cuts));
            };
            const bool connected = transport->sshConnectAndSetup(connectDamaged, io, log);
            EXPECT_FALSE(cuts && connected && login());
            EXPECT_TRUE(connected || errors().size() > 300) << errors();
        }
}

}  // namespace
}  // namespace quarvel
