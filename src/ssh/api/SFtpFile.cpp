#include "ssh/api/SFtpFile.h"

#include "api/DateTime.h"
#include "core/MethodFrame.h"

namespace quarvel {

void ClsSFtpFile::get_FileType(XString& out) const {
    static constexpr const char* names[] = {"directory", "symLink",    "special",     "unknown",
                                            "socket",    "charDevice", "blockDevice", "fifo"};
    const int index = m_entry.attributes.fileType - SFtpFileAttr::directory;
    out.setFromUtf8(index >= 0 && size_t(index) < std::size(names) ? names[index] : "regular");
}

int ClsSFtpFile::get_Size32() const {
    const uint64_t size = m_entry.attributes.size;
    return size > UINT32_MAX ? -1 : int(uint32_t(size));
}

void ClsSFtpFile::get_SizeStr(XString& out) const {
    out.clear();
    out.appendInt64(get_Size64());
}

QuarvelSysTime ClsSFtpFile::localTime(GetTime get, LogBase& log) const {
    QuarvelSysTime time;
    if (!(m_entry.attributes.*get)(time) && log.isVerbose()) log.LogInfo("No date/time found, using current date/time");
    time.toLocalTime();
    return time;
}

void ClsSFtpFile::giveTime(const char* member, GetTime get, XString& out) {
    MethodFrame frame(*this, member);
    localTime(get, frame.log()).getRfc822StringX(out);
}

Ref<ClsDateTime> ClsSFtpFile::giveTime(const char* member, GetTime get) {
    MethodFrame frame(*this, member);
    const auto time = makeRef<ClsDateTime>();
    time->setFromSysTime(localTime(get, frame.log()));
    return time;
}

void ClsSFtpFile::get_CreateTimeStr(XString& out) { giveTime("CreateTimeStr", &SFtpFileAttr::getCreateTime, out); }

void ClsSFtpFile::get_LastAccessTimeStr(XString& out) {
    giveTime("LastAccessTimeStr", &SFtpFileAttr::getLastAccessTime, out);
}

void ClsSFtpFile::get_LastModifiedTimeStr(XString& out) {
    giveTime("LastModifiedTimeStr", &SFtpFileAttr::getLastModifiedTime, out);
}

Ref<ClsDateTime> ClsSFtpFile::GetCreateDt() { return giveTime("GetCreateDt", &SFtpFileAttr::getCreateTime); }

Ref<ClsDateTime> ClsSFtpFile::GetLastAccessDt() {
    return giveTime("GetLastAccessDt", &SFtpFileAttr::getLastAccessTime);
}

Ref<ClsDateTime> ClsSFtpFile::GetLastModifiedDt() {
    return giveTime("GetLastModifiedDt", &SFtpFileAttr::getLastModifiedTime);
}

}  // namespace quarvel
