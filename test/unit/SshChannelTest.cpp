/*
 * Runs SshConnection and its channels against a server that lives in memory. What the client sends
 * is recorded in server->sent and handed to server->answer, which replies by queueing messages
 * with server->arrives. The fixture's own script confirms channel openings and passes other
 * messages to the test's answer function. What a test queues by itself is taken in once some call
 * waits on the connection, or by look(), so tests queue first, then look, then check. The tests
 * cover opening, windows, requests, endings, stray messages, threads and random input.
 */
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "ScriptedSshPackets.h"
#include "core/Logger.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {
namespace {

// Only a view: the text must outlive the call it is passed to. A temporary string made in the same
// expression does.
std::span<const uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

using Status = SshChannel::Status;

// A server that opens each channel; its own number is ours plus 1000.
struct SshChannelTest : testing::Test {
    // Declared before connection, whose initializer uses it; members are set up in the order of
    // their declaration.
    Ref<ScriptedSshPackets> server = makeRef<ScriptedSshPackets>();
    Ref<SshConnection> connection = makeRef<SshConnection>(Ref<SshPackets>(server));
    // What the next confirmation announces. They are read when a channel is opened, so a test that
    // changes them affects later channels and not those already open.
    uint32_t window = 1000000, maxPacket = 32768;
    std::function<void(std::string_view message)> answer = [](std::string_view) {};
    _qvLogger log;
    // After a call, io.found tells how it ended, such as by timeout or because the channel was
    // closed.
    SocketParams io;

