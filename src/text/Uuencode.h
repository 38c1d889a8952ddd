#pragma once

#include <string>
#include <vector>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

// Uuencoded files: a "begin" line with mode and name, lines of 45 bytes, an "end" line.
class Uu {
public:
    static void uuEncode(const DataBuffer& data, TextView mode, TextView fileName, StringBuffer& out);

    // With needsBegin false, text that doesn't start with a "begin" line is read as data lines at once.
    bool uuDecode(TextView text, bool needsBegin, DataBuffer& out);
    bool uuDecodeSb(const StringBuffer& text, DataBuffer& out) { return uuDecode(text, true, out); }
    const StringBuffer& fileName() const { return m_fileName; }

    // One file in a larger text, from its "begin" line on.
    static bool uuDecodeBlock(TextView text, DataBuffer& out, StringBuffer& mode, StringBuffer& fileName);
    struct File {
        std::string name;
        DataBuffer data;
    };
    // All files in a text. Each begins a line and ends with the line "end"; the text around them goes to the rest.
    static int uuDecodeAll(TextView text, std::vector<File>& files, StringBuffer& rest);

private:
    StringBuffer m_fileName;
};

}  // namespace quarvel
