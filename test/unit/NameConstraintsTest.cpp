#include <gtest/gtest.h>

#include "Program.h"
#include "TempFolder.h"
#include "core/LogBase.h"
#include "net/transport/tls/TlsTrust.h"
#include "pki/x509/CertificateFile.h"
#include "pki/x509/NameConstraints.h"
#include "pki/x509/SystemCerts.h"
#include "pki/x509/TrustedRootList.h"

using namespace quarvel;

namespace {

class NameConstraintsTest : public TempFolder {
protected:
    void openssl(const std::string& arguments) const {
        runProgram("sh -c 'cd " + folder + " && openssl " + arguments + " >&2'");
    }
    Ref<Certificate> readCertificate(const std::string& name) {
        CertificateFile file;
        return file.loadFile(folder + name, nullptr, log) ? file.certificates.front() : nullptr;
    }
    // An authority and a certificate from it; the extensions are in the words of openssl's configuration.
    void issue(const std::string& caExtension, const std::string& subject, const std::string& extension) {
        write("cnf",
              "[req]\ndistinguished_name=dn\n[dn]\n[dir]\nO=Example\n[inside]\nO=Example\nCN=a\n[outside]\nO=Other\n"
              "[ca]\nbasicConstraints=critical,CA:true\n" +
                  caExtension + "\n[leaf]\n" + extension);
        openssl("req -x509 -config cnf -extensions ca -key ca.key -subj /CN=root -out ca.pem");
        openssl("req -x509 -config cnf -extensions leaf -key leaf.key -subj \"" + subject +
                "\" -CA ca.pem -CAkey ca.key -out leaf.pem");
    }
};

std::string hex16(size_t number) {
    char text[5];
    std::snprintf(text, sizeof text, "%04zX", number);
    return text;
}
// The name "a", and the name "b"
std::string excludeManyTimes(size_t count) {
    std::string out = "nameConstraints=DER:3082" + hex16(5 * count + 4) + "A182" + hex16(5 * count);
    for (size_t i = 0; i < count; ++i) out += "3003820161";
    return out;
}
std::string nameManyTimes(size_t count) {
    std::string out = "subjectAltName=DER:3082" + hex16(3 * count);
    for (size_t i = 0; i < count; ++i) out += "820162";
    return out;
}

struct Case {
    const char *authority, *subject, *certificate;
    bool isStricter = false;  // than openssl
};

}  // namespace

// Else each of many authorities could ask for as much.
TEST_F(NameConstraintsTest, OneChainHasOneAllowance) {
    for (const char* name : {"ca.key", "leaf.key"})
        openssl(std::string("ecparam -name prime256v1 -genkey -noout -out ") + name);
    issue(excludeManyTimes(800), "/CN=x", nameManyTimes(800));
    const auto authority = readCertificate("ca.pem"), leaf = readCertificate("leaf.pem");
    ASSERT_TRUE(authority && leaf);
    const NameConstraints limits(*authority->x509());
    NameConstraints::Work work, other;
    EXPECT_TRUE(limits.allow(*leaf->x509(), false, work));
    EXPECT_FALSE(limits.allow(*leaf->x509(), false, work));
    EXPECT_TRUE(limits.allow(*leaf->x509(), false, other));
}

