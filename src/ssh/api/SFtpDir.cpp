#include "ssh/api/SFtpDir.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/MethodFrame.h"
#include "io/SysTime.h"
#include "ssh/api/SFtpFile.h"

namespace quarvel {

namespace {

struct AnyCase {
    std::string_view text;
    bool operator<(const AnyCase& other) const { return compareIgnoringCase(text, other.text) < 0; }
};

}  // namespace

int ClsSFtpDir::get_NumFilesAndDirs() const {
    CritSecExitor lock(*this);
    return int(m_entries.size());
}

bool ClsSFtpDir::GetFilename(int index, XString& out) {
    CritSecExitor lock(*this);
    if (index < 0 || size_t(index) >= m_entries.size()) return false;
    out = m_entries[size_t(index)].filename;
    return true;
}

Ref<ClsSFtpFile> ClsSFtpDir::GetFileObject(int index) {
    MethodFrame frame(*this, "GetFileObject");
    if (index < 0 || size_t(index) >= m_entries.size()) return nullptr;
    return makeRef<ClsSFtpFile>(m_entries[size_t(index)]);
}

void ClsSFtpDir::Sort(const XString& field, bool ascending) {
    MethodFrame frame(*this, "Sort");
    const auto sortBy = [&](auto key) {
        std::ranges::stable_sort(m_entries, [&](const SftpEntry& a, const SftpEntry& b) {
            return ascending ? key(a) < key(b) : key(b) < key(a);
        });
    };
    // One without that time counts as of now.
    QuarvelSysTime now;
    now.getCurrentGmt();
    const auto sortByTime = [&](std::optional<SFtpFileAttr::Time> SFtpFileAttr::*time) {
        sortBy([time, now = now.getUnixTime64()](const SftpEntry& entry) {
            const auto& known = entry.attributes.*time;
            return known ? known->seconds : now;
        });
    };
    const auto names = [&](const char* word) { return field.containsSubstringNoCaseUtf8(word); };
    if (names("lastMod"))
        sortByTime(&SFtpFileAttr::lastModifiedTime);
    else if (names("nocase"))
        sortBy([](const SftpEntry& entry) { return AnyCase{entry.filename.view()}; });
    else if (names("size"))
        sortBy([](const SftpEntry& entry) { return int64_t(entry.attributes.size); });
    else if (names("lastAcc"))
        sortByTime(&SFtpFileAttr::lastAccessTime);
    else if (names("create"))
        sortByTime(&SFtpFileAttr::createTime);
    else
        sortBy([](const SftpEntry& entry) { return entry.filename.view(); });
}

}  // namespace quarvel
