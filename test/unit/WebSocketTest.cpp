#include <gtest/gtest.h>

#include <thread>

#include "HexBytes.h"
#include "ScriptedCarrier.h"
#include "core/Logger.h"
#include "http/engine/WebSocketSession.h"

using namespace quarvel;
using Session = WebSocketSession;

namespace {

std::span<const uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string unhexed(TextView text) { return std::string(unhex(text).text()); }

struct WebSocketFrames : testing::Test {
    Ref<ScriptedCarrier> peer = makeRef<ScriptedCarrier>();
    Ref<Session> session = makeRef<Session>(makeRef<Socket2>(peer));
    WebSocketOptions options;
    SocketParams io;
    _qvLogger log;

    // "Text. 5": the name, a full stop for a final frame, and why it failed.
    std::string read() {
        Session::Frame frame;
        Session::FailReason reason;
        if (!session->readFrame(frame, reason, options, io, log)) return "failed " + std::to_string(reason);
        return Session::nameOf(frame.opcode) + std::string(frame.isFinal ? "." : "");
    }
    std::string data() {
        DataBuffer taken;
        session->takeData(taken);
        return std::string(taken.text());
    }
    std::string readAll() {
        const std::string kind = read();
        return kind + data();
    }
    // What went out since the last time, unmasked: each frame's first byte, length of the header and payload.
    std::string sentFrames() {
        std::string out;
        std::string_view sent = std::string_view(peer->sent).substr(m_seen);
        m_seen = peer->sent.size();
        while (!sent.empty()) {
            const uint8_t code = uint8_t(sent[1]);
            EXPECT_TRUE(code & 0x80) << "a client's frames are masked";
            const size_t lengthSize = (code & 0x7F) == 126 ? 2 : (code & 0x7F) == 127 ? 8 : 0;
            size_t length = lengthSize ? 0 : code & 0x7F;
            for (size_t i = 0; i < lengthSize; ++i) length = length << 8 | uint8_t(sent[2 + i]);
            const std::string_view mask = sent.substr(2 + lengthSize, 4);
            std::string payload(sent.substr(6 + lengthSize, length));
            for (size_t i = 0; i < payload.size(); ++i) payload[i] ^= mask[i % 4];
            char first[24];
            std::snprintf(first, sizeof first, "%02x/%zu ", uint8_t(sent[0]), 6 + lengthSize);
            out += first + (payload.size() > 200 ? std::to_string(payload.size()) : payload) + "|";
            EXPECT_EQ(payload.size(), length);
            sent.remove_prefix(6 + lengthSize + length);
        }
        return out;
    }
    bool send(std::string_view payload, bool isFinal = true, Session::Opcode opcode = Session::text) {
        return session->sendFrame(isFinal, opcode, bytesOf(payload), 1000, io, log);
    }

private:
    size_t m_seen = 0;
};

std::string frame(int first, std::string_view payload) {
    return std::string{char(first), char(payload.size())} + std::string(payload);
}

}  // namespace

TEST_F(WebSocketFrames, ReadTheExamplesOfTheStandardByteByByte) {
    peer->pieces = 1;
    const std::string kilobytes(65536, 'x');
    peer->arrives(unhexed("810548656c6c6f"));
    peer->arrives(unhexed("818537fa213d7f9f4d5158"));  // masked
    peer->arrives(
        unhexed("010348656c"
                "8900"
                "80026c6f"));  // fragments, and a ping between them
    peer->arrives(unhexed("827e0100") + kilobytes.substr(0, 256));
    peer->arrives(unhexed("827f0000000000010000") + kilobytes);
    EXPECT_EQ(readAll(), "Text.Hello");
    EXPECT_EQ(readAll(), "Text.Hello");
    EXPECT_EQ(read(), "Text");
    EXPECT_EQ(read(), "Ping.");
    EXPECT_EQ(readAll(), "Continuation.Hello");
    EXPECT_EQ(readAll(), "Binary." + kilobytes.substr(0, 256));
    EXPECT_EQ(readAll(), "Binary." + kilobytes);
    EXPECT_EQ(sentFrames(), "8a/6 |");
}