    SshChannelTest() {
        server->answer = [this](std::string_view sent) {
            if (sent[0] != SshMessage::channelOpen) return answer(sent);
            // Byte 0 is the message type and bytes 1 to 4 the length of the channel type's name.
            // Our number follows the name: with a name of seven letters it is at 5 + 7 = 12.
            const uint32_t number = numberAt(sent, 5 + numberAt(sent, 1));
            // Addressed to our number, then the server's own number, which the client must put
            // into what it sends on this channel.
            server->arrives(message(SshMessage::channelOpenConfirmation, number, number + 1000, window, maxPacket));
        };
    }
    Ref<SshChannel> open(bool collects = false) {
        SshChannelOpening opening;
        opening.collects = collects;
        return connection->openChannel(opening, 20000, io, log);
    }
    // The messages of a type that were sent.
    std::vector<std::string> sent(int type) const {
        std::vector<std::string> found;
        // Both sides are compared as char, because a type above 127 would be negative where char
        // is signed and never equal the int.
        for (auto& each : server->sent)
            if (each[0] == char(type)) found.push_back(each);
        return found;
    }
    // Takes in what has arrived.
    void look() {
        // Parameters of its own, so that io.found still tells about the test's last call.
        const SocketParams own;
        (void)connection->await([] { return false; }, pollOnce, own, log);
    }
};

TEST_F(SshChannelTest, OpensOrSaysWhyNot) {
    const Ref<SshChannel> first = open(), second = open();
    ASSERT_TRUE(first && second);
    // Numbers are given out one after the other; the number of the late channel below is worked
    // out from this.
    EXPECT_EQ(second->number(), first->number() + 1);

    SshChannel::Refusal refusal;
    // Replaces the fixture's whole script, so from here on nothing confirms an opening unless the
    // test does.
    server->answer = [&](std::string_view sent) {
        if (sent[0] != SshMessage::channelOpen) return;
        const uint32_t number = numberAt(sent, 5 + numberAt(sent, 1));
        // A request on the way, and news of others, are no answer.
        server->arrives(message(SshMessage::channelRequest, number, "keepalive@server", true));
        // Comes while another channel waits for its answer and must still reach the first one,
        // which the dataSize of 1 below shows.
        server->arrives(message(SshMessage::channelData, first->number(), "x"));
        server->arrives(message(SshMessage::channelOpenFailure, number, 2, "no such host", ""));
    };
    // The spaces around the host are there to be trimmed: the message is expected to carry "host".
    EXPECT_FALSE(connection->openChannel(SshChannelOpening::directTcp(" host ", 25), 20000, io, log, &refusal));
    EXPECT_EQ(refusal.code, 2u);
    EXPECT_TRUE(refusal.reason.equals("no such host"));
    const std::string asked = sent(SshMessage::channelOpen).back();
    // Builds the fields alone: a type byte of 0 is put in front and cut off again. Host and port
    // are followed by the address and port that the connection is said to come from.
    const std::string destination = message(0, "host", 25, "127.0.0.1", 40000).substr(1);
    EXPECT_TRUE(asked.ends_with(destination));
    EXPECT_EQ(first->status().dataSize, 1u);

    // Who gives up closes what is opened too late.
    server->answer = nullptr;
    // Nobody answers now, so the limit of 1 runs out.
    EXPECT_FALSE(connection->openChannel(SshChannelOpening(), 1, io, log));
    EXPECT_TRUE(io.found.timedOut);
    // The refused opening used second + 1, so the one given up on has second + 2.
    const uint32_t late = second->number() + 2;
    server->arrives(message(SshMessage::channelOpenConfirmation, late, 77, 1000, 1000));
    look();
    // The close goes to 77, the number the server has just given, and it is the only close sent so
    // far.
    EXPECT_EQ(sent(SshMessage::channelClose), std::vector{message(SshMessage::channelClose, 77)});
}

// The window grows as data arrive where an application collects them, else by what the reader took.
TEST_F(SshChannelTest, LetsTheServerSendAsItShould) {
    const std::string piece(32768, 'x');
    for (const bool collects : {true, false}) {
        const Ref<SshChannel> channel = open(collects);
        ASSERT_TRUE(channel);
        const auto receive = [&](std::string_view data) {
            server->arrives(message(SshMessage::channelData, channel->number(), data));
        };
        // Without this, the window adjustment from the collecting round would be counted in the
        // second round too.
        server->sent.clear();
        // 59 pieces of 32,768 are 1,933,312 bytes. With the 32,767 of the next line that makes
        // 1,966,079, one byte short of where the window is to be raised.
        for (int i = 0; i < 59; ++i) receive(piece);
        receive(piece.substr(1));  // 1,966,079
        look();
        EXPECT_TRUE(sent(SshMessage::channelWindowAdjust).empty());
        receive("x");
        look();
        // Hides the fixture's server: until the end of the loop body this name is the server's
        // number for the channel.
        const uint32_t server = channel->number() + 1000;
        if (collects) {
            // The single byte brings the sum to 1,966,080, and one message gives back exactly that
            // much.
            EXPECT_EQ(sent(SshMessage::channelWindowAdjust),
                      std::vector{message(SshMessage::channelWindowAdjust, server, 1966080)});
            continue;
        }
        EXPECT_TRUE(sent(SshMessage::channelWindowAdjust).empty());
        DataBuffer taken;
        // Each call adds to what is already in taken, which is why the total can be checked after
        // the loop.
        while (channel->take(taken, 10000)) {
        }
        EXPECT_EQ(taken.getSize(), 1966080u);
        uint64_t total = 0;
        // The amount stands behind the type byte and the four bytes of the channel number.
        for (auto& each : sent(SshMessage::channelWindowAdjust)) total += numberAt(each, 5);
        // Up to a quarter of 0x200000, 524,288 bytes, may still be held back, so at least
        // 1,441,792 must have been granted. More than was taken must never be granted.
        EXPECT_GE(total, 1966080u - 0x200000 / 4);
        EXPECT_LE(total, 1966080u);
    }
    // A server that doesn't care for it is left.
    const Ref<SshChannel> channel = open();
    // 140 pieces are 4,587,520 bytes, more than twice 0x200000, and nobody takes any of them.
    for (int i = 0; i < 140; ++i) server->arrives(message(SshMessage::channelData, channel->number(), piece));
    look();
    EXPECT_TRUE(channel->status().disconnected);
}

TEST_F(SshChannelTest, SendsAsMuchAsTheServerTakes) {
    // Set before open(), as the confirmation carries it.
    window = 50000;
    const Ref<SshChannel> channel = open(), other = open();
    ASSERT_TRUE(channel && other);
    std::string received;
    answer = [&](std::string_view sent) {
        if (sent[0] != SshMessage::channelData) return;
        // The limit counts the whole message, with its nine bytes of type, channel number and data
        // length, and not the data alone.
        EXPECT_LE(sent.size(), 32768u);
        received += sent.substr(9);
        // Others may end meanwhile.
        if (received.size() == 50000) {
            // Reached once, when the first window is exactly used up. The end of the other channel
            // must not end the send that waits here; the 200,000 that follow let it go on.
            server->arrives(message(SshMessage::channelClose, other->number()));
            server->arrives(message(SshMessage::channelWindowAdjust, channel->number(), 200000));
        }
    };
    std::string data;
    // Two bytes for each i make 120,000, in a pattern that depends on the place, so that parts
    // lost, doubled or swapped would show. The largest square, 59999 times 59999, still fits in 32
    // bits.
    for (uint32_t i = 0; i < 60000; ++i) data += char(i * i >> 8), data += char(i);
    size_t count = 0;
    ASSERT_TRUE(channel->send(bytesOf(data), count, 20000, io, log));
    EXPECT_TRUE(received == data && count == data.size());

    // The server has granted 50,000 + 200,000 and 120,000 are used, so 130,000 of the 200,000
    // bytes go out, without waiting for more window.
    EXPECT_EQ(channel->sendSome(bytesOf(std::string(200000, 'y')), log), 250000 - data.size());
    // The window is now 0, so the send waits out its limit and reports that nothing was sent.
    EXPECT_FALSE(channel->send(bytesOf("more"), count, 1, io, log));
    EXPECT_TRUE(io.found.timedOut && count == 0);
    server->arrives(message(SshMessage::channelClose, channel->number()));
    EXPECT_FALSE(channel->send(bytesOf("more"), count, 20000, io, log));
    // The channel has ended but the connection has not, and callers can tell the two apart.
    EXPECT_TRUE(io.found.sshChannelClosed && !io.found.closed);

    // With packets this small not even one byte is sent. Only the send fails; the connection stays
    // up.
    maxPacket = 64;
    const Ref<SshChannel> tiny = open();
    EXPECT_FALSE(tiny->send(bytesOf("x"), count, 20000, io, log));
    EXPECT_FALSE(server->hasEnded());
}

TEST_F(SshChannelTest, KeepsWhatCameAndHowItEnded) {
    const Ref<SshChannel> channel = open(true);
    const uint32_t number = channel->number();
    server->arrives(message(SshMessage::channelData, number, "one "));
    server->arrives(message(SshMessage::channelExtendedData, number, 1, "error"));
    // Has "error" taken in before the switch below. Otherwise it might be joined to the output as
    // "two" is.
    look();
    channel->setStderrToStdout(true);
    server->arrives(message(SshMessage::channelExtendedData, number, 1, "two"));
    server->arrives(message(SshMessage::channelRequest, number, "exit-status", false, 3));
    server->arrives(message(SshMessage::channelEof, number));
    server->arrives(message(SshMessage::channelClose, number));
    ASSERT_TRUE(channel->await([](const Status& status) { return status.receivedClose; }, 20000, io, log));
    // The server's close is answered with one of ours, and just once.
    EXPECT_EQ(sent(SshMessage::channelClose), std::vector{message(SshMessage::channelClose, number + 1000)});
    // The connection ends after the channel did. Status and data must still be there afterwards.
    server->closes();
    look();
    const Status status = channel->status();
    // Six messages came for the channel after its confirmation: data, two of extended data, the
    // exit status, EOF and close. The value of news matches them.
    EXPECT_TRUE(status.disconnected && status.receivedExitStatus && status.exitStatus == 3 && status.news == 6);
    channel->received([](DataBuffer& data, DataBuffer& errors) {
        EXPECT_EQ(data.text(), "one two");
        EXPECT_EQ(errors.text(), "error");
    });
}

TEST_F(SshChannelTest, AsksForWhatAChannelIsToDo) {
    const Ref<SshChannel> channel = open();
    const uint32_t number = channel->number();
    bool agrees = true;
    answer = [&](std::string_view sent) {
        if (sent[0] != SshMessage::channelRequest) return;
        // Comes ahead of the reply, so the waiting request has to pass over a message that is no
        // answer to it.
        server->arrives(message(SshMessage::channelWindowAdjust, number, 1));
        server->arrives(message(agrees ? SshMessage::channelSuccess : SshMessage::channelFailure, number));
    };
    const SshTerminalModes modes = {{"icanon", 1}, {"unknown", 5}};
    EXPECT_TRUE(channel->sendReqPty("vt100", {80, 24, 0, 0}, modes, 20000, io, log));
    // The text has five bytes with a zero in the middle; the command is expected to end there and
    // go out as "ls".
    EXPECT_TRUE(channel->sendReqExec(TextView(std::string_view("ls\0-l", 5)), 20000, io, log));
    // The terminal modes are one byte of code, 0x33 for icanon, four bytes of value, 1, and a zero
    // that ends the list. The unknown name is left out. The length 6 is given because the text
    // contains zeros.
    EXPECT_EQ(sent(SshMessage::channelRequest),
              (std::vector{message(SshMessage::channelRequest, number + 1000, "pty-req", true, "vt100", 80, 24, 0, 0,
                                   std::string_view("\x33\0\0\0\1\0", 6)),
                           message(SshMessage::channelRequest, number + 1000, "exec", true, "ls")}));
    // The script holds a reference to agrees, so its next reply is a failure.
    agrees = false;
    EXPECT_FALSE(channel->sendReqShell(20000, io, log));
    StringBuffer errors;
    log.LastErrorText(errors);
    EXPECT_TRUE(errors.containsNoCase("Received FAILURE response to shell request."));

    // An answer that comes too late is not taken for that to the next request.
    answer = [](std::string_view) {};
    // Gives up while its reply is still owed.
    EXPECT_FALSE(channel->sendReqShell(1, io, log));
    answer = [&](std::string_view) {
        // Replies come in the order of the requests: this success belongs to the request given up
        // on, the failure after it to the new one. If the first reply were taken for the new
        // request, sendReqShell would return true.
        server->arrives(message(SshMessage::channelSuccess, number));
        server->arrives(message(SshMessage::channelFailure, number));
    };
    EXPECT_FALSE(channel->sendReqShell(20000, io, log));
}

TEST_F(SshChannelTest, AnswersWhatIsForNobody) {
    // Type, channel number and reason code are 1 + 4 + 4 = 9 bytes. The texts after them are left
    // open, since answers are compared by their beginning.
    const std::string refused = message(SshMessage::channelOpenFailure, 5, 1).substr(0, 9);
    // An empty answer means that the client must stay silent. The two global requests differ only
    // in whether they want a reply, and only the one that does gets it.
    const struct {
        std::string arrives, answer;  // as far as it matters
    } cases[] = {
        {message(SshMessage::globalRequest, "hostkeys", true), message(SshMessage::requestFailure)},
        {message(SshMessage::globalRequest, "hostkeys", false), ""},
        {message(SshMessage::channelOpen, "x11", 5, 1000, 1000, "host", 1), refused},
        {message(SshMessage::channelData, 7, "nobody's"), ""},
        {message(SshMessage::userauthSuccess), ""},
        {message(200), message(SshMessage::unimplemented)},
    };
    for (auto& each : cases) {
        server->sent.clear();
        server->arrives(each.arrives);
        look();
        ASSERT_EQ(server->sent.size(), each.answer.empty() ? 0u : 1u) << int(each.arrives[0]);
        if (server->sent.empty()) continue;
        EXPECT_TRUE(server->sent[0].starts_with(each.answer)) << int(each.arrives[0]);
    }
    EXPECT_FALSE(server->hasEnded());
}

TEST_F(SshChannelTest, GivesALoginItsMessages) {
    // Without such an object a userauthSuccess is dropped, as the test before shows. With it, the
    // login's messages are kept and given out in the order they came.
    SshLoginMessages login(*connection, 20000, io, log);
    ASSERT_TRUE(login);
    server->arrives(message(SshMessage::userauthBanner, "hello", ""));
    server->arrives(message(SshMessage::userauthSuccess));
    DataBuffer payload;
    EXPECT_TRUE(login.next(payload, 20000, io, log));
    EXPECT_EQ(payload.firstByte(), SshMessage::userauthBanner);
    EXPECT_TRUE(login.next(payload, 20000, io, log));
    EXPECT_EQ(payload.text(), message(SshMessage::userauthSuccess));
    // Both messages are taken, so this one waits until its limit and fails.
    EXPECT_FALSE(login.next(payload, 1, io, log));
}

TEST_F(SshChannelTest, ServesManyThreadsAtOnce) {
    answer = [&](std::string_view sent) {  // an echo, with the window back
        if (sent[0] != SshMessage::channelData) return;
        // The message carries the server's number, which is ours plus 1000.
        const uint32_t number = numberAt(sent, 1) - 1000;
        // Gives back the length of the data just received. Each thread sends ten times 300,000
        // bytes or a little more, against a first window of 1,000,000, so without this the sends
        // would stall.
        server->arrives(message(SshMessage::channelWindowAdjust, number, numberAt(sent, 5)));
        server->arrives(message(SshMessage::channelData, number, sent.substr(9)));
    };
    std::atomic<int> done = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 10; ++i)
        threads.emplace_back([&, i] {
            // Log and parameters belong to the thread, because the results in them would otherwise
            // be overwritten by the others.
            LogNull quiet;
            const SocketParams own;
            const Ref<SshChannel> channel = connection->openChannel(SshChannelOpening(), 20000, own, quiet);
            if (!channel) return;
            // Length and letter differ by thread, such as 300,003 times 'd' for i = 3, so data
            // that strayed to another channel would be noticed.
            const std::string data(300000 + i, char('a' + i));
            size_t count;
            for (int round = 1; round <= 10; ++round) {
                DataBuffer echo;
                // A thread that fails just returns. It is then missing from done, which the last
                // check sees.
                if (!channel->send(bytesOf(data), count, 20000, own, quiet)) return;
                while (echo.getSize() < data.size())
                    if (!channel->await([](const Status& status) { return status.dataSize > 0; }, 20000, own, quiet) ||
                        !channel->take(echo))
                        return;
                if (echo.text() != data) return;
            }
            if (channel->sendEof(quiet) && channel->sendClose(quiet)) ++done;
        });
    // The threads use the fixture and locals by reference, so they must end before the test does.
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(done, 10);
}

