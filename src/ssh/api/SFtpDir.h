#pragma once

#include "core/ClsBase.h"
#include "ssh/sftp/SftpListing.h"

namespace quarvel {

class ClsSFtpFile;

// The listing of a remote directory.
class ClsSFtpDir final : public ClsBase {
public:
    ClsSFtpDir() = default;
    ClsSFtpDir(std::vector<SftpEntry> entries, const XString& path)
        : m_entries(std::move(entries)), m_originalPath(path) {}

    int get_NumFilesAndDirs() const;
    void get_OriginalPath(XString& out) const { out = m_originalPath; }

    bool GetFilename(int index, XString& out);
    Ref<ClsSFtpFile> GetFileObject(int index);
    // By what the field's name contains: "lastMod", "nocase" (names), "size", "lastAcc", "create"; else by names.
    void Sort(const XString& field, bool ascending);

private:
    std::vector<SftpEntry> m_entries;
    const XString m_originalPath{};
};

}  // namespace quarvel
