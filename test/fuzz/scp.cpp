#include "fuzz.h"
#include "ssh/scp/ScpTrees.h"

// Seed: printf 'T1000000000 0 1000000001 0\nD0755 0 root\nC0600 3 a b\nabc\0\1scp: secret: Permission denied\nD0500 0 sub\nC0444 0 c\n\0E\nE\n'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const Cage cage;
    const SocketParams io;
    ScpTrees::Settings settings;
    settings.done = [](TextView) {};
    ScpTalk talk(peerWhoSaid(input), {1000, 1000}, io, log);
    std::ignore = ScpTrees(settings, io, log).download(talk, XString(cage.inside.string()), int(choice % 7), true);
}
