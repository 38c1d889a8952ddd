#include "fuzz.h"

// What the system's resolver would fetch is the input.
#define queryDns answerFromInput
#include "net/names/DnsQuery.cpp"

// Seed: printf '\x12\x34\x81\x80\0\1\0\1\0\0\0\0\1a\4test\0\0\x0f\0\1\xc0\x0c\0\x0f\0\1\0\0\0\5\0\7\0\x0a\2mx\xc0\x0c'
// Seed: printf '\x12\x34\x81\x80\0\1\0\1\0\0\0\0\1a\4test\0\0\x10\0\1\xc0\x0c\0\x10\0\1\0\0\0\5\0\6\2ab\2cd'

static std::vector<uint8_t> reply;

uint32_t quarvel::platform::answerFromInput(const std::string&, DnsRecord, std::vector<uint8_t>& answer) {
    answer = reply;
    return 0;
}

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    reply.assign(input.begin(), input.end());
    std::vector<MxRecord> exchanges;
    std::vector<std::string> texts;
    choice & 1 ? dnsQueryMx("a.test", exchanges, log) : dnsQueryTxt("a.test", texts, log);
}
