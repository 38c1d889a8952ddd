// The members of FileSys that work on the text of a path, and those that make up names.

#include <algorithm>

#include "core/Ascii.h"
#include "io/FileSys.h"
#include "platform/SystemRandom.h"

namespace quarvel {

namespace {

std::string withSlashes(TextView path) {
    std::string text(path.view());
    std::replace(text.begin(), text.end(), '\\', '/');
    return text;
}

// A directory whose own name has a '\' keeps it.
std::string directoryText(TextView path) {
    return path.view().find('\\') == std::string_view::npos || path.view().find('\0') != std::string_view::npos
               ? std::string(path.view())
               : platform::Path(path.view()).text();
}

std::string_view nameOf(std::string_view path) {
    size_t cut = path.find_last_of("/\\");
    return cut == path.npos ? path : path.substr(cut + 1);
}

// The size of what a path begins with that is no name: "/", or the drive of a path that comes from Windows.
size_t rootSize(std::string_view path) {
    size_t size = path.size() > 2 && isLetter(path[0]) && path[1] == ':' && path[2] == '/' ? 2 : 0;
    while (size < path.size() && path[size] == '/') ++size;
    return size;
}

std::string join(std::string base, std::string_view relative) {
    if (!base.empty() && base.back() != '/') base += '/';
    return base.append(relative);
}

std::string parentOf(std::string path) {
    if (path.size() > 1 && path.back() == '/') path.pop_back();
    size_t cut = path.rfind('/');
    if (cut != path.npos) path.resize(cut + 1);
    return path;
}

std::string canonical(std::string_view path) {
    size_t root = rootSize(path);
    std::string out(path.substr(0, std::min(root, path.find('/') + 1)));
    size_t kept = out.size();
    for (size_t at = root; at < path.size();) {
        size_t end = std::min(path.find('/', at), path.size());
        std::string_view name = path.substr(at, end - at);
        bool slash = end < path.size();
        at = end + 1;
        if (name == "..") {
            // A relative path that climbs above its start goes on doing so.
            size_t last = out.size() > kept ? out.rfind('/', out.size() - 2) : out.npos;
            size_t cut = last == out.npos || last + 1 < kept ? kept : last + 1;
            if (out.size() > kept && std::string_view(out).substr(cut) != "../")
                out.resize(cut);
            else if (root == 0)
                out += "../";
        } else if (!name.empty() && name != ".") {
            out.append(name);
            if (slash) out += '/';
        }
    }
    return out;
}

}  // namespace

void FileSys::combineDirAndFilename(TextView directory, TextView path, XString& out) {
    out.setFromUtf8(join(directoryText(directory), nameOf(path)));
}

void FileSys::combinePaths(TextView base, TextView relative, XString& out) {
    std::string from = directoryText(base), to = withSlashes(relative);
    if (from.empty()) {
        out.setFromUtf8(to == "." || to == ".." ? "" : to);
    } else if (to == ".") {
        out.setFromUtf8(from);
    } else if (to == "..") {
        out.setFromUtf8(parentOf(from));
    } else {
        out.setFromUtf8(join(from, std::string_view(to).substr(rootSize(to))));
    }
}

bool FileSys::combineInside(TextView directory, TextView name, XString& out) {
    std::string inner = withSlashes(name);
    if (inner.empty() || inner.find('\0') != inner.npos || rootSize(inner) > 0 ||
        ('/' + inner + '/').find("/../") != inner.npos)
        return false;
    return out.setFromUtf8(join(directoryText(directory), inner));
}

void FileSys::resolvePath(TextView base, TextView path, XString& out) {
    if (isAbsolutePath(path))
        out.setFromUtf8(std::string(path.view()));
    else
        combinePaths(base, path, out);
}

bool FileSys::isAbsolutePath(TextView path) { return !path.empty() && (*path.data() == '/' || *path.data() == '\\'); }

void FileSys::stripRoot(XString& path) {
    std::string text = withSlashes(path);
    path.setFromUtf8(std::string_view(text).substr(rootSize(text)));
}

bool FileSys::toParentDir(XString& path) { return path.setFromUtf8(parentOf(withSlashes(path))); }

void FileSys::getFilenamePart(TextView path, XString& out) { out.setFromUtf8(std::string(nameOf(path))); }

void FileSys::toDirectoryPart(XString& path) { path.shortenNumUtf8Bytes(nameOf(path.view()).size()); }

void FileSys::getFullPathname(TextView path, XString& out) {
    std::string text = platform::Path(path.view()).text();
    if (!text.empty() && text[0] != '/') text = join(platform::currentDirectory(), text);
    out.setFromUtf8(canonical(text));
}

bool FileSys::canonicalizePath(XString& path) {
    std::string text = withSlashes(path);
    return path.setFromUtf8(text.empty() ? "/" : canonical(text));
}

void FileSys::sanitizeWindowsPath(XString& path, bool checkDeviceNames, LogBase& log) {
    std::string text(path.view());
    bool hasDrive =
        text.size() > 1 && isLetter(text[0]) && text[1] == ':' && (text.size() == 2 || strchr("/\\", text[2]));
    size_t start = hasDrive ? 2 : 0;
    constexpr std::pair<char, const char*> forbidden[] = {
        {':', "The : character is not allowed in Windows filenames."},
        {'|', "The | character is not allowed in Windows filenames."},
        {'?', "The ? character is not allowed in Windows filenames."},
        {'*', "The asterisk character is not allowed in Windows filenames."},
        {'<', "The open-angle-bracket character is not allowed in Windows filenames."},
        {'>', "The close-angle-bracket character is not allowed in Windows filenames."},
        {'"', "The double-quote character is not allowed in Windows filenames."},
    };
    for (auto [character, message] : forbidden) {
        if (text.find(character, start) == text.npos) continue;
        log.LogInfo(message);
        log.LogDataX("filename", path);
        std::replace(text.begin() + start, text.end(), character, '_');
        if (character == ':') log.LogData("modifiedFilename", text);
    }
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });

    if (checkDeviceNames) {
        std::string_view name = nameOf(text);
        const std::string device = inSmallLetters(name.substr(0, name.find('.')));
        bool port = device.size() == 4 && (device.starts_with("com") || device.starts_with("lpt")) &&
                    device[3] >= '0' && device[3] <= '9';
        bool reserved = device == "con" || device == "clock$" || device == "prn" || device == "aux" || device == "nul";
        if ((port || reserved) && device.size() < name.size()) text.insert(text.size() - name.size(), "_");
    }
    path.setFromUtf8(text);
}

