#pragma once

#include <string>
#include <unordered_set>

#include "core/TextHash.h"
#include "core/XString.h"

namespace quarvel {

class DataBuffer;
class LogBase;
class MimeMessage2;

// Saves attachments and related items of a mail in one directory. They bring their names from outside: what could lead
// elsewhere, or be no name, goes, and the part is then called as its file is. Two parts that one object saves never
// get the same file.
class PartFiles {
public:
    // Empty: the current one
    PartFiles(TextView directory, bool overwriteExisting) : m_overwrite(overwriteExisting), m_directory(directory) {
        m_directory.trim2();
    }

    bool saveAttachment(MimeMessage2& part, LogBase& log);
    // One that never was in a mail here; the name has no encoded words
    bool saveFile(TextView name, const DataBuffer& content, LogBase& log);
    // Its name may lead to a subdirectory, if that is there.
    bool saveRelatedItem(MimeMessage2& part, int index, LogBase& log);

    // An item stays one, and doesn't become an attachment by its name.
    static void renameItem(MimeMessage2& part, TextView name, LogBase& log);

private:
    bool makeDirectory(LogBase& log) const;
    XString pathOf(const std::string& name) const;
    bool saveAs(const std::string& name, const DataBuffer& content, XString& newName, LogBase& log);
    bool takeNewName(XString& path, XString& name, LogBase& log) const;
    bool write(const XString& path, const DataBuffer& content, LogBase& log);

    const bool m_overwrite;
    XString m_directory;
    std::unordered_set<std::string, TextHash> m_saved;
};

// The file that an attachment is, as it was sent; appended. Some come uuencoded inside their part.
bool getAttachedFile(const MimeMessage2& part, DataBuffer& out, bool& wasUuencoded, LogBase& log);

}  // namespace quarvel
