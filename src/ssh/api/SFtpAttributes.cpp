#include <charconv>

#include "api/DateTime.h"
#include "ssh/api/SFtpCall.h"

// What remote files are: size, times, owner, permissions.

namespace quarvel {

namespace {

using Attr = SFtpFileAttr;

int64_t secondsOf(const std::optional<Attr::Time>& time) { return time ? time->seconds : 0; }

}  // namespace

// Reading

std::optional<SFtpFileAttr> ClsSFtp::fetch(Call& call, const XString& file, bool followLinks, bool isHandle) {
    call.log().LogDataX(isHandle ? "handle" : "filename", file);
    call.log().LogDataBool("followLinks", followLinks);
    return call.session().fetchAttributes({file, isHandle}, followLinks, call.io, call.log());
}

bool ClsSFtp::getTime(const char* method, const XString& file, bool followLinks, bool isHandle, AttrTime time,
                      QuarvelSysTime& out, ProgressEvent* progress) {
    Call call(*this, method, progress);
    if (!call.begin()) return false;
    const std::optional<Attr> attributes = fetch(call, file, followLinks, isHandle);
    if (!attributes) return call.finish(false);
    out.setFromUnixTime64(false, secondsOf(*attributes.*time));
    if (!m_utcMode) out.toLocalTime();
    call.log().LogDataSysTime("dateTime", out);
    return call.finish(true);
}

Ref<ClsDateTime> ClsSFtp::getDt(const char* method, const XString& file, bool followLinks, bool isHandle, AttrTime time,
                                ProgressEvent* progress) {
    QuarvelSysTime found;
    if (!getTime(method, file, followLinks, isHandle, time, found, progress)) return nullptr;
    const auto result = makeRef<ClsDateTime>();
    result->setFromSysTime(found);
    return result;
}

bool ClsSFtp::getTimeStr(const char* method, const XString& file, bool followLinks, bool isHandle, AttrTime time,
                         XString& out, ProgressEvent* progress) {
    out.clear();
    QuarvelSysTime found;
    if (!getTime(method, file, followLinks, isHandle, time, found, progress)) return false;
    found.getRfc822StringX(out);
    return true;
}

Ref<ClsDateTime> ClsSFtp::GetFileCreateDt(const XString& file, bool followLinks, bool isHandle,
                                          ProgressEvent* progress) {
    return getDt("GetFileCreateDt", file, followLinks, isHandle, &Attr::createTime, progress);
}

Ref<ClsDateTime> ClsSFtp::GetFileLastAccessDt(const XString& file, bool followLinks, bool isHandle,
                                              ProgressEvent* progress) {
    return getDt("GetFileLastAccessDt", file, followLinks, isHandle, &Attr::lastAccessTime, progress);
}

Ref<ClsDateTime> ClsSFtp::GetFileLastModifiedDt(const XString& file, bool followLinks, bool isHandle,
                                                ProgressEvent* progress) {
    return getDt("GetFileLastModifiedDt", file, followLinks, isHandle, &Attr::lastModifiedTime, progress);
}

bool ClsSFtp::GetFileCreateTimeStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                                   ProgressEvent* progress) {
    return getTimeStr("GetFileCreateTimeStr", file, followLinks, isHandle, &Attr::createTime, out, progress);
}

bool ClsSFtp::GetFileLastAccessStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                                   ProgressEvent* progress) {
    return getTimeStr("GetFileLastAccessStr", file, followLinks, isHandle, &Attr::lastAccessTime, out, progress);
}

bool ClsSFtp::GetFileLastModifiedStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                                     ProgressEvent* progress) {
    return getTimeStr("GetFileLastModifiedStr", file, followLinks, isHandle, &Attr::lastModifiedTime, out, progress);
}

// Version 3 knows owners by their numbers.
bool ClsSFtp::getOwnerOrGroup(const char* method, const XString& file, bool followLinks, bool isHandle,
                              uint32_t SFtpFileAttr::*number, XString SFtpFileAttr::*name, XString& out,
                              ProgressEvent* progress) {
    Call call(*this, method, progress);
    out.clear();
    if (!call.begin()) return false;
    const std::optional<Attr> attributes = fetch(call, file, followLinks, isHandle);
    if (!attributes) return call.finish(false);
    if (call.session().version() > 3)
        out = *attributes.*name;
    else
        out.appendUint32(*attributes.*number);
    return call.finish(true);
}

