#include <gtest/gtest.h>

#include "Program.h"
#include "TempFolder.h"
#include "json/api/JsonObject.h"
#include "pki/x509/CertificateFile.h"
#include "pki/x509/Ocsp.h"

using namespace quarvel;

class Ocsp : public TempFolder {
protected:
    void openssl(const std::string& arguments) { runProgram("sh -c 'cd " + folder + " && openssl " + arguments + "'"); }
    // A certificate with this serial number, from an authority that is there.
    void issue(const std::string& name, const std::string& authority, const std::string& options) {
        openssl("req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=" + name + " -keyout " + name +
                ".key -out " + name + ".pem " + options +
                (authority.empty() ? "" : " -CA " + authority + ".pem -CAkey " + authority + ".key"));
    }
    Ref<Certificate> load(const std::string& name) {
        CertificateFile file;
        return file.loadFile(folder + name + ".pem", nullptr, log) ? file.primary() : nullptr;
    }
    DataBuffer reply(const std::string& certificate, const std::string& signer, const std::string& options = "") {
        DataBuffer der;
        openssl("ocsp -issuer ca.pem -cert " + certificate + ".pem -reqout request.der");
        openssl("ocsp -index index.txt -CA ca.pem -reqin request.der -respout reply.der -rsigner " + signer +
                ".pem -rkey " + signer + ".key " + options);
        EXPECT_TRUE(der.loadFileUtf8(folder + "reply.der", log));
        return der;
    }
};

TEST_F(Ocsp, BelievesTheIssuerAndThoseWhomItAllows) {
    issue("ca", "", "-addext basicConstraints=critical,CA:TRUE");
    issue("stranger", "", "");
    issue("responder", "ca", "-set_serial 9 -addext extendedKeyUsage=OCSPSigning");
    issue("neighbour", "ca", "-set_serial 8");
    for (const char* each : {"good -set_serial 1", "revoked -set_serial 2", "unknown -set_serial 0xF3"}) {
        const std::string text = each;
        issue(text.substr(0, text.find(' ')), "ca", text.substr(text.find(' ') + 1));
    }
    write("index.txt",
          "V\t401231235959Z\t\t01\tunknown\t/CN=good\n"
          "R\t401231235959Z\t260101000000Z,keyCompromise\t02\tunknown\t/CN=revoked\n");
    const auto ca = load("ca"), good = load("good"), revoked = load("revoked"), unknown = load("unknown");
    ASSERT_TRUE(ca && good && revoked && unknown);

    const auto check = [&](const DataBuffer& der, const Ref<Certificate>& of, std::span<const uint8_t> nonce = {}) {
        return checkOcspReply(der, *of, *ca, nonce, log);
    };
    const DataBuffer byIssuer = reply("good", "ca");
    EXPECT_EQ(check(byIssuer, good), ocspGood);
    EXPECT_EQ(check(byIssuer, revoked), ocspWorthless);  // for another certificate
    EXPECT_EQ(check(reply("revoked", "ca"), revoked), ocspRevoked);
    EXPECT_EQ(check(reply("unknown", "ca"), unknown), ocspUnknown);
    EXPECT_EQ(check(reply("good", "responder", "-nmin 5"), good), ocspGood);
    EXPECT_EQ(check(reply("good", "stranger"), good), ocspWorthless);
    EXPECT_EQ(check(reply("good", "neighbour"), good), ocspWorthless);  // from the issuer, but for another purpose

    // The request's own nonce comes back; another one is that of an old reply.
    const uint8_t foreign[16] = {};
    EXPECT_EQ(check(byIssuer, good, foreign), ocspWorthless);
    DataBuffer changed(byIssuer);
    changed.getData()[changed.getSize() / 3] ^= 1;
    EXPECT_EQ(check(changed, good), ocspWorthless);
    for (size_t size = 0; size < byIssuer.getSize(); ++size)
        EXPECT_EQ(check(DataBuffer(byIssuer.bytes().first(size)), good), ocspWorthless);

    const auto json = makeRef<ClsJsonObject>();
    ExtPtrArrayRc<Certificate> certificates;
    StringBuffer text;
    EXPECT_EQ(parseOcspReply(reply("revoked", "responder"), *json, &certificates, log), 0);
    EXPECT_EQ(certificates.getSize(), 1);
    json->emitToSb(text, log);
    for (const char* each : {"\"responseTypeName\":\"ocspBasic\"", "\"hashAlg\":\"sha1\"", "\"serialNumber\":\"02\"",
                             "\"status\":1", "\"revocationTime\":\"20260101000000Z\"", "\"revocationReason\":1"})
        EXPECT_TRUE(text.contains(each)) << each << " in " << text.getString();
    DataBuffer tryLater;
    tryLater.append("\x30\x03\x0A\x01\x03", 5);
    EXPECT_EQ(parseOcspReply(tryLater, *json, nullptr, log), 3);
    EXPECT_EQ(parseOcspReply(DataBuffer(), *json, nullptr, log), -1);
}
