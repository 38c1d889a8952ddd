#pragma once

#include <string>
#include <unordered_set>

#include "core/StringBuffer.h"
#include "core/TextHash.h"

namespace quarvel {

// Remembers which texts came by.
class StringSeen {
public:
    // False when the text is known already.
    bool addString(TextView text) { return m_texts.emplace(text.view()).second; }
    bool alreadySeen(TextView text) const { return m_texts.contains(text.view()); }
    void removeString(TextView text) {
        if (auto at = m_texts.find(text.view()); at != m_texts.end()) m_texts.erase(at);
    }
    void clear() { m_texts.clear(); }

private:
    std::unordered_set<std::string, TextHash, std::equal_to<>> m_texts;
};

}  // namespace quarvel
