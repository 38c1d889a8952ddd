// The methods of Http that send a request without a body.

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "http/api/HttpCall.h"
#include "io/FileSys.h"

namespace quarvel {

// Texts

bool ClsHttp::QuickGetStr(const XString& url, XString& out, ProgressEvent* progress) {
    Call call(*this, "QuickGetStr", progress);
    return call.finish(call.setUrl(url) && call.requestTextAsBrowser(out));
}

bool ClsHttp::QuickGetSb(const XString& url, ClsStringBuilder& out, ProgressEvent* progress) {
    Call call(*this, "QuickGetSb", progress);
    XString text;
    const bool success = call.setUrl(url) && call.requestTextAsBrowser(text);
    out.replace(text);
    return call.finish(success);
}

bool ClsHttp::QuickDeleteStr(const XString& url, XString& out, ProgressEvent* progress) {
    Call call(*this, "QuickDeleteStr", progress);
    HttpResult result;
    return call.finish(call.setUrl(url) && call.requestText("DELETE", out, result));
}

bool ClsHttp::QuickPutStr(const XString& url, XString& out, ProgressEvent* progress) {
    Call call(*this, "QuickPutStr", progress);
    call.measure("PUT", 0);
    HttpResult result;
    return call.finish(call.setUrl(url) && call.requestText("PUT", out, result));
}

// Bytes

bool ClsHttp::QuickGet(const XString& url, DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, "QuickGet", progress);
    return call.finish(call.get(url, out));
}

bool ClsHttp::QuickGetBd(const XString& url, ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "QuickGetBd", progress);
    DataBuffer answer;
    const bool success = call.get(url, answer);
    out.replace(answer);
    return call.finish(success);
}

bool ClsHttp::DownloadBd(const XString& url, ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "DownloadBd", progress);
    DataBuffer answer;
    HttpResult result;
    call.options.opensPackedFiles = false;
    const bool success = call.get(url, answer, result) && call.judgeFile(result);
    // What ResumeDownloadBd may go on with is the beginning of the resource, never an error's text.
    if (result.status() >= 300) answer.clear();
    if (!success) call.openBeginning(result, answer);
    out.replace(answer);
    return call.finish(success);
}

bool ClsHttp::DownloadSb(const XString& url, const XString& charset, ClsStringBuilder& out, ProgressEvent* progress) {
    Call call(*this, "DownloadSb", progress);
    DataBuffer answer;
    HttpResult result;
    if (!call.get(url, answer, result) || !call.judgeFile(result)) return call.finish(false);
    XString text;
    if (!bytesToTextByCharsetName(charset, answer, text, call.log())) {
        call.log().LogError("The file downloaded successfully, but..");
        call.log().LogError("Failed to convert downloaded file from specified charset.");
        call.log().LogDataX("charset", charset);
        return call.finish(false);
    }
    return call.finish(out.append(text));
}

bool ClsHttp::DownloadHash(const XString& url, const XString& hash, const XString& encoding, XString& out,
                           ProgressEvent* progress) {
    Call call(*this, "DownloadHash", progress);
    call.log().LogDataX("hashAlg", hash);
    call.log().LogDataX("encoding", encoding);
    DataBuffer answer, digest;
    HttpResult result;
    call.options.opensPackedFiles = false;
    int hashId;
    if (!findHash(hash, hashId, call.log()) || !call.get(url, answer, result) || !call.judgeFile(result))
        return call.finish(false);
    doHashToDb(answer.getData(), answer.getSize(), digest, hashId);
    return call.finish(digest.encodeDB(encoding, out.getUtf8SbRw()));
}