TEST_F(WebSocketFrames, AreSentWithTheShortestHeader) {
    for (size_t size : {0, 125, 126, 65535, 65536, 200'001}) EXPECT_TRUE(send(std::string(size, 'x')));
    EXPECT_EQ(sentFrames(), "81/6 |81/6 " + std::string(125, 'x') + "|81/8 " + std::string(126, 'x') +
                                "|81/8 65535|81/14 65536|81/14 200001|");
}

TEST_F(WebSocketFrames, GoOnWhereATimeOutLeftThem) {
    peer->arrives("\x81");
    EXPECT_EQ(read(), "failed 1");
    peer->arrives("\x05Hel");
    EXPECT_EQ(readAll(), "failed 1");
    peer->arrives("lo" + frame(0x82, "next"));
    EXPECT_EQ(readAll(), "Text.Hello");
    EXPECT_EQ(readAll(), "Binary.next");
    peer->closes();
    EXPECT_EQ(read(), "failed 3");
}

TEST_F(WebSocketFrames, PartsOfAMessageKeepTheirOrderAroundControlFrames) {
    EXPECT_TRUE(send("a", false) && send("b", false) && send("!", true, Session::ping) && send("c") && send("d"));
    EXPECT_EQ(sentFrames(), "01/6 a|00/6 b|89/6 !|80/6 c|81/6 d|");
}

TEST_F(WebSocketFrames, ThatBreakTheProtocolEndTheConnection) {
    const std::string cases[] = {
        frame(0x83, ""),                              // an unknown opcode
        frame(0xC1, "x"),                             // a reserved bit
        unhexed("827f0000000100000000"),              // 4 GB
        unhexed("897e007e") + std::string(126, 'x'),  // a long ping
        frame(0x08, ""),                              // a close in fragments
    };
    for (auto& bytes : cases) {
        peer = makeRef<ScriptedCarrier>();
        session = makeRef<Session>(makeRef<Socket2>(peer));
        peer->arrives(bytes);
        EXPECT_EQ(read(), "failed 4") << testing::PrintToString(bytes);
        EXPECT_FALSE(session->isConnected() || send("x"));
    }
}

TEST_F(WebSocketFrames, AnswerPingsAndCloses) {
    peer->arrives(frame(0x89, "12345") + frame(0x89, ""));
    EXPECT_EQ(read(), "Ping.");
    EXPECT_EQ(read(), "Ping.");
    EXPECT_EQ(sentFrames(), "8a/6 12345|8a/6 |");
    options.pingAutoRespond = false;
    peer->arrives(frame(0x89, "x"));
    EXPECT_EQ(read(), "Ping.");
    EXPECT_TRUE(session->read([](auto& state) { return state.needSendPong; }));
    EXPECT_EQ(sentFrames(), "");
    EXPECT_TRUE(session->sendPong(1000, io, log));
    EXPECT_EQ(sentFrames(), "8a/6 x|");

    peer->arrives(frame(0x88,
                        "\x03\xe8"
                        "bye"));
    EXPECT_EQ(read(), "Close.");
    EXPECT_EQ(sentFrames(), "88/6 \x03\xe8|");
    EXPECT_TRUE(
        session->read([](auto& state) { return state.closeStatus == 1000 && state.closeReason.equalsUtf8("bye"); }));
    EXPECT_FALSE(session->isConnected());
    EXPECT_FALSE(send("late"));
}

TEST_F(WebSocketFrames, AreNotMixedWithOneThatBroke) {
    peer->sendFailsAfter = 70'000;
    EXPECT_FALSE(send(std::string(100'000, 'x')));
    EXPECT_FALSE(session->isConnected());
}

TEST_F(WebSocketFrames, GoBothWaysAtOnce) {
    auto server = makeRef<ScriptedCarrier>();
    ScriptedCarrier::join(*peer, *server);
    std::string got;
    std::thread reader([&] { got = readAll(); });
    std::vector<std::thread> writers;
    for (int i = 0; i < 4; ++i)
        writers.emplace_back([&] {
            SocketParams own;
            LogNull quiet;
            for (int n = 0; n < 20; ++n)
                session->sendFrame(true, Session::binary, bytesOf(std::string(70'000, 'x')), 60'000, own, quiet);
        });
    for (auto& writer : writers) writer.join();
    const std::string all = sentFrames();  // which checks that each is whole
    EXPECT_EQ(all.size(), 80 * std::string("82/14 70000|").size());
    SocketParams ioThere;
    size_t count;
    server->send(bytesOf(frame(0x81, "at last")), count, 1000, ioThere, log);
    reader.join();
    EXPECT_EQ(got, "Text.at last");
}
