#include "api/DateTime.h"
#include "ftp/api/Ftp2Call.h"

// What the listing of the current directory says of one entry. Many questions cost one listing.

namespace quarvel {

namespace {

constexpr const char* noListing = "Failed to get directory contents";

int sizeAsInt(int64_t size, LogBase& log) {
    if (size > UINT32_MAX) log.LogError("Size to large for 32-bits");
    if (size > INT32_MAX && size <= UINT32_MAX) log.LogError("Size to large for 32-bits.");
    return size > INT32_MAX ? -1 : int(size);
}

QuarvelSysTime localTime(const FileTime64& instant) {
    QuarvelSysTime time;
    instant.toSystemTime(time);
    time.toLocalTime();
    return time;
}

}  // namespace

// The entry, or null; the listing, which may have to be fetched first, tells which of the two failed.
const qvFileInfo* ClsFtp2::findEntry(Call& call, int index, bool& isListed) {
    call.prepareData();
    isListed = call.hasTurn() && call.engine.ensureDirCache(call.io, call.log());
    if (!isListed) call.log().LogError(noListing);
    return isListed ? call.engine.dirCache().at(index) : nullptr;
}

int ClsFtp2::GetDirCount(ProgressEvent* progress) {
    Call call(*this, "GetDirCount", progress);
    if (call.hasTurn()) call.log().LogDataSb("listPattern", call.engine.settings.listPattern);
    bool isListed;
    findEntry(call, 0, isListed);
    const int count = isListed ? int(call.engine.dirCache().size()) : -1;
    call.log().LogDataLong("N", count);
    call.finish(isListed);
    return count;
}

bool ClsFtp2::getEntryText(const char* method, int index, StringBuffer qvFileInfo::*field, XString& out,
                           ProgressEvent* progress) {
    Call call(*this, method, progress);
    bool isListed;
    const qvFileInfo* const entry = findEntry(call, index, isListed);
    if (entry) out.setFromUtf8(entry->*field);
    return call.finish(entry);
}

bool ClsFtp2::GetFilename(int index, XString& out, ProgressEvent* progress) {
    return getEntryText("GetFilename", index, &qvFileInfo::path, out, progress);
}
bool ClsFtp2::GetGroup(int index, XString& out, ProgressEvent* progress) {
    return getEntryText("GetGroup", index, &qvFileInfo::group, out, progress);
}
bool ClsFtp2::GetOwner(int index, XString& out, ProgressEvent* progress) {
    return getEntryText("GetOwner", index, &qvFileInfo::owner, out, progress);
}
bool ClsFtp2::GetPermissions(int index, XString& out, ProgressEvent* progress) {
    return getEntryText("GetPermissions", index, &qvFileInfo::permissions, out, progress);
}
bool ClsFtp2::GetPermType(int index, XString& out, ProgressEvent* progress) {
    return getEntryText("GetPermType", index, &qvFileInfo::listingFormat, out, progress);
}

// An answer of "no" is no failure, unless it comes of not knowing.
bool ClsFtp2::GetIsDirectory(int index, ProgressEvent* progress) {
    Call call(*this, "GetIsDirectory", progress);
    bool isListed;
    const qvFileInfo* const entry = findEntry(call, index, isListed);
    const bool isKnown = entry && call.engine.probeEntry(index, call.io, call.log());
    put_LastMethodSuccess(isKnown);
    return isKnown && entry->isDirectory;
}

bool ClsFtp2::GetIsSymbolicLink(int index, ProgressEvent* progress) {
    Call call(*this, "GetIsSymbolicLink", progress);
    bool isListed;
    const qvFileInfo* const entry = findEntry(call, index, isListed);
    put_LastMethodSuccess(entry);
    return entry && entry->isSymbolicLink;
}

// Times

bool ClsFtp2::getEntryTime(const char* method, int index, FileTime64 qvFileInfo::*field, QuarvelSysTime& out,
                           ProgressEvent* progress) {
    Call call(*this, method, progress);
    bool isListed;
    const qvFileInfo* const entry = findEntry(call, index, isListed);
    if (entry) {
        out = localTime(entry->*field);
    } else if (isListed) {
        call.log().LogError(field == &qvFileInfo::created ? "Failed to get directory information (9)"
                                                          : "Failed to get directory information (14)");
        call.log().LogDataLong("index", index);
    }
    return entry;
}

bool ClsFtp2::getTimeByName(const char* method, const XString& name, FileTime64 qvFileInfo::*field, QuarvelSysTime& out,
                            ProgressEvent* progress) {
    Call call(*this, method, progress);
    const bool isCreated = field == &qvFileInfo::created;
    LogBase& log = call.log();
    log.LogDataX("fileName", name);
    if (!call.hasTurn()) return false;
    log.LogDataSb("commandCharset", call.engine.settings.commandCharset);
    // The server's own answer is to the second, and in a zone that is known.
    if (!isCreated && call.engine.server().mdtm && call.engine.getMdtm(name, out, call.io, log)) {
        out.toLocalTime();
        return true;
    }
    bool isListed;
    findEntry(call, 0, isListed);
    const FtpListing& listing = call.engine.dirCache();
    const qvFileInfo* const entry = isListed ? listing.at(listing.findEntryIndex(name)) : nullptr;
    if (entry) {
        out = localTime(entry->*field);
    } else if (isListed) {
        log.LogError(isCreated ? "Failed to get directory information (11)"
                               : "Failed to get directory information (13)");
        log.LogDataX("filename", name);
    }
    return entry;
}

namespace {

Ref<ClsDateTime> asDateTime(bool success, const QuarvelSysTime& time) {
    if (!success) return nullptr;
    const Ref<ClsDateTime> out = makeRef<ClsDateTime>();
    out->setFromSysTime(time);
    return out;
}

bool asText(bool success, const QuarvelSysTime& time, XString& out) {
    if (success) time.getRfc822StringX(out);
    return success;
}

}  // namespace

Ref<ClsDateTime> ClsFtp2::GetCreateDt(int index, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getEntryTime("GetCreateDt", index, &qvFileInfo::created, time, progress);
    return asDateTime(success, time);
}
Ref<ClsDateTime> ClsFtp2::GetCreateDtByName(const XString& name, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getTimeByName("GetCreateDtByName", name, &qvFileInfo::created, time, progress);
    return asDateTime(success, time);
}
bool ClsFtp2::GetCreateTimeStr(int index, XString& out, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getEntryTime("GetCreateTimeStr", index, &qvFileInfo::created, time, progress);
    return asText(success, time, out);
}
bool ClsFtp2::GetCreateTimeByNameStr(const XString& name, XString& out, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getTimeByName("GetCreateTimeByNameStr", name, &qvFileInfo::created, time, progress);
    return asText(success, time, out);
}
Ref<ClsDateTime> ClsFtp2::GetLastModDt(int index, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getEntryTime("GetLastModDt", index, &qvFileInfo::lastModified, time, progress);
    return asDateTime(success, time);
}
Ref<ClsDateTime> ClsFtp2::GetLastModDtByName(const XString& name, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getTimeByName("GetLastModDtByName", name, &qvFileInfo::lastModified, time, progress);
    return asDateTime(success, time);
}
bool ClsFtp2::GetLastModifiedTimeStr(int index, XString& out, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getEntryTime("GetLastModifiedTimeStr", index, &qvFileInfo::lastModified, time, progress);
    return asText(success, time, out);
}
bool ClsFtp2::GetLastModifiedTimeByNameStr(const XString& name, XString& out, ProgressEvent* progress) {
    QuarvelSysTime time;
    const bool success = getTimeByName("GetLastModifiedTimeByNameStr", name, &qvFileInfo::lastModified, time, progress);
    return asText(success, time, out);
}

// Sizes

int64_t ClsFtp2::getSize(Call& call, int index) {
    bool isListed;
    const qvFileInfo* const entry = findEntry(call, index, isListed);
    return entry ? int64_t(entry->size) : isListed ? 0 : -1;
}

int ClsFtp2::GetSize(int index, ProgressEvent* progress) {
    Call call(*this, "GetSize", progress);
    return sizeAsInt(getSize(call, index), call.log());
}

int64_t ClsFtp2::GetSize64(int index, ProgressEvent* progress) {
    Call call(*this, "GetSize64", progress);
    return getSize(call, index);
}

bool ClsFtp2::GetSizeStr(int index, XString& out, ProgressEvent* progress) {
    Call call(*this, "GetSizeStr", progress);
    const int64_t size = getSize(call, index);
    if (size < 0) return false;
    out.appendInt64(size);
    call.log().LogDataX("retval", out);
    return true;
}

// From the listing, if there is one, else from the server, which may know no other way than a listing.
int64_t ClsFtp2::getSize64ByName(Call& call, const XString& name) {
    LogContextExitor context(call.log(), "getSize64ByName");
    _qvFtp2& engine = call.engine;
    const auto listed = [&] {
        const qvFileInfo* const entry = engine.dirCache().at(engine.dirCache().findEntryIndex(name));
        return entry ? int64_t(entry->size) : -1;
    };
    const bool isFresh = engine.isDirCacheFresh();
    if (isFresh && !engine.wasUploaded(name))
        if (const int64_t size = listed(); size >= 0) return size;
    if (engine.server().size) {
        StringBuffer size;
        return engine.sizeCmd(name, true, size, call.io, call.log()) && size.isDecimalNumber(false) ? size.int64Value()
                                                                                                    : -1;
    }
    // Programs go through the listing by number while they upload.
    if (isFresh) return engine.findSize(name, call.io, call.log());
    StringBuffer text;
    if (engine.fetchDirListing("*", text, call.io, call.log())) return listed();
    call.log().LogError(noListing);
    return -1;
}

int64_t ClsFtp2::GetSizeByName64(const XString& name, ProgressEvent* progress) {
    Call call(*this, "GetSizeByName", progress);
    call.log().LogDataX("filePath", name);
    call.prepareData();
    const int64_t size = call.hasTurn() ? getSize64ByName(call, name) : -1;
    call.log().LogDataInt64("sizeInBytes", size);
    call.finish(size >= 0);
    return size;
}

int ClsFtp2::GetSizeByName(const XString& name, ProgressEvent* progress) {
    Call call(*this, "GetSizeByName", progress);
    call.log().LogDataX("fileName", name);
    call.prepareData();
    const int size = call.hasTurn() ? sizeAsInt(getSize64ByName(call, name), call.log()) : -1;
    call.log().LogDataLong("sizeInBytes", size);
    call.finish(size >= 0);
    return size;
}

bool ClsFtp2::GetSizeStrByName(const XString& name, XString& out, ProgressEvent* progress) {
    Call call(*this, "GetSizeStrByName", progress);
    call.log().LogDataX("fileName", name);
    call.prepareData();
    const int64_t size = call.hasTurn() ? getSize64ByName(call, name) : -1;
    return size >= 0 && out.appendInt64(size);
}

}  // namespace quarvel