bool ClsSFtp::GetFileOwner(const XString& file, bool followLinks, bool isHandle, XString& out,
                           ProgressEvent* progress) {
    return getOwnerOrGroup("GetFileOwner", file, followLinks, isHandle, &Attr::uid, &Attr::owner, out, progress);
}

bool ClsSFtp::GetFileGroup(const XString& file, bool followLinks, bool isHandle, XString& out,
                           ProgressEvent* progress) {
    return getOwnerOrGroup("GetFileGroup", file, followLinks, isHandle, &Attr::gid, &Attr::group, out, progress);
}

int ClsSFtp::GetFilePermissions(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress) {
    Call call(*this, "GetFilePermissions", progress);
    if (!call.begin()) return -1;
    const std::optional<Attr> attributes = fetch(call, file, followLinks, isHandle);
    return call.finish(attributes.has_value()) ? int(attributes->permissions) : -1;
}

int64_t ClsSFtp::getSize(const char* method, const XString& file, bool followLinks, bool isHandle,
                         ProgressEvent* progress) {
    Call call(*this, method, progress);
    if (!call.begin()) return -1;
    const int64_t size = call.session().getFileSize({file, isHandle}, followLinks, call.io, call.log());
    if (size >= 0) call.log().LogDataInt64("fileSize", size);
    call.finish(size >= 0);
    return size;
}

int64_t ClsSFtp::GetFileSize64(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress) {
    return getSize("GetFileSize64", file, followLinks, isHandle, progress);
}

int ClsSFtp::GetFileSize32(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress) {
    const int64_t size = getSize("GetFileSize32", file, followLinks, isHandle, progress);
    return size > INT32_MAX ? -1 : int(size);
}

bool ClsSFtp::GetFileSizeStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                             ProgressEvent* progress) {
    const int64_t size = getSize("GetFileSizeStr", file, followLinks, isHandle, progress);
    out.clear();
    out.appendInt64(size);
    return size >= 0;
}

int ClsSFtp::FileExists(const XString& remotePath, bool followLinks, ProgressEvent* progress) {
    Call call(*this, "FileExists", progress);
    put_LastMethodSuccess(false);
    if (!call.begin()) return -1;
    const std::optional<Attr> attributes = fetch(call, remotePath, followLinks, false);
    put_LastMethodSuccess(call.finish(attributes.has_value()));
    if (attributes) return attributes->fileType ? int(attributes->fileType) : int(Attr::unknown);
    return get_LastStatusCode() == SftpStatus::ok ? -1 : 0;  // no answer, or one that says no
}

void ClsSFtp::ClearCache() {
    MethodFrame frame(*this, "ClearCache", MethodFrame::waiting);
    if (const Ref<SftpSession> session = this->session()) session->clearCache();
}

// Changing

template <class Fill>
bool ClsSFtp::setAttributes(const char* method, const char* request, const XString& file, bool isHandle,
                            ProgressEvent* progress, Fill fill) {
    Call call(*this, method, progress);
    if (!call.begin()) return false;
    call.log().LogDataX(isHandle ? "handle" : "filename", file);
    Attr attributes;
    attributes.fileType = Attr::unknown;
    return call.finish(fill(attributes, call.session().version(), call.log()) &&
                       call.session().setAttributes({file, isHandle}, attributes, request, call.io, call.log()));
}

bool ClsSFtp::setCreateTime(const char* method, const XString& file, bool isHandle, const QuarvelSysTime& time,
                            ProgressEvent* progress) {
    return setAttributes(method, "SetCreateTime", file, isHandle, progress,
                         [&](Attr& attributes, int version, LogBase& log) {
                             if (version < 4)
                                 return fail(log, "SFTP version 3 has no creation time that could be set.");
                             attributes.validFlags = Attr::hasCreateTime;
                             attributes.createTime = Attr::Time{time.getUnixTime64()};
                             return true;
                         });
}

// Version 3 has both times or none.
bool ClsSFtp::setLastAccessTime(const char* method, const XString& file, bool isHandle, const QuarvelSysTime& time,
                                ProgressEvent* progress) {
    return setAttributes(method, "SetLastAccessTime", file, isHandle, progress, [&](Attr& attributes, int, LogBase&) {
        attributes.validFlags = Attr::hasAccessTime;
        attributes.lastAccessTime = attributes.lastModifiedTime = Attr::Time{time.getUnixTime64()};
        return true;
    });
}

