// Signatures that openssl made, and what a forger would make of them.

#include "CmsFixture.h"
#include "HexBytes.h"
#include "OpensslTsa.h"
#include "crypto/hash/Sha2.h"
#include "json/api/JsonObject.h"
#include "pki/cms/CmsSigning.h"

using namespace quarvel;

class CmsCheck : public CmsFixture {
protected:
    void SetUp() override {
        CmsFixture::SetUp();
        text = "Pay 100 to Ada.\n";
        for (int i = 0; i < 2000; ++i) text += "line " + std::to_string(i) + "\n";
        write("text", text);
        issue("ada");
    }
    // message.der: by these signers, each with its options behind "-signer".
    void sign(const std::string& signers, const std::string& options = "") {
        std::string command = "cms -sign -binary -in text -outform DER -out message.der";
        std::istringstream list(signers);
        for (std::string name; list >> name;) command += " -signer " + name + ".pem -inkey " + name + ".key";
        ASSERT_TRUE(succeeds(command + " " + options)) << lastOutput;
    }
    // Loads a message and checks it for this content, or for its own.
    bool check(const DataBuffer& der, const std::string* detached = nullptr) {
        content.clear();
        if (!message.loadPkcs7Der(der, Pkcs7::signedDataType, nullptr, log)) return false;
        if (!detached) return message.verifyOpaqueSignature(content, options, nullptr, log);
        _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(detached->data()), detached->size()});
        return message.verifyDetachedSignature(source, options, nullptr, log);
    }
    std::string signers() {
        std::string names;
        StringBuffer time;
        XString name;
        for (int i = 0; i < message.getNumSignerCerts(); ++i) {
            message.getSignerCert(i)->getSubjectPart("CN", name, log);
            names += (i ? " " : "") + std::string(name.view()) + (message.getSignerSigningTime(i, time) ? "@" : "");
        }
        return names;
    }

    // The same message with other bytes in one place, which must be there.
    static DataBuffer replace(const DataBuffer& der, std::span<const uint8_t> old, std::span<const uint8_t> by) {
        DataBuffer result(der);
        bool found = false;
        const size_t at = der.findBytesIdx(old.data(), old.size(), found);
        EXPECT_TRUE(found && old.size() == by.size());
        if (found) std::ranges::copy(by, result.getData() + at);
        return result;
    }
    // The message with this block, as it stands, under the signature of its only signer.
    DataBuffer resign(const DataBuffer& der, const DataBuffer& digestInfo, const std::string& key) {
        write("block", digestInfo.text());
        EXPECT_TRUE(succeeds("pkeyutl -sign -pkeyopt rsa_padding_mode:pkcs1 -in block -out signature -inkey " + key))
            << lastOutput;
        message.loadPkcs7Der(der, Pkcs7::signedDataType, nullptr, log);
        return replace(der, message.signedData()->signers[0].signature.bytes(), bytes("signature").bytes());
    }

    std::string text;
    Pkcs7 message;
    DataBuffer content;
    _clsCades options;
};

