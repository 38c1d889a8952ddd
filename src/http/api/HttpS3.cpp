// Http at Amazon S3.

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/StringArray.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Md5.h"
#include "http/api/HttpCall.h"
#include "io/FileDataSource.h"
#include "text/CharsetNames.h"

namespace quarvel {

// A method's request to a bucket, signed as the account wants it.
class ClsHttp::S3Call : public Call {
public:
    S3Call(ClsHttp& http, const char* method, TextView verb, const XString& bucket, ProgressEvent* progress)
        : Call(http, method, progress), account(accountOf(http)) {
        log().LogDataX("bucketName", bucket);
        request.verb = verb;
        request.setBucket(bucket);
        request.query = request.subResources = account.subResources;
    }

    static S3Account accountOf(const ClsHttp& http) {
        S3Account account = http.m_s3.snapshot();
        account.checksHost = http.get_RequireSslCertVerify();
        return account;
    }

    const S3Account account;
    S3Request request;

    void setObject(const XString& name) {
        log().LogDataX("objectName", name);
        request.setObject(name);
    }
    bool sign() {
        StringBuffer url;
        account.getUrl(request, url);
        return account.sign(request, options, log()) && setExactUrl(url);
    }
    // An error's text may say that our clock is off; the next signature corrects for it.
    bool refused(TextView errorBody) {
        checkAwsClockSkew(errorBody, log().amzClockSkew, log());
        return false;
    }

