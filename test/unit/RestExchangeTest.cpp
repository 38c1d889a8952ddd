#include "http/rest/RestExchange.h"

#include <gtest/gtest.h>

#include "ScriptedCarrier.h"
#include "compress/GzipStream.h"
#include "http/auth/RestSigning.h"

using namespace quarvel;

namespace {

// Each new connection is the next of these peers.
struct Peers {
    std::vector<Ref<ScriptedCarrier>> all;
    size_t used = 0;

    explicit Peers(size_t count) {
        for (size_t i = 0; i < count; ++i) all.push_back(makeRef<ScriptedCarrier>());
    }
    void connect(RestExchange& rest, LogBase& log) {
        RestEndpoint to;
        to.host.setString("example.com");
        to.tls = false;
        to.autoReconnect = true;
        to.reopen = [this](const SocketParams&, LogBase&) { return next(); };
        ASSERT_TRUE(rest.useConnection(next(), to, log));
    }
    Ref<Socket2> next() { return used < all.size() ? makeRef<Socket2>(all[used++]) : nullptr; }
};

std::string zipped(std::string_view text) {
    LogNull log;
    DataBuffer in, out;
    in.appendStr(text);
    gzipDbToDb(in, out, 6, nullptr, log);
    return std::string(out.text());
}

}  // namespace

TEST(RestExchange, ReadsAnswersThatAreCutAnywhere) {
    const std::string packed = zipped("squeezed"), size = std::to_string(packed.size());
    const std::pair<std::string, const char*> answers[] = {
        {"HTTP/1.1 103 Hints\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", "hello"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3;x=y\r\nhel\r\n2\r\nlo\r\n0\r\nA: b\r\n\r\n", "hello"},
        {"HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: " + size + "\r\n\r\n" + packed, "squeezed"},
    };
    LogNull log;
    for (size_t pieces : {size_t(1), size_t(7), SIZE_MAX}) {
        Peers peers(1);
        RestExchange rest;
        peers.connect(rest, log);
        ScriptedCarrier& peer = *peers.all[0];
        peer.pieces = pieces;
        for (const auto& [answer, text] : answers) {
            peer.answer = [&peer, says = answer](std::string_view) { peer.arrives(says); };
            DataBuffer body;
            ASSERT_TRUE(rest.fullRequest("GET", "/", {}, body, SocketParams(), log)) << answer;
            EXPECT_EQ(body.text(), text);
        }
        EXPECT_EQ(peers.used, 1u);
    }
}

TEST(RestExchange, HoldsNoMoreInMemoryThanItMay) {
    const std::string packed = zipped(std::string(100'000, 'a'));
    const std::string answers[] = {
        "HTTP/1.1 200 OK\r\nContent-Length: 1001\r\n\r\n",
        "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3e9\r\n" + std::string(1001, 'a') + "\r\n0\r\n\r\n",
        "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + std::string(1001, 'a'),
        "HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: " + std::to_string(packed.size()) + "\r\n\r\n" +
            packed,
    };
    for (const std::string& answer : answers) {
        LogNull log;
        Peers peers(1);
        RestExchange rest;
        peers.connect(rest, log);
        rest.mostInMemory = 1000;
        peers.all[0]->answer = [&](std::string_view) {
            peers.all[0]->arrives(answer);
            peers.all[0]->closes();
        };
        DataBuffer body;
        EXPECT_FALSE(rest.fullRequest("GET", "/", {}, body, SocketParams(), log)) << answer.substr(0, 80);
        EXPECT_LE(body.getSize(), 1000u);
    }
}

TEST(RestExchange, RepeatsTheWholeRequestWithTheCallersHost) {
    LogNull log;
    const std::string text(200'000, 'x');
    for (size_t breaksAfter : {size_t(0), size_t(10), size_t(100'000), SIZE_MAX}) {
        Peers peers(2);
        RestExchange rest;
        peers.connect(rest, log);
        rest.request.header.appendMimeField("Host", "own.example.com", log);
        ScriptedCarrier &first = *peers.all[0], &second = *peers.all[1];
        first.sendFailsAfter = breaksAfter;
        if (breaksAfter == SIZE_MAX) first.answer = [&](std::string_view) { first.closes(); };
        second.answer = [&](std::string_view) {
            if (second.sent.ends_with(text)) second.arrives("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
        };
        DataBuffer body;
        ASSERT_TRUE(rest.fullRequest(
            "PUT", "/", RestBody::ofBytes(std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size())), body,
            SocketParams(), log))
            << breaksAfter;
        EXPECT_EQ(body.text(), "ok");
        EXPECT_EQ(second.sent, "PUT / HTTP/1.1\r\nHost: own.example.com\r\nContent-Length: 200000\r\n\r\n" + text);
    }
}

TEST(RestExchange, GivesNoLoginToStrangers) {
    const struct {
        const char* host;
        bool isPrivate;
        const char* options;
        bool sent;
    } cases[] = {{"example.com", false, "", false},
                 {"example.com", true, "", true},
                 {"LocalHost", false, "", true},
                 {"example.com", false, "AllowInsecureBasicAuth", true}};
    for (const auto& each : cases) {
        LogNull log;
        log.setOptions(each.options);
        RestSigning signing;
        signing.basicLogin.setString("ann");
        MimeHeader header;
        _qvParamSet params;
        header.appendMimeField("Authorization", "Basic of-the-last-request", log);
        RestHead head{"GET", "/", header, params};
        head.host.setString(each.host);
        head.isPrivate = each.isPrivate;
        EXPECT_TRUE(signing.signHeader(head, log));  // the request goes on
        EXPECT_EQ(header.hasField("Authorization"), each.sent) << each.host << each.options;
    }
}
