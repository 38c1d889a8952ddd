#include "net/names/IpAddress.h"

#include <gtest/gtest.h>

#include "core/StringBuffer.h"

using namespace quarvel;

TEST(IpAddress, ReadsAndWritesTexts) {
    const struct {
        const char *given, *written;  // none: no address
    } cases[] = {
        {"2001:DB8:0:0:1:0:0:1", "2001:db8::1:0:0:1"},
        {"1:0:2:3:4:5:6:7", "1::2:3:4:5:6:7"},
        {"::ffff:192.0.2.7", "::ffff:192.0.2.7"},
        {"::192.0.2.7", "::192.0.2.7"},
        {"1:2:3:4:5:6:192.0.2.7", "1:2:3:4:5:6:c000:207"},
        {"::", "::"},
        {"::1", "::1"},
        {"fe80::", "fe80::"},
        {"192.0.2.255", "192.0.2.255"},
        {"1:2:3:4:5:6:7", nullptr},
        {"1:2:3:4:5:6:7:8:9", nullptr},
        {"1::2::3", nullptr},
        {"1::2:3:4:5:6:7:8", nullptr},
        {":1:2:3:4:5:6:7", nullptr},
        {"12345::", nullptr},
        {"192.0.2.7::", nullptr},
        {"::192.0.2.7:1", nullptr},
        {"", nullptr},
        {"192.0.2", nullptr},
        {"192.0.2.256", nullptr},
        {"192.0.2.7.", nullptr},
        {"192..2.7", nullptr},
        {"192.0.2.7 ", nullptr},
    };
    for (const auto& c : cases) {
        platform::NetworkAddress address;
        const bool read = parseIpv4(c.given, address) || parseIpv6(c.given, address);
        ASSERT_EQ(read, c.written != nullptr) << c.given;
        StringBuffer text;
        if (read) ipAddressToText(address, text);
        EXPECT_EQ(text.view(), c.written ? c.written : "") << c.given;
    }
}

TEST(IpAddress, KnowsPrivateNets) {
    for (const char* text : {"127.0.0.1", "10.1.2.3", "192.168.0.1", "172.16.0.1", "172.31.255.255"})
        EXPECT_TRUE(isPrivateIpv4(text)) << text;
    for (const char* text : {"172.15.0.1", "172.32.0.1", "192.169.0.1", "100.1.2.3", "host"})
        EXPECT_FALSE(isPrivateIpv4(text)) << text;
}
