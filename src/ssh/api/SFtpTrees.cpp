#include "ssh/sftp/SftpTrees.h"
#include "ssh/api/SFtpCall.h"

// Trees that follow each other.

namespace quarvel {

template <class Sync>
bool ClsSFtp::syncTrees(const char* method, PerformanceMon& rate, ProgressEvent* progress, Sync sync) {
    Call call(*this, method, progress);
    set(m_syncedFiles, XString());
    if (!call.begin()) return false;
    SftpTrees::Settings settings;
    get_SyncMustMatch(settings.patterns.mustMatch);
    get_SyncMustNotMatch(settings.patterns.mustNotMatch);
    get_SyncMustMatchDir(settings.patterns.mustMatchDir);
    get_SyncMustNotMatchDir(settings.patterns.mustNotMatchDir);
    settings.patterns.parsePatterns();
    settings.patterns.createAllLocalDirs = m_syncCreateAllLocalDirs;
    XString directives;
    get_SyncDirectives(directives);
    settings.ignoresLocalOpenFailures = directives.containsSubstringNoCaseUtf8("UploadIgnoreLocalOpenFailures");
    settings.transfers = call.transferSettings(rate);
    settings.transfers.isPartOfMore = true;
    settings.done = [this](TextView path) {
        m_syncedFiles.change([&](XString& all) { (all.appendUtf8(path), all.appendUtf8("\r\n")); });
    };
    SftpTrees trees(call.session(), settings, call.io, call.log());
    const bool success = sync(trees);
    if (success) call.monitor().consumeRemaining(call.log());
    call.disconnectIfAborted();
    return call.finish(success);
}

bool ClsSFtp::SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int mode, bool recurse,
                               ProgressEvent* progress) {
    return syncTrees("SyncTreeDownload", m_downloadRate, progress,
                     [&](SftpTrees& trees) { return trees.syncTreeDownload(remoteRoot, localRoot, mode, recurse); });
}

bool ClsSFtp::SyncTreeUpload(const XString& localBaseDir, const XString& remoteBaseDir, int mode, bool recurse,
                             ProgressEvent* progress) {
    return syncTrees("SyncTreeUpload", m_uploadRate, progress, [&](SftpTrees& trees) {
        return trees.syncTreeUpload(localBaseDir, remoteBaseDir, mode, recurse);
    });
}

}  // namespace quarvel
