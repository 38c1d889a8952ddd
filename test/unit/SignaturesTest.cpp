// Signatures of requests: what other programs signed, and what they say of ours.

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "PythonJudge.h"
#include "header/MimeHeader.h"
#include "http/auth/RestSigning.h"
#include "http/engine/AwsSigner.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpRequestBuilder.h"
#include "http/engine/HttpRequestModel.h"
#include "http/engine/HttpRoute.h"
#include "io/SysTime.h"

using namespace quarvel;

namespace {

std::vector<std::string> split(const std::string& text, char at) {
    std::vector<std::string> parts;
    std::stringstream in(text + at);
    for (std::string part; std::getline(in, part, at);) parts.push_back(part);
    return parts;
}

TEST(AwsSignature, AgreesWithAnotherSigner) {
    _qvAwsS3 signer;
    signer.accessKey.setString("AKIDEXAMPLE");
    signer.secretKey.setString("wJalrXUtnFEMI/K7MDENG+bPxRfiCYEXAMPLEKEY");
    signer.region.setString("eu-west-1");
    std::ifstream cases(TEST_DATA "/http/aws-signatures.tsv");
    int count = 0;
    for (std::string line; std::getline(cases, line); ++count) {
        auto field = split(line, '\t');
        ASSERT_EQ(field.size(), 8u);
        LogNull log;
        MimeHeader header;
        StringBuffer type;
        for (auto& one : split(field[4], '|'))
            if (size_t colon = one.find(": "); colon != one.npos)
                header.appendMimeField(one.substr(0, colon), one.substr(colon + 2), log);
        header.getMimeFieldUtf8("Content-Type", type);
        std::span body(reinterpret_cast<const uint8_t*>(field[5].data()), field[5].size());

        StringBuffer md5, value, given;
        header.getMimeFieldUtf8("Content-MD5", given);
        signer.awsAuthHeaderV2(field[0], header, field[3], {}, given, type, "Thu, 29 Feb 2024 12:00:00 GMT", md5, value,
                               log);
        EXPECT_EQ(value.view(), field[7]) << line;

        // The clock is set back by what it is said to be wrong. It may tick meanwhile.
        StringBuffer date;
        for (int tries = 0; tries < 3 && !date.equals("20240229T120000Z"); ++tries) {
            MimeHeader signedHeader(header);
            signedHeader.appendMimeField("Host", "bucket.s3.test", log);
            QuarvelSysTime now;
            now.getCurrentGmt();
            log.amzClockSkew = now.getUnixTime64() - 1709208000;
            StringBuffer hash;
            ASSERT_TRUE(signer.awsAuthHeaderV4(field[0], field[1], field[2], signedHeader, body, hash, value, log));
            date.clear();
            signedHeader.getMimeFieldUtf8("x-amz-date", date);
        }
        EXPECT_EQ(value.view(), field[6]) << line;
    }
    EXPECT_GE(count, 5);
}

TEST(AwsSignature, NeedsTheHostAndKeepsSecretsFromTheLog) {
    class : public LogBase {
    public:
        void LogError(TextView text) override { all += text.view(); }
        void LogData(TextView, TextView value) override { all += value.view(); }
        std::string all;
    } log;
    log.setVerbose(true);
    MimeHeader header;
    header.appendMimeField("x-amz-security-token", "TOKEN", log);
    StringBuffer hash, value;
    EXPECT_FALSE(_qvAwsS3().awsAuthHeaderV4("GET", "/", "", header, {}, hash, value, log));
    EXPECT_NE(log.all.find("requires the HOST header"), std::string::npos);
    header.appendMimeField("host", "h", log);
    ASSERT_TRUE(_qvAwsS3().awsAuthHeaderV4("GET", "/", "", header, {}, hash, value, log));
    EXPECT_EQ(log.all.find("TOKEN"), std::string::npos) << log.all;
    EXPECT_EQ(log.all.find(value.view().substr(value.getSize() - 64)), std::string::npos);
}

// Another implementation signs the request with the nonce and the time that it finds in ours.
constexpr const char* signAgain = R"py(
import sys, re, urllib.parse
sys.path.append('/usr/lib/python3/dist-packages')  # where Debian keeps it, whichever python3 runs
from oauthlib.oauth1.rfc5849 import signature as s
verb, url, body, header = sys.stdin.read().split('\n')[:4]
own = [(k, urllib.parse.unquote(v)) for k, v in re.findall(r'(\w+)="([^"]*)"', header)]
given = dict(own)
params = s.collect_parameters(uri_query=urllib.parse.urlsplit(url).query, body=body or None,
                              headers={'Authorization': header}, exclude_oauth_signature=True)
base = s.signature_base_string(verb, s.base_string_uri(url), s.normalize_parameters(params))
sign = s._sign_hmac if hasattr(s, '_sign_hmac') else None
name = {'HMAC-SHA1': 'SHA-1', 'HMAC-SHA256': 'SHA-256'}[given['oauth_signature_method']]
print(sign(name, base, 'con sumer&', 'token=secret') == given['oauth_signature'])
)py";

