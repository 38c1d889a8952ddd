// Requests to time-stamp authorities and their replies, with openssl as the authority.

#include "pki/cms/Timestamps.h"

#include "OpensslTsa.h"
#include "pki/cms/AsnParts.h"

using namespace quarvel;

namespace {

class Timestamp : public CmsFixture {
protected:
    void SetUp() override {
        CmsFixture::SetUp();
        issue("ca", "-newkey rsa:2048", "-addext basicConstraints=critical,CA:TRUE");
        issue("tsa", "-newkey rsa:2048", "-addext extendedKeyUsage=critical,timeStamping", "ca");
        issue("stranger");
        authority = makeRef<OpensslTsa>(folder);
    }
    // The status of a reply, for one who knows this authority.
    int verify(const DataBuffer& reply, const char* known = nullptr) {
        SystemCerts store;
        const auto certificate = known ? load(known) : nullptr;
        if (certificate) store.addCertificate(certificate, log);
        const int status = verifyTimestampReply(reply, store, certificate.get(), token, log);
        EXPECT_EQ(token.isEmpty(), status != 0);
        return status;
    }

    Ref<OpensslTsa> authority;
    DataBuffer token;
};

// An authority that is asked through somebody who keeps or changes what goes by.
struct Middleman final : TimestampClient {
    explicit Middleman(Ref<OpensslTsa> tsa) : authority(std::move(tsa)) {}
    bool post(const Request& request, DataBuffer& reply, const _qvIoParams& io, LogBase& log) override {
        if (replays && !kept.isEmpty()) return (reply.clear(), reply.appendDb(kept));
        asked.emplace_back(request.der);
        const bool ok = authority->post(request, reply, io, log);
        kept.copyFrom(reply);
        return ok;
    }
    Ref<SystemCerts> certificates() override { return authority->certificates(); }

    Ref<OpensslTsa> authority;
    std::vector<DataBuffer> asked;
    DataBuffer kept;
    bool replays = false;
};

}  // namespace

TEST_F(Timestamp, IsAskedForAndBelievedWhenTheAuthoritySigned) {
    const DataBuffer digest(std::vector<uint8_t>(32, 7));
    StringBuffer digest64;
    digest.encodeDB("base64", digest64);
    DataBuffer request, reply;
    ASSERT_TRUE(createTimestampRequest({"sha256", digest64, " 1.2.3 ", true, true}, request, log));
    write("query", request.text());
    const std::string read = openssl("ts -query -in query -text");
    for (const char* each :
         {"Hash Algorithm: sha256", "0000 - 07 07 07", "Policy OID: 1.2.3", "Nonce: 0x", "required: yes"})
        EXPECT_NE(read.find(each), read.npos) << each << read;

    ASSERT_TRUE(authority->answer("reply", "", reply));
    EXPECT_EQ(verify(reply), 0);
    EXPECT_EQ(verify(reply, "tsa"), 0);
    EXPECT_EQ(verify(reply, "stranger"), -2);
    EXPECT_EQ(verify(reply, "ca"), 0);

    // Somebody else who has a certificate from the same authority
    issue("eve", "-newkey rsa:2048", "", "ca");
    Pkcs7 message;
    ASSERT_TRUE(message.loadPkcs7Der(token, Pkcs7::signedDataType, nullptr, log));
    write("info", message.signedData()->content.text());
    ASSERT_TRUE(
        succeeds("cms -sign -binary -nodetach -in info -econtent_type 1.2.840.113549.1.9.16.1.4 "
                 "-signer eve.pem -inkey eve.key -outform DER -out token"));
    DataBuffer hers;
    sequenceOf(sequenceOf(Asn1::newInteger(0)), DecodeToAsn(bytes("token").bytes(), nullptr, log))
        ->EncodeToDer(hers, log);
    EXPECT_EQ(verify(hers, "eve"), 0);
    EXPECT_EQ(verify(hers, "ca"), -2);

    DataBuffer forged(reply);
    forged.getData()[reply.getSize() - 9] ^= 1;
    EXPECT_EQ(verify(forged), -2);
    for (size_t size = 0; size < reply.getSize(); size += 5)
        EXPECT_LT(verify(DataBuffer(reply.bytes().first(size))), 0);

    // An algorithm that this authority does not take
    ASSERT_TRUE(createTimestampRequest({"sha384", digest64, "", false, false}, request, log));
    write("query", request.text());
    ASSERT_TRUE(authority->answer("reply", "", reply));
    EXPECT_EQ(verify(reply), 2);
}

TEST_F(Timestamp, MustBelongToTheRequest) {
    const auto client = makeRef<Middleman>(authority);
    _clsCades options;
    options.timestampClient = client;
    const auto wish = [&](const char* nonce) {
        options.signingAttributes.setFromUtf8(
            R"({"timestampToken": {"enabled": true, "tsaUrl": "http://tsa/", "requestTsaCert": true, "addNonce": )" +
            std::string(nonce) + "}}");
    };
    const DataBuffer data(std::vector<uint8_t>{1, 2, 3}), other(std::vector<uint8_t>{1, 2, 4});
    wish("true");
    EXPECT_TRUE(getTimestampToken(data, token, options, {}, log));
    client->replays = true;
    EXPECT_FALSE(getTimestampToken(data, token, options, {}, log));  // has the nonce of the first request
    EXPECT_TRUE(token.isEmpty());
    wish("false");
    EXPECT_TRUE(getTimestampToken(data, token, options, {}, log));
    EXPECT_FALSE(getTimestampToken(other, token, options, {}, log));
}