bool ClsHttp::ResumeDownloadBd(const XString& url, ClsBinData& inOut, ProgressEvent* progress) {
    Call call(*this, "ResumeDownloadBd", progress);
    DataBuffer answer;
    HttpResult result;
    const uint64_t start = inOut.read([](const DataBuffer& bytes) { return bytes.getSize(); });
    call.options.resumePoint = start;
    call.options.opensPackedFiles = false;
    if (start) call.log().LogDataInt64("resumePoint", int64_t(start));
    const bool success = call.setUrl(url) && call.quickRequestDb("GET", answer, result);
    if (start && result.response.saysNothingFollows(start)) {
        call.log().LogInfo("There is nothing more to download.");
        return call.finish(true);
    }
    if (result.status() < 200 || result.status() > 299) {
        call.log().LogDataLong("responseStatus", result.status());
        return call.finish(false);
    }
    const bool isPart = result.status() == 206;
    if (isPart && start && !result.response.isPartFrom(start))
        return call.finish(fail(call.log(), "The server sent another part of the resource than it was asked for."));
    // What a broken transfer brought stays, too: the next call goes on from there.
    if (!success) call.openBeginning(result, answer);
    const bool isUnchanged = inOut.change([&](DataBuffer& bytes) {
        if (isPart && bytes.getSize() != start) return false;
        isPart ? void(bytes.appendDb(answer)) : bytes.takeDb(answer);
        return true;
    });
    if (!isUnchanged) return call.finish(fail(call.log(), "The object was changed during the download."));
    return call.finish(success);
}

// Files

bool ClsHttp::downloadUrlToFile(const char* method, const XString& url, const XString& path, HttpClient::FileMode mode,
                                ProgressEvent* progress) {
    Call call(*this, method, progress);
    XString folder;
    FileSys::getCurrentDir(folder);
    call.log().LogDataX("toLocalPath", path);
    call.log().LogDataX("currentWorkingDir", folder);
    HttpClient::Downloaded downloaded;
    HttpResult result;
    return call.finish(call.setUrl(url) && call.download(path, mode, downloaded, result));
}

bool ClsHttp::Download(const XString& url, const XString& path, ProgressEvent* progress) {
    return downloadUrlToFile("Download", url, path, HttpClient::FileMode::create, progress);
}

bool ClsHttp::DownloadAppend(const XString& url, const XString& path, ProgressEvent* progress) {
    return downloadUrlToFile("DownloadAppend", url, path, HttpClient::FileMode::append, progress);
}

bool ClsHttp::ResumeDownload(const XString& url, const XString& path, ProgressEvent* progress) {
    return downloadUrlToFile("ResumeDownload", url, path, HttpClient::FileMode::resume, progress);
}

// Responses

Ref<ClsHttpResponse> ClsHttp::quickRequestResponse(const char* method, const XString& verb, const XString& url,
                                                   ProgressEvent* progress) {
    Call call(*this, method, progress);
    call.log().LogDataX("verb", verb);
    auto response = ClsHttpResponse::createNewCls();
    const bool success =
        call.setUrl(url) && call.quickRequestDb(verb, response->getBodyDb(), response->getHttpResult());
    response->setDomain(call.target().host);
    return call.finish(success ? std::move(response) : nullptr);
}

Ref<ClsHttpResponse> ClsHttp::QuickGetObj(const XString& url, ProgressEvent* progress) {
    return quickRequestResponse("QuickGetObj", XString("GET"), url, progress);
}

Ref<ClsHttpResponse> ClsHttp::QuickRequest(const XString& verb, const XString& url, ProgressEvent* progress) {
    return quickRequestResponse("QuickRequest", verb, url, progress);
}

Ref<ClsHttpResponse> ClsHttp::GetHead(const XString& url, ProgressEvent* progress) {
    Call call(*this, "GetHead", progress);
    if (!call.setUrl(url)) return call.finish(nullptr);
    _qvHttpRequest request;
    call.setTarget("HEAD", request);
    call.copyDefaultHeaders(request);
    for (auto name : {"User-Agent", "Accept", "Accept-Language"}) request.header.removeMimeField(name, true);
    request.contentType.clear();
    return call.finish(call.sendForResponse(request));
}

bool ClsHttp::RenderGet(const XString& url, XString& out) {
    Call call(*this, "RenderGet", nullptr);
    DataBuffer nothing;
    HttpResult result;
    call.options.renderOnly = true;
    if (!call.setUrl(url) || !call.quickRequestDb("GET", nothing, result)) return call.finish(false);
    return call.finish(out.takeUtf8Sb(result.requestHeader));
}

}  // namespace quarvel