std::string FileSys::shortenName(std::string_view name) {
    constexpr size_t longestName = 240, longestExtension = 40;  // of 255 bytes
    if (name.size() <= longestName) return std::string(name);
    size_t dot = name.rfind('.');
    std::string_view extension;
    if (dot != name.npos && name.size() - dot <= longestExtension) extension = name.substr(dot);
    size_t end = longestName - extension.size();
    while (end > 0 && (uint8_t(name[end]) & 0xC0) == 0x80) --end;  // whole characters
    return std::string(name.substr(0, end)).append(extension);
}

bool FileSys::getTempFilename(TextView baseName, TextView directory, XString& out, LogBase& log) {
    LogContextExitor context(log, "getTempFilename");
    std::string name(baseName.empty() ? "x" : baseName.view());
    if (name.find('.') == name.npos) name += ".tmp";
    size_t dot = name.rfind('.');
    std::string folder = withSlashes(directory);
    for (int tries = 0; tries < 200; ++tries) {
        uint32_t random;
        if (!platform::randomBytes(&random, sizeof random)) break;
        std::string candidate = name.substr(0, dot) + '_';
        for (int i = 0; i < 4; ++i, random /= 36) candidate += "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789"[random % 36];
        candidate = join(folder, candidate + name.substr(dot));
        if (!fileExists(candidate, nullptr, log)) return out.setFromUtf8(candidate);
        if (tries > 11) log.LogData("targetAlreadyExists", candidate);
    }
    out.clear();
    return false;
}

bool FileSys::getTempFilenameInDir(TextView directory, TextView baseName, XString& out, LogBase& log) {
    return getTempFilename(baseName, directory, out, log);
}

bool FileSys::getTempFilenameInTempDir(TextView baseName, XString& out, LogBase& log) {
    return getTempFilename(baseName, platform::temporaryDirectory(), out, log);
}

bool FileSys::getTempFilenameUtf8(TextView baseName, StringBuffer& out, LogBase& log) {
    return getTempFilenameInDirUtf8(baseName, platform::temporaryDirectory(), out, log);
}

bool FileSys::getTempFilenameInDirUtf8(TextView baseName, TextView directory, StringBuffer& out, LogBase& log) {
    XString path;
    return getTempFilename(baseName, directory, path, log) && out.append(path);
}

}  // namespace quarvel
