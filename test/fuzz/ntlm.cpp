#include "fuzz.h"
#include "net/logins/NtlmLogin.h"

// Seed: printf 'NTLMSSP\0\2\0\0\0\x08\0\x08\0\x38\0\0\0\5\2\x89\xa2abcdefgh\0\0\0\0\0\0\0\0\x10\0\x10\0\x40\0\0\0\5\1\x28\x0a\0\0\0\x0fH\0O\0M\0E\0\2\0\x08\0H\0O\0M\0E\0\0\0\0\0'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    NtlmLogin client("ann", "secret", "HOME"), server;
    client.version = 1 + int(choice & 1);
    DataBuffer answer;
    if (choice & 2)
        server.loadType3(input, log);
    else if (choice & 4)
        server.genType2(input, answer, log);
    else if (client.genType3(input, answer, log))
        require(server.loadType3(answer.bytes(), log), "An answer that was written can be read.");
}
