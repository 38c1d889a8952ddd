#pragma once

#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

// The flags of a message, such as \Seen or $Forwarded, as they were written. Letter case doesn't tell two apart.
class ImapFlags {
public:
    void addFlag(TextView name) {
        if (!hasFlag(name)) m_names.emplace_back(name);
    }
    void removeFlag(TextView name) {
        std::erase_if(m_names, [&](auto& own) { return own.equalsNoCase(name); });
    }
    bool hasFlag(TextView name) const {
        for (const StringBuffer& own : m_names)
            if (own.equalsNoCase(name)) return true;
        return false;
    }
    void clear() { m_names.clear(); }
    void setFromText(TextView text);  // with blanks between the names
    void toText(StringBuffer& out) const;

private:
    std::vector<StringBuffer> m_names;
};

}  // namespace quarvel
