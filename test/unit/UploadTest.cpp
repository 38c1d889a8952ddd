#include "http/engine/UploadExchange.h"

#include <gtest/gtest.h>

#include "ScriptedCarrier.h"
#include "compress/GzipStream.h"
#include "net/conn/Socket2.h"

using namespace quarvel;

namespace {

TEST(Upload, HoldsNoMoreOfAnAnswerThanItMay) {
    LogNull log;
    DataBuffer zeros, packed;
    zeros.appendCharN(0, 100'000);
    ASSERT_TRUE(gzipDbToDb(zeros, packed, 9, nullptr, log));
    const std::string ok = "HTTP/1.1 200 OK\r\n", chunk = "1f4\r\n" + std::string(500, 'x') + "\r\n";
    const std::string chunked = ok + "Transfer-Encoding: chunked\r\n\r\n" + chunk + chunk;
    const std::pair<std::string, bool> cases[] = {
        {chunked + "0\r\n\r\n", true},
        {chunked + chunk + "0\r\n\r\n", false},
        {ok + "\r\n" + std::string(1000, 'x'), true},
        {ok + "\r\n" + std::string(1001, 'x'), false},
        {ok + "Content-Length: 1001\r\n\r\n" + std::string(1001, 'x'), false},
        {ok + "\r\n" + std::string(packed.text()), false},
    };
    for (auto& [answer, isTaken] : cases) {
        auto peer = makeRef<ScriptedCarrier>();
        const Ref<Socket2> connection = makeRef<Socket2>(peer);
        peer->arrives(answer);
        peer->closes();
        UploadRequest request;
        request.hostname.setFromUtf8("h.test");
        request.expect100Continue = false;
        request.mostInMemory = 1000;
        UploadExchange::Counts counts;
        UploadAnswer got;
        UploadExchange exchange(request, counts, got);
        EXPECT_EQ(exchange.uploadOnConnection(connection->output(), connection.get(), SocketParams(), log), isTaken)
            << answer.substr(0, 80);
        EXPECT_LE(got.body.getSize(), 1000u);
    }
}

}  // namespace
