#include <gtest/gtest.h>

#include "ServerProgram.h"
#include "crypto/pk/RsaEngine.h"
#include "mail/dkim/DkimSigner.h"
#include "platform/Resolver.h"
#include "text/ContentCoding.h"

using namespace quarvel;

// Records are split into strings of 255 bytes at most.
TEST(Dkim, AsksTheDnsForKeys) {
    LogNull log;
    auto key = std::make_shared<_qvPublicKey>();
    key->initNewKey(_qvPublicKey::rsa);
    ASSERT_TRUE(Rsa2::rsaGenerateKey(256, 65537, *key->rsaKey(), log));
    DataBuffer der;
    StringBuffer base64;
    ASSERT_TRUE(key->toPubKeyDer(false, der, log));
    ContentCoding::encodeBase64NoCrLf(der.getData(), der.getSize(), base64);
    const std::string text(base64.view());
    ServerProgram server([&](int port) {
        return std::vector<std::string>{
            "dnsmasq",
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
            "--txt-record=tea._domainkey.mail.test,v=DKIM1; p=" + text.substr(0, 200) + "," + text.substr(200),
            "--txt-record=web._domainkey.mail.test,v=DKIM1; s=other; p=" + text.substr(0, 200) + "," + text.substr(200),
            "--txt-record=old._domainkey.mail.test,v=DKIM1; h=sha1; p=" + text.substr(0, 200) + "," + text.substr(200),
            "--txt-record=new._domainkey.mail.test,v=DKIM2; p=" + text.substr(0, 200) + "," + text.substr(200)};
    });
    platform::dnsServer.bytes = {127, 0, 0, 1};
    platform::dnsServer.port = uint16_t(server.port);
    DkimSettings settings{.algorithm = "rsa-sha256", .domain = "mail.test", .selector = "tea", .headers = "from"};
    settings.privateKey = key;
    DataBuffer mail;
    ASSERT_TRUE(addDkimSig("From: a@mail.test\r\n\r\nHello\r\n", settings, mail, log));
    StringBuffer report;
    EXPECT_TRUE(verifyDkimSignedMime(mail.text(), 0, {}, report, log));
    EXPECT_NE(report.view().find("\"publicKey\":\"" + text), std::string::npos) << report.view();
    // A key may be for other ends.
    for (const char* selector : {"web", "old", "new"}) {
        settings.selector = selector;
        ASSERT_TRUE(addDkimSig("From: a@mail.test\r\n\r\nHello\r\n", settings, mail, log));
        report.clear();
        EXPECT_FALSE(verifyDkimSignedMime(mail.text(), 0, {}, report, log));
        EXPECT_NE(report.view().find("\"reason\":\"The key is not for"), std::string::npos) << report.view();
    }
    settings.selector = "none";
    ASSERT_TRUE(addDkimSig("From: a@mail.test\r\n\r\nHello\r\n", settings, mail, log));
    EXPECT_FALSE(verifyDkimSignedMime(mail.text(), 0, {}, report, log));
    // Nobody's key is another domain's.
    settings.selector = std::string("tea._domainkey.mail.test\0", 25);
    settings.domain = "bank.test";
    ASSERT_TRUE(addDkimSig("From: a@bank.test\r\n\r\nHello\r\n", settings, mail, log));
    EXPECT_FALSE(verifyDkimSignedMime(mail.text(), 0, {}, report, log));
    platform::dnsServer.port = 0;
}
