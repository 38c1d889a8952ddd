#include <gtest/gtest.h>

#include <map>

#include "HexBytes.h"
#include "TlsPair.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/KeyHolder.h"
#include "net/transport/tls/TlsCipherSuites.h"
#include "net/transport/tls/TlsMessages.h"
#include "net/transport/tls/TlsSignatures.h"

using namespace tls_pair;

namespace {

using Fill = std::function<void(ByteWriter&)>;

std::string record(uint8_t type, std::string_view content, uint16_t version = 0x0303) {
    DataBuffer out;
    ByteWriter writer(out);
    writer.u8(type);
    writer.u16(version);
    writer.prefixed16([&] { writer.text(content); });
    return std::string(out.text());
}
std::string handshake(TlsMessageType type, const Fill& fill) {
    DataBuffer out;
    writeTlsMessage(type, out, fill);
    return record(22, out.text());
}

std::span<const uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

constexpr std::string_view retryRandom = "CF21AD74E59A6111BE1D8C021E65B891C2A211167ABB8C5E079E09E2C8A8339C";

struct Hello {
    uint16_t version = 0x0303, suite = 0xC02F;
    std::string_view random = "11";
    uint16_t selectedVersion = 0, group = 0;
    bool withKey = false;
    uint8_t compression = 0;
    size_t keySize = 32;
};

std::string serverHello(const Hello& hello) {
    return handshake(TlsMessageType::serverHello, [&](ByteWriter& out) {
        DataBuffer random = unhex(hello.random);
        random.appendCharN(0x11, 32 - random.getSize());
        out.u16(hello.version);
        out.bytes(random.bytes());
        out.u8(0);
        out.u16(hello.suite);
        out.u8(hello.compression);
        if (!hello.selectedVersion && !hello.group) return;
        out.prefixed16([&] {
            if (hello.selectedVersion) {
                out.u16(TlsExtension::supportedVersions);
                out.prefixed16([&] { out.u16(hello.selectedVersion); });
            }
            if (hello.group) {
                out.u16(TlsExtension::keyShare);
                out.prefixed16([&] {
                    out.u16(hello.group);
                    if (hello.withKey) out.prefixed16([&] { out.bytes(std::vector<uint8_t>(hello.keySize)); });
                });
            }
        });
    });
}

struct Answer {
    const char* name;
    std::string says;
    int alert, reason;
    int protocol = 0;
    const char* logged = "";
};

// The alert that was sent last, before any encryption.
int lastAlert(const std::string& sent) {
    const size_t at = sent.size() - 7;
    return sent.size() >= 7 && sent[at] == 21 ? uint8_t(sent[at + 6]) : -1;
}

}  // namespace

TEST(TlsMessages, AClientEndsWithTheRightAlert) {
    const Hello retry{.suite = 0x1301, .random = retryRandom, .selectedVersion = 0x0304, .group = 24};
    const Answer answers[] = {
        {"data before keys", record(23, "HTTP/1.0 200 OK"), 10, 103},
        {"an early change of keys", record(20, "\1"), 10, 102},
        {"no such record", record(99, "x"), -1, 102},
        {"a greeting in plain text", "220 mail.test ready\r\n", -1, 102},
        {"the beginning of one", "+", -1, 102},
        {"half an alert", record(21, "\2"), 50, 103},
        {"half a hello", handshake(TlsMessageType::serverHello, [](auto& out) { out.u16(0x0303); }), 47, 103},
        {"another message", handshake(TlsMessageType::serverHelloDone, [](auto&) {}), 10, 102},
        {"SSL 2", serverHello({.version = 0x0200}), 10, 105},
        {"too old", serverHello({.version = 0x0302}), 40, 107, 333},
        {"too new", serverHello({.suite = 0x1301, .selectedVersion = 0x0304}), 40, 107, 112},
        {"not the one wanted", serverHello({}), 40, 107, 34},
        {"a suite that nobody offered", serverHello({.suite = 0x00FF}), 47, 102},
        {"a suite of another version", serverHello({.version = 0x0302}), 47, 102},
        {"a compression", serverHello({.compression = 1}), 47, 102},
        {"made to speak an old version",
         serverHello({.random = "1111111111111111111111111111111111111111111111"
                                "11"
                                "444F574E47524401"}),
         47, 102},
        {"TLS 1.3 without a key", serverHello({.suite = 0x1301, .selectedVersion = 0x0304}), 47, 127},
        {"a key that gives everybody the same secret",
         serverHello({.suite = 0x1301, .selectedVersion = 0x0304, .group = 29, .withKey = true}), 47, 127},
        {"a group that was not offered",
         serverHello({.suite = 0x1301, .selectedVersion = 0x0304, .group = 24, .withKey = true}), 47, 127, 0,
         "Missing our auto-generated secp384r1 private key"},
        {"half a key",
         serverHello({.suite = 0x1301, .selectedVersion = 0x0304, .group = 29, .withKey = true, .keySize = 16}), 47,
         127, 0, "ServerHello x25519 public key is missing or not the correct size."},
        {"asked to try again, twice", serverHello(retry) + serverHello(retry), 10, 102},
        {"asked for what it has sent",
         serverHello({.suite = 0x1301, .random = retryRandom, .selectedVersion = 0x0304, .group = 29}), 47, 102},
    };
    for (const Answer& answer : answers) {
        SCOPED_TRACE(answer.name);
        auto peer = makeRef<ScriptedCarrier>();
        peer->arrives(answer.says);
        Side client(peer);
        client.settings.tls.protocol = answer.protocol;
        EXPECT_FALSE(client.tls.clientHandshake("localhost", client.settings, 0, client.io, client.log));
        EXPECT_EQ(lastAlert(peer->sent), answer.alert) << client.log.text;
        EXPECT_EQ(client.io.found.connectFailReason, answer.reason) << client.log.text;
        EXPECT_NE(client.log.text.find(answer.logged), std::string::npos) << client.log.text;
    }
}