TEST_F(CmsCheck, ReadsWhatOpensslSigns) {
    issue("eve", "-newkey ec -pkeyopt ec_paramgen_curve:P-256");
    issue("joe", "-newkey ec -pkeyopt ec_paramgen_curve:P-521");
    succeeds("dsaparam -out dsa.params 2048");
    issue("dan", "-newkey dsa:dsa.params");
    const struct {
        const char *signers, *options, *found;
    } cases[] = {{"ada", "", "ada@"},
                 {"ada", "-md sha1", "ada@"},
                 {"ada", "-md sha384 -cades", "ada@"},
                 {"ada", "-md md5 -noattr", "ada"},
                 {"ada", "-noattr", "ada"},
                 {"ada", "-keyid", "ada@"},
                 {"ada", "-stream", "ada@"},
                 {"ada", "-econtent_type 1.2.3.4", "ada@"},
                 {"ada", "-keyopt rsa_padding_mode:pss", "ada@"},
                 {"ada", "-keyopt rsa_padding_mode:pss -md sha512 -noattr", "ada"},
                 {"ada", "-keyopt rsa_padding_mode:pss -keyopt rsa_mgf1_md:sha1 -keyopt rsa_pss_saltlen:7", "ada@"},
                 {"ada", "-keyopt rsa_padding_mode:pss -md sha1", "ada@"},  // all parameters are left out
                 {"eve", "", "eve@"},
                 {"eve", "-noattr -md sha512", "eve"},
                 {"joe", "-md sha512", "joe@"},
                 {"dan", "-md sha256", "dan@"},
                 {"dan", "-noattr", "dan"},
                 {"ada eve dan", "", "dan@ eve@ ada@"}};
    std::string changed = text;
    changed[4] = '9';
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.signers) + " " + each.options);
        sign(each.signers, std::string("-nodetach ") + each.options);
        EXPECT_TRUE(check(bytes("message.der")));
        EXPECT_TRUE(content.text() == text);
        EXPECT_EQ(signers(), each.found);

        sign(each.signers, each.options);
        EXPECT_TRUE(check(bytes("message.der"), &text));
        EXPECT_EQ(signers(), each.found);
        EXPECT_FALSE(check(bytes("message.der"), &changed));
        // When openssl streams, the content is there all the same.
        EXPECT_EQ(check(bytes("message.der")), std::string(each.options) == "-stream");
    }
}

TEST_F(CmsCheck, ReportsNobodyWhoDidNotSign) {
    issue("eve");
    sign("ada eve");
    const DataBuffer both = bytes("message.der");
    ASSERT_TRUE(check(both, &text));
    // Eve signs, and puts Ada beside herself with a signature that isn't hers.
    for (const SignerInfo& signer : message.signedData()->signers) {
        if (!signer.issuerCN.equals("ada")) continue;
        DataBuffer broken(signer.signature);
        broken.getData()[20] ^= 1;
        const DataBuffer forged = replace(both, signer.signature.bytes(), broken.bytes());
        EXPECT_TRUE(check(forged, &text));
        EXPECT_EQ(signers(), "eve@");
        return;
    }
    FAIL();
}

// Both are signed alike: the signature of one message fits another one, whose content is the attributes of the first.
TEST_F(CmsCheck, RefusesSignedAttributesAsContent) {
    sign("ada");
    ASSERT_TRUE(check(bytes("message.der"), &text));
    const DataBuffer signature(message.signedData()->signers[0].signature);
    const std::string attributes(message.signedData()->signers[0].signedAttributes.text());
    for (const char* end : {"", "\n"}) {
        write("text", attributes + end);
        sign("ada", "-nodetach -noattr");
        EXPECT_EQ(check(bytes("message.der")), *end != 0);
        EXPECT_EQ(message.signedData()->signers[0].signature.equals(signature), !*end);
    }
}

TEST_F(CmsCheck, RefusesTheSignatureOfAnotherKey) {
    // Two of one name and one serial number
    issue("mallory", "-newkey rsa:2048", "-set_serial 77 -subj /CN=bob");
    issue("bob", "-newkey rsa:2048", "-set_serial 77 -subj /CN=bob");
    sign("mallory", "-nocerts");
    const auto store = makeRef<SystemCerts>();
    store->addCertificate(load("bob"), log);
    _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    ASSERT_TRUE(message.loadPkcs7Der(bytes("message.der"), Pkcs7::signedDataType, store.get(), log));
    EXPECT_FALSE(message.verifyDetachedSignature(source, options, nullptr, log));
    EXPECT_EQ(signers(), "bob@");  // who it says it is: for a log, not for trust

    // With the right one in the message, the other one in the store is no harm.
    sign("mallory");
    ASSERT_TRUE(message.loadPkcs7Der(bytes("message.der"), Pkcs7::signedDataType, store.get(), log));
    source.rewindSource();
    EXPECT_TRUE(message.verifyDetachedSignature(source, options, nullptr, log));
    EXPECT_TRUE(std::ranges::equal(message.getSignerCert(0)->x509()->der(), load("mallory")->x509()->der()));
}