// Whatever a server says, nothing worse happens than the end of the connection.
TEST_F(SshChannelTest, SurvivesAnyMessage) {
    // The fixed seed lets a failure be repeated with the same build. The order in which the
    // arguments below call random() is left to the compiler.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        // A new pair for each round, since a bad message may have ended the last connection.
        server = makeRef<ScriptedSshPackets>();
        connection = makeRef<SshConnection>(Ref<SshPackets>(server));
        // Sends the opening without waiting. The new server has no script from the fixture, so the
        // confirmation is queued by hand.
        const Ref<SshChannel> channel = connection->beginChannel(SshChannelOpening(), log);
        server->arrives(message(SshMessage::channelOpenConfirmation, channel->number(), 1, 1000, 1000));
        for (int i = 0; i < 50; ++i) {
            const char* const texts[] = {"exit-status", "exit-signal", "keepalive", ""};
            // Types 80 to 109, which include the global and channel messages as well as numbers
            // that have no meaning.
            std::string each = message(int(random() % 30 + 80), channel->number(), texts[random() % 4], random() % 300,
                                       random() % 9, random());
            // Leaves between one byte and the whole message, so the type byte is always there.
            each.resize(1 + random() % each.size());
            server->arrives(each);
        }
        // Nothing is checked: the test passes if it neither crashes nor hangs.
        look();
    }
}

}  // namespace
}  // namespace quarvel
