#include "http/auth/AwsHosts.h"

#include "core/StringBuffer.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {
namespace {

constexpr const char* regions[] = {"us-east-1",      "us-east-2",      "us-west-1",      "us-west-2",
                                   "ap-northeast-1", "ap-northeast-2", "ap-northeast-3", "ap-south-1",
                                   "ap-southeast-1", "ap-southeast-2", "ca-central-1",   "eu-central-1",
                                   "eu-west-1",      "eu-west-2",      "eu-west-3",      "eu-north-1",
                                   "sa-east-1",      "us-gov-west-1",  "cn-north-1",     "cn-northwest-1"};

// The first part of their hosts' names
constexpr std::string_view services =
    " apigateway autoscaling appstream appstream2 athena awis batch acm clouddirectory cloudformation "
    "cloudhsmv2 cloudhsm cloudsearch cloudtrail monitoring events logs codebuild codecommit codedeploy "
    "codepipeline codestar cognito-identity cognito-sync cognito config datapipeline dms devicefarm "
    "directconnect ds dynamodb streams ecr ecs ssm elasticbeanstalk-health elasticbeanstalk ec2 "
    "elasticfilesystem elasticloadbalancing elasticcloudbalancing elastictranscoder elasticcache es "
    "elasticmaproduce gamelift glacier glue greengrass health iam importexport inspector iot kms "
    "kinesisanalytics firehose kinesis lambda lightsail machinelearning mturk mgh mobilityanalytics "
    "opsworks-cm opsworks pinpoint polly quicksight redshift rekognition rds route53 route53domains sts "
    "servicecatalog sns sqs s3 swf sdb snowball states storagegateway support waf workdocs workspaces xray ";

StringBuffer cleaned(TextView host) {
    StringBuffer name(host);
    name.trim();
    name.toLowerCase();
    return name;
}

}  // namespace

bool isAwsHost(TextView host) {
    StringBuffer domain;
    serviceHost(ServiceHost::awsDomain, domain);
    return !domain.isEmpty() && StringBuffer(host).containsNoCase(domain);
}

TextView awsRegionOf(TextView host) {
    const StringBuffer name = cleaned(host);
    if (!name.contains("dualstack"))
        for (const char* region : regions)
            if (name.contains(region)) return region;
    return {};
}

TextView awsServiceOf(TextView host) {
    const StringBuffer name = cleaned(host);
    const size_t dot = name.view().find('.');
    if (dot == std::string_view::npos) return {};
    // A bucket may be called like a service.
    if (name.view().substr(dot).starts_with(".s3")) return "s3";
    if (name.beginsWith("email.")) return "ses";
    const size_t at = services.find(" " + std::string(name.view().substr(0, dot)) + " ");
    return at == services.npos ? TextView() : TextView(services.data() + at + 1, dot);
}

}  // namespace quarvel
