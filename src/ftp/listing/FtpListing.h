#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "core/TextHash.h"
#include "io/FileInfo.h"

namespace quarvel {

// The forms in which servers list a directory, as far as somebody asks for one. Common are those that name files as
// they are: of Unix and Windows, and the lists of names.
enum class FtpListingFormat { other, common, openVms };

// As people write them: macOS parts accents from their letters.
StringBuffer withJoinedAccents(TextView name);

// The entries of one remote directory, in the order in which the server listed them. Who walks through them keeps a
// copy: other listings come meanwhile.
//
// Of an entry, path is the bare name and listingFormat says what wrote its permissions. One that is neither a directory
// nor isRegularFile may be either: only the server can tell.
class FtpListing {
public:
    size_t size() const { return m_entries.size(); }
    const std::vector<qvFileInfo>& entries() const { return m_entries; }
    // Null when there is none.
    const qvFileInfo* at(int index) const {
        return index >= 0 && size_t(index) < size() ? &m_entries[size_t(index)] : nullptr;
    }
    qvFileInfo* at(int index) { return const_cast<qvFileInfo*>(std::as_const(*this).at(index)); }

    // -1 when absent. A name is also found in small letters, unless another has it exactly.
    int findEntryIndex(TextView name) const;
    // The first that is no directory.
    int findFileEntry(TextView name, bool caseSensitive) const;

    qvFileInfo& addEntry(qvFileInfo entry);
    void clear();

private:
    std::vector<qvFileInfo> m_entries;
    std::unordered_map<std::string, int, TextHash> m_index;
};

}  // namespace quarvel
