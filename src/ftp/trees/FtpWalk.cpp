/*
 * Gives walks through remote trees their steps: listing, moving in and out of directories, and
 * uploading. They work on one engine session and share its current directory, settings, directory
 * cache and last reply. A walk calls enter, which stores the path it came from, then list, which
 * copies the cache before later fetches replace it, and hands the stored path to leave, or to
 * returnTo when something went wrong.
 */
#include "ftp/trees/FtpWalk.h"

#include <unordered_set>

#include "core/TextHash.h"
#include "platform/Clock.h"

namespace quarvel {

bool FtpWalk::list(FtpListing& entries) const {
    StringBuffer text;
    if (!engine.fetchDirListing("*", text, io, log)) return false;
    entries = engine.dirCache();
    for (int i = 0; qvFileInfo* entry = entries.at(i); ++i)
        if (!engine.probeEntry(*entry, io, log)) return false;
    return true;
}

// Of all listings, only that of LIST shows links with every server.
bool FtpWalk::listForDeletion(FtpListing& entries) const {
    if (!list(entries)) return false;
    FtpSettings& settings = engine.settings;
    // Where MLSD or NLST was used, a directory in the listing may be a link, so it takes a second
    // listing by LIST to tell. Without directories there is nothing to check.
    const bool cameByList = !settings.preferNlst && !(settings.allowMlsd && engine.server().mlsd);
    if (cameByList || std::ranges::none_of(entries.entries(), &qvFileInfo::isDirectory)) return true;
    const bool prefersNlst = std::exchange(settings.preferNlst, false);
    const bool allowsMlsd = std::exchange(settings.allowMlsd, false);
    StringBuffer text;
    const bool isListed = engine.fetchDirListing("*", text, io, log);
    // Restored before the result is looked at, so that a failed listing leaves the settings
    // unchanged too.
    settings.preferNlst = prefersNlst;
    settings.allowMlsd = allowsMlsd;
    if (!isListed) return fail(log, "Nobody knows which of the directories are links.");
    std::unordered_set<std::string_view, TextHash> links;
    for (const qvFileInfo& entry : engine.dirCache().entries())
        if (entry.isSymbolicLink) links.insert(entry.path.view());
    for (int i = 0; qvFileInfo* entry = entries.at(i); ++i)
        if (entry->isDirectory && links.contains(entry->path.view())) {
            entry->isDirectory = false;
            entry->isRegularFile = entry->isSymbolicLink = true;
        }
    return true;
}

bool FtpWalk::enter(TextView name, StringBuffer& before) const {
    if (!engine.pwd(before, io, log)) return fail(log, "Failed to get current remote directory");
    if (engine.changeRemoteDir(name, io, log)) return true;
    if (isAborted()) returnTo(before);  // the server may have done it
    log.LogError("Failed to set remote directory");
    log.LogData("dir", name);
    return false;
}

bool FtpWalk::leave(const StringBuffer& before) const {
    return engine.leaveDirectory(before, io, log) || fail(log, "Failed to move back up remote directory");
}

void FtpWalk::returnTo(const StringBuffer& before) const {
    LogNull quiet;  // which knows nothing of an abort
    const FtpReplyKeeper keeper(engine);
    // Fresh SocketParams replace io, because an abort that io still reports could stop the way
    // back as well.
    if (engine.isConnected() && !engine.leaveDirectory(before, SocketParams(), quiet))
        log.LogInfo("Failed to return to the remote directory where this began.");
}

bool FtpWalk::uploadFile(const std::string& remoteName, const std::string& localPath, _qvFtp2::Upload& upload) const {
    if (engine.uploadFromLocalFile(remoteName, localPath, upload, io, log)) return true;
    // One more try at most, and just where mayRetry holds after the failed one.
    if (!upload.mayRetry || isAborted()) return false;
    platform::sleepMs(200);
    LogContextExitor context(log, "retry_upload");
    return engine.uploadFromLocalFile(remoteName, localPath, upload, io, log);
}

bool isPlainFtpName(const StringBuffer& name) {
    std::string text(name.view());
    std::ranges::replace(text, '\\', '/');
    // The added slashes let one search find ".." at the start, middle or end: "..\x" is searched
    // as "/../x/" and refused, while "a..b" and "a/b" pass.
    return !text.empty() && text[0] != '/' && text != "." && ("/" + text + "/").find("/../") == std::string::npos;
}

}  // namespace quarvel
