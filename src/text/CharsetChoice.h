#pragma once

#include "core/StringBuffer.h"
#include "text/CharsetNames.h"

namespace quarvel {

// A charset as a name chose it: its code page, the name that is written for it, and whether a byte-order mark is
// wanted ("bom-utf-8") or not ("no-bom-utf-8").
class _qvCharset {
public:
    enum BomChoice { open = 0, withBom = 1, withoutBom = 2 };

    // False for an unknown name, which leaves no charset. No name at all means "ansi".
    bool setByName(TextView name);
    void setByCodePage(int codePage);
    int getCodePage() const { return m_codePage; }  // 0: none
    const char* getName() const { return m_name.getString(); }
    int getBomChoice() const { return m_bomChoice; }
    void clear();
    void copyFrom(const _qvCharset& other) { *this = other; }
    bool nameEquals(TextView name) const { return m_name.equals(name); }

private:
    StringBuffer m_name;
    int m_codePage = 0;
    int m_bomChoice = open;
};

}  // namespace quarvel
