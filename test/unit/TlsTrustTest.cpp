#include <gtest/gtest.h>

#include "HexBytes.h"
#include "TestCertificate.h"
#include "net/transport/tls/TlsTrust.h"
#include "pki/x509/SystemCerts.h"
#include "pki/x509/TrustedRootList.h"

namespace quarvel {
namespace {

struct Errors : LogBase {
    void LogError(TextView error) override { text.append(error.view()).append("\n"); }
    std::string text;
};

Ref<const QuarvelX509> read(const TestCertificate& plan) {
    LogNull log;
    return QuarvelX509::createFromDer(plan.der().bytes(), log);
}

const TestCertificate root{.subject = "CN=root", .key = "root", .isCa = true};
const TestCertificate middle{.subject = "CN=middle", .key = "middle", .isCa = true};
const TestCertificate leaf{.issuer = "CN=middle", .signer = "middle"};
const TestCertificate strangeRoot{
    .subject = "CN=strange", .key = "strange", .issuer = "CN=strange", .signer = "strange", .isCa = true};

constexpr const char *forServers = "1.3.6.1.5.5.7.3.1", *forClients = "1.3.6.1.5.5.7.3.2";

struct Case {
    const char* name;
    std::vector<TestCertificate> received;
    const char* refusal;  // null where the chain is good
};

// What stands under "root" is trusted here, and nothing else: what came with a client's own certificate builds chains.
TEST(TlsTrust, FollowsOnePathToATrustedRoot) {
    LogNull quiet;
    addTrustedRoot(Certificate::createFromX509(read(root)), quiet);
    const auto store = makeRef<SystemCerts>();
    store->addCertDer(strangeRoot.der().bytes(), quiet);
    const Case cases[] = {
        {"whole chain", {leaf, middle, root}, nullptr},
        {"root not sent", {leaf, middle}, nullptr},
        {"any order behind the first", {leaf, root, middle}, nullptr},
        {"a stranger among them", {leaf, strangeRoot, middle}, nullptr},
        {"the root itself", {root}, nullptr},
        {"no way up", {leaf}, "Unable to build certificate chain to root.."},
        {"another root", {{.issuer = "CN=strange", .signer = "strange"}, strangeRoot}, "Unable to build"},
        {"self-signed", {{.issuer = "CN=leaf", .signer = "leaf"}}, "Unable to build"},
        {"names the real root, signs itself", {{.signer = "leaf"}, root}, "signature verification failed"},
        {"names the real root, brings its own",
         {{.signer = "fake"}, {.subject = "CN=root", .key = "fake", .signer = "fake", .isCa = true}},
         "signature verification failed"},
        {"issued by another site",
         {{.subject = "CN=victim", .issuer = "CN=leaf", .signer = "leaf"}, leaf, middle},
         "no certificate authority"},
        {"a circle beside a genuine certificate",
         {{.issuer = "CN=a", .signer = "a"},
          {.subject = "CN=a", .key = "a", .issuer = "CN=b", .signer = "b", .isCa = true},
          {.subject = "CN=b", .key = "b", .issuer = "CN=a", .signer = "a", .isCa = true},
          middle},
         "Unable to build"},
        {"expired", {{.firstDay = -3, .lastDay = -1}}, "expired"},
        {"not valid yet", {{.firstDay = 2}}, "expired"},
        {"expired authority",
         {leaf, {.subject = "CN=middle", .key = "middle", .isCa = true, .firstDay = -3, .lastDay = -1}},
         "expired"},
        {"two roots", {leaf, middle, root, strangeRoot}, "multiple self-signed"},
        {"an authority for certificates alone",
         {leaf,
          {.subject = "CN=middle", .key = "middle", .issuer = "CN=top", .signer = "top", .isCa = true},
          {.subject = "CN=top", .key = "top", .isCa = true, .pathLength = 0}},
         "so long a chain"},
        {"a root's new key",
         {{.signer = "new", .authorityKeyId = "02"},
          {.subject = "CN=root", .key = "new", .isCa = true, .subjectKeyId = "02", .authorityKeyId = "01"}},
         nullptr},
        {"for servers", {{.purpose = forServers}}, nullptr},
        {"for everything", {{.purpose = "2.5.29.37.0"}}, nullptr},
        {"for clients", {{.purpose = forClients}}, "meant for other purposes"},
        {"from an authority for mail",
         {leaf, {.subject = "CN=middle", .key = "middle", .isCa = true, .purpose = "1.3.6.1.5.5.7.3.4"}},
         "meant for other purposes"},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        TlsCertificateList certificates;
        for (const auto& plan : test.received) certificates.push_back(read(plan));
        Errors log;
        EXPECT_EQ(validateServerCerts(certificates, store.get(), log), !test.refusal) << log.text;
        if (test.refusal) {
            EXPECT_NE(log.text.find(test.refusal), std::string::npos) << log.text;
        } else {
            EXPECT_EQ(hex(certificates.back()->der()), hex(root.der().bytes()));
        }
    }
}

TEST(TlsTrust, SettingsDecideWhichRootsCount) {
    LogNull log;
    const auto store = makeRef<SystemCerts>();
    store->addCertDer(strangeRoot.der().bytes(), log);
    const TlsCertificateList received{read(strangeRoot)};
    auto passes = [&](bool trustSystem, bool rejectSelfSigned) {
        trustedRootSettings().change([&](auto& settings) { settings = {rejectSelfSigned, trustSystem}; });
        TlsCertificateList certificates = received;
        const bool success = validateClientCerts(certificates, {}, store.get(), log);
        trustedRootSettings().change([](auto& settings) { settings = {}; });
        return success;
    };
    EXPECT_TRUE(passes(true, false));
    EXPECT_FALSE(passes(false, false));
    EXPECT_FALSE(passes(true, true));
}

TEST(TlsTrust, AClientsRootHasAnAcceptableName) {
    LogNull log;
    const auto store = makeRef<SystemCerts>();
    store->addCertDer(root.der().bytes(), log);
    auto passes = [&](std::vector<StringBuffer> names, std::vector<TestCertificate> received) {
        TlsCertificateList certificates;
        for (const auto& plan : received) certificates.push_back(read(plan));
        return validateClientCerts(certificates, names, store.get(), log);
    };
    EXPECT_TRUE(passes({"CN=other", "CN=root"}, {leaf, middle}));
    EXPECT_FALSE(passes({"CN=Root"}, {leaf, middle}));
    EXPECT_TRUE(passes({}, {leaf, middle}));
    EXPECT_TRUE(passes({}, {}));
    EXPECT_FALSE(passes({"CN=root"}, {}));
    EXPECT_TRUE(passes({}, {{.purpose = forClients}}));
    EXPECT_FALSE(passes({}, {{.purpose = forServers}}));
}

}  // namespace
}  // namespace quarvel
