#include "archive/api/Zip.h"

#include <map>

#include "api/BinData.h"
#include "api/StringArray.h"
#include "archive/api/ZipCall.h"
#include "xml/TreeNode.h"

// Settings, opening archives, and finding what they hold.

namespace quarvel {

// Settings

int ClsZip::get_Encryption() const {
    const int kind = get(&ZipSettings::encryption);
    return kind == ZipSettings::traditional ? 0 : kind;
}

void ClsZip::put_Encryption(int kind) {
    m_zip.system().settings.change([&](ZipSettings& settings) {
        // Comments that older writers left in encrypted archives
        const std::string_view comment = settings.comment.view();
        if (comment.starts_with("This Zip has been encrypted with Quarvel Zip") ||
            comment.starts_with(";*.AZ-\r\n-#_#;"))
            settings.setComment({});
        settings.chooseEncryption(kind);
    });
}

void ClsZip::put_PasswordProtect(bool protect) {
    m_zip.system().settings.change([&](ZipSettings& settings) {
        if (protect)
            settings.chooseEncryption(ZipSettings::traditional);
        else if (settings.encryption == ZipSettings::traditional || settings.encryption == ZipSettings::none)
            settings.chooseEncryption(ZipSettings::none);
    });
}

void ClsZip::put_EncryptPassword(const XBurnAfterUsing& password) {
    m_zip.system().setEncryptPassword(password);
    put(&ZipSettings::passwordUse, ZipSettings::PasswordUse::writing);
}

void ClsZip::put_FileName(const XString& path) {
    m_zip.system().settings.change([&](ZipSettings& settings) {
        settings.fileName = path;
        settings.isClosed = false;
    });
}

void ClsZip::put_ZipxDefaultAlg(const XString& name) {
    static constexpr std::pair<const char*, int> methods[] = {
        {"deflate", 8}, {"deflate64", 8}, {"ppmd", 98}, {"lzma", 14}, {"bzip2", 12}};
    XString chosen(name);
    chosen.toLowerCase();
    chosen.trim2();
    m_zip.system().settings.change([&](ZipSettings& settings) {
        settings.zipxDefaultAlg = chosen.getUtf8Sb();
        for (const auto& [known, method] : methods)
            if (chosen.equalsUtf8(known)) settings.zipxMethod = method;
    });
}

void ClsZip::SetCompressionLevel(int level) {
    MethodFrame frame(*this, "SetCompressionLevel", MethodFrame::brief);
    frame.log().LogDataLong("level", level);
    level = std::clamp(level, 0, 9);
    put(&ZipSettings::compressionLevel, level);
    const ZipSystem& archive = m_zip.system();
    CritSecExitor lock(archive);
    for (int i = 0; ZipEntryBase* entry = archive.entryAt(i); ++i) {
        entry->setCompressionLevel(level);
        if (level == 0) entry->setCompressionMethod(0);
    }
}

void ClsZip::SetPassword(const XBurnAfterUsing& password) {
    put_DecryptPassword(password);
    put_EncryptPassword(password);
    put(&ZipSettings::passwordUse, ZipSettings::PasswordUse::both);
}

void ClsZip::AddNoCompressExtension(const XString& extension) {
    m_zip.system().settings.change(
        [&](ZipSettings& settings) { settings.noCompressExtensions.insert(ZipSettings::extensionKey(extension)); });
}

bool ClsZip::IsNoCompressExtension(const XString& extension) const {
    return m_zip.system().settings.read(
        [&](const ZipSettings& settings) { return settings.isNoCompressExtension(extension); });
}

void ClsZip::RemoveNoCompressExtension(const XString& extension) {
    m_zip.system().settings.change([&](ZipSettings& settings) {
        const std::string key = ZipSettings::extensionKey(extension);
        if (key == "*")
            settings.noCompressExtensions.clear();
        else
            settings.noCompressExtensions.erase(key);
    });
}

void ClsZip::ExcludeDir(const XString& name) {
    XString text(name);
    text.trim2();
    const std::string_view path = text.view();
    m_zip.system().settings.change([&](ZipSettings& settings) {
        settings.excludedDirNames.emplace_back(path.substr(path.find_last_of("/\\") + 1));
    });
}

void ClsZip::SetExclusions(ClsStringArray& patterns) {
    MethodFrame frame(*this, "SetExclusions", MethodFrame::brief);
    std::vector<std::string> exclusions;
    {
        CritSecExitor lock(patterns);
        for (int i = 0; i < patterns.get_Count(); ++i) exclusions.emplace_back(patterns.getStringUtf8(i));
    }
    for (std::string& pattern : exclusions) {
        std::ranges::replace(pattern, '\\', '/');
        frame.log().LogData("exclusion", pattern);
    }
    put(&ZipSettings::exclusions, exclusions);
}

Ref<ClsStringArray> ClsZip::GetExclusions() {
    MethodFrame frame(*this, "GetExclusions", MethodFrame::brief);
    auto patterns = makeRef<ClsStringArray>();
    for (const std::string& pattern : get(&ZipSettings::exclusions)) patterns->appendUtf8(pattern);
    frame.log().LogDataLong("numExclusions", patterns->get_Count());
    return patterns;
}

// The archive

void ClsZip::CloseZip() {
    MethodFrame frame(*this, "CloseZip", MethodFrame::brief);
    m_zip.closeArchive();
}

bool ClsZip::NewZip(const XString& path) {
    MethodFrame frame(*this, "NewZip", MethodFrame::brief);
    m_zip.newZip(path);
    return true;
}

bool ClsZip::OpenZip(const XString& path, ProgressEvent* progress) {
    LongCall call(*this, "OpenZip", progress);
    if (path.view().ends_with(".gz"))
        call.log().LogError(
            "Warning: The .gz file extension indicates a GZip file format.  This is not the same "
            "format as a .zip archive.  Gzip compressed files should be decompressed using "
            "Quarvel.Gzip (or QvGzip)");
    return call.finish(m_zip.openZip(path, false, &call.monitor, call.log()));
}

bool ClsZip::OpenBd(ClsBinData& data) {
    MethodFrame frame(*this, "OpenBd");
    return frame.finish(data.read(
        [&](const DataBuffer& bytes) { return m_zip.openZipFromMemory(bytes.bytes(), nullptr, frame.log()); }));
}

bool ClsZip::openFromMemory(const char* method, const DataBuffer& bytes) {
    MethodFrame frame(*this, method);
    return frame.finish(m_zip.openZipFromMemory(bytes.bytes(), nullptr, frame.log()));
}

bool ClsZip::IsPasswordProtected(const XString& path) {
    MethodFrame frame(*this, "IsPasswordProtected");
    ZipArchive other;
    if (!other.openZip(path, false, nullptr, frame.log())) return frame.finish(false);
    const ZipEntryBase* entry = other.system().entryAt(0);
    while (entry && entry->isDirectory()) entry = other.system().getNextEntry(entry->id());
    const bool isProtected = entry && entry->isZipCryptoEncrypted();
    frame.log().LogDataBool("passwordProtected", isProtected);
    return isProtected;
}

bool ClsZip::VerifyPassword() {
    MethodFrame frame(*this, "VerifyPassword");
    frame.log().LogDataLong("NumEntries", m_zip.system().numEntries());
    return m_zip.verifyPassword(frame.log());
}

void ClsZip::GetDirectoryAsXML(XString& out) {
    MethodFrame frame(*this, "GetDirectoryAsXML", MethodFrame::brief);
    const auto document = TreeNode::createRoot("zip_contents");
    std::map<std::pair<TreeNode*, std::string>, TreeNode*> directories;  // by their parents and names
    {
        const ZipSystem& archive = m_zip.system();
        CritSecExitor lock(archive);
        for (int i = 0; const ZipEntryBase* entry = archive.entryAt(i); ++i) {
            StringBuffer name = entry->getFileName();
            if (name.view().ends_with('/')) name.shorten(1);
            ExtPtrArraySb parts;
            name.split(parts, '/', true, false);
            if (parts.getSize() == 0) parts.appendString("");  // a name may be empty
            const int numDirectories = parts.getSize() - !entry->isDirectory();
            TreeNode* parent = &document->root();
            for (int part = 0; part < numDirectories; ++part) {
                TreeNode*& directory = directories[{parent, std::string(parts.sbAt(part)->view())}];
                if (!directory) {
                    directory = TreeNode::newChild(*parent, "dir", "");
                    directory->addAttribute("name", *parts.sbAt(part));
                }
                parent = directory;
            }
            if (numDirectories < parts.getSize()) TreeNode::newChild(*parent, "file", *parts.sbAt(numDirectories));
        }
    }
    document->root().setEncoding("utf-8");
    document->root().emitXml(false, out.getUtf8SbRw());
}

// Finding entries

Ref<ClsZipEntry> ClsZip::handleFor(uint32_t id) const {
    return id ? makeRef<ClsZipEntry>(m_zip.system(), id) : nullptr;
}

Ref<ClsZipEntry> ClsZip::FirstEntry() {
    MethodFrame frame(*this, "FirstEntry", MethodFrame::brief);
    CritSecExitor lock(m_zip.system());
    const ZipEntryBase* entry = m_zip.system().entryAt(0);
    return handleFor(entry ? entry->id() : 0);
}

Ref<ClsZipEntry> ClsZip::FirstMatchingEntry(const XString& pattern) {
    MethodFrame frame(*this, "FirstMatchingEntry", MethodFrame::brief);
    if (pattern.isEmpty()) return (frame.log().LogError("null parameter"), nullptr);
    return handleFor(m_zip.findMatchingEntry(pattern, 0, frame.log()));
}

Ref<ClsZipEntry> ClsZip::GetEntryByID(int id) {
    MethodFrame frame(*this, "GetEntryByID", MethodFrame::brief);
    CritSecExitor lock(m_zip.system());
    return handleFor(m_zip.system().getEntryById(uint32_t(id)) ? uint32_t(id) : 0);
}

Ref<ClsZipEntry> ClsZip::GetEntryByIndex(int index) {
    MethodFrame frame(*this, "GetEntryByIndex", MethodFrame::brief);
    CritSecExitor lock(m_zip.system());
    if (const ZipEntryBase* entry = m_zip.system().entryAt(index)) return handleFor(entry->id());
    frame.log().LogError("Index out of range");
    frame.log().LogDataLong("index", index);
    frame.log().LogDataLong("numEntries", m_zip.system().numEntries());
    return nullptr;
}

Ref<ClsZipEntry> ClsZip::GetEntryByName(const XString& name) {
    MethodFrame frame(*this, "GetEntryByName", MethodFrame::brief);
    if (name.isEmpty()) return (frame.log().LogError("null parameter"), nullptr);
    return handleFor(m_zip.findEntryByName(name, frame.log()));
}

}  // namespace quarvel
