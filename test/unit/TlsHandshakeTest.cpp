#include <gtest/gtest.h>

#include <random>

#include "TlsPair.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "net/transport/tls/TlsClientHandshake.h"

using namespace tls_pair;

namespace {

TEST(TlsHandshake, EverySuiteInEveryVersionThatItIsFor) {
    constexpr int protocols[] = {30, 31, 32, 33};
    for (const TlsCipherSuite& suite : tlsCipherSuites())
        for (const int protocol : protocols) {
            if (!suite.fits(TlsVersion(0x0300 + protocol - 30))) continue;
            SCOPED_TRACE(std::string(suite.name) + " " + std::to_string(protocol));
            TlsPair pair;
            pair.client.settings.tls.protocol = protocol;
            pair.server.settings.tls.allowedCiphers.setFromUtf8(suite.name);
            const bool ec = suite.keyExchange == TlsKeyExchange::ecdheEcdsa;
            ASSERT_TRUE(pair.shakeHands(ec ? "server-ec" : "server")) << pair.errors();
            EXPECT_TRUE(pair.talkBothWays()) << pair.errors();
            StringBuffer version, chosen;
            pair.client.tls.getVersionAndSuiteNames(version, chosen);
            EXPECT_STREQ(chosen.getString(), suite.name);
            EXPECT_EQ(pair.client.tls.getNumServerCerts(), 1);
        }
}

TEST(TlsHandshake, EitherSideRenegotiates) {
    TlsPair pair;
    ASSERT_TRUE(pair.shakeHands()) << pair.errors();
    const auto renegotiate = [](Side& side) {
        return [&side](TlsProtocol& tls, auto& io, auto& log) {
            return tls.initiateRenegotiate(side.settings, 5000, io, log);
        };
    };
    const auto receive = [](TlsProtocol& tls, auto& io, auto& log) {
        DataBuffer nothing;
        return tls.receiveApplicationData(nothing, 5000, io, log) && nothing.isEmpty() && io.found.renegotiated;
    };
    EXPECT_TRUE(pair.both(renegotiate(pair.client), receive)) << pair.errors();
    EXPECT_TRUE(pair.talkBothWays()) << pair.errors();
    EXPECT_TRUE(pair.both(receive, renegotiate(pair.server))) << pair.errors();
    EXPECT_TRUE(pair.talkBothWays()) << pair.errors();
}

// While one thread sends, another answers a wish to renegotiate: the keys change between two records.
TEST(TlsHandshake, DataGoOnWhileTheKeysChange) {
    TlsPair pair;
    pair.server.settings.tls.allowedCiphers.setFromUtf8("TLS_RSA_WITH_AES_128_CBC_SHA");
    ASSERT_TRUE(pair.shakeHands()) << pair.errors();
    constexpr size_t size = 300000;
    DataBuffer data, received;
    for (size_t i = 0; i < size; ++i) data.appendChar(uint8_t(i * 7 >> 5));
    SocketParams sendingIo, receivingIo;
    LogNull sendingLog, receivingLog;
    std::thread sending([&] {
        for (size_t at = 0; at < size; at += 100)
            EXPECT_TRUE(
                pair.client.tls.sendApplicationData(data.bytes().subspan(at, 100), 5000, sendingIo, sendingLog));
    });
    std::thread receiving([&] {
        DataBuffer nothing;
        while (pair.client.tls.receiveApplicationData(nothing, 5000, receivingIo, receivingLog) &&
               !pair.client.tls.isCloseNotifyReceived()) {
        }
    });
    for (int i = 0; i < 5; ++i)
        EXPECT_TRUE(pair.server.run([&](TlsProtocol& tls, auto& io, auto& log) {
            return tls.initiateRenegotiate(pair.server.settings, 5000, io, log);
        })) << pair.errors();
    while (received.getSize() < size &&
           pair.server.tls.receiveApplicationData(received, 5000, pair.server.io, pair.server.log)) {
    }
    EXPECT_TRUE(received.equals(data)) << pair.errors();
    pair.server.tls.sendCloseNotify(1000, pair.server.io, pair.server.log);
    sending.join();
    receiving.join();
}

TEST(TlsHandshake, ATimeOutLosesNothing) {
    TlsPair pair;
    ASSERT_TRUE(pair.shakeHands()) << pair.errors();
    // From here on, what the client sends comes to the server by hand.
    const auto elsewhere = makeRef<ScriptedCarrier>();
    ScriptedCarrier::join(*pair.clientEnd, *elsewhere);
    const size_t before = pair.clientEnd->sent.size();
    DataBuffer text, out;
    text.appendStr("Dear Mr. Smith,");
    ASSERT_TRUE(pair.client.tls.sendApplicationData(text.bytes(), 0, pair.client.io, pair.client.log));
    const std::string record = pair.clientEnd->sent.substr(before);
    for (size_t i = 0; i < record.size(); ++i) {
        EXPECT_FALSE(pair.server.tls.receiveApplicationData(out, pollOnce, pair.server.io, pair.server.log));
        EXPECT_TRUE(pair.server.io.hasOnlyTimedOut());
        pair.serverEnd->arrives(record.substr(i, 1));
    }
    EXPECT_TRUE(pair.server.tls.receiveApplicationData(out, pollOnce, pair.server.io, pair.server.log));
    EXPECT_TRUE(out.equals(text));
}

TEST(TlsHandshake, AClientShowsWhatItIsAskedFor) {
    const StringBuffer root = "C=AT, O=Quarvel Tests, CN=Test Root";
    const struct {
        const char *name, *certificate, *authority;
        bool accepted;
    } cases[] = {
        {"nobody asks", "client", nullptr, true},
        {"the right one", "client", root.getString(), true},
        {"none", nullptr, root.getString(), false},
        {"of another authority", "stranger", root.getString(), false},
        {"no such authority", "client", "CN=Nobody", false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        TlsPair pair;
        pair.server.settings.certs = makeRef<SystemCerts>();
        pair.server.settings.certs->addCertificate(loadChain("root")->getCertificate(0), pair.server.log);
        if (test.authority) pair.server.tls.addAcceptableCaDn(test.authority);
        if (test.certificate) pair.client.settings.tls.clientChain = loadChain(test.certificate);
        EXPECT_EQ(pair.shakeHands(), test.accepted) << pair.errors();
        if (!test.accepted) continue;
        EXPECT_TRUE(pair.talkBothWays());
        EXPECT_EQ(pair.server.tls.getNumClientCerts() > 0, test.authority != nullptr);
        EXPECT_EQ(pair.client.tls.getNumAcceptableCaDns(), test.authority != nullptr);
    }
}

// A token that keeps its key to itself and signs as such devices do.
class Token final : public Pkcs11Session {
public:
    explicit Token(const Certificate& owner) {
        LogNull log;
        owner.copyPrivateKeyTo(m_key, log);
    }
    int keyType() const { return m_key.getKeyType(); }

    bool isUserLoggedIn() const override { return true; }
    void forgetLogin() override {}
    uint32_t lastResult() const override { return 0; }
    bool pkcs11Login(int, TextView, bool, LogBase&) override { return true; }
    bool pkcs11_sign(uint64_t, const DataBuffer& data, DataBuffer& signature, const SignSettings& settings,
                     LogBase& log) override {
        _qvPrngR250 random;
        if (const _qvEccKey* ecc = m_key.eccKey())
            return !settings.asnEncode && ecc->eccSignHash(data.bytes(), random, signature, _qvEccKey::Form::raw, log);
        if (!settings.asnEncode) return Rsa2::signSslSig(data.bytes(), *m_key.rsaKey(), signature, log);
        return Rsa2::padAndSignHash(data.bytes(), *m_key.rsaKey(), RsaHalf::privateKey, signature,
                                    {.hashId = settings.hashId}, log);
    }

private:
    _qvPublicKey m_key;
};

TEST(TlsHandshake, AClientsKeyMayStayOnItsToken) {
    for (const char* name : {"client", "server-ec"})
        for (const int protocol : {30, 31, 32, 33}) {
            SCOPED_TRACE(std::string(name) + " " + std::to_string(protocol));
            const Ref<Certificate> owner = loadChain(name)->getCertificate(0);
            const auto certificate = Certificate::createFromX509(owner->x509());
            const auto token = makeRef<Token>(*owner);
            certificate->linkToPkcs11Session({token, token->keyType(), 256, 1});

            TlsPair pair;
            pair.client.settings.tls.protocol = protocol;
            pair.client.settings.tls.clientChain = makeRef<SharedCertChain>(std::vector{certificate});
            pair.server.settings.certs = makeRef<SystemCerts>();
            pair.server.settings.certs->addCertificate(loadChain("root")->getCertificate(0), pair.server.log);
            pair.server.tls.addAcceptableCaDn("C=AT, O=Quarvel Tests, CN=Test Root");
            ASSERT_TRUE(pair.shakeHands()) << pair.errors();
            EXPECT_TRUE(pair.talkBothWays());
            EXPECT_GT(pair.server.tls.getNumClientCerts(), 0);
        }
}

TEST(TlsHandshake, PinsDecide) {
    StringBuffer pin;
    LogNull log;
    loadChain("server")->getCertificate(0)->x509()->getSpkiFingerprint("sha256", "base64", pin, log);
    for (const bool right : {true, false}) {
        TlsPair pair;
        pair.client.settings.tls.pinSet.setFromUtf8(right ? "sha256, base64, AAAA, " : "sha256, base64, AAAA, BBBB");
        if (right) pair.client.settings.tls.pinSet.appendUtf8(pin);
        EXPECT_EQ(pair.shakeHands(), right) << pair.errors();
        EXPECT_EQ(pair.client.io.found.connectFailReason, right ? 0 : 126);
    }
}

// Somebody in the middle has a connection of his own and passes a stranger's first handshake off as its renegotiation
// (CVE-2009-3555). Here the stranger is a handshake that knows nothing of the one before.
TEST(TlsHandshake, NobodyContinuesAStrangersConnection) {
    TlsPair pair;
    TlsRecordLayer records(pair.client.endpoint);
    const auto begin = [&](TlsProtocol&, auto& io, auto& log) {
        TlsClientHandshake stranger("", false, nullptr, records, pair.client.settings, 5000, io, log);
        return stranger.run();
    };
    ASSERT_TRUE(pair.both(begin, [&](TlsProtocol& tls, auto& io, auto& log) {
        return tls.serverHandshake(loadChain("server"), pair.server.settings, 5000, io, log);
    }));
    records.setEstablished();
    EXPECT_FALSE(pair.both(begin, [](TlsProtocol& tls, auto& io, auto& log) {
        DataBuffer nothing;
        return tls.receiveApplicationData(nothing, 5000, io, log);
    }));
    EXPECT_NE(pair.server.log.text.find("verify data does not match"), std::string::npos) << pair.errors();
}

// What a peer once said, cut or changed anywhere, ends a handshake and nothing else.
TEST(TlsHandshake, DamagedMessagesEndIt) {
    std::minstd_rand random(1);
    for (const char* suite : {"TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "TLS_DHE_RSA_WITH_AES_128_CBC_SHA",
                              "TLS_RSA_WITH_AES_128_CBC_SHA"}) {
        TlsPair pair;
        pair.server.settings.tls.allowedCiphers.setFromUtf8(suite);
        pair.server.tls.addAcceptableCaDn("CN=Nobody");
        pair.server.settings.certs = makeRef<SystemCerts>();
        pair.shakeHands();
        for (int round = 0; round < 100; ++round)
            for (const bool asClient : {true, false}) {
                std::string said = (asClient ? pair.serverEnd : pair.clientEnd)->sent;
                for (unsigned changes = random() % 4; changes > 0; --changes)
                    said[random() % said.size()] = char(random());
                said.resize(random() % 4 ? said.size() : random() % said.size());
                auto peer = makeRef<ScriptedCarrier>();
                peer->arrives(said);
                peer->closes();
                Side side(peer);
                side.settings.tls.allowedCiphers.setFromUtf8(suite);
                EXPECT_FALSE(asClient
                                 ? side.tls.clientHandshake("localhost", side.settings, 0, side.io, side.log)
                                 : side.tls.serverHandshake(loadChain("server"), side.settings, 0, side.io, side.log));
            }
    }
}

}  // namespace
