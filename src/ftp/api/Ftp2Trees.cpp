#include "ftp/api/Ftp2Call.h"
#include "ftp/trees/FtpFileSets.h"
#include "ftp/trees/FtpTreeDownload.h"
#include "ftp/trees/FtpTreeUpload.h"
#include "xml/api/Xml.h"

// Many files at once.

namespace quarvel {

// The frame of a method that goes through many files.
class ClsFtp2::TreeCall : public Call {
public:
    TreeCall(ClsFtp2& ftp, TextView method, ProgressEvent* progress)
        : Call(ftp, method, progress),
          walk{engine, io, log(), progress ? *progress : m_nobody},
          m_quiet(engine.settings, hasTurn()) {
        if (!hasTurn()) return;
        logServerInfo();
        prepareData();
        engine.resetTransferRates();
        engine.bytesSent = 0;
        FileMatchingSpec& patterns = walk.patterns;
        ftp.m_choices.read([&](auto& all) {
            patterns.mustMatch = all.syncMustMatch;
            patterns.mustNotMatch = all.syncMustNotMatch;
            patterns.mustMatchDir = all.syncMustMatchDir;
            patterns.mustNotMatchDir = all.syncMustNotMatchDir;
            patterns.createAllLocalDirs = all.syncCreateAllLocalDirs;
            walk.oldest = all.oldest;
        });
        patterns.parsePatterns();
        walk.done = [&ftp](TextView path) {
            ftp.m_syncedFiles.change([&](XString& all) { (all.appendUtf8(path), all.appendUtf8("\r\n")); });
        };
    }
    ~TreeCall() {
        if (hasTurn()) engine.clearDirCache();  // of a directory on the way
    }

    FtpWalk walk;

private:
    ProgressEvent m_nobody;
    const FtpQuiet m_quiet;
};

// Down

bool ClsFtp2::DownloadTree(const XString& localRoot, ProgressEvent* progress) {
    TreeCall call(*this, "DownloadTree", progress);
    return call.hasTurn() && downloadFtpTree(call.walk, localRoot, 0, true);
}

bool ClsFtp2::SyncLocalTree(const XString& localRoot, int mode, ProgressEvent* progress) {
    TreeCall call(*this, "SyncLocalTree", progress);
    put(m_syncedFiles, {});
    call.log().LogDataX("localDirPath", localRoot);
    call.log().LogDataLong("mode", mode);
    return call.finish(call.hasTurn() && downloadFtpTree(call.walk, localRoot, mode, true));
}

bool ClsFtp2::SyncLocalDir(const XString& localRoot, int mode, ProgressEvent* progress) {
    TreeCall call(*this, "SyncLocalDir", progress);
    put(m_syncedFiles, {});
    call.log().LogDataX("localDirPath", localRoot);
    call.log().LogDataLong("mode", mode);
    return call.finish(call.hasTurn() && downloadFtpTree(call.walk, localRoot, mode, false));
}

bool ClsFtp2::SyncDeleteRemote(const XString& localRoot, ProgressEvent* progress) {
    TreeCall call(*this, "SyncDeleteRemote", progress);
    put(m_syncedFiles, {});
    return call.hasTurn() && deleteMissingFtpFiles(call.walk, localRoot);
}

void ClsFtp2::SetOldestDateStr(const XString& date) {
    MethodFrame frame(*this, "SetOldestDateStr", MethodFrame::waiting);
    QuarvelSysTime time;
    if (time.setFromRfc822String(date, frame.log())) choose(&Choices::oldest, time.getUnixTime64());
}

// Up

bool ClsFtp2::putTree(const char* method, const XString& localDir, int mode, bool recurse, bool previewOnly,
                      ProgressEvent* progress) {
    TreeCall call(*this, method, progress);
    put(m_syncedFiles, {});
    put(m_syncPreview, {});
    XString preview;
    FtpTreeUpload upload{.localRoot = localDir, .mode = mode, .recurse = recurse};
    upload.measuresFirst = progress && get_AutoGetSizeForProgress();
    if (previewOnly) upload.preview = &preview;
    const bool success = call.hasTurn() && uploadFtpTree(call.walk, upload);
    put(m_syncPreview, preview);
    return call.finish(success);
}

bool ClsFtp2::PutTree(const XString& localDir, ProgressEvent* progress) {
    return putTree("PutTree", localDir, 0, true, false, progress);
}

bool ClsFtp2::SyncRemoteTree(const XString& localDir, int mode, ProgressEvent* progress) {
    return putTree("SyncRemoteTree", localDir, mode, true, false, progress);
}

bool ClsFtp2::SyncRemoteTree2(const XString& localDir, int mode, bool descend, bool previewOnly,
                              ProgressEvent* progress) {
    return putTree("SyncRemoteTree2", localDir, mode, descend, previewOnly, progress);
}

bool ClsFtp2::CreatePlan(const XString& localDir, XString& plan, ProgressEvent* progress) {
    TreeCall call(*this, "CreatePlan", progress);
    put(m_syncPreview, {});
    StringBuffer text;
    FtpTreeUpload upload{.localRoot = localDir};
    upload.plan = &text;
    const bool success = call.hasTurn() && uploadFtpTree(call.walk, upload);
    plan.setFromUtf8(text);
    return call.finish(success);
}

bool ClsFtp2::PutPlan(const XString& plan, const XString& planLogFilePath, ProgressEvent* progress) {
    TreeCall call(*this, "PutPlan", progress);
    return call.finish(call.hasTurn() && runFtpPlan(call.walk, plan, planLogFilePath));
}

// Sets of files

static XString trimmed(const XString& text) {
    XString out(text);
    out.trim2();
    return out;
}

int ClsFtp2::MGetFiles(const XString& remotePattern, const XString& localDir, ProgressEvent* progress) {
    TreeCall call(*this, "MGetFiles", progress);
    call.log().LogDataX("pattern", remotePattern);
    call.log().LogDataX("localDir", localDir);
    return call.hasTurn() ? getMatchingFtpFiles(call.walk, trimmed(remotePattern), trimmed(localDir)) : -1;
}

int ClsFtp2::MPutFiles(const XString& pattern, ProgressEvent* progress) {
    TreeCall call(*this, "MPutFiles", progress);
    return call.hasTurn() ? putMatchingFtpFiles(call.walk, trimmed(pattern)) : -1;
}

int ClsFtp2::DeleteMatching(const XString& pattern, ProgressEvent* progress) {
    TreeCall call(*this, "DeleteMatching", progress);
    call.log().LogDataX("pattern", pattern);
    return call.hasTurn() ? deleteMatchingFtpFiles(call.walk, trimmed(pattern)) : -1;
}

bool ClsFtp2::DeleteTree(ProgressEvent* progress) {
    TreeCall call(*this, "DeleteTree", progress);
    return call.hasTurn() && deleteFtpTree(call.walk);
}

bool ClsFtp2::DirTreeXml(XString& xml, ProgressEvent* progress) {
    TreeCall call(*this, "DirTreeXml", progress);
    StringBuffer text("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<dirTree>");
    if (!call.hasTurn() || !writeFtpTreeXml(call.walk, text)) return false;
    text.append("</dirTree>");
    const Ref<ClsXml> document = makeRef<ClsXml>();
    if (!document->LoadXml(XString(text))) return fail(call.log(), "The names of the files make no XML document.");
    document->GetXml(xml);
    return true;
}

}  // namespace quarvel
