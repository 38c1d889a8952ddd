#include "http/auth/RestSigning.h"

#include <gtest/gtest.h>

#include <ctime>

#include "core/LogBase.h"
#include "http/auth/AwsHosts.h"

using namespace quarvel;

// What botocore signs in the first second of 2026.
TEST(RestSigning, SignsForAwsAsOthersDo) {
    constexpr const char* empty = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
    const struct {
        const char *service, *region, *host, *verb, *target, *type, *digest, *signature;
    } cases[] = {
        {"es", "eu-west-1", "search.eu-west-1.es.amazonaws.com", "GET", "/index/_doc/a%20b", "", empty,
         "8b0ce59c7b0cacaa770ae5fd0d70ba9b582f5a5c8abf007eee656f42de59ee9d"},
        {"es", "eu-west-1", "search.eu-west-1.es.amazonaws.com", "POST", "/index/_doc/a%3Ab?size=2&q=x%20y",
         "application/json", "44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a",
         "1768f12306ed956f73bac63dab7db1333e2996f7cda77204e5e80dd0ebe1601d"},
        // A ":" that is sent as it is
        {"es", "eu-west-1", "search.eu-west-1.es.amazonaws.com", "GET", "/index/_doc/12:30", "", empty,
         "3dba3c5b190ecfa5274fe0943dfcc41a05f41e7c258cdaa34001a26c005e5521"},
        {"s3", "us-east-1", "bucket.s3.amazonaws.com", "GET", "/12:30", "", empty,
         "a5dc402474d2f4d603270e151b8406ef233740f374356e3a5ed8343492481c75"},
        {"s3", "us-east-1", "bucket.s3.amazonaws.com", "PUT", "/a%20b", "text/plain",
         "3a6eb0790f39ac87c94f3856b2dd2c5d110e6811602261a9a923d3bb23adc8b7",
         "2a2121fd3d9e7f0208afd13972a767004080ad1cb085b2212106cd88959fec06"},
    };
    for (const auto& each : cases) {
        RestSigning signing;
        AwsCredentials& aws = signing.aws.emplace();
        aws.accessKey.setString("AKID");
        aws.secretKey.setString("SECRET");
        aws.region.setString(each.region);
        aws.serviceName.setString(each.service);
        std::string value;
        constexpr std::time_t firstOf2026 = 1767225600;
        for (int tries = 0; tries < 3 && !value.ends_with(each.signature); ++tries) {  // the clock goes on
            LogNull log;
            log.amzClockSkew = std::time(nullptr) - firstOf2026;
            MimeHeader header;
            _qvParamSet params;
            header.appendMimeField("Host", each.host, log);
            if (*each.type) header.appendMimeField("Content-Type", each.type, log);
            RestHead head{each.verb, each.target, header, params};
            head.target.setString(each.target);
            head.bodyDigest = each.digest;
            ASSERT_TRUE(signing.signHeader(head, log));
            StringBuffer field;
            header.getMimeFieldUtf8("Authorization", field);
            value = field.view();
        }
        EXPECT_TRUE(value.ends_with(each.signature)) << each.target << ": " << value;
    }
}

TEST(RestSigning, ReadsWhatAwsHostsSay) {
    const struct {
        const char *host, *region, *service;
    } cases[] = {
        {"s3.amazonaws.com", "", "s3"},
        {"sqs.eu-west-1.amazonaws.com", "eu-west-1", "sqs"},
        {"logs.s3.us-west-2.amazonaws.com", "us-west-2", "s3"},  // a bucket
        {"email.us-east-1.amazonaws.com", "us-east-1", "ses"},
        {"s3.dualstack.us-east-2.amazonaws.com", "", "s3"},
        {"appstream2.amazonaws.com", "", "appstream2"},
        {"unknown.amazonaws.com", "", ""},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(awsRegionOf(each.host).view(), each.region) << each.host;
        EXPECT_EQ(awsServiceOf(each.host).view(), each.service) << each.host;
    }
}