// Anybody can put certificates into a message, and make it end in a failure.
TEST_F(CmsCheck, BroughtCertificatesServeTheMessageAlone) {
    issue("root");
    issue("bob", "-newkey rsa:2048", "", "root");
    sign("bob", "-certfile root.pem");
    std::string changed = text;
    changed[4] = '9';
    const auto store = makeRef<SystemCerts>(), other = makeRef<SystemCerts>();
    for (const std::string* content : {&text, &changed}) {
        _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(content->data()), content->size()});
        ASSERT_TRUE(message.loadPkcs7Der(bytes("message.der"), Pkcs7::signedDataType, store.get(), log));
        EXPECT_EQ(message.verifyDetachedSignature(source, options, nullptr, log), content == &text);
        ExtPtrArrayRc<Certificate> chain;
        bool reachesRoot = false;
        EXPECT_TRUE(message.store()->buildCertChain(message.getSignerCert(0), true, chain, reachesRoot, log));
        EXPECT_TRUE(reachesRoot && chain.getSize() == 2);
        EXPECT_TRUE(other->mergeSysCerts(*message.store(), log));
        EXPECT_EQ(store->certificates().size() + other->certificates().size(), 0u);
    }
}

TEST_F(CmsCheck, LetsNothingStandBesideTheDigest) {
    sign("ada");
    DataBuffer der = bytes("message.der");
    message.loadPkcs7Der(der, Pkcs7::signedDataType, nullptr, log);
    // A moment for which the digest of the attributes begins with a zero.
    const auto signingTime = [](std::string_view time) {
        DataBuffer attribute = unhex("2a864886f70d010905310f170d");
        attribute.append(time.data(), time.size());
        return attribute;
    };
    uint8_t digest[32] = {1};
    std::string time(message.signedData()->signers[0].signingTime.view());
    for (int i = 0; digest[0] && i < 40000; ++i) {
        std::string other = time;
        for (size_t at = 11, rest = size_t(i); at >= 6; rest /= 6) other[at--] = char('0' + rest % 6);
        der = replace(der, signingTime(time).bytes(), signingTime(other).bytes());
        time = other;
        message.loadPkcs7Der(der, Pkcs7::signedDataType, nullptr, log);
        Sha256().digestData(message.signedData()->signers[0].signedAttributes, digest);
    }
    const auto digestInfo = [&](const char* head, std::span<const uint8_t> hash) {
        DataBuffer block = unhex(head);
        block.append(hash);
        return block;
    };
    const std::span<const uint8_t> whole(digest), withoutZero = whole.subspan(1);
    const struct {
        DataBuffer block;
        bool good;
    } cases[] = {{digestInfo("3031300d060960864801650304020105000420", whole), true},
                 {digestInfo("302f300b0609608648016503040201"
                             "0420",
                             whole),
                  true},
                 {digestInfo("3030300d06096086480165030402010500041f", withoutZero), true},  // some signers lose it
                 {digestInfo("3035301106096086480165030402010404666f72670420", whole), false},
                 {digestInfo("3033300d060960864801650304020105000422", whole), false}};
    for (const auto& each : cases) {
        const DataBuffer signedAgain = resign(der, each.block, "ada.key");
        EXPECT_EQ(check(signedAgain, &text), each.good) << each.block.getSize();
    }
}

TEST_F(CmsCheck, CountsATimeStampForWhatWasStamped) {
    issue("tsa", "-newkey rsa:2048", "-addext extendedKeyUsage=critical,timeStamping");
    OpensslTsa authority(folder);
    std::string other = text;
    other[4] = '9';
    write("other", other);
    DataBuffer tokens[2];
    for (int i = 0; i < 2; ++i) {
        succeeds(std::string("ts -query -sha256 -no_nonce -cert -data ") + (i ? "other" : "text") + " -out query");
        ASSERT_TRUE(authority.answer("token", "-token_out", tokens[i]));
    }
    EXPECT_TRUE(check(tokens[0], &text));
    EXPECT_EQ(signers(), "tsa@");
    EXPECT_FALSE(check(tokens[0], &other));
    EXPECT_TRUE(check(tokens[1], &other));

    // The TSTInfo of another stamp in a token that is genuine
    const DataBuffer foreign(message.signedData()->content);
    message.loadPkcs7Der(tokens[0], Pkcs7::signedDataType, nullptr, log);
    const DataBuffer forged = replace(tokens[0], message.signedData()->content.bytes(), foreign.bytes());
    EXPECT_FALSE(check(forged, &other));
    EXPECT_FALSE(check(forged));

    // A TSTInfo that Ada signed as a text like any other
    write("text", std::string(foreign.text()));
    sign("ada", "-nodetach -econtent_type 1.2.840.113549.1.9.16.1.5");
    const DataBuffer renamed =
        replace(bytes("message.der"), unhex("2a864886f70d0109100105").bytes(), unhex("2a864886f70d0109100104").bytes());
    EXPECT_TRUE(check(renamed));
    EXPECT_FALSE(check(renamed, &other));
}