TEST(OAuth1, SignsAsAnotherImplementationDoes) {
    LogNull log;
    for (auto method : {"", "HMAC-SHA256"}) {
        HttpControl options;
        options.authMethod.setString("oauth1");
        options.oauth1.consumerKey.setString("key");
        options.oauth1.consumerSecret.setString("con sumer&");
        options.oauth1.token.setString("tok,en");
        options.oauth1.tokenSecret.setString("token=secret");
        options.oauth1.signatureMethod.setString(method);
        _qvHttpRequest request;
        request.contentType.setString("application/x-www-form-urlencoded");
        request.addParam("a2", "r b");
        request.addParam("a2", "\xC3\xBC*");
        StringBuffer header, body;
        const HttpRoute route("Example.com", 8080, false, false);
        ASSERT_TRUE(HttpRequestBuilder::addAuthorization(route, "POST", "/r%20v?b5=%3D%253D&a3=a&c%40=", {}, &request,
                                                         header, options, nullptr, log));
        request.data.genUrlEncodedParams("utf-8", body);
        const std::string input = "POST\nhttp://example.com:8080/r%20v?b5=%3D%253D&a3=a&c%40=\n" +
                                  std::string(body.view()) + "\n" +
                                  std::string(header.view().substr(std::string_view("Authorization: ").size()));
        EXPECT_EQ(askPython(signAgain, input), "True\n") << input;
        EXPECT_TRUE(header.view().ends_with("oauth_version=\"1.0\"\r\n"));
    }
}

TEST(OAuth1, SignsRestRequestsAsAnotherImplementationDoes) {
    LogNull log;
    OAuth1Params oauth;
    oauth.consumerKey.setString("key");
    oauth.consumerSecret.setString("con sumer&");
    oauth.token.setString("tok,en");
    oauth.tokenSecret.setString("token=secret");
    oauth.signatureMethod.setString("HMAC-SHA1");
    RestSigning signing;
    signing.oauth1 = [&](const auto& use) { return use(oauth); };
    MimeHeader header;
    _qvParamSet params;
    params.addParam("a2", "r b", false);
    RestHead head{"GET", "/r%20v?b5=%3D%253D&a3=a&c%40=", header, params};
    head.host.setString("Example.com");
    head.port = 8080;
    StringBuffer value;
    ASSERT_TRUE(signing.signHeader(head, log) && header.getMimeFieldUtf8("Authorization", value));
    const std::string input = "GET\nhttp://example.com:8080/r%20v?b5=%3D%253D&a3=a&c%40=&a2=r%20b\n\n";
    EXPECT_EQ(askPython(signAgain, input + value.getString()), "True\n") << value.getString();
}

TEST(OAuth1, ReportsWhatItCannotSign) {
    LogNull log;
    OAuth1Params oauth;
    EXPECT_FALSE(oauth.genNonce(0, log));
    for (auto [bytes, digits] : {std::pair{16, 32u}, {20, 40u}, {32, 64u}, {5000, 4096u}}) {
        ASSERT_TRUE(oauth.genNonce(bytes, log));
        EXPECT_EQ(oauth.nonce.getSize(), digits);
    }
    for (auto method : {"PLAINTEXT", "hmac-sha1", "RSA-SHA1"}) {
        oauth.signatureMethod.setString(method);
        EXPECT_FALSE(oauth.oauth1_generate(log)) << method;
        EXPECT_TRUE(oauth.baseString.isEmpty());
    }
}

}  // namespace
