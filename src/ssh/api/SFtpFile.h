#pragma once

#include "core/ClsBase.h"
#include "ssh/sftp/SftpListing.h"

namespace quarvel {

class ClsDateTime;

// One file of a listing, with what the server tells of it. What it did not tell is 0, false or empty; a time is then
// the current one.
class ClsSFtpFile final : public ClsBase {
public:
    ClsSFtpFile() = default;
    explicit ClsSFtpFile(const SftpEntry& entry) : m_entry(entry) {}

    void get_Filename(XString& out) const { out = m_entry.filename; }
    void get_FileType(XString& out) const;
    bool get_IsDirectory() const { return m_entry.attributes.isDirectory(); }
    bool get_IsRegular() const { return m_entry.attributes.fileType == SFtpFileAttr::regular; }
    bool get_IsSymLink() const { return m_entry.attributes.fileType == SFtpFileAttr::symbolicLink; }
    // From protocol version 5 on
    bool get_IsReadOnly() const { return hasBit(SFtpFileAttr::readOnly); }
    bool get_IsSystem() const { return hasBit(SFtpFileAttr::system); }
    bool get_IsHidden() const { return hasBit(SFtpFileAttr::hidden); }
    bool get_IsCaseInsensitive() const { return hasBit(SFtpFileAttr::caseInsensitive); }
    bool get_IsArchive() const { return hasBit(SFtpFileAttr::archive); }
    bool get_IsEncrypted() const { return hasBit(SFtpFileAttr::encrypted); }
    bool get_IsCompressed() const { return hasBit(SFtpFileAttr::compressed); }
    bool get_IsSparse() const { return hasBit(SFtpFileAttr::sparse); }
    bool get_IsAppendOnly() const { return hasBit(SFtpFileAttr::appendOnly); }
    bool get_IsImmutable() const { return hasBit(SFtpFileAttr::immutable); }
    bool get_IsSync() const { return hasBit(SFtpFileAttr::sync); }

    int get_Permissions() const { return int(m_entry.attributes.permissions); }
    // Version 3 has the numbers, later ones the names.
    int get_Uid() const { return int(m_entry.attributes.uid); }
    int get_Gid() const { return int(m_entry.attributes.gid); }
    void get_Owner(XString& out) const { out = m_entry.attributes.owner; }
    void get_Group(XString& out) const { out = m_entry.attributes.group; }

    int get_Size32() const;  // -1 when it is larger than that
    int64_t get_Size64() const { return int64_t(m_entry.attributes.size); }
    void get_SizeStr(XString& out) const;

    // In local time
    void get_CreateTimeStr(XString& out);
    void get_LastAccessTimeStr(XString& out);
    void get_LastModifiedTimeStr(XString& out);
    Ref<ClsDateTime> GetCreateDt();
    Ref<ClsDateTime> GetLastAccessDt();
    Ref<ClsDateTime> GetLastModifiedDt();

private:
    using GetTime = bool (SFtpFileAttr::*)(QuarvelSysTime&) const;
    bool hasBit(SFtpFileAttr::Bit bit) const { return m_entry.attributes.attribBits & bit; }
    QuarvelSysTime localTime(GetTime get, LogBase& log) const;
    void giveTime(const char* member, GetTime get, XString& out);
    Ref<ClsDateTime> giveTime(const char* member, GetTime get);

    const SftpEntry m_entry{};  // never changes
};

}  // namespace quarvel
