#include "ftp/FtpControl.h"
#include "ftp/FtpSettings.h"
#include "fuzz.h"

// Seed: printf '220-Hello\r\n you\r\n220 Ready\r\n227 Entering Passive Mode (127,0,0,1,4,5)\r\n250 OK\r\n'

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    const SocketParams io;
    const FtpSettings settings;
    FtpControl control(settings);
    control.use(makeRef<Socket2>(peerWhoSaid(input)));
    FtpReply reply;
    while (control.receive(reply, io, log)) reply.value();
}