// Reckoning with such a number took two and a half minutes.
TEST(TlsMessages, AClientTakesNoBoundlessDiffieHellmanGroup) {
    LogNull quiet;
    const Ref<const SharedCertChain> chain = loadChain("server");
    _qvPublicKey key;
    ASSERT_TRUE(chain->getCertificate(0)->copyPrivateKeyTo(key, quiet));
    DataBuffer prime;
    prime.appendCharN(0xFF, 10'008 / 8);
    auto peer = makeRef<ScriptedCarrier>();
    peer->answer = [&](std::string_view sent) {
        if (sent.size() < 43 || sent[0] != 22) return;
        const Hello hello{.suite = 0x0067};
        DataBuffer parameters, signedBytes, hash, signature;
        ByteWriter writer(parameters);
        for (std::string_view number : {prime.text(), std::string_view("\2"), std::string_view("\3")})
            writer.prefixed16([&] { writer.text(number); });
        signedBytes.append(bytesOf(sent.substr(11, 32)));
        signedBytes.appendCharN(0x11, 32);
        signedBytes.appendDb(parameters);
        doHashToDb(signedBytes.getData(), signedBytes.getSize(), hash, HashId::sha256);
        ASSERT_TRUE(signTlsHash(TlsVersion::tls12, HashId::sha256, hash.bytes(), key, signature, quiet));
        peer->arrives(serverHello(hello) +
                      handshake(TlsMessageType::certificate,
                                [&](ByteWriter& out) {
                                    out.prefixed24([&] {
                                        out.prefixed24([&] { out.bytes(chain->getCertificate(0)->x509()->der()); });
                                    });
                                }) +
                      handshake(TlsMessageType::serverKeyExchange,
                                [&](ByteWriter& out) {
                                    out.bytes(parameters.bytes());
                                    out.u16(0x0401);
                                    out.prefixed16([&] { out.bytes(signature.bytes()); });
                                }) +
                      handshake(TlsMessageType::serverHelloDone, [](ByteWriter&) {}));
    };
    Side client(peer);
    EXPECT_FALSE(client.tls.clientHandshake("localhost", client.settings, 0, client.io, client.log));
    EXPECT_NE(client.log.text.find("Diffie-Hellman prime is too large"), std::string::npos) << client.log.text;
}

TEST(TlsMessages, AServerEndsWithTheRightAlert) {
    struct ClientSays {
        uint16_t version = 0x0303;
        std::vector<uint16_t> suites = {0xC02F, 0x009C};
        const char* extensions =
            "000A00040002"
            "0017";  // P-256
        uint8_t compression = 0;
    };
    const auto clientHello = [](const ClientSays& hello) {
        return handshake(TlsMessageType::clientHello, [&](ByteWriter& out) {
            out.u16(hello.version);
            out.bytes(TlsRandom{});
            out.u8(0);
            out.prefixed16([&] {
                for (const uint16_t suite : hello.suites) out.u16(suite);
            });
            out.prefixed8([&] { out.u8(hello.compression); });
            out.prefixed16([&] { out.bytes(unhex(hello.extensions).bytes()); });
        });
    };
    const std::string good = clientHello({});
    const Answer answers[] = {
        {"SSL 2", std::string("\x80\x2E\1\3\1", 5), 71, 125},
        {"half a hello", handshake(TlsMessageType::clientHello, [](auto& out) { out.u16(0x0303); }), 47, 119},
        {"something else", handshake(TlsMessageType::finished, [](auto& out) { out.u8(1); }), 10, 102},
        {"another major version", clientHello({.version = 0x0203}), 40, 117},
        {"too old", clientHello({.version = 0x0301}), 40, 117, 333},
        {"no suite in common", clientHello({.suites = {0x1301}}), 80, 118},
        {"EC alone, but no curve",
         clientHello({.suites = {0xC02F},
                      .extensions = "002B0003"
                                    "020304"}),
         80, 118},
        {"compression alone", clientHello({.compression = 1}), 80, 118},
        {"another's renegotiation",
         clientHello({.extensions = "FF010003"
                                    "021234"}),
         40, 119},
        {"no answer to the key exchange", good + handshake(TlsMessageType::finished, [](auto& out) { out.u8(1); }), 10,
         102},
        {"a change of keys without a secret", good + record(20, "\1"), 10, 102},
    };
    for (const Answer& answer : answers) {
        SCOPED_TRACE(answer.name);
        auto peer = makeRef<ScriptedCarrier>();
        peer->arrives(answer.says);
        Side server(peer);
        server.settings.tls.protocol = answer.protocol;
        EXPECT_FALSE(server.tls.serverHandshake(loadChain("server"), server.settings, 0, server.io, server.log));
        EXPECT_EQ(lastAlert(peer->sent), answer.alert) << server.log.text;
        EXPECT_EQ(server.io.found.connectFailReason, answer.reason) << server.log.text;
    }
}

namespace {

// The ClientHello at the start of what was sent, without what is random in it, and what follows.
TlsClientHello readClientHello(std::string& sent, std::map<uint16_t, std::string>& extensions) {
    Errors log;
    TlsClientHello hello;
    ByteReader in({reinterpret_cast<const uint8_t*>(sent.data()), sent.size()});
    ByteReader content, body, session, rest;
    EXPECT_TRUE(in.skip(3) && in.prefixed16(content) && content.skip(1) && content.prefixed24(body));
    EXPECT_TRUE(hello.read(body, log)) << log.text;
    uint16_t type;
    EXPECT_TRUE(body.skip(34) && body.prefixed8(session) && body.prefixed16(rest) && body.prefixed8(rest) &&
                body.prefixed16(rest));
    for (ByteReader data; rest.u16(type) && rest.prefixed16(data);) extensions[type] = hex(data.rest());
    sent.erase(0, sent.size() - in.left());
    return hello;
}

}  // namespace

TEST(TlsMessages, AClientTriesAgainWithTheSameHello) {
    auto peer = makeRef<ScriptedCarrier>();
    peer->arrives(serverHello({.suite = 0x1301, .random = retryRandom, .selectedVersion = 0x0304, .group = 24}));
    Side client(peer);
    client.settings.tls.alpnProtocol.setFromUtf8("h2, http/1.1");
    client.tls.clientHandshake("www.example.test", client.settings, 0, client.io, client.log);

    std::map<uint16_t, std::string> first, second;
    EXPECT_EQ(peer->sent.substr(5, 4), std::string("\1\0\1\xFC", 4)) << "padded to 512 bytes";
    const TlsClientHello before = readClientHello(peer->sent, first), after = readClientHello(peer->sent, second);
    EXPECT_EQ(before.random, after.random);
    EXPECT_EQ(before.cipherSuites, after.cipherSuites);
    EXPECT_EQ(first[TlsExtension::keyShare].substr(0, 12), "0024001d0020");
    EXPECT_EQ(second[TlsExtension::keyShare].substr(0, 14), "00650018006104");
    for (auto* extensions : {&first, &second}) {
        extensions->erase(TlsExtension::keyShare);
        extensions->erase(TlsExtension::padding);
    }
    EXPECT_EQ(first, second);
    EXPECT_EQ(first[TlsExtension::serverName], "0013000010" + hex(bytesOf("www.example.test")));
    EXPECT_EQ(first[TlsExtension::alpn], "000c02683208687474702f312e31");
}

TEST(TlsMessages, OnlyNamesAreServerNames) {
    const struct {
        const char *host, *setting, *options;
        std::string expected;
    } cases[] = {
        {"www.example.test", "other", "", "www.example.test"},
        {"127.0.0.1", "", "", ""},
        {"::1", "", "", ""},
        {"::1", "other", "", "other"},
        {"localhost", "", "", ""},
        {"localhost", "", "TlsAllowSniLocalhost", "localhost"},
    };
    for (const auto& [host, setting, options, expected] : cases) {
        auto peer = makeRef<ScriptedCarrier>();
        Side client(peer);
        client.settings.tls.sniHostname.setFromUtf8(setting);
        client.log.setOptions(options);
        client.tls.clientHandshake(host, client.settings, 0, client.io, client.log);
        std::map<uint16_t, std::string> extensions;
        readClientHello(peer->sent, extensions);
        EXPECT_EQ(extensions.count(TlsExtension::serverName), !expected.empty()) << host;
        EXPECT_TRUE(extensions[TlsExtension::serverName].ends_with(hex(bytesOf(expected)))) << host;
    }
}
