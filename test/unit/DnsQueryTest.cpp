#include "net/names/DnsQuery.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "ServerProgram.h"
#include "api/StringArray.h"
#include "core/Logger.h"
#include "mail/api/MailMan.h"
#include "net/names/LocalHost.h"
#include "platform/Resolver.h"

using namespace quarvel;

TEST(DnsQuery, ReadsTextsAndMailExchangers) {
    const std::string half(200, 'k'), rest(100, 'e');
    ServerProgram server([&](int port) {
        return std::vector<std::string>{"dnsmasq",
                                        "-k",
                                        "-C",
                                        "/dev/null",
                                        "-a",
                                        "127.0.0.1",
                                        "-z",
                                        "-p",
                                        std::to_string(port),
                                        "--pid-file",  // none: servers side by side would get in each other's way
                                        "--no-resolv",
                                        "--no-hosts",
                                        "--local=/test/",
                                        "--txt-record=key.test," + half + "," + rest,
                                        "--mx-host=mail.test,mx1.mail.test,10",
                                        "--mx-host=mail.test,mx2.mail.test,5",
                                        "--host-record=bare.test,192.0.2.1"};
    });
    platform::dnsServer.bytes = {127, 0, 0, 1};
    platform::dnsServer.port = uint16_t(server.port);
    _qvLogger log;
    StringBuffer key;
    EXPECT_TRUE(domainKeyDnsLookup("key.test", key, log));
    EXPECT_EQ(key.view(), half + rest);
    std::vector<MxRecord> exchangers;
    EXPECT_TRUE(dnsQueryMx("mail.test", exchangers, log));
    std::ranges::sort(exchangers, {}, &MxRecord::preference);
    ASSERT_EQ(exchangers.size(), 2u);
    EXPECT_EQ(exchangers[0].exchange, "mx2.mail.test");
    EXPECT_EQ(exchangers[1].preference, 10);
    ClsMailMan mailMan;
    XString host;
    EXPECT_TRUE(mailMan.MxLookup("Ann@mail.test", host));
    EXPECT_EQ(host.view(), "mx2.mail.test");
    EXPECT_STREQ(mailMan.MxLookupAll("mail.test")->getStringUtf8(1), "mx1.mail.test");
    EXPECT_FALSE(mailMan.MxLookup("ann@", host) || mailMan.MxLookupAll("ann@bare.test"));

    EXPECT_FALSE(domainKeyDnsLookup("bare.test", key, log));
    StringBuffer text;
    log.LastErrorText(text);
    for (const char* line : {"Failed to lookup DKIM record", "0x251d", "No records found for DNS query."})
        EXPECT_NE(text.view().find(line), std::string::npos) << text.view();
    platform::dnsServer.port = 0;
}

TEST(LocalHost, HasANameAndAnAddress) {
    _qvLogger log;
    StringBuffer name, address;
    getLocalHostname(name, log);
    EXPECT_FALSE(name.isEmpty());
    EXPECT_TRUE(myIpAddress(address));
    EXPECT_FALSE(address.isEmpty());
}
