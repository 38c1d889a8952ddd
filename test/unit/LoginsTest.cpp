/*
 * Checks the login calculations for NTLM, HTTP Digest, DIGEST-MD5 and CRAM-MD5. Fixed challenges,
 * nonces and times replace the random or current values, so the answers can be compared with
 * published ones. For NTLM, a client and a server object also exchange the three messages, and
 * damaged copies of these are fed to the parsers. The error text of a logger serves to tell one
 * refusal from another and to show that a password isn't logged.
 */
#include <gtest/gtest.h>

#include "HexBytes.h"
#include "core/Logger.h"
#include "net/logins/HttpDigest.h"
#include "net/logins/NtlmLogin.h"
#include "net/logins/NtlmResponses.h"
#include "net/logins/Sasl.h"

using namespace quarvel;

namespace {

constexpr const char* serverNames = "02000c0044006f006d00610069006e0001000c0053006500720076006500720000000000";

std::string errorsOf(_qvLogger& log) {
    StringBuffer text;
    log.LastErrorText(text);
    return std::string(text.view());
}

}  // namespace

// MS-NLMP 4.2
TEST(Ntlm, GivesThePublishedResponses) {
    const DataBuffer server = unhex("0123456789abcdef"), client = unhex("aaaaaaaaaaaaaaaa"),
                     time = unhex("0000000000000000");
    const auto first = ntlmV1Responses("Password", server.bytes(), client.bytes(), {});
    EXPECT_EQ(hex(first.nt.bytes()), "67c43011f30298a2ad35ece64f16331c44bdbed927841f94");
    EXPECT_EQ(hex(first.lm.bytes()), "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13");
    // With the flag set, the LM answer no longer depends on the password: it is the client's eight
    // bytes followed by sixteen zeros.
    const auto extended = ntlmV1Responses("Password", server.bytes(), client.bytes(), {true});
    EXPECT_EQ(hex(extended.nt.bytes()), "7537f803ae367128ca458204bde7caf81e97ed2683267232");
    EXPECT_EQ(hex(extended.lm.bytes()), "aaaaaaaaaaaaaaaa00000000000000000000000000000000");
    DataBuffer block;
    ntlmV2ClientBlock(time.bytes(), client.bytes(), unhex(serverNames).bytes(), block);
    const auto second = ntlmV2Responses("User", "Domain", "Password", server.bytes(), client.bytes(), block.bytes());
    // The first 16 bytes, 32 hex digits, are the keyed hash. In NTLMv2 the client block follows it
    // in the same response, so the comparison stops there. The LM answer is a hash of 16 bytes
    // with the client's 8 bytes behind it.
    EXPECT_EQ(hex(second.nt.bytes()).substr(0, 32), "68cd0ab851e51c96aabc927bebef6a1c");
    EXPECT_EQ(hex(second.lm.bytes()), "86c35097ac9cec102554764a57cccc19aaaaaaaaaaaaaaaa");
}

TEST(Ntlm, AServerTellsWhoKnowsThePassword) {
    _qvLogger log;
    for (int version : {1, 2}) {
        for (const char* password : {"Pässword", "wrong"}) {
            NtlmLogin client("Zoë", "Pässword", "HOME"), server;
            client.version = version;
            server.targetName = "HOME";
            server.target.netBiosComputer = "SERVER";
            server.target.netBiosDomain = "HOME";
            DataBuffer hello, challenge, proof, expected;
            ASSERT_TRUE(client.genType1(hello, log));
            ASSERT_TRUE(server.genType2(hello.bytes(), challenge, log)) << errorsOf(log);
            ASSERT_TRUE(client.genType3(challenge.bytes(), proof, log));
            // The server has to load the client's message before it makes its own, because it
            // learns from there who is logging in. The next check sees the user name that arrived
            // this way.
            ASSERT_TRUE(server.loadType3(proof.bytes(), log));
            EXPECT_EQ(server.userName.view(), "Zoë");
            server.version = version;
            server.password.setFromUtf8(password);
            // The server can't read the password out of the proof. It answers its own challenge
            // with the password it knows, and compares the two messages. Both sides need the same
            // version for that.
            ASSERT_TRUE(server.genType3(challenge.bytes(), expected, log));
            // True for "Pässword" and false for "wrong", told apart by the first letter.
            EXPECT_EQ(NtlmLogin::compareType3(proof.bytes(), expected.bytes(), log), password[0] == 'P') << version;
        }
    }
}

TEST(Ntlm, RefusesMessagesThatPointOutside) {
    _qvLogger log;
    NtlmLogin client("u", "p", "d"), server;
    server.targetName = "T";
    DataBuffer messages[3];
    client.genType1(messages[0], log);
    server.genType2(messages[0].bytes(), messages[1], log);
    client.genType3(messages[1].bytes(), messages[2], log);
    // Every cut and every changed byte of the heads is refused or read: never past the end.
    for (size_t type = 0; type < 3; ++type) {
        const DataBuffer& whole = messages[type];
        auto read = [&](std::span<const uint8_t> bytes) {
            LogNull silent;
            if (type == 0) NtlmType1().parse(bytes, silent);
            if (type == 1) NtlmType2().parse(bytes, NtlmType2::everything, silent);
            if (type == 2) server.loadType3(bytes, silent);
        };
        // The beginning is copied into a buffer of its own, so that a read past the end doesn't
        // simply land in the rest of the whole message.
        for (size_t size = 0; size < whole.getSize(); ++size) read(DataBuffer(whole.bytes().first(size)).bytes());
        // Lengths and offsets of the fields stand near the start of a message. A byte of 0xFF
        // there makes them point far away. Shorter messages end the loop earlier.
        for (size_t i = 0; i < 64 && i < whole.getSize(); ++i) {
            DataBuffer changed(whole);
            changed.getData()[i] = 0xFF;
            read(changed.bytes());
        }
    }
    DataBuffer far(messages[2]);
    // In a TYPE3 message the offset of the NT response begins at byte 24, lowest byte first. With
    // 0xFF there it is at least 255, and the response no longer fits into this short message.
    far.getData()[24] = 0xFF;
    EXPECT_FALSE(server.loadType3(far.bytes(), log));
    EXPECT_NE(errorsOf(log).find("Failed to get NT Challenge Reponse from TYPE3 message."), std::string::npos);
}

