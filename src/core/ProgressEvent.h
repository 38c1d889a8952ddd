#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "core/Ref.h"

namespace quarvel {

class ClsTask;

// Who listens to a long operation: told how far it is, and asked whether to go on. An answer starts as
// "go on" and the listener changes it. Paths and other texts are UTF-8. Here nobody listens.
class ProgressEvent {
public:
    virtual ~ProgressEvent() = default;

    // Whether somebody listens to the next one: an amount that must be asked for first is then worth it.
    virtual bool wantsPercentages() const { return false; }
    virtual void PercentDone(int /*percent*/, bool& abort) { abort = false; }
    virtual void AbortCheck(bool& abort) { abort = false; }
    virtual void ProgressInfo(const char* /*name*/, const char* /*value*/) {}
    virtual void TaskCompleted(ClsTask&) {}
    virtual void ReservedEvent6(const char* /*serverSentEvent*/) {}
    virtual void SendByteCount(uint64_t /*sent*/, uint32_t /*bytesPerSecond*/) {}
    virtual void RecvByteCount(uint64_t /*received*/, uint32_t /*bytesPerSecond*/) {}

    virtual void DownloadFileBegin(const char* /*path*/, bool& skip) { skip = false; }
    virtual void DownloadFileEnd(const char* /*path*/, uint64_t /*bytes*/) {}
    virtual void DownloadDirCheck(const char* /*path*/, bool& skip) { skip = false; }
    virtual void UploadFileBegin(const char* /*path*/, bool& skip) { skip = false; }
    virtual void UploadFileEnd(const char* /*path*/, uint64_t /*bytes*/) {}
    virtual void UploadDirCheck(const char* /*path*/, bool& skip) { skip = false; }
    virtual void DeleteDirCheck(const char* /*path*/, bool& skip) { skip = false; }
    virtual void DeleteFileCheck(const char* /*path*/, bool& skip) { skip = false; }

    virtual void HttpChunkedResponse() {}
    virtual void HttpReceiveBegin() {}
    virtual void HttpReceiveEnd(bool /*success*/) {}
    virtual void HttpSendBegin() {}
    virtual void HttpSendEnd(bool /*success*/) {}
    virtual void HttpRedirect(const char* /*from*/, const char* /*to*/, bool& abort) { abort = false; }

    // Keeps the answer that the caller begins with.
    virtual void TarEntry(const char* /*path*/, uint64_t /*size*/, bool /*isDirectory*/, bool& /*skip*/) {}
    virtual void EmailFetched(const char* /*subject*/, const char* /*from*/, const char* /*fromAddress*/,
                              const char* /*returnPath*/, const char* /*date*/, const char* /*uidl*/, int /*size*/) {}

    virtual void AddingFile(const char* /*path*/, uint64_t /*size*/, bool& skip) { skip = false; }
    virtual void AddingDir(const char* /*path*/, bool& skip) { skip = false; }
    virtual void FileAdded(const char* /*path*/, uint64_t /*size*/, bool& abort) { abort = false; }
    virtual void ZippingFile(const char* /*path*/, uint64_t /*size*/, bool& skip) { skip = false; }
    virtual void FileZipped(const char* /*path*/, uint64_t /*size*/, uint64_t /*compressed*/, bool& abort) {
        abort = false;
    }
    virtual void UnzippingFile(const char* /*path*/, uint64_t /*compressed*/, uint64_t /*size*/, bool /*isDirectory*/,
                               bool& skip) {
        skip = false;
    }
    virtual void SkippedForUnzip(const char* /*path*/, uint64_t /*compressed*/, uint64_t /*size*/,
                                 bool /*isDirectory*/) {}
    virtual void FileUnzipped(const char* /*path*/, uint64_t /*compressed*/, uint64_t /*size*/, bool /*isDirectory*/,
                              bool& abort) {
        abort = false;
    }
    virtual void AddFilesBegin() {}
    virtual void AddFilesEnd() {}
    virtual void WriteZipBegin() {}
    virtual void WriteZipEnd() {}
    virtual void UnzipBegin() {}
    virtual void UnzipEnd() {}

    void progressInfoInt64(const char* name, int64_t value) { ProgressInfo(name, std::to_string(value).c_str()); }
    void progressInfoUInt32(const char* name, uint32_t value) { ProgressInfo(name, std::to_string(value).c_str()); }

    // Asks the running operation to stop; may be set from any thread.
    std::atomic<bool> abortRequested{false};
};

}  // namespace quarvel