bool ClsSFtp::setLastModifiedTime(const char* method, const XString& file, bool isHandle, const QuarvelSysTime& time,
                                  ProgressEvent* progress) {
    Call call(*this, method, progress);
    if (!call.begin()) return false;
    call.log().LogDataX(isHandle ? "handle" : "filename", file);
    return call.finish(call.session().setLastModifiedTime({file, isHandle}, time, call.io, call.log()));
}

bool ClsSFtp::setTimeStr(const char* method, SetTime set, const XString& file, bool isHandle, const XString& text,
                         ProgressEvent* progress) {
    QuarvelSysTime time;
    {
        MethodFrame frame(*this, method, MethodFrame::waiting);
        if (!time.setFromRfc822String(text, frame.log())) {
            frame.log().LogDataX("dateTimeStr", text);
            return frame.finish(false);
        }
    }
    return (this->*set)(method, file, isHandle, time, progress);
}

bool ClsSFtp::SetCreateDt(const XString& file, bool isHandle, ClsDateTime& time, ProgressEvent* progress) {
    return setCreateTime("SetCreateDt", file, isHandle, time.getSysTime(), progress);
}

bool ClsSFtp::SetLastAccessDt(const XString& file, bool isHandle, ClsDateTime& time, ProgressEvent* progress) {
    return setLastAccessTime("SetLastAccessDt", file, isHandle, time.getSysTime(), progress);
}

bool ClsSFtp::SetLastModifiedDt(const XString& file, bool isHandle, ClsDateTime& time, ProgressEvent* progress) {
    return setLastModifiedTime("SetLastModifiedDt", file, isHandle, time.getSysTime(), progress);
}

bool ClsSFtp::SetCreateTimeStr(const XString& file, bool isHandle, const XString& time, ProgressEvent* progress) {
    return setTimeStr("SetCreateTimeStr", &ClsSFtp::setCreateTime, file, isHandle, time, progress);
}

bool ClsSFtp::SetLastAccessTimeStr(const XString& file, bool isHandle, const XString& time, ProgressEvent* progress) {
    return setTimeStr("SetLastAccessTimeStr", &ClsSFtp::setLastAccessTime, file, isHandle, time, progress);
}

bool ClsSFtp::SetLastModifiedTimeStr(const XString& file, bool isHandle, const XString& time, ProgressEvent* progress) {
    return setTimeStr("SetLastModifiedTimeStr", &ClsSFtp::setLastModifiedTime, file, isHandle, time, progress);
}

bool ClsSFtp::SetOwnerAndGroup(const XString& file, bool isHandle, const XString& owner, const XString& group,
                               ProgressEvent* progress) {
    return setAttributes("SetOwnerAndGroup", "SetOwnerAndGroup", file, isHandle, progress,
                         [&](Attr& attributes, int version, LogBase& log) {
                             log.LogDataX("owner", owner);
                             log.LogDataX("group", group);
                             if (version > 3) {
                                 attributes.validFlags = Attr::hasOwnerGroup;
                                 attributes.owner = owner;
                                 attributes.group = group;
                                 return true;
                             }
                             attributes.validFlags = Attr::hasUidGid;
                             const auto parse = [](const XString& text, uint32_t& out) {
                                 const std::string_view digits = text.view();
                                 const auto [end, error] =
                                     std::from_chars(digits.data(), digits.data() + digits.size(), out);
                                 return error == std::errc() && end == digits.data() + digits.size();
                             };
                             return (parse(owner, attributes.uid) && parse(group, attributes.gid)) ||
                                    fail(log, "SFTP version 3 knows owners and groups by their numbers only.");
                         });
}

bool ClsSFtp::SetPermissions(const XString& file, bool isHandle, int permissions, ProgressEvent* progress) {
    return setAttributes("SetPermissions", "SetPermissions", file, isHandle, progress,
                         [&](Attr& attributes, int, LogBase& log) {
                             logOctalPermissions(uint32_t(permissions), log);
                             attributes.validFlags = Attr::hasPermissions;
                             attributes.permissions = uint32_t(permissions);
                             return true;
                         });
}

bool ClsSFtp::CopyFileAttr(const XString& localFilename, const XString& remoteFile, bool isHandle,
                           ProgressEvent* progress) {
    Call call(*this, "CopyFileAttr", progress);
    if (!call.begin()) return false;
    call.log().LogDataX("localFilename", localFilename);
    call.log().LogDataX("remoteFilename", remoteFile);
    Attr attributes;
    return call.finish(
        call.session().getLocalAttributes(localFilename, attributes, call.log()) &&
        call.session().setAttributes({remoteFile, isHandle}, attributes, "copyFileAttr", call.io, call.log()));
}

}  // namespace quarvel
