#include "net/conn/LineTalk.h"

#include <gtest/gtest.h>

#include "ScriptedCarrier.h"
#include "core/Logger.h"

using namespace quarvel;
using namespace std::literals;

namespace {

struct LineTalkTest : testing::Test, LineTalk::Listener {
    Ref<ScriptedCarrier> peer = makeRef<ScriptedCarrier>();
    LineTalk talk{makeRef<Socket2>(peer), this, 100};
    SocketParams io;
    _qvLogger log;
    std::string session;

    void said(TextView line, const SocketParams&, LogBase&) override { session.append(line.view()).append(" > "); }
    void heard(TextView line, const SocketParams&, LogBase&) override { session.append(line.view()).append(" < "); }

    std::string next() {
        StringBuffer line("old");
        return talk.receiveLine(line, io, log) ? std::string(line.view()) : "failed";
    }
    std::string data(uint64_t count) {
        DataBuffer out;
        OutputDataBuffer output(out);
        return talk.receiveBytes(count, output, io, log) ? std::string(out.text()) : "failed";
    }
    bool isConnected() { return talk.connection().isConnected(log); }
};

}  // namespace

TEST_F(LineTalkTest, ReadsLinesAndDataWhateverThePieces) {
    for (size_t pieces : {size_t(1), size_t(7), SIZE_MAX}) {
        peer->pieces = pieces;
        peer->arrives("* 1 FETCH {6}\r\na\r\n\0\nb)\r\n\r\na line feed alone\nmail\r\n.\r\n+OK\r\n"sv);
        EXPECT_EQ(next(), "* 1 FETCH {6}");
        EXPECT_EQ(data(6), "a\r\n\0\nb"sv);
        EXPECT_EQ(next(), ")");
        EXPECT_EQ(next(), "");
        EXPECT_EQ(next(), "a line feed alone");
        // Data that tell their own end
        DataBuffer mail;
        while (mail.text().find("\r\n.\r\n") == std::string_view::npos) ASSERT_TRUE(talk.receiveSome(mail, io, log));
        talk.connection().addToReceiveBuffer(mail.bytes().subspan(9));
        EXPECT_EQ(next(), "+OK");
    }
    EXPECT_EQ(data(0), "");
    ProgressMonitor monitor(nullptr, 0, 100, 1000);
    io = SocketParams(&monitor);
    peer->arrives("{4}\r\ndata");
    EXPECT_EQ(next(), "{4}");
    EXPECT_EQ(data(4), "data");
    EXPECT_EQ(monitor.getConsumed(), 4);
    peer->arrives("shorter");
    peer->closes();
    EXPECT_EQ(data(8), "failed");
    EXPECT_FALSE(isConnected());
}

TEST_F(LineTalkTest, SendsCommandsAndShowsNoSecret) {
    peer->answer = [&](std::string_view sent) { peer->arrives(sent.starts_with("PASS") ? "+OK\r\n" : "1\r\n2\r\n"); };
    ASSERT_TRUE(talk.send("PASS s3cret", "PASS ****", io, log));
    EXPECT_EQ(next(), "+OK");
    const LineTalk::Command pipeline[] = {{"MAIL", "MAIL"}, {"RCPT", "RCPT"}};
    ASSERT_TRUE(talk.send(pipeline, io, log));
    EXPECT_EQ(next(), "1");
    EXPECT_EQ(next(), "2");
    EXPECT_EQ(peer->sent, "PASS s3cret\r\nMAIL\r\nRCPT\r\n");
    EXPECT_EQ(session, "PASS **** > +OK < MAIL > RCPT > 1 < 2 < ");
}

TEST_F(LineTalkTest, LetsNoNameBringCommands) {
    for (std::string_view name : {"a\nDELE 1"sv, "a\r"sv, "a\0b"sv}) {
        const LineTalk::Command commands[] = {{"CWD /", "CWD /"}, {name, "name"}};
        EXPECT_FALSE(talk.send(commands, io, log));
    }
    EXPECT_EQ(peer->sent + session, "");
    EXPECT_TRUE(isConnected());
}

TEST_F(LineTalkTest, EndsTheConnectionWithAnAnswerThatIsNotReadToItsEnd) {
    peer->arrives("+OK\r\nhalf a li");
    EXPECT_EQ(next(), "+OK");
    EXPECT_EQ(next(), "failed");
    EXPECT_TRUE(io.found.timedOut);
    peer->arrives("ne\r\n+OK for the next\r\n");
    EXPECT_FALSE(isConnected());
    EXPECT_FALSE(talk.send("NOOP", io, log));
    EXPECT_EQ(next(), "failed");
}

TEST_F(LineTalkTest, EndsTheConnectionWithALineThatIsTooLong) {
    peer->pieces = 1;
    peer->arrives(std::string(100, 'x') + "\r\n");
    EXPECT_EQ(next().size(), 100u);
    peer->arrives(std::string(101, 'x') + "\r\n");
    EXPECT_EQ(next(), "failed");
    EXPECT_FALSE(isConnected());

    const auto endless = makeRef<ScriptedCarrier>();
    endless->pieces = 10;
    endless->arrives(std::string(1000, 'x'));
    LineTalk other(makeRef<Socket2>(endless), nullptr, 100);
    EXPECT_FALSE(other.awaitLine(1000, io, log));
    EXPECT_FALSE(other.connection().isConnected(log));
}

TEST_F(LineTalkTest, WaitsForALineWithoutHarmToTheConnection) {
    EXPECT_FALSE(talk.awaitLine(pollOnce, io, log));
    EXPECT_TRUE(io.hasOnlyTimedOut());
    peer->arrives("* 5 EXI");
    EXPECT_FALSE(talk.awaitLine(20, io, log));
    peer->arrives("STS\r\n");
    EXPECT_TRUE(talk.awaitLine(20, io, log) && talk.awaitLine(pollOnce, io, log));
    EXPECT_EQ(next(), "* 5 EXISTS");
    peer->closes();
    EXPECT_FALSE(talk.awaitLine(20, io, log));
    EXPECT_TRUE(io.found.closed);
}
