#include "fuzz.h"
#include "ssh/transport/SshTransport.h"

// Seed: printf 'SSH-2.0-a\r\n\0\0\0\x9c\x0b\x14abcdefghabcdefgh\0\0\0\x11curve25519-sha256\0\0\0\x0bssh-ed25519\0\0\0\x0aaes128-ctr\0\0\0\x0aaes128-ctr\0\0\0\x0dhmac-sha2-256\0\0\0\x0dhmac-sha2-256\0\0\0\4none\0\0\0\4none\0\0\0\0\0\0\0\0\0\0\0\0\0padding,etc'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const SocketParams io;
    const auto transport = makeRef<SshTransport>();
    transport->settings.allowCompression = choice & 1;
    int attempts = 0;
    const auto connect = [&](const SocketParams&, LogBase&) {
        return ++attempts < 3 ? Ref<Carrier>(peerWhoSaid(input)) : nullptr;
    };
    require(!transport->sshConnectAndSetup(connect, io, log), "A recorded server has no connection.");
}