// As openssl judges, or more strictly where a name could still be used outside what is allowed.
TEST_F(NameConstraintsTest, KeepAuthoritiesToTheirNames) {
    const char* dns = "nameConstraints=critical,permitted;DNS:example.org";
    const char* notDns = "nameConstraints=excluded;DNS:secret.example.org";
    const char* mail =
        "nameConstraints=permitted;email:example.org,permitted;email:.example.net,permitted;email:Ann@x.org";
    const char* address = "nameConstraints=permitted;IP:192.0.2.0/255.255.255.0,excluded;IP:2001:db8::/ffff:ffff::";
    const char* directory = "nameConstraints=permitted;dirName:dir";
    const char* uri = "nameConstraints=permitted;URI:.example.org,permitted;URI:example.org";
    // Nobody waits until each of 1100 names was held against each of 1100 limits.
    const std::string manyLimits = excludeManyTimes(1100), manyNames = nameManyTimes(1100);
    const Case cases[] = {
        {manyLimits.c_str(), "/CN=x", manyNames.c_str()},
        {manyLimits.c_str(), "/CN=x", "subjectAltName=DNS:b"},
        {dns, "/CN=x", "subjectAltName=DNS:example.org,DNS:a.b.EXAMPLE.org,DNS:*.example.org"},
        {dns, "/CN=x", "subjectAltName=DNS:example.org,DNS:example.com"},
        {dns, "/CN=x", "subjectAltName=DNS:badexample.org"},
        {dns, "/CN=x", "subjectAltName=IP:192.0.2.1,email:a@b.com"},
        {dns, "/CN=www.example.com", ""},
        {dns, "/CN=www.example.org", ""},
        {dns, "/CN=intranet", "", true},
        {notDns, "/CN=x", "subjectAltName=DNS:a.secret.example.org"},
        {notDns, "/CN=x", "subjectAltName=DNS:example.org,DNS:mysecret.example.org"},
        {notDns, "/CN=x", "subjectAltName=DNS:*.example.org", true},
        {notDns, "/CN=x", "subjectAltName=DNS:secret.example.org.", true},
        {"nameConstraints=permitted;DNS:.example.org", "/CN=x", "subjectAltName=DNS:a.example.org"},
        {"nameConstraints=permitted;DNS:.example.org", "/CN=x", "subjectAltName=DNS:example.org"},
        {mail, "/CN=x", "subjectAltName=email:any@Example.org,email:any@a.example.net,email:Ann@X.org"},
        {mail, "/CN=x", "subjectAltName=email:any@a.example.org"},
        {mail, "/CN=x", "subjectAltName=email:any@example.net"},
        {mail, "/CN=x", "subjectAltName=email:ann@x.org"},
        {mail, "/CN=x/emailAddress=a@b.com", "subjectAltName=email:any@example.org"},
        {address, "/CN=x", "subjectAltName=IP:192.0.2.77"},
        {address, "/CN=x", "subjectAltName=IP:192.0.3.77"},
        {address, "/CN=x", "subjectAltName=IP:2001:db8::1"},
        {address, "/CN=192.0.3.77", "", true},
        {directory, "/O=EXAMPLE/CN=x", "subjectAltName=dirName:inside"},
        {directory, "/O=Example/CN=x", "subjectAltName=dirName:outside"},
        {directory, "/O=Example Two/CN=x", ""},
        {uri, "/CN=x", "subjectAltName=URI:https://a.example.org:8080/b,URI:ftp://example.org"},
        {uri, "/CN=x", "subjectAltName=URI:https://example.com/example.org"},
        {uri, "/CN=x", "subjectAltName=URI:urn:example.org"},
        {"nameConstraints=excluded;RID:1.2.3", "/CN=x", "subjectAltName=RID:1.2.3.4"},
        {"nameConstraints=excluded;RID:1.2.3", "/CN=x", "subjectAltName=DNS:a"},
        {"nameConstraints=DER:3003A00102", "/CN=x", "subjectAltName=DNS:a"},
        {"1.2.3.4=critical,DER:0500", "/CN=x", "subjectAltName=DNS:a"},
        {"1.2.3.4=DER:0500", "/CN=x", "subjectAltName=DNS:a"},
        {"", "/CN=x", "1.2.3.4=critical,DER:0500"},
        {"", "/CN=x", "certificatePolicies=critical,1.2.3\nextendedKeyUsage=critical,serverAuth"},
    };
    const auto makeKey = [&](const char* name) {
        openssl(std::string("ecparam -name prime256v1 -genkey -noout -out ") + name);
    };
    makeKey("leaf.key");
    int numGood = 0;
    for (const Case& each : cases) {
        SCOPED_TRACE(std::string(each.authority) + " | " + each.subject + " | " + each.certificate);
        makeKey("ca.key");  // those of before stay trusted
        issue(each.authority, each.subject, each.certificate);
        const auto authority = readCertificate("ca.pem"), leaf = readCertificate("leaf.pem");
        ASSERT_TRUE(authority && leaf);
        addTrustedRoot(authority, log);
        TlsCertificateList received{leaf->x509()};
        const bool trusted = validateServerCerts(received, nullptr, log);
        const bool judged =
            runProgram("openssl verify -CAfile " + folder + "ca.pem " + folder + "leaf.pem").ends_with("OK\n");
        EXPECT_EQ(trusted, judged && !each.isStricter);
        EXPECT_TRUE(judged || !each.isStricter);
        numGood += trusted;

        // Chains of certificates say the same, but that they know of no server.
        const bool holds = verifyCertChain({leaf, authority}, ExpiredLinks::refused, log);
        EXPECT_TRUE(holds == trusted || std::string_view(each.subject) == "/CN=intranet");
    }
    EXPECT_GT(numGood, 8);
}
