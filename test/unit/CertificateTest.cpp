#include <gtest/gtest.h>

#include "Program.h"
#include "TempFolder.h"
#include "TestCertificate.h"
#include "pki/x509/SystemCerts.h"
#include "pki/x509/TrustedRootList.h"

using namespace quarvel;

namespace {

class Certificates : public TempFolder {
protected:
    Ref<Certificate> make(const TestCertificate& plan) { return Certificate::createFromDer(plan.der().bytes(), log); }
    void writePem(const std::string& name, const Certificate& certificate) {
        StringBuffer pem;
        certificate.toPem(pem);
        std::ofstream(folder + name, std::ios::app) << pem.view();
    }
    std::string chainText(SystemCerts& store, Ref<Certificate> leaf, bool& reachesRoot) {
        ExtPtrArrayRc<Certificate> chain;
        std::string text;
        store.buildCertChain(std::move(leaf), true, chain, reachesRoot, log);
        for (int i = 0; i < chain.getSize(); ++i) {
            XString name;
            chain.elementAt(i)->getSubjectPart("CN", name, log);
            text += (i ? " < " : "") + std::string(name.view());
        }
        return text;
    }
};

const TestCertificate root{.subject = "CN=root", .key = "root", .isCa = true};

}  // namespace

TEST_F(Certificates, FindTheWayToARootAndNoOther) {
    const auto authority = [](const char* name, const char* key, const char* issuer, const char* signer) {
        return TestCertificate{.subject = std::string("CN=") + name,
                               .key = key,
                               .issuer = std::string("CN=") + issuer,
                               .signer = signer,
                               .isCa = true};
    };
    const TestCertificate middle = authority("middle", "middle", "root", "root");
    const TestCertificate leaf{.issuer = "CN=middle", .signer = "middle"};
    TestCertificate noAuthority = middle, expired = middle, tooDeep = middle, renewedRoot = root, otherKeyId = middle;
    noAuthority.isCa = false;
    expired.lastDay = -1;
    expired.firstDay = -9;
    tooDeep.issuer = "CN=above";
    tooDeep.signer = "above";
    renewedRoot.serial = 2;
    otherKeyId.subjectKeyId = "AA";
    TestCertificate above = authority("above", "above", "root", "root"), narrowRoot = root, leafWithId = leaf;
    above.pathLength = 0;
    narrowRoot.pathLength = 0;
    leafWithId.authorityKeyId = "BB";
    TestCertificate oldRoot = root;
    oldRoot.version = 1;
    TestCertificate newKey = authority("root", "new", "root", "root");
    newKey.authorityKeyId = "01";
    newKey.subjectKeyId = "02";
    TestCertificate oldKey = root;
    oldKey.subjectKeyId = "01";

    struct Case {
        const char* what;
        TestCertificate leaf;
        std::vector<TestCertificate> others;
        const char* chain;
        bool reachesRoot;
        bool confusesOpenssl = false;  // it tries the first issuer alone
    } const cases[] = {
        {"plain", leaf, {root, middle}, "leaf < middle < root", true},
        {"no root", leaf, {middle}, "leaf < middle", false},
        {"vouches for itself", {.signer = "leaf"}, {root}, "leaf", false},
        {"no authority", leaf, {root, noAuthority}, "leaf", false},
        {"a circle",
         leaf,
         {authority("middle", "middle", "other", "other"), authority("other", "other", "middle", "middle")},
         "leaf < middle < other",
         false},
        {"a circle beside the way",
         leaf,
         {authority("middle", "middle", "other", "other"), authority("other", "other", "middle", "middle"), middle,
          root},
         "leaf < middle < root",
         true},
        {"two roots of one name",
         leaf,
         {authority("root", "false", "root", "false"), middle, root},
         "leaf < middle < root",
         true,
         true},
        {"a false issuer of the right name", leaf, {authority("middle", "false", "root", "root"), root}, "leaf", false},
        {"another key identifier", leafWithId, {otherKeyId, root}, "leaf", false},
        {"cross-signed by a root long gone",
         leaf,
         {authority("middle", "middle", "gone", "gone"), middle, root},
         "leaf < middle < root",
         true,
         true},
        {"one authority too many", leaf, {tooDeep, above, root}, "leaf < middle", false},
        {"an authority below a narrow root", leaf, {middle, narrowRoot}, "leaf < middle", false},
        {"a root of version 1", leaf, {middle, oldRoot}, "leaf < middle < root", true},
        {"a root's new key", {.signer = "new", .authorityKeyId = "02"}, {oldKey, newKey}, "leaf < root < root", true},
    };
    for (const auto& each : cases) {
        std::filesystem::remove(folder + "roots.pem");
        std::filesystem::remove(folder + "others.pem");
        std::filesystem::remove(folder + "leaf.pem");
        write("roots.pem", "");
        write("others.pem", "");
        SystemCerts store;
        const auto certificate = make(each.leaf);
        for (const auto& other : each.others) {
            const auto added = make(other);
            store.addCertificate(added, log);
            writePem(added->isSelfSigned() ? "roots.pem" : "others.pem", *added);
        }
        bool reachesRoot = false;
        EXPECT_EQ(chainText(store, certificate, reachesRoot), each.chain) << each.what;
        EXPECT_EQ(reachesRoot, each.reachesRoot) << each.what;

        writePem("leaf.pem", *certificate);
        const std::string verdict = runProgram("openssl verify -no-CApath -no-CAstore -CAfile " + folder +
                                               "roots.pem -untrusted " + folder + "others.pem " + folder + "leaf.pem");
        EXPECT_EQ(verdict.find(": OK") != verdict.npos, each.reachesRoot && !each.confusesOpenssl)
            << each.what << ": openssl says " << verdict;
    }

    // An expired link still shows the way, and fails where it must not be expired.
    const std::vector<Ref<Certificate>> chain{make(leaf), make(expired), make(root)};
    EXPECT_TRUE(verifyCertChain(chain, ExpiredLinks::allowed, log));
    EXPECT_FALSE(verifyCertChain(chain, ExpiredLinks::refused, log));
    EXPECT_FALSE(verifyCertChain({make(leaf), make(noAuthority), make(root)}, ExpiredLinks::allowed, log));
    EXPECT_FALSE(verifyCertChain({make(leaf), make(root)}, ExpiredLinks::allowed, log));
}

