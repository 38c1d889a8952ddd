#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>

#include "ScriptedCarrier.h"
#include "TempFolder.h"
#include "core/Logger.h"
#include "io/DataSource.h"
#include "net/conn/LoggedSocket2.h"
#include "net/transport/tls/TlsEndpoint.h"

using namespace quarvel;

namespace {

std::span<const uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

struct Connection : TempFolder {
    Ref<ScriptedCarrier> peer = makeRef<ScriptedCarrier>();
    Ref<Socket2> connection = makeRef<Socket2>(peer);
    SocketParams io;

    std::string receiveUntil(const char* marker) {
        StringBuffer text;
        return connection->receiveUntilMatchSb(StringBuffer(marker), text, 1000, io, log) ? std::string(text.view())
                                                                                          : "nothing";
    }
};
struct SessionLog : Connection {};

}  // namespace

TEST(TlsEndpoint, GivesExactCountsWhateverArrivesAtOnce) {
    LogNull log;
    SocketParams io;
    for (size_t pieces : {size_t(1), size_t(3), SIZE_MAX}) {
        auto peer = makeRef<ScriptedCarrier>();
        peer->pieces = pieces;
        peer->arrives("2345SSH-2.0-x\r\nrest");
        TlsEndpoint endpoint(peer, DataBuffer(bytesOf("01")));
        DataBuffer out;
        EXPECT_TRUE(endpoint.waitReadable(pollOnce, io, log));
        EXPECT_TRUE(endpoint.readNBytes(5, out, 0, io, log) && endpoint.readNBytes(1, out, 0, io, log));
        EXPECT_EQ(out.text(), "012345");
        out.clear();
        EXPECT_TRUE(endpoint.readLine(out, 0, io, log));
        EXPECT_EQ(out.text(), "SSH-2.0-x\r\n");
        // A count of which nobody knows whether it is true takes no memory, and what came is told.
        out.clear();
        EXPECT_FALSE(endpoint.readNBytes(size_t(1) << 40, out, 0, io, log));
        EXPECT_EQ(out.text(), "rest");
        EXPECT_TRUE(io.hasOnlyTimedOut());
    }
}

TEST(TlsEndpoint, HandsItsCarrierOnWithWhatWasReadAhead) {
    LogNull log;
    SocketParams io;
    auto peer = makeRef<ScriptedCarrier>();
    peer->arrives("record, then plain text");
    TlsEndpoint endpoint(peer);
    DataBuffer record, rest;
    EXPECT_TRUE(endpoint.readNBytes(7, record, 0, io, log));
    EXPECT_TRUE(endpoint.takeCarrier(rest) == Ref<Carrier>(peer));
    EXPECT_EQ(rest.text(), " then plain text");
    EXPECT_FALSE(endpoint.readNBytes(1, rest, 0, io, log));
    EXPECT_TRUE(io.found.closed);
}

TEST_F(Connection, WhatFollowsAMarkerIsForTheNextReader) {
    peer->pieces = 4;
    peer->arrives("220 ready\r\n250 ok\r\ndata");
    EXPECT_EQ(receiveUntil("\r\n"), "220 ready\r\n");
    EXPECT_TRUE(connection->waitReadable(pollOnce, io, log));
    EXPECT_EQ(receiveUntil("\r\n"), "250 ok\r\n");
    EXPECT_EQ(receiveUntil("\r\n"), "nothing");  // which keeps what it found
    peer->closes();
    DataBuffer rest;
    OutputDataBuffer output(rest);
    uint64_t total = 0;
    EXPECT_TRUE(connection->source().copyToOutput(output, total, io, 1000, log));
    EXPECT_EQ(rest.text(), "data");
}

