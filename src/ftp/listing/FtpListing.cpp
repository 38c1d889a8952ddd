#include "ftp/listing/FtpListing.h"

#include "core/Ascii.h"

namespace quarvel {

StringBuffer withJoinedAccents(TextView name) {
    DataBuffer bytes;
    bytes.appendStr(name);
    bytes.composeDiacritics();
    return StringBuffer(bytes.text());
}

int FtpListing::findEntryIndex(TextView name) const {
    auto found = m_index.find(std::string(name));
    if (found == m_index.end()) found = m_index.find(inSmallLetters(name.view()));
    return found == m_index.end() ? -1 : found->second;
}

int FtpListing::findFileEntry(TextView name, bool caseSensitive) const {
    for (size_t i = 0; i < size(); ++i) {
        const qvFileInfo& entry = m_entries[i];
        if (!entry.isDirectory && (caseSensitive ? entry.path.equals(name) : entry.path.equalsNoCase(name)))
            return int(i);
    }
    return -1;
}

qvFileInfo& FtpListing::addEntry(qvFileInfo entry) {
    const int index = int(size());
    const std::string name(entry.path.view()), lower = inSmallLetters(name);
    m_index[name] = index;
    if (lower != name) m_index.emplace(lower, index);
    return m_entries.emplace_back(std::move(entry));
}

void FtpListing::clear() {
    m_entries.clear();
    m_index.clear();
}

}  // namespace quarvel