TEST_F(Certificates, MatchTheHostsThatTheyAreFor) {
    struct {
        const char *names, *host;
        bool matches;
    } const cases[] = {
        {"www.example.org", "WWW.Example.org", true},
        {"www.example.org", "www.example.org.", true},
        {"www.example.org", "example.org", false},
        {"example.org", "www.example.org", false},
        {"*.example.org", "www.example.org", true},
        {"*.example.org", "a.www.example.org", false},
        {"*.example.org", "example.org", false},
        {"*.org", "example.org", false},
        {"w*.example.org", "www.example.org", false},
        {"*", "localhost", false},
        {"a.example,*.b.example", "x.b.example", true},
        {"xn--bcher-kva.example", "b\u00fccher.example", true},
        {"192.0.2.1", "192.0.2.1", false},  // an address is no DNS name
        {"", "leaf.example", true},         // the common name, since there is no other
        {"a.example", "leaf.example", false},
    };
    for (auto& each : cases) {
        const auto certificate = make({.subject = "O=x, CN=leaf.example", .dnsNames = each.names});
        EXPECT_EQ(certificate->x509()->matchesHost(each.host, log), each.matches) << each.names << " for " << each.host;
    }
    runProgram(
        "openssl req -x509 -newkey ed25519 -nodes -keyout /dev/null -subj /CN=10.0.0.1 -addext "
        "subjectAltName=IP:192.0.2.1,IP:2001:db8::1 -outform DER -out " +
        folder + "ip.der");
    DataBuffer der;
    ASSERT_TRUE(der.loadFileUtf8(folder + "ip.der", log));
    const auto x509 = QuarvelX509::createFromDer(der.bytes(), log);
    for (const char* host : {"192.0.2.1", "2001:DB8:0::1", "[2001:db8::1]"}) EXPECT_TRUE(x509->matchesHost(host, log));
    for (const char* host : {"192.0.2.2", "10.0.0.1", "::1"}) EXPECT_FALSE(x509->matchesHost(host, log)) << host;
}

