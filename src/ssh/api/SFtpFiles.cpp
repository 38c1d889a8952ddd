#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "ssh/api/SFtpCall.h"
#include "text/CharsetChoice.h"

// Whole files, up and down.

namespace quarvel {

// Downloads

bool ClsSFtp::DownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress) {
    Call call(*this, "DownloadFileByName", progress);
    if (!call.begin()) return false;
    return call.finish(call.transfers(m_downloadRate).downloadFileByName(remotePath, localPath));
}

bool ClsSFtp::ResumeDownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress) {
    Call call(*this, "ResumeDownloadFileByName", progress);
    if (!call.begin()) return false;
    return call.finish(
        call.transfers(m_downloadRate).downloadFileByName(remotePath, localPath, SftpTransfers::Target::resume));
}

bool ClsSFtp::DownloadFile(const XString& handle, const XString& toFilename, ProgressEvent* progress) {
    Call call(*this, "DownloadFile", progress);
    if (!call.begin()) return false;
    call.log().LogDataX("toFilename", toFilename);
    XString bare(handle);
    bare.trim2();
    if (bare.isEmpty()) return call.finish(fail(call.log(), "Handle argument is a zero-length string."));
    return call.finish(call.transfers(m_downloadRate).downloadHandle(bare, toFilename));
}

bool ClsSFtp::DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "DownloadBd", progress);
    if (!call.begin()) return false;
    DataBuffer bytes;
    return call.finish(call.transfers(m_downloadRate).downloadToDb(remotePath, bytes) && out.append(bytes));
}

bool ClsSFtp::DownloadSb(const XString& remotePath, const XString& charset, ClsStringBuilder& out,
                         ProgressEvent* progress) {
    Call call(*this, "DownloadSb", progress);
    if (!call.begin()) return false;
    DataBuffer bytes;
    if (!call.transfers(m_downloadRate).downloadToDb(remotePath, bytes)) return call.finish(false);
    XString text;
    if (!bytesToTextByCharsetName(charset, bytes, text, call.log())) {
        call.log().LogError("The file was successfully downloaded, but...");
        call.log().LogError("Failed to append from the specified charset.");
        call.log().LogDataX("charset", charset);
        return call.finish(false);
    }
    return call.finish(out.append(text));
}

// Uploads

bool ClsSFtp::UploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress) {
    Call call(*this, "UploadFileByName", progress);
    if (!call.begin()) return false;
    bool localOpenFailed;
    const bool success = call.transfers(m_uploadRate).uploadFileByName(remotePath, localPath, localOpenFailed);
    call.disconnectIfAborted();
    return call.finish(success);
}

bool ClsSFtp::ResumeUploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress) {
    Call call(*this, "ResumeUploadFileByName", progress);
    if (!call.begin()) return false;
    call.log().LogDataX("remoteFilepath", remotePath);
    call.log().LogDataX("localFilepath", localPath);
    const bool success = call.transfers(m_uploadRate).resumeUploadFileByName(remotePath, localPath);
    call.disconnectIfAborted();
    return call.finish(success);
}

bool ClsSFtp::UploadFile(const XString& handle, const XString& fromPath, ProgressEvent* progress) {
    Call call(*this, "UploadFile", progress);
    if (!call.begin()) return false;
    call.log().LogDataX("handle", handle);
    call.log().LogDataX("fromPath", fromPath);
    if (handle.isEmpty())
        return call.finish(
            fail(call.log(), "The handle you passed in is empty!  It's likely your previous call to OpenFile failed."));
    if (fromPath.isEmpty()) return call.finish(fail(call.log(), "The local filepath you passed in is empty!"));
    const bool success = call.transfers(m_uploadRate).uploadHandle(handle, fromPath);
    call.disconnectIfAborted();
    return call.finish(success);
}

bool ClsSFtp::UploadBd(ClsBinData& data, const XString& remotePath, ProgressEvent* progress) {
    Call call(*this, "UploadBd", progress);
    if (!call.begin()) return false;
    const bool success = call.transfers(m_uploadRate).uploadFileFromDb(remotePath, data.copy().bytes());
    call.disconnectIfAborted();
    return call.finish(success);
}

bool ClsSFtp::UploadSb(ClsStringBuilder& text, const XString& remotePath, const XString& charset, bool includeBom,
                       ProgressEvent* progress) {
    Call call(*this, "UploadSb", progress);
    if (!call.begin()) return false;
    DataBuffer bytes;
    _qvCharset wanted;
    if (!wanted.setByName(charset)) {
        call.log().LogDataX("invalidCharset", charset);
        return call.finish(false);
    }
    if (!prepInputString(wanted, text.copy(), bytes, includeBom, false, call.log())) {
        call.log().LogError("Failed to get StringBuilder contents in specified charset.");
        call.log().LogDataX("charset", charset);
        return call.finish(false);
    }
    const bool success = call.transfers(m_uploadRate).uploadFileFromDb(remotePath, bytes.bytes());
    call.disconnectIfAborted();
    return call.finish(success);
}

}  // namespace quarvel