TEST(HttpDigest, AnswersChallenges) {
    const DigestRequest request{"Mufasa", "Circle Of Life", "GET", "/dir/index.html"};
    const struct {
        const char *challenge, *has, *hasNot;
    } cases[] = {
        // RFC 2617, 3.5
        {"WWW-Authenticate: Digest realm=\"testrealm@host.com\", qop=\"auth,auth-int\", "
         "nonce=\"dcd98b7102dd2f0e8b11d0f600bfb0c093\", opaque=\"5ccc069c403ebaf9f0171e9517f40e41\"",
         "qop=auth, nc=00000001, cnonce=\"0a4f113b\", response=\"6629fae49393a05397450978507c4ef1\", "
         "opaque=\"5ccc069c403ebaf9f0171e9517f40e41\"",
         "algorithm"},
        // RFC 2069, as corrected
        {"Digest realm=\"testrealm@host.com\",nonce=\"dcd98b7102dd2f0e8b11d0f600bfb0c093\"",
         "response=\"670fd8c2df070c60b045671b8b24ff02\"", "nc="},
        {"Basic realm=\"x\", Digest realm=\"a, b\", nonce=\"1\", algorithm=SHA-256, "
         "Digest realm=\"a, b\", nonce=\"2\", algorithm=MD5-sess, Negotiate",
         "realm=\"a, b\", nonce=\"2\", uri=\"/dir/index.html\", algorithm=\"MD5-sess\", cnonce=\"0a4f113b\"", "qop"},
    };
    // `has` must occur in the header and `hasNot` must not. In the third case Basic and the
    // SHA-256 challenge are passed over and nonce "2" is answered. The comma inside the quoted
    // realm doesn't separate anything there. That answer has a cnonce although no qop was offered,
    // because MD5-sess hashes it into the key.
    for (const auto& c : cases) {
        _qvLogger log;
        StringBuffer header;
        // The last argument fixes the cnonce. The response is a hash over it, so a random one
        // would give a different header each time.
        ASSERT_TRUE(calcDigestAuthHeader(request, c.challenge, header, log, "0a4f113b"));
        EXPECT_NE(header.view().find(c.has), std::string::npos) << header.view();
        EXPECT_EQ(header.view().find(c.hasNot), std::string::npos) << header.view();
        // "Circle" begins the password, which must not reach the log.
        EXPECT_EQ(errorsOf(log).find("Circle"), std::string::npos);
    }
    _qvLogger log;
    StringBuffer header;
    // The first case above offers auth beside auth-int and gets auth. Here auth-int stands alone,
    // and there is nothing to fall back on.
    EXPECT_FALSE(calcDigestAuthHeader(request, "Digest qop=\"auth-int\"", header, log));
    EXPECT_NE(errorsOf(log).find("Unsupported qop for HTTP digest authentication."), std::string::npos);
    EXPECT_FALSE(calcDigestAuthHeader({"a\r\nX: y", "", "GET", "/"}, "Digest realm=\"r\"", header, log));
}

TEST(Sasl, GivesThePublishedAnswers) {
    LogNull log;
    StringBuffer answer, rspauth, encoded;
    // RFC 2831, 4
    const std::string challenge =
        "realm=\"elwood.innosoft.com\",nonce=\"OA6MG9tEQGm2hh\",qop=\"auth,auth-int\","
        "algorithm=md5-sess,charset=utf-8";
    encoded.appendBase64(challenge.data(), challenge.size());
    // The challenge goes in as base64, but the answer comes out as plain text. The host in
    // digest-uri is the realm of the challenge, since the login names just the service "imap".
    ASSERT_TRUE(digestMd5_calc({"chris", "secret", "imap"}, encoded, answer, rspauth, log, "OA6MHXh6VqTrRk"));
    EXPECT_EQ(answer.view(),
              "charset=utf-8,username=\"chris\",realm=\"elwood.innosoft.com\",nonce=\"OA6MG9tEQGm2hh\",nc=00000001,"
              "cnonce=\"OA6MHXh6VqTrRk\",digest-uri=\"imap/elwood.innosoft.com\","
              "response=d388dad90d4bbd760a152321f2143af7,qop=auth");
    // This is what the server has to send back to prove that it knows the password too.
    EXPECT_EQ(rspauth.view(), "ea40f60335c427b5527b84dbabcdfffd");
    // RFC 2195, 2
    answer.clear();
    // The answer is the user name, a space and the HMAC-MD5 of the challenge in hex, with the
    // password as key. Neither side is in base64 here.
    cramMd5Response("tim", "tanstaaftanstaaf", "<1896.697170952@postoffice.reston.mci.net>", answer);
    EXPECT_EQ(answer.view(), "tim b913a602c7eda7a495b4e6e7334d3890");
}
