#include "../unit/ScriptedSshPackets.h"
#include "fuzz.h"
#include "ssh/transport/SshConnection.h"
#include "ssh/transport/SshLogin.h"

// Seed: printf '\x11\x5b\0\0\0\x64\0\0\0\1\0\x20\0\0\0\0\x80\0\x0b\x5e\0\0\0\x64\0\0\0\2hi\5\x60\0\0\0\x64\5\x61\0\0\0\x64'
// Seed: printf '\x11\6\0\0\0\x0cssh-userauth\x18\x33\0\0\0\x12password,publickey\0'

// A server below its encryption: messages, each behind a byte with its length.
void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const SocketParams io;
    const auto server = makeRef<ScriptedSshPackets>();
    ByteReader script(input), message;
    while (script.prefixed8(message)) server->arrives(textOf(message.rest()));
    server->closes();

    const auto connection = makeRef<SshConnection>(Ref<SshPackets>(server));
    if (choice & 1) {
        SshLogin login(*connection, io, log);
        StringBuffer methods;
        std::ignore =
            choice & 2 ? login.getAuthMethods(methods) : login.sshAuthenticatePw("ann", XBurnAfterUsing("secret"));
    } else if (const auto channel = connection->openChannel({}, 1000, io, log)) {
        DataBuffer data;
        std::ignore = channel->sendReqExec("ls", 1000, io, log);
        channel->take(data, 1000);
        channel->takeErrors(data);
        require(data.getSize() <= input.size(), "A channel gives no more than was sent.");
    }
}