TEST_F(Certificates, ReadNamesAsPeopleWriteThem) {
    struct {
        const char *text, *written;
    } const cases[] = {
        {"CN=a, O=b", "CN=a, O=b"},
        {"cn = a ;o= b", "CN=a, O=b"},
        {"O=Example, Inc., C=US", "O=\"Example, Inc.\", C=US"},
        {"O=\"say \"\"hi\"\"\", CN=x", "O=\"say \\\"hi\\\"\", CN=x"},
        {"O=\"say \\\"hi\\\"\", CN=\"a\\\\\"", "O=\"say \\\"hi\\\"\", CN=\"a\\\\\""},
        {"CN=a\\b", "CN=\"a\\\\b\""},
        {"2.5.4.97=#13055641542d31,1.2.840.113549.1.9.1=#16056140622e63", "OID.2.5.4.97=VAT-1, E=a@b.c"},
        {"CN=#1 Shop, OU=\\#1303616263", "CN=\"#1 Shop\", OU=\"#1303616263\""},
        {"O=Example\\, Inc., C=US", "O=\"Example, Inc.\", C=US"},
        {"CN=a + UID=b, OID.2.5.4.97=c, 1.2.3=d", "CN=a + UID=b, OID.2.5.4.97=c, OID.1.2.3=d"},
        {"S=Bayern, T=Dr, SN=M\u00fcller, E=a@b.example", "ST=Bayern, Title=Dr, SN=M\u00fcller, E=a@b.example"},
        {"CN=a\\, O=b", "CN=\"a, O=b\""},
        {"", nullptr},
        {"no name", nullptr},
        {"X=1", nullptr}};
    for (auto& each : cases) {
        DataBuffer der;
        DistinguishedName name;
        StringBuffer written;
        EXPECT_EQ(dnStringToDer(each.text, der, log), each.written != nullptr) << each.text;
        if (!each.written) continue;
        EXPECT_TRUE(name.loadDer(der, log));
        name.toDnString(written, log);
        EXPECT_EQ(written.view(), each.written);
    }
    StringBuffer a, b;
    dnNormalize("C=US, O=  Example   Inc , CN=Me", a, log);
    dnNormalize("cn=ME,o=example inc,c=us", b, log);
    EXPECT_EQ(a.view(), b.view());

    DistinguishedName name, same, other;
    DataBuffer der;
    const auto load = [&](const char* text, DistinguishedName& out) {
        dnStringToDer(text, der, log);
        out.loadDer(der, log);
    };
    load("Title=Dr, E=a@b, SERIALNUMBER=7, CN=X  Y", name);
    load("Title=dr, E=A@B, SERIALNUMBER=7, CN= x y", same);
    load("E=a@b, Title=Dr, SERIALNUMBER=7, CN=X Y", other);
    EXPECT_TRUE(sameName(name, same));
    EXPECT_FALSE(sameName(name, other));
    const char* const forms[] = {"Title=Dr, E=a@b, SERIALNUMBER=7, CN=X  Y",
                                 "2.5.4.12=Dr, 1.2.840.113549.1.9.1=a@b, 2.5.4.5=7, CN=X  Y",
                                 "OID.2.5.4.12=Dr, OID.1.2.840.113549.1.9.1=a@b, OID.2.5.4.5=7, CN=X  Y",
                                 "T=Dr, E=a@b, SERIALNUMBER=7, CN=X  Y"};
    for (int mode = 0; mode < 4; ++mode) {
        StringBuffer text;
        DistinguishedName::Format format;
        format.namingMode = mode;
        name.format(text, format, log);
        EXPECT_EQ(text.view(), forms[mode]);
    }
    StringBuffer text;
    DistinguishedName::Format format;
    format.names = false;
    format.reversed = true;
    name.format(text, format, log);
    EXPECT_EQ(text.view(), "X  Y, 7, a@b, Dr");
}

TEST_F(Certificates, AreFoundWithTheirKeys) {
    SystemCerts store;
    const TestCertificate plan{
        .subject = "C=DE, E=Ann@Example.org, CN=Ann", .key = "ann", .subjectKeyId = "0102", .serial = 0xF312};
    TestCertificate expired = plan;
    expired.lastDay = -1;
    expired.firstDay = -9;
    store.addCertificate(make(expired), log);
    store.addCertificate(make(plan), log);
    const auto bare = make(plan), withKey = make(plan);

    uint8_t seed[32], publicKey[32];
    _qvPublicKey key, found;
    test_certificate::keyPair("bob", seed, publicKey);
    ASSERT_TRUE(key.loadEd25519({publicKey, 32}, {seed, 32}, log));
    EXPECT_FALSE(withKey->setPrivateKey(key, log));
    test_certificate::keyPair("ann", seed, publicKey);
    ASSERT_TRUE(key.loadEd25519({publicKey, 32}, {seed, 32}, log));
    EXPECT_TRUE(withKey->setPrivateKey(key, log));

    using Role = SystemCerts::MailRole;
    EXPECT_FALSE(store.findByEmailAddr("ann@example.org", Role::signer, log));
    store.addCertificate(withKey, log);
    EXPECT_TRUE(store.mergeSysCerts(store, log));
    EXPECT_EQ(store.certificates().size(), 2u);
    const auto signer = store.findByEmailAddr("ANN@example.org", Role::signer, log);
    ASSERT_TRUE(signer);
    EXPECT_TRUE(signer->copyPrivateKeyTo(found, log));

    SystemCerts::FoundKey keyBytes;
    EXPECT_TRUE(store.findPrivateKey("f312", "root", "", keyBytes, log));
    EXPECT_TRUE(store.findPrivateKey("00F312", "", "cn=ROOT", keyBytes, log));
    EXPECT_FALSE(store.findPrivateKey("F312", "other", "", keyBytes, log));
    EXPECT_TRUE(store.findPrivateKeyBySubjectKeyId("AQI=", keyBytes, log));
    EXPECT_EQ(store.findBySubjectDN("CN=ann, E=ann@example.org, C=de", log), signer);
    EXPECT_FALSE(store.findX509("F312", "", "CN=other", log));
}

TEST_F(Certificates, KnowTheSystemsRoots) {
    SystemCerts store;
    const auto& roots = systemRoots(log).all();
    ASSERT_GT(roots.size(), 100u);
    for (const auto& root : roots) {
        XString subject;
        ASSERT_TRUE(root->getSubjectDN(subject, log));
        EXPECT_TRUE(store.findBySubjectDN(subject, log)) << subject.getUtf8();
        EXPECT_TRUE(root->isIssuerSelf()) << subject.getUtf8();
    }
    EXPECT_FALSE(isTrustedRoot(*roots[0]->x509()));
}
