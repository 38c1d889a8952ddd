#pragma once

#include "core/TextTable.h"
#include "core/TextView.h"

namespace quarvel {

// Remembers which texts came by.
class StringSeen {
public:
    // False when the text is known already.
    bool addString(TextView text) { return m_texts.insert(text).second; }
    bool alreadySeen(TextView text) const { return m_texts.find(text) != TextTable::none; }
    void removeString(TextView text) { m_texts.remove(text); }
    void clear() { m_texts.clear(); }

private:
    TextTable m_texts;
};

}  // namespace quarvel
