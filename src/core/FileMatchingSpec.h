#pragma once

#include "core/PtrArray.h"
#include "core/XString.h"

namespace quarvel {

// Which files and directories an operation on a whole tree takes. Each text holds patterns between ";"; "*"
// stands for any run of characters, letter case does not matter. Set the texts, then parse them.
class FileMatchingSpec {
public:
    XString mustMatch;     // when there are any, a file matches one
    XString mustNotMatch;  // a file matches none
    XString mustMatchDir;
    XString mustNotMatchDir;
    bool createAllLocalDirs = true;  // for those who synchronise trees; nothing here asks for it
    bool skipEmptyFiles = false;     // likewise

    void parsePatterns();
    void copyPatternsFrom(const FileMatchingSpec& other);
    bool skipFile(TextView name) const { return skip(name, m_files, m_notFiles); }
    bool skipDirectory(TextView name) const { return skip(name, m_directories, m_notDirectories); }

private:
    static bool skip(TextView name, const ExtPtrArraySb& wanted, const ExtPtrArraySb& unwanted);

    ExtPtrArraySb m_files, m_notFiles, m_directories, m_notDirectories;
};

}  // namespace quarvel
