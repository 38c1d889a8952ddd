/*
 * Logs in to a real sshd with a key and runs a command through SshCarrier, the interface that lets
 * it be used like a connection. One thread sends and then ends its side, while the test receives
 * until the end, then reads exit status and errors from the channel.
 */
#include <gtest/gtest.h>

#include "SshServers.h"
#include "TempFolder.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

using namespace quarvel;

using SshCommand = TempFolder;

// For other classes, a command is a connection: what it writes as errors stays apart.
TEST_F(SshCommand, CarriesWhatACommandReadsAndWrites) {
    const std::string keyFile = sshLoginKey(folder);
    // sshd ignores variables from a client that its AcceptEnv doesn't name.
    const auto server = startSshd(folder, "AcceptEnv QUARVEL");
    const auto ssh = makeRef<ClsSsh>();
    const auto key = makeRef<ClsSshKey>();
    XString text, errors;
    ASSERT_TRUE(key->LoadText(XString(keyFile), text) && key->FromOpenSshPrivateKey(text));
    ASSERT_TRUE(ssh->Connect(XString("127.0.0.1"), server->port, nullptr) &&
                ssh->AuthenticatePk(XString(sshLoginName()), *key, nullptr));

    LogNull log;
    const SocketParams io;
    const Ref<SshCarrier> command =
        ssh->startCommand(XString("cat; echo \"$QUARVEL\" >&2"), {{XString("QUARVEL"), XString("Grüße")}}, io, log);
    ASSERT_TRUE(command);
    const std::vector<uint8_t> data(3'000'000, 'x');
    size_t sent;
    DataBuffer received, fromErrors;
    // cat writes while it reads. Sending all 3,000,000 bytes before receiving could block both
    // sides.
    std::thread sender([&] {
        LogNull quiet;
        EXPECT_TRUE(command->send(data, sent, 20000, SocketParams(), quiet) && command->sendFinOnly(quiet));
    });
    while (command->receive(SIZE_MAX, received, 20000, io, log)) {
    }
    sender.join();
    EXPECT_TRUE(io.found.closed && !io.found.fatal);
    EXPECT_EQ(received.getSize(), data.size());
    // The exit status may arrive after the output has ended.
    EXPECT_TRUE(command->channel().await([](auto& status) { return status.receivedExitStatus; }, 20000, io, log));
    command->channel().takeErrors(fromErrors);
    EXPECT_EQ(std::as_const(fromErrors).text(), "Grüße\n");
    EXPECT_TRUE(command->close(20000, false, io, log));
}