    // The text of the answer. Where no status is wanted, any below 400 is good.
    bool ask(XString& answer, HttpResult& result, int wantedStatus = 0) {
        if (!sign()) return false;
        const bool success = requestText(request.verb, answer, result);
        const bool isWanted = success && (wantedStatus == 0 || result.status() == wantedStatus);
        return isWanted || refused(answer);
    }
    bool remove() {
        XString answer;
        StringBuffer header;
        HttpResult result;
        const bool success = ask(answer, result, 204);
        result.response.getHeaderText(header, codepage::utf8, log());
        log().LogDataSb("responseHeader", header);
        log().LogDataX("responseBody", answer);
        return success;
    }
    bool download(DataBuffer& answer, int& status) {
        HttpResult result;
        if (!sign()) return false;
        const bool success = quickRequestDb(request.verb, answer, result);
        status = result.status();
        if (status >= 300) {
            log().LogDataInt64("responseBodySize", int64_t(answer.getSize()));
            if (!answer.isEmpty() && (log().isVerbose() || answer.getSize() <= 8192))
                log().LogData("errResponseBody1", answer.text());
        }
        return (success && status == 200) || refused(answer.text());
    }
    bool put(const Upload& what) {
        LogContextExitor context(log(), "s3__uploadData");
        request.contentType = what.contentType;
        request.body = what.bytes;
        if (!sign()) return false;
        options.followRedirects = false;
        measure("PUT", 0);
        XString answer;
        HttpResult result;
        bool success = uploadForText("PUT", what, answer, result);
        // A new bucket may still be elsewhere. The signature holds there too.
        if (result.status() == 307 && !result.finalRedirectUrl.isEmpty()) {
            const StringBuffer url = result.finalRedirectUrl;
            success = setExactUrl(url) && uploadForText("PUT", what, answer, result);
        }
        return (success && result.status() == 200) || refused(answer);
    }
    bool hashFile(const XString& path);
};

// Settings

void ClsHttp::get_AwsAccessKey(XString& out) const {
    m_s3.read([&](auto& account) { out.setFromUtf8(account.signer.accessKey); });
}
void ClsHttp::put_AwsAccessKey(const XString& key) {
    m_s3.change([&](auto& account) { account.signer.accessKey.setString(key); });
}
void ClsHttp::get_AwsSecretKey(XString& out) const {
    out.setSecure(true);
    m_s3.read([&](auto& account) { out.setFromUtf8(account.signer.secretKey); });
}
void ClsHttp::put_AwsSecretKey(const XBurnAfterUsing& key) {
    m_s3.change([&](auto& account) { account.signer.secretKey.setString(key); });
}
void ClsHttp::get_AwsRegion(XString& out) const {
    m_s3.read([&](auto& account) { out.setFromUtf8(account.signer.region); });
}
void ClsHttp::put_AwsRegion(const XString& region) {
    m_s3.change([&](auto& account) { account.signer.region.setString(region); });
}
void ClsHttp::get_AwsEndpoint(XString& out) const {
    m_s3.read([&](auto& account) { out.setFromUtf8(account.endpoint); });
}
void ClsHttp::put_AwsEndpoint(const XString& host) {
    m_s3.change([&](auto& account) { account.endpoint.setString(host); });
}
int ClsHttp::get_AwsSignatureVersion() const {
    return m_s3.read([](auto& account) { return account.signer.signatureVersion; });
}
void ClsHttp::put_AwsSignatureVersion(int version) {
    m_s3.change([&](auto& account) { account.signer.signatureVersion = version < 4 ? 2 : 4; });
}
void ClsHttp::get_AwsSubResources(XString& out) const {
    m_s3.read([&](auto& account) { out.setFromUtf8(account.subResources); });
}
void ClsHttp::put_AwsSubResources(const XString& text) {
    std::string_view bare = text.view();
    bare.remove_prefix(std::min(bare.find_first_not_of('?'), bare.size()));
    m_s3.change([&](auto& account) { account.subResources.setString(bare); });
}
bool ClsHttp::get_S3Ssl() const {
    return m_s3.read([](auto& account) { return account.tls; });
}
void ClsHttp::put_S3Ssl(bool tls) {
    m_s3.change([&](auto& account) { account.tls = tls; });
}

// Buckets

bool ClsHttp::S3_CreateBucket(const XString& bucket, ProgressEvent* progress) {
    S3Call call(*this, "S3_CreateBucket", "PUT", bucket, progress);
    XString answer;
    HttpResult result;
    return call.finish(call.ask(answer, result));
}

bool ClsHttp::S3_DeleteBucket(const XString& bucket, ProgressEvent* progress) {
    S3Call call(*this, "S3_DeleteBucket", "DELETE", bucket, progress);
    return call.finish(call.remove());
}

bool ClsHttp::S3_ListBuckets(XString& out, ProgressEvent* progress) {
    S3Call call(*this, "S3_ListBuckets", "GET", XString(), progress);
    call.request.query.clear();
    call.request.subResources.clear();
    HttpResult result;
    const bool success = call.ask(out, result);
    if (call.log().isVerbose()) call.log().LogDataX("responseBody", out);
    return call.finish(success);
}

bool ClsHttp::S3_ListBucketObjects(const XString& bucket, XString& out, ProgressEvent* progress) {
    const std::string_view all = bucket.view();
    const size_t question = all.find('?');
    S3Call call(*this, "S3_ListBucketObjects", "GET", XString(TextView(all.substr(0, question))), progress);
    if (question != all.npos) {
        call.log().LogInfo("Using params...");
        call.log().LogData("params", all.substr(question));
        call.request.query.setString(all.substr(question + 1));
    }
    HttpResult result;
    return call.finish(call.ask(out, result, 200));
}

// Objects

bool ClsHttp::S3_DeleteObject(const XString& bucket, const XString& name, ProgressEvent* progress) {
    S3Call call(*this, "S3_DeleteObject", "DELETE", bucket, progress);
    call.setObject(name);
    // Without a name it would be the bucket that goes, or its policy with "?policy".
    const std::string_view object = call.request.object.view();
    const size_t first = object.find_first_not_of(" \t\r\n");
    if (first == object.npos || object[first] == '?')
        return call.finish(fail(call.log(), "An object to delete must have a name."));
    return call.finish(call.remove());
}

Ref<ClsHttpResponse> ClsHttp::S3_DeleteMultipleObjects(const XString& bucket, ClsStringArray& names,
                                                       ProgressEvent* progress) {
    S3Call call(*this, "S3_DeleteMultipleObjects", "POST", bucket, progress);
    std::vector<StringBuffer> list;
    {
        CritSecExitor lock(names);
        for (int i = 0; i < names.get_Count(); ++i) list.emplace_back(*names.sbAt(i));
    }
    StringBuffer xml;
    s3BuildDeleteXml(list, xml, call.log());
    call.request.query.setString("delete");
    call.request.subResources.setString("delete");
    call.request.contentType = "application/xml";
    call.request.body = {reinterpret_cast<const uint8_t*>(xml.getString()), xml.getSize()};
    call.request.withMd5 = true;
    if (!call.sign()) return call.finish(nullptr);
    call.measure("POST", xml.getSize());
    _qvHttpRequest request;
    call.setTarget("POST", request);
    request.setBodyBytes(call.request.body);
    request.contentType.setString("application/xml");
    call.finalizeRequestHeader(request);
    auto response = call.sendForResponse(request);
    if (response) {
        StringBuffer body;
        XString header;
        response->appendBodyUtf8(body, call.log());
        if (response->get_StatusCode() >= 400) call.refused(body);
        response->get_Header(header);
        call.log().LogDataX("responseHeader", header);
    }
    return call.finish(std::move(response));
}

bool ClsHttp::S3_DownloadBytes(const XString& bucket, const XString& name, DataBuffer& out, ProgressEvent* progress) {
    S3Call call(*this, "S3_DownloadBytes", "GET", bucket, progress);
    int status = 0;
    call.setObject(name);
    return call.finish(call.download(out, status));
}

bool ClsHttp::S3_DownloadBd(const XString& bucket, const XString& name, ClsBinData& out, ProgressEvent* progress) {
    S3Call call(*this, "S3_DownloadBd", "GET", bucket, progress);
    int status = 0;
    DataBuffer answer;
    call.setObject(name);
    const bool success = call.download(answer, status);
    out.replace(answer);
    return call.finish(success);
}

bool ClsHttp::S3_DownloadString(const XString& bucket, const XString& name, const XString& charset, XString& out,
                                ProgressEvent* progress) {
    S3Call call(*this, "S3_DownloadString", "GET", bucket, progress);
    int status = 0;
    DataBuffer answer;
    call.setObject(name);
    call.log().LogDataX("charset", charset);
    if (!call.download(answer, status)) return call.finish(false);
    call.log().LogDataInt64("numContentBytes", int64_t(answer.getSize()));
    return call.finish(bytesToTextByCharsetName(charset, answer, out, call.log()));
}

bool ClsHttp::S3_DownloadFile(const XString& bucket, const XString& name, const XString& path,
                              ProgressEvent* progress) {
    S3Call call(*this, "S3_DownloadFile", "GET", bucket, progress);
    call.setObject(name);
    call.log().LogDataX("localFilePath", path);
    if (!call.sign()) return call.finish(false);
    HttpClient::Downloaded downloaded;
    HttpResult result;
    const bool success = static_cast<Sending&>(call).download(path, HttpClient::FileMode::create, downloaded, result);
    if (success && result.status() == 200) return call.finish(true);
    XString text;
    text.setFromUtf8(downloaded.errorBody.text());
    call.keepLastBody(text);
    call.log().LogError("S3 download directly to local file failed.");
    return call.finish(call.refused(text));
}

int ClsHttp::S3_FileExists(const XString& bucket, const XString& name, ProgressEvent* progress) {
    S3Call call(*this, "S3_FileExists", "HEAD", bucket, progress);
    int status = 0;
    DataBuffer nothing;
    call.setObject(name);
    call.finish(call.download(nothing, status));
    return status == 0 ? -1 : status >= 200 && status <= 399;
}

bool ClsHttp::S3_UploadBytes(const DataBuffer& bytes, const XString& type, const XString& bucket, const XString& name,
                             ProgressEvent* progress) {
    S3Call call(*this, "S3_UploadBytes", "PUT", bucket, progress);
    call.setObject(name);
    call.log().LogDataX("contentType", type);
    call.log().LogDataInt64("numBytes", int64_t(bytes.getSize()));
    return call.finish(call.put({bytes.bytes(), {}, type}));
}

bool ClsHttp::S3_UploadBd(ClsBinData& data, const XString& type, const XString& bucket, const XString& name,
                          ProgressEvent* progress) {
    const DataBuffer bytes = data.copy();
    S3Call call(*this, "S3_UploadBd", "PUT", bucket, progress);
    call.setObject(name);
    call.log().LogDataX("contentType", type);
    call.log().LogDataInt64("numBytes", int64_t(bytes.getSize()));
    return call.finish(call.put({bytes.bytes(), {}, type}));
}

bool ClsHttp::S3_UploadString(const XString& text, const XString& charset, const XString& type, const XString& bucket,
                              const XString& name, ProgressEvent* progress) {
    S3Call call(*this, "S3_UploadString", "PUT", bucket, progress);
    call.setObject(name);
    call.log().LogDataX("charset", charset);
    call.log().LogDataX("contentType", type);
    DataBuffer bytes;
    if (!convertToBytesByCharsetName(charset, text, bytes, false, call.log())) return call.finish(false);
    call.log().LogDataInt64("numBytesToUpload", int64_t(bytes.getSize()));
    return call.finish(call.put({bytes.bytes(), {}, type}));
}

// The file's digest is signed in place of its content.
bool ClsHttp::S3Call::hashFile(const XString& path) {
    LogContextExitor context(log(), "hashFile");
    const bool isV4 = account.signer.signatureVersion == 4;
    const uint32_t start = ProgressMonitor::clock();
    _qvFileDataSource file;
    if (!file.openDataSourceFile(path, log())) return fail(log(), "Failed to open file data source.");
    DataBuffer digest;
    if (io.monitor()) io.monitor()->progressReset(file.getFileSize64());
    if (!hashDataSource(file, digest, nullptr, isV4 ? HashId::sha256 : HashId::md5, io.monitor(), log())) return false;
    // After a long time the server will have closed the connection.
    if (ProgressMonitor::clock() - start > 8000) {
        StringBuffer host;
        account.getHost(request.bucket, host);
        disconnectHost(host);
    }
    if (isV4)
        _qvMd5::toHexLower(digest.getData(), digest.getSize(), request.digest);
    else
        request.digest.appendBase64(digest.getData(), digest.getSize());
    log().LogDataSb(isV4 ? "fileSha256" : "fileMd5", request.digest);
    return true;
}

bool ClsHttp::S3_UploadFile(const XString& path, const XString& type, const XString& bucket, const XString& name,
                            ProgressEvent* progress) {
    S3Call call(*this, "S3_UploadFile", "PUT", bucket, progress);
    call.setObject(name);
    call.log().LogDataX("localFilePath", path);
    call.log().LogDataX("contentType", type);
    return call.finish(call.hashFile(path) && call.put({{}, path, type}));
}

// URLs that let their holder in

bool ClsHttp::S3_GenerateUrl(const XString& bucket, const XString& path, ClsDateTime& expires, XString& out) {
    MethodFrame frame(*this, "S3_GenerateUrl");
    const S3Account account = m_s3.snapshot();
    return frame.finish(account.presignV2(bucket, path, expires.GetAsUnixTime(false), out.getUtf8SbRw(), frame.log()));
}

bool ClsHttp::S3_GenerateUrlV4(bool useHttps, const XString& bucket, const XString& path, int secondsValid,
                               const XString& service, XString& out) {
    MethodFrame frame(*this, "S3_GenerateUrlV4");
    m_s3.snapshot().presignV4(bucket, {"GET", useHttps, {}, path, secondsValid, service}, out.getUtf8SbRw(),
                              frame.log());
    return frame.finish(true);
}

bool ClsHttp::S3_GenPresignedUrl(const XString& verb, bool useHttps, const XString& bucket, const XString& path,
                                 int secondsValid, const XString& service, XString& out) {
    MethodFrame frame(*this, "S3_GenPresignedUrl");
    m_s3.snapshot().presignV4(bucket, {verb, useHttps, {}, path, secondsValid, service}, out.getUtf8SbRw(),
                              frame.log());
    return frame.finish(true);
}

}  // namespace quarvel