TEST_F(CmsCheck, RefusesOneBadTimeStampAmongGoodOnes) {
    issue("tsa", "-newkey rsa:2048", "-addext extendedKeyUsage=critical,timeStamping");
    issue("eve");
    options.timestampClient = makeRef<OpensslTsa>(folder);
    options.signingAttributes.setFromUtf8(
        R"({"messageDigest": 1, "timestampToken": {"enabled": true, "tsaUrl": "http://tsa/", "requestTsaCert": true}})");
    SystemCerts none;
    DataBuffer der;
    _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    ASSERT_TRUE(createPkcs7Signature(source, {load("ada"), load("eve")}, none, der, {}, options, {}, log));

    const auto checkBoth = [&](const DataBuffer& signature, bool goodTokens) {
        options.put_CmsOptions("{}");
        EXPECT_TRUE(check(signature, &text));
        EXPECT_EQ(signers(), "ada eve");
        options.put_CmsOptions(R"({"ValidateTimestampTokens": true})");
        EXPECT_EQ(check(signature, &text), goodTokens);
    };
    checkBoth(der, true);
    const auto json = log.getLastJsonDataClone();
    const auto says = [&](const char* member) {
        return json->boolOf(
            "pkcs7.verify.signerInfo[1].unauthAttr.\"1.2.840.113549.1.9.16.2.14\"." + std::string(member), log);
    };
    EXPECT_TRUE(says("timestampSignatureVerified") && says("tstInfo.messageImprint.digestMatches"));
    ASSERT_TRUE(message.timestampToken());
    EXPECT_EQ(message.timestampToken()->getNumSignerCerts(), 1);

    std::vector<DataBuffer> attributes;
    for (const SignerInfo& signer : message.signedData()->signers) attributes.emplace_back(signer.unsignedAttributes);
    ASSERT_EQ(attributes.size(), 2u);
    for (const DataBuffer& set : attributes) {
        DataBuffer broken(set);
        broken.getData()[set.getSize() - 5] ^= 1;  // in the token's signature
        // Behind the tag, which is [1] in the message
        checkBoth(replace(der, set.bytes().subspan(1), broken.bytes().subspan(1)), false);
        // A genuine token of another signature
        const DataBuffer& foreign = &set == &attributes[0] ? attributes[1] : attributes[0];
        if (foreign.getSize() == set.getSize())
            checkBoth(replace(der, set.bytes().subspan(1), foreign.bytes().subspan(1)), false);
    }
}

TEST_F(CmsCheck, SurvivesDamage) {
    text = "short";
    write("text", text);
    sign("ada", "-nodetach");
    const DataBuffer der = bytes("message.der");
    for (size_t size = 0; size < der.getSize(); size += 7) EXPECT_FALSE(check(DataBuffer(der.bytes().first(size))));
    uint32_t random = 1;
    for (int i = 0; i < 3000; ++i) {
        DataBuffer damaged(der);
        for (int flips = 1 + i % 3; flips > 0; --flips) {
            random = random * 1664525 + 1013904223;
            damaged.getData()[random % der.getSize()] = uint8_t(random >> 16);
        }
        // What isn't signed, such as the certificate's own signature, may change.
        EXPECT_TRUE(!check(damaged) || content.text() == text);
    }
}
