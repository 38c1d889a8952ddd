/*
 * Turns parts of a mail into files on disk. A name that came with the mail is first reduced to
 * what a file system takes, then joined to the directory, and then kept or exchanged for a unique
 * one, depending on what lies at that path and on the overwrite setting. Attachments and single
 * files share saveAs, while related items go a way of their own that keeps subdirectories. Both
 * ways lead to write, which puts the path into m_saved; saveAs looks there so that a later
 * attachment doesn't replace an earlier one.
 */
#include "mail/email/PartFiles.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "io/EnsureDir.h"
#include "io/FileSys.h"
#include "io/SysTime.h"
#include "mail/email/EmailParts.h"
#include "text/Uuencode.h"

namespace quarvel {

namespace {

// A letter and a colon are enough: "C:x" and "C:\x" both count, "1:x" and a lone "C" don't.
bool startsWithDrive(std::string_view name) { return name.size() > 1 && isLetter(uint8_t(name[0])) && name[1] == ':'; }

std::string_view withoutDrive(std::string_view name) { return name.substr(startsWithDrive(name) ? 2 : 0); }

// What file systems, here or elsewhere, don't take in a name
std::string withoutForbidden(std::string_view name) {
    std::string out;
    for (char c : name) {
        if (c == '|') c = '_';
        if (c == '\t') c = ' ';
        // The zero byte is tested by itself because strchr also finds the terminator of its list.
        // In all, "a|b<1>.txt" becomes "a_b1.txt".
        if (c != 0 && !strchr("<>*?\"", c)) out += c;
    }
    return out;
}

void replaceColons(std::string& name) {
    // A colon right after a leading letter stays, since withoutDrive later cuts off both together;
    // replaced, "C:x.txt" would carry the drive letter into the name as "C_x.txt". Without such a
    // start every colon goes, so "12:30.txt" becomes "12_30.txt".
    if (name.find(':') != 1 || !startsWithDrive(name)) std::replace(name.begin(), name.end(), ':', '_');
}

std::string generateName(LogBase& log) {
    XString name;
    // If no unique name can be made, the fixed one has to do; saveAs still looks whether it is
    // taken.
    return FileSys::getTempFilename("attachment.dat", nullptr, name, log) ? std::string(name.view()) : "attachment.dat";
}

std::string cleanName(std::string_view given, LogBase& log) {
    log.LogData("filenameUtf8", given);
    std::string name = withoutForbidden(given);
    // Keeps what follows the last slash of either kind, so "../x\a.txt" becomes "a.txt". Without a
    // slash, npos + 1 wraps to 0 and nothing is erased.
    name.erase(0, name.find_last_of("/\\") + 1);
    replaceColons(name);
    const std::string_view own = withoutDrive(name);
    // Judged without the drive, because pathOf cuts that off later: "C:" would then leave no name
    // and "C:.." the parent directory. The view points into name, so it must not be used once name
    // has changed.
    if (own.empty() || own == "." || own == "..") name = generateName(log);
    name = FileSys::shortenName(name);
    if (name != given) log.LogData("modifiedFilenameUtf8", name);
    return name;
}

std::string attachmentName(const MimeMessage2& part, LogBase& log) {
    StringBuffer given;
    getFilename(part, given, log);
    // cleanName would cut a URL down to the end of its path, so the name attribute is preferred,
    // and a generated name if there is none. The attribute isn't tested for being a URL itself;
    // cleanName cuts it like any other path.
    if (given.beginsWithNoCase("http://") || given.beginsWithNoCase("https://")) {
        log.LogInfo("Filename is a URL, trying name attribute of content-type instead..");
        if (!part.getName().isEmpty()) {
            log.LogInfo("Using name attribute of content-type.");
            given.setString(part.getName());
        } else {
            log.LogInfo("No name attribute exists, generating generic filename with some random letters.");
            given.setString(generateName(log));
        }
    }
    return cleanName(given.view(), log);
}

// A path that leads nowhere but down
std::string relativePath(std::string_view path) {
    std::string out;
    path = withoutDrive(path);
    // Runs once for each segment. After the last one, end is the size of the path and at goes one
    // beyond it, which ends the loop, for an empty path too.
    for (size_t at = 0; at <= path.size();) {
        const size_t end = std::min(path.find_first_of("/\\", at), path.size());
        std::string_view name = path.substr(at, end - at);
        at = end + 1;
        // Empty segments come from leading or doubled slashes, so an absolute path becomes
        // relative here. ".." is dropped and not resolved: "/a//../b.png" becomes "a/b.png".
        if (name.empty() || name == "." || name == "..") continue;
        if (!out.empty()) out += '/';
        out += FileSys::shortenName(name);
    }
    return out;
}

std::string relatedItemName(const MimeMessage2& part, int index, LogBase& log) {
    StringBuffer given, location;
    getFilename(part, given, log);
    part.header().getMimeFieldUtf8("Content-Location", location);
    // In order of preference. The last is made from the index, so there is a choice even for a
    // part that brings no name at all.
    const std::pair<const char*, std::string> choices[] = {
        {"filenameUtf8", std::string(given.view())},
        {"filename2_utf8", std::string(part.getName().view())},
        {"filename3_utf8", std::string(location.view())},
        {"filename4_utf8", "relatedItem" + std::to_string(index)},
    };
    for (auto& [tag, choice] : choices) {
        if (choice.empty()) continue;
        log.LogData(tag, choice);
        std::string name = withoutForbidden(choice);
        replaceColons(name);
        name = relativePath(name);
        // Something like ".." has nothing left after cleaning, and the next choice gets its turn.
        if (name.empty()) continue;
        if (name != choice) log.LogData("modifiedFilename", name);
        return name;
    }
    return {};
}

// Compares the sizes first, so that a file of another size is not loaded. isKnown is set by that
// call and may be read only after it. A file whose size can't be told, or that can't be read,
// counts as different.
bool isSameContent(const XString& path, const DataBuffer& content, LogBase& log) {
    bool isKnown;
    DataBuffer old;
    return FileSys::fileSizeUtf8_64(path, isKnown, log) == content.getSize() && isKnown && old.loadFileX(path, log) &&
           old.text() == content.text();
}

}  // namespace

// Decodes only a body that is declared as uuencode and also opens with "begin " and has something
// after it; other content comes from getFileContent as it is. False means that decoding failed,
// and wasUuencoded turns true only after it has succeeded.
bool getAttachedFile(const MimeMessage2& part, DataBuffer& out, bool& wasUuencoded, LogBase& log) {
    wasUuencoded = false;
    std::string_view body = part.getBodyDb().text();
    if (!part.getTransferEncoding().equalsNoCase("uuencode") || body.size() <= 6 || !body.starts_with("begin ")) {
        part.getFileContent(out);
        return true;
    }
    if (!Uu().uuDecode(body, true, out)) return fail(log, "UU decoding of email body failed.");
    log.LogInfo("Successfully UU decoded email body.");
    wasUuencoded = true;
    return true;
}

void PartFiles::renameItem(MimeMessage2& part, TextView name, LogBase& log) {
    // A part without a disposition gets "inline" along with the name. One that has a disposition
    // keeps it, and only the name changes.
    if (part.getDisposition().isEmpty())
        part.setDisposition("inline", name, log);
    else
        part.setFilename(name, log);
}

bool PartFiles::makeDirectory(LogBase& log) const {
    if (m_directory.isEmpty() || ensureDirUtf8(m_directory, log)) return true;
    log.LogError("Directory does not exist and cannot be created.");
    log.LogDataX("directory", m_directory);
    return false;
}

// The one place where a drive is cut off before writing: "C:x.txt" ends up as "x.txt" in
// m_directory. If that is the current directory, the relative name alone is the path.
XString PartFiles::pathOf(const std::string& name) const {
    std::string_view relative = withoutDrive(name);
    const bool isHere = m_directory.isEmpty() || m_directory.equalsUtf8(".") || m_directory.equalsUtf8("./");
    XString path(relative);
    if (!isHere) FileSys::combinePaths(m_directory, relative, path);
    return path;
}

bool PartFiles::takeNewName(XString& path, XString& name, LogBase& log) const {
    // The directory is taken from the path and not from m_directory, so an item in a subdirectory
    // stays there. On success path is the new full path and name its last segment; on failure path
    // is unchanged.
    XString directory(path), renamed;
    FileSys::toDirectoryPart(directory);
    FileSys::getFilenamePart(path, name);
    if (!FileSys::getTempFilename(name, directory, renamed, log)) return false;
    path.takeX(renamed);
    FileSys::getFilenamePart(path, name);
    log.LogDataX("uniqueFilenameUtf8", path);
    return true;
}

// What has the name and is no file is no place to write to: a link leads elsewhere.
bool PartFiles::write(const XString& path, const DataBuffer& content, LogBase& log) {
    LogNull quiet;
    const int type = FileSys::getFileType(path, quiet);
    if (type == FileSys::symbolicLink || type == FileSys::otherType) FileSys::deleteFileUtf8(path, log);
    if (!FileSys::writeFileDb(path, content, log)) return false;
    // Only after a successful write, so a failed one lays no claim to the path.
    m_saved.emplace(path.view());
    log.LogDataX("savedUtf8", path);
    return true;
}

bool PartFiles::saveAttachment(MimeMessage2& part, LogBase& log) {
    log.LogDataX("dir", m_directory);
    DataBuffer content;
    bool wasUuencoded;
    if (!makeDirectory(log) || !getAttachedFile(part, content, wasUuencoded, log)) return false;
    if (wasUuencoded) log.LogInfo("Was UU encoded...");

    // The content is fetched before any name is touched, so a part that can't be decoded keeps the
    // name it had.
    const std::string name = attachmentName(part, log);
    StringBuffer given;
    getFilename(part, given, log);
    if (name != given.view()) part.setFilename(name, log);
    XString newName;
    const bool success = saveAs(name, content, newName, log);
    // newName is filled only if saveAs had to turn to another file; the part then follows.
    if (!newName.isEmpty()) part.setFilename(newName, log);
    return success;
}

// The new name is for a file that would replace one which is to stay.
bool PartFiles::saveAs(const std::string& name, const DataBuffer& content, XString& newName, LogBase& log) {
    log.LogDataBool("OverwriteExisting", m_overwrite);
    XString path = pathOf(name);
    log.LogDataX("combinedFilenameUtf8", path);

    LogNull quiet;
    const int type = FileSys::getFileType(path, quiet);
    // The file already holds these bytes, so just its times are renewed and the name stays. Saving
    // a mail again therefore doesn't pile up copies.
    if (type == FileSys::file && !m_overwrite && isSameContent(path, content, quiet)) {
        log.LogInfo("File contents are same as file on disk.");
        FileTime64 now;
        now.setFromCurrentTime();
        FileSys::setAllFileTimes(path, now, log);
        return true;
    }
    // Without overwriting, whatever has the path forces a new name, a directory too. With it, only
    // a path that this object has written does: of two attachments called "a.txt", the first
    // replaces an old file and the second gets a new name.
    if (type != FileSys::missing && (!m_overwrite || m_saved.contains(std::string(path.view()))) &&
        !takeNewName(path, newName, log))
        return fail(log, "Failed to get temporary filename for saving attached file.");
    return write(path, content, log) || fail(log, "Failed to write file");
}

bool PartFiles::saveFile(TextView name, const DataBuffer& content, LogBase& log) {
    XString newName;
    // There is no part to rename here, so a new name shows only in the log.
    return makeDirectory(log) && saveAs(cleanName(name, log), content, newName, log);
}

bool PartFiles::saveRelatedItem(MimeMessage2& part, int index, LogBase& log) {
    if (!makeDirectory(log)) return false;
    DataBuffer content;
    part.getFileContent(content);
    const std::string name = relatedItemName(part, index, log);
    StringBuffer given;
    getFilename(part, given, log);
    // The part takes the whole relative path, such as "img/a.png", even if that came from its
    // Content-Location.
    if (name != given.view()) renameItem(part, name, log);
    log.LogDataBool("OverwriteExisting", m_overwrite);
    XString path = pathOf(name);
    log.LogDataX("combinedFilenameUtf8", path);
    LogNull quiet;
    // Unlike saveAs, this doesn't compare contents: without overwriting, a file with the same
    // bytes also makes the item take a new name.
    if (!m_overwrite && FileSys::getFileType(path, quiet) != FileSys::missing) {
        XString newName;
        if (!takeNewName(path, newName, log)) return fail(log, "Failed to get temp filename for saving related item.");
        renameItem(part, newName, log);
    }
    return write(path, content, log);
}

}  // namespace quarvel
