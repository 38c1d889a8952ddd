#include "ssh/client/SocksProxyServer.h"

#include <gtest/gtest.h>

#include "core/XString.h"

namespace quarvel {
namespace {

using Outcome = SocksProxyServer::Outcome;
using namespace std::string_literals;

// What a client says, and what he hears by then: the same whether it comes at once or byte by byte.
struct Case {
    const char* name;
    std::string says;
    Outcome outcome;
    std::string hears;
    const char *host = "", *username = "", *password = "";
    int port = 0;
};

const std::string greeting = "\x05\x01\x00"s, loginGreeting = "\x05\x02\x00\x02"s, login = "\x01\x03zoe\x03tea";

const Case cases[] = {
    {"by name", greeting + "\x05\x01\x00\x03\x09localhost\x00\x16"s, Outcome::requested,
     "\x05\x00"s + "\x05\x00\x00\x03\x09localhost\x00\x16"s, "localhost", "", "", 22},
    {"by address", greeting + "\x05\x01\x00\x01\x0A\x00\x00\x01\xFF\xFF"s, Outcome::requested,
     "\x05\x00"s + "\x05\x00\x00\x01\x0A\x00\x00\x01\xFF\xFF"s, "10.0.0.1", "", "", 65535},
    {"with login", loginGreeting + login + "\x05\x01\x00\x03\x01x\x00\x50"s, Outcome::requested,
     "\x05\x02\x01\x00"s + "\x05\x00\x00\x03\x01x\x00\x50"s, "x", "zoe", "tea", 80},
    {"user name alone", loginGreeting + "\x01\x03zoe\x00"s + "\x05\x01\x00\x03\x01x\x00\x50"s, Outcome::requested,
     "\x05\x02\x01\x00"s + "\x05\x00\x00\x03\x01x\x00\x50"s, "x", "zoe", "", 80},
    {"wrong password", loginGreeting + login, Outcome::refused, "\x05\x02\x01\xFF", "", "zoe", "teas"},
    {"beginning of the password", loginGreeting + login, Outcome::refused, "\x05\x02\x01\xFF", "", "zoe", "te"},
    {"wrong name", loginGreeting + login, Outcome::refused, "\x05\x02\x01\xFF", "", "Zoe", "tea"},
    {"no login offered", greeting, Outcome::refused, "\x05\xFF", "", "", "tea"},
    {"no methods", "\x05\x00"s, Outcome::refused, ""},
    {"IPv6", greeting + "\x05\x01\x00\x04"s, Outcome::refused, "\x05\x00"s},
    {"to bind", greeting + "\x05\x02\x00\x01"s, Outcome::refused, "\x05\x00"s},
    {"unknown address type", greeting + "\x05\x01\x00\x07"s, Outcome::refused, "\x05\x00"s},
    {"SOCKS4", "\x04\x01\x00\x50\x0A\x00\x00\x01zoe\x00"s, Outcome::requested, "\x00\x5A\x00\x50\x0A\x00\x00\x01"s,
     "10.0.0.1", "zoe", "", 80},
    {"SOCKS4, another name", "\x04\x01\x00\x50\x0A\x00\x00\x01max\x00"s, Outcome::refused,
     "\x00\x5B\x00\x50\x0A\x00\x00\x01"s, "10.0.0.1", "zoe", "", 80},
    {"SOCKS4 has no password", "\x04\x01\x00\x50\x0A\x00\x00\x01\x00"s, Outcome::refused,
     "\x00\x5B\x00\x50\x0A\x00\x00\x01"s, "10.0.0.1", "", "tea", 80},
    {"SOCKS4, a name without an end", "\x04\x01\x00\x50\x0A\x00\x00\x01"s + std::string(256, 'x'), Outcome::refused,
     ""},
    {"HTTP", "G", Outcome::refused, ""},
};

TEST(SocksProxyServer, UnderstandsClientsHoweverTheirBytesArrive) {
    const std::string behind = "more";  // for the destination
    for (const Case& one : cases) {
        for (const bool atOnce : {true, false}) {
            SCOPED_TRACE(one.name);
            LogNull log;
            SocksProxyServer socks{XString(one.username), XString(one.password)};
            DataBuffer in, answers;
            auto outcome = Outcome::unfinished;
            if (atOnce) {
                in.appendStr(one.says + behind);
                outcome = socks.proceed(in, answers, log);
                EXPECT_EQ(in.text().ends_with(behind), true);
            }
            for (size_t i = 0; !atOnce && i < one.says.size(); ++i) {
                ASSERT_EQ(outcome, Outcome::unfinished) << i;
                in.appendChar(uint8_t(one.says[i]));
                outcome = socks.proceed(in, answers, log);
            }
            EXPECT_EQ(outcome, one.outcome);
            if (outcome == Outcome::requested) socks.answer(true, answers);
            EXPECT_EQ(answers.text(), one.hears);
            EXPECT_EQ(socks.host().view(), one.host);
            EXPECT_EQ(socks.port(), one.port);
        }
    }
}

TEST(SocksProxyServer, SaysWhenThereIsNoWay) {
    LogNull log;
    SocksProxyServer socks{XString(), XString()};
    DataBuffer in, answers;
    in.appendStr(greeting + "\x05\x01\x00\x03\x01x\x00\x50"s);
    ASSERT_EQ(socks.proceed(in, answers, log), Outcome::requested);
    answers.clear();
    socks.answer(false, answers);
    EXPECT_EQ(answers.text(), "\x05\x07\x00\x03\x01x\x00\x50"s);
}

}  // namespace
}  // namespace quarvel
