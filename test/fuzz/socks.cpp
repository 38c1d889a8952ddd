#include "fuzz.h"
#include "ssh/client/SocksProxyServer.h"

// Seed: printf '\5\2\0\2\1\3ann\6secret\5\1\0\3\6a.test\0\x50'
// Seed: printf '\4\1\0\x50\0\0\0\1ann\0a.test\0'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    SocksProxyServer proxy(choice & 1 ? "ann" : "", choice & 1 ? "secret" : "");
    DataBuffer arrived, answers;
    for (const uint8_t byte : input) {
        arrived.appendChar(byte);
        if (proxy.proceed(arrived, answers, log) != SocksProxyServer::Outcome::unfinished) break;
    }
}