TEST_F(Connection, ReadsIntoAnOutputToItsLimitOrToTheEnd) {
    peer->arrives("0123456789");
    DataBuffer read;
    OutputDataBuffer output(read);
    Socket2::Transfer transfer{.total = 100};
    EXPECT_TRUE(connection->readToOutput(4, 3, output, transfer, nullptr, 0, io, log));
    EXPECT_EQ(read.text(), "0123");
    EXPECT_EQ(transfer.total, 104u);
    EXPECT_FALSE(connection->readToOutput(0, 100, output, transfer, nullptr, 0, io, log));  // no end, no more
    EXPECT_EQ(read.text(), "0123456789");
    peer->arrives("ab");
    peer->closes();
    EXPECT_FALSE(connection->readToOutput(3, 100, output, transfer, nullptr, 0, io, log));  // cut off
    EXPECT_TRUE(connection->readToOutput(0, 100, output, transfer, nullptr, 0, io, log));
    EXPECT_EQ(read.text(), "0123456789ab");
}

TEST_F(Connection, SendsASourceAndTellsHowFarItIs) {
    std::string text;
    while (text.size() < 10'000) text += std::to_string(text.size()) + ' ';
    text.resize(10'000);
    _qvMemoryDataSource source(bytesOf(text));
    DataBuffer last;
    Socket2::SourceSend send{.bufferSize = 100, .expectedTotal = 20'000, .lastBytes = &last};
    EXPECT_TRUE(connection->sendOnSocketFromSource(source, send, 1000, io, log));
    EXPECT_EQ(peer->sent, text);
    EXPECT_EQ(last.text(), text.substr(text.size() - 16));
    EXPECT_EQ(send.total, 10'000u);
    EXPECT_EQ(send.percentDone, 50u);
}

TEST_F(Connection, ASendThatBreaksSaysHowMuchWent) {
    _qvLogger logger;
    peer->sendFailsAfter = 6;
    EXPECT_FALSE(connection->sendFewBytes("0123456789", 500, io, logger));
    StringBuffer text;
    logger.LastErrorText(text);
    EXPECT_TRUE(text.view().find("numActuallySent: 6") != std::string_view::npos) << text.view();
}

// Each on a thread of its own: one waits for data that never come, another for its turn, a third closes.
TEST_F(Connection, ClosingWakesWhoeverWaits) {
    auto other = makeRef<ScriptedCarrier>();
    ScriptedCarrier::join(*peer, *other);
    std::thread reader([&] {
        SocketParams io;
        LogNull log;
        DataBuffer out;
        EXPECT_FALSE(connection->receiveBytes(10, out, 0, io, log));
        EXPECT_TRUE(io.found.closed);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    DataBuffer out;
    EXPECT_FALSE(connection->receiveBytes(10, out, 20, io, log));
    EXPECT_TRUE(io.hasOnlyTimedOut());
    size_t sent;
    EXPECT_TRUE(connection->sendBytes2(bytesOf("hello"), 0, sent, 20, io, log));
    connection->sockCloseNoLog(Socket2::Closing::clean, 10);
    reader.join();
    EXPECT_FALSE(connection->sendBytes2(bytesOf("hello"), 0, sent, 20, io, log));
    EXPECT_TRUE(io.found.closed);
}

TEST(Socket2, ConnectsOverTcpToOneThatListens) {
    LogNull log;
    SocketParams io;
    ConnectionSettings settings;
    auto listener = makeRef<Socket2>(), client = makeRef<Socket2>();
    int port = 0;
    ASSERT_TRUE(listener->listenOnPort(port, 5, settings, io, log) && port > 0);
    EXPECT_FALSE(listener->acceptNextConnectionHB(false, settings, 100, io, log));
    EXPECT_TRUE(io.hasOnlyTimedOut());
    ASSERT_TRUE(client->socket2Connect(" localhost ", port, false, settings, 5000, io, log));
    const Ref<Socket2> served = listener->acceptNextConnectionHB(false, settings, 5000, io, log);
    ASSERT_TRUE(served);
    StringBuffer address, line;
    int seen = 0, own = 0;
    EXPECT_TRUE(served->getPeerName(address, seen) && client->getSockName(line, own, log));
    EXPECT_EQ(address.view(), "127.0.0.1");
    EXPECT_EQ(seen, own);
    EXPECT_TRUE(served->sendFewBytes("hello\r\n", 5000, io, log));
    EXPECT_TRUE(client->receiveUntilMatchSb(StringBuffer("\r\n"), line, 5000, io, log));
    EXPECT_EQ(line.view(), "hello\r\n");
    served->sockCloseNoLog(Socket2::Closing::clean, 10);
    DataBuffer out;
    EXPECT_FALSE(client->receiveBytes(10, out, 5000, io, log));
    EXPECT_TRUE(io.found.closed);
    EXPECT_FALSE(client->isConnected(log));
    listener->sockCloseNoLog(Socket2::Closing::clean, 10);
    EXPECT_FALSE(client->socket2Connect("127.0.0.1", port, false, settings, 5000, io, log));
    EXPECT_EQ(io.found.connectFailReason, connectRejected);
}

// The collector of garbage drops connections while the whole program stands still.
TEST(Socket2, ADroppedOneWaitsForNobody) {
    LogNull log;
    SocketParams io;
    auto listener = makeRef<Socket2>();
    int port = 0;
    ASSERT_TRUE(listener->listenOnPort(port, 100, {}, io, log));
    std::vector<Ref<Socket2>> clients;
    for (int i = 0; i < 100; ++i)
        ASSERT_TRUE(clients.emplace_back(makeRef<Socket2>())->socket2Connect("127.0.0.1", port, false, {}, 0, io, log));
    const Ref<Socket2> served = listener->acceptNextConnectionHB(false, {}, 5000, io, log);
    ASSERT_TRUE(served && served->sendFewBytes("unread", 5000, io, log));
    ASSERT_TRUE(clients[0]->waitReadable(5000, io, log) && clients[0]->sendFewBytes("last words", 5000, io, log));
    const uint32_t start = ProgressMonitor::clock();
    clients.clear();
    EXPECT_LT(ProgressMonitor::clock() - start, 3000u);  // it was 60 ms for each
    DataBuffer got;
    while (served->receiveBytes(100, got, 5000, io, log)) {
    }
    EXPECT_EQ(got.text(), "last words");
}

TEST_F(SessionLog, ShowsWhatWentAndCameWithEachChangeOfDirection) {
    LoggedSocket2 logged;
    logged.setSocket2(connection);
    logged.setSessionLogPath(XString(folder + "session.log"));
    EXPECT_TRUE(logged.sendFewBytes("USER a\r\n", 1000, io, log));
    peer->arrives("+OK\r\n0123456789");
    StringBuffer line;
    EXPECT_TRUE(logged.receiveUntilMatchSb(StringBuffer("\r\n"), line, 1000, io, log));
    DataBuffer body;
    EXPECT_TRUE(logged.readNToDataBuffer(6, body, 1000, io, log));
    EXPECT_EQ(body.text(), "012345");
    peer->closes();
    EXPECT_FALSE(logged.readNToDataBuffer(6, body, 1000, io, log));  // two too few
    EXPECT_TRUE(logged.hasNoConnection());
    EXPECT_EQ(read("session.log"),
              "\r\n---- Sending ----\r\nUSER a\r\n\r\n---- Received ----\r\n+OK\r\n0123456789"
              "\r\n---- Not Connected ----\r\n");
    struct stat status;
    ASSERT_EQ(stat((folder + "session.log").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);  // it holds logins
}

TEST_F(SessionLog, SendsAPartOfAFileWithoutLoggingIt) {
    write("body", "0123456789");
    LoggedSocket2 logged;
    logged.setSocket2(connection);
    logged.setSessionLogPath(XString(folder + "session.log"));
    const XString path(folder + "body");
    EXPECT_TRUE(logged.sendFile(path, 3, 4, {}, 1000, io, log));
    EXPECT_TRUE(logged.sendFile(path, 8, 0, {}, 1000, io, log));
    EXPECT_EQ(peer->sent, "345689");
    EXPECT_FALSE(logged.sendFile(path, 8, 10, {}, 1000, io, log));  // it has two more
    EXPECT_EQ(read("session.log"), "");
}
