#include <gtest/gtest.h>

#include "core/LogBase.h"
#include "net/transport/tls/TlsCipherSuites.h"

using namespace quarvel;

TEST(TlsVersions, AreReadAsPeopleWriteThem) {
    const std::pair<const char*, int> cases[] = {{" TLS 1.2 or higher ", 333}, {"TLS1.2 OR HIGHER", 333},
                                                 {"tls1.3orlower", 34},        {"SSL 3.0 or higher", 0},
                                                 {"SSL 3.0 or lower", 30},     {"TLS 1.4", 0},
                                                 {"TLS1.0 or lower", 100}};
    for (const auto& [text, code] : cases) EXPECT_EQ(tlsVersionCode(text), code) << text;
    for (const int code : {0, 30, 31, 32, 33, 34, 331, 332, 333, 334, 100, 111, 112})
        EXPECT_EQ(tlsVersionCode(tlsVersionRange(code).setting), code);
}

TEST(TlsAllowedCiphers, ListsAddInTheirOrder) {
    const struct {
        const char *setting, *options;
        size_t count;
        std::vector<uint16_t> first;  // of the suites
        uint32_t minRsaBits = 2048;
        bool secureRenegotiation = false;
    } cases[] = {
        {"", "", 39, {0x1301, 0x1303}},
        {"All", "TLS_NO_ECDHE,TLS_NO_DHE", 13, {0x1301, 0x1303, 0x1302, 0x002F}},
        {"best-practices", "", 31, {0x1301}, 1024, true},
        {"aes256, 3des", "", 16, {0x1302, 0xC014}},
        {"AES", "", 26, {0x1302, 0xC014}},
        {"aes128, gcm", "TLS_NO_GCM", 8, {0xC013}},
        {"TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256, tls_rsa_with_aes_128_cbc_sha", "", 2, {0xC02B, 0x002F}},
        {"rsa2048, rsa512, rsa1024, secure-renegotiation", "", 0, {}, 512, true},
        {"no such thing", "", 0, {}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(std::string(test.setting) + " " + test.options);
        LogNull log;
        log.setOptions(test.options);
        const TlsAllowedCiphers allowed(test.setting, 2048, log);
        EXPECT_EQ(allowed.suites.size(), test.count);
        for (size_t i = 0; i < std::min(test.first.size(), allowed.suites.size()); ++i)
            EXPECT_EQ(allowed.suites[i]->id, test.first[i]) << i;
        EXPECT_EQ(allowed.minRsaBits, test.minRsaBits);
        EXPECT_EQ(allowed.secureRenegotiation, test.secureRenegotiation);
    }
}
