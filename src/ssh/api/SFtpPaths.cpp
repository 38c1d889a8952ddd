#include "ssh/api/SFtpCall.h"
#include "ssh/api/SFtpDir.h"

// Names of remote files, and listings.

namespace quarvel {

template <class Act>
bool ClsSFtp::withSession(const char* method, ProgressEvent* progress, Act act) {
    Call call(*this, method, progress);
    return call.begin() && call.finish(act(call));
}

bool ClsSFtp::CreateDir(const XString& path, ProgressEvent* progress) {
    return withSession("CreateDir", progress,
                       [&](Call& call) { return call.session().createDir(path, call.io, call.log()); });
}

bool ClsSFtp::RemoveDir(const XString& path, ProgressEvent* progress) {
    return withSession("RemoveDir", progress,
                       [&](Call& call) { return call.session().removeDir(path, call.io, call.log()); });
}

// As OpenFile does, it tries a name that is not there once more below the home directory.
bool ClsSFtp::RemoveFile(const XString& path, ProgressEvent* progress) {
    return withSession("RemoveFile", progress, [&](Call& call) {
        SftpSession& session = call.session();
        if (session.removeFile(path, call.io, call.log())) return true;
        if (session.hasEnded()) return false;
        if (session.server().identifier.containsNoCase("GlobalScape")) {
            XString absolute(path);
            absolute.replaceChar('\\', '/');
            if (absolute.view().starts_with('/')) return false;
            const LogContextExitor context(call.log(), "retryWithLeadingSlash");
            absolute.prependUtf8("/");
            return session.removeFile(absolute, call.io, call.log());
        }
        const XString reason = session.lastStatus.snapshot().message;
        const bool isMissing =
            reason.containsSubstringNoCaseUtf8("not found") || reason.containsSubstringNoCaseUtf8("No such file");
        if (!isMissing || path.view().starts_with("./") || call.log().hasOption("NoHomeAutoFix")) return false;
        XString atHome(path);
        atHome.prependUtf8(path.view().starts_with('/') ? "." : "./");
        call.log().LogDataX("retryFilepath", atHome);
        return session.removeFile(atHome, call.io, call.log());
    });
}

bool ClsSFtp::RenameFileOrDir(const XString& oldPath, const XString& newPath, ProgressEvent* progress) {
    return withSession("RenameFile", progress,
                       [&](Call& call) { return call.session().rename(oldPath, newPath, call.io, call.log()); });
}

bool ClsSFtp::SymLink(const XString& oldPath, const XString& newPath, ProgressEvent* progress) {
    return withSession("SymLink", progress,
                       [&](Call& call) { return call.session().symLink(oldPath, newPath, call.io, call.log()); });
}

bool ClsSFtp::HardLink(const XString& oldPath, const XString& newPath, ProgressEvent* progress) {
    return withSession("HardLink", progress,
                       [&](Call& call) { return call.session().hardLink(oldPath, newPath, call.io, call.log()); });
}

bool ClsSFtp::ReadLink(const XString& path, XString& out, ProgressEvent* progress) {
    out.clear();
    return withSession("ReadLink", progress,
                       [&](Call& call) { return call.session().readLink(path, out, call.io, call.log()); });
}

bool ClsSFtp::RealPath(const XString& originalPath, const XString& composePath, XString& out, ProgressEvent* progress) {
    out.clear();
    return withSession("RealPath", progress, [&](Call& call) {
        return call.session().realPath(originalPath, composePath, out, call.io, call.log());
    });
}

bool ClsSFtp::Fsync(const XString& handle, ProgressEvent* progress) {
    return withSession("Fsync", progress,
                       [&](Call& call) { return call.session().fsync(handle, call.io, call.log()); });
}

// Listings

bool ClsSFtp::OpenDir(const XString& path, XString& handle, ProgressEvent* progress) {
    handle.clear();
    return withSession("OpenDir", progress, [&](Call& call) {
        // Options that mainframe servers know
        if (path.containsSubstringUtf8("+mode=binary") || path.containsSubstringUtf8("+mode=text"))
            call.session().setMainframe();
        return call.session().openDir(path, handle, call.io, call.log());
    });
}

Ref<ClsSFtpDir> ClsSFtp::ReadDir(const XString& handle, ProgressEvent* progress) {
    Ref<ClsSFtpDir> listing;
    withSession("ReadDir", progress, [&](Call& call) {
        if (handle.isEmpty())
            return fail(call.log(),
                        "The handle you passed in is empty!  It's likely your previous call to OpenFile failed.");
        const auto record = findHandle(handle);
        if (!record) return fail(call.log(), "Invalid handle.");
        SftpNameFilter filter;
        filter.includeDotDirs = m_includeDotDirs;
        get_ReadDirMustMatch(filter.mustMatch);
        get_ReadDirMustNotMatch(filter.mustNotMatch);
        std::vector<SftpEntry> entries;
        if (!call.session().readDir(handle, filter, entries, call.io, call.log())) return false;
        listing = makeRef<ClsSFtpDir>(std::move(entries), record->directory);
        return true;
    });
    return listing;
}

}  // namespace quarvel
