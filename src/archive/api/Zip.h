#pragma once

#include "archive/api/ZipEntry.h"
#include "archive/zip/ZipArchive.h"

namespace quarvel {

class ClsStringArray;
class ClsXml;

// A zip archive that is made, opened, changed, written and extracted. The work is in ZipArchive; entries are handed out
// as ZipEntry objects.
class ClsZip final : public ClsBase {
public:
    size_t getHeapSize() const override { return m_zip.system().getHeapSize(); }

    // Settings
    void get_AppendFromDir(XString& out) const { out = get(&ZipSettings::appendFromDir); }
    void put_AppendFromDir(const XString& directory) { put(&ZipSettings::appendFromDir, directory); }
    bool get_CaseSensitive() const { return get(&ZipSettings::caseSensitive); }
    void put_CaseSensitive(bool sensitive) { put(&ZipSettings::caseSensitive, sensitive); }
    bool get_ClearArchiveAttribute() const { return get(&ZipSettings::clearArchiveAttribute); }
    void put_ClearArchiveAttribute(bool clear) { put(&ZipSettings::clearArchiveAttribute, clear); }
    bool get_ClearReadOnlyAttr() const { return get(&ZipSettings::clearReadOnlyAttr); }
    void put_ClearReadOnlyAttr(bool clear) { put(&ZipSettings::clearReadOnlyAttr, clear); }
    void get_Comment(XString& out) const { out = get(&ZipSettings::comment); }
    void put_Comment(const XString& comment) {
        m_zip.system().settings.change([&](ZipSettings& settings) { settings.setComment(comment); });
    }
    void get_DecryptPassword(XString& out) const { out = m_zip.system().decryptPassword(); }
    void put_DecryptPassword(const XBurnAfterUsing& password) { m_zip.system().setDecryptPassword(password); }
    bool get_DiscardPaths() const { return get(&ZipSettings::discardPaths); }
    void put_DiscardPaths(bool discard) { put(&ZipSettings::discardPaths, discard); }
    int get_Encryption() const;
    void put_Encryption(int kind);
    int get_EncryptKeyLength() const { return get(&ZipSettings::encryptKeyLength); }
    void put_EncryptKeyLength(int bits) { put(&ZipSettings::encryptKeyLength, bits); }
    void get_EncryptPassword(XString& out) const { out = m_zip.system().encryptPassword(); }
    void put_EncryptPassword(const XBurnAfterUsing& password);
    void get_FileName(XString& out) const { out = get(&ZipSettings::fileName); }
    void put_FileName(const XString& path);
    bool get_IgnoreAccessDenied() const { return get(&ZipSettings::ignoreAccessDenied); }
    void put_IgnoreAccessDenied(bool ignore) { put(&ZipSettings::ignoreAccessDenied, ignore); }
    int get_OemCodePage() const { return get(&ZipSettings::oemCodePage); }
    void put_OemCodePage(int codePage) { put(&ZipSettings::oemCodePage, codePage); }
    bool get_OverwriteExisting() const { return get(&ZipSettings::overwriteExisting); }
    void put_OverwriteExisting(bool overwrite) { put(&ZipSettings::overwriteExisting, overwrite); }
    bool get_PasswordProtect() const { return get(&ZipSettings::encryption) == ZipSettings::traditional; }
    void put_PasswordProtect(bool protect);
    void get_PathPrefix(XString& out) const { out = get(&ZipSettings::pathPrefix); }
    void put_PathPrefix(const XString& prefix) { put(&ZipSettings::pathPrefix, prefix); }
    void get_PwdProtCharset(XString& out) const { out = get(&ZipSettings::pwdProtCharset); }
    void put_PwdProtCharset(const XString& charset) { put(&ZipSettings::pwdProtCharset, charset); }
    void get_TempDir(XString& out) const { out = get(&ZipSettings::tempDir); }
    void put_TempDir(const XString& directory) { put(&ZipSettings::tempDir, directory); }
    bool get_TextFlag() const { return get(&ZipSettings::textFlag); }
    void put_TextFlag(bool isText) { put(&ZipSettings::textFlag, isText); }
    bool get_Zipx() const { return get(&ZipSettings::zipx); }
    void put_Zipx(bool zipx) { put(&ZipSettings::zipx, zipx); }
    void get_ZipxDefaultAlg(XString& out) const { out.setFromSbUtf8(get(&ZipSettings::zipxDefaultAlg)); }
    void put_ZipxDefaultAlg(const XString& name);
    void SetCompressionLevel(int level);
    void SetPassword(const XBurnAfterUsing& password);
    void AddNoCompressExtension(const XString& extension);
    bool IsNoCompressExtension(const XString& extension) const;
    void RemoveNoCompressExtension(const XString& extension);
    void ExcludeDir(const XString& name);
    Ref<ClsStringArray> GetExclusions();
    void SetExclusions(ClsStringArray& patterns);

    // The archive
    int get_FileCount() const { return m_zip.system().numEntries() - m_zip.system().numDirectories(); }
    int get_NumEntries() const { return m_zip.system().numEntries(); }
    bool get_HasZipFormatErrors() const { return m_zip.hasFormatErrors(); }
    void CloseZip();
    bool NewZip(const XString& path);
    bool OpenZip(const XString& path, ProgressEvent* progress);
    bool OpenBd(ClsBinData& data);
    bool OpenFromByteData(const DataBuffer& bytes) { return openFromMemory("OpenFromByteData", bytes); }
    bool OpenFromMemory(const DataBuffer& bytes) { return openFromMemory("OpenFromMemory", bytes); }
    bool IsPasswordProtected(const XString& path);
    bool VerifyPassword();
    void GetDirectoryAsXML(XString& out);
    Ref<ClsZipEntry> FirstEntry();
    Ref<ClsZipEntry> FirstMatchingEntry(const XString& pattern);
    Ref<ClsZipEntry> GetEntryByID(int id);
    Ref<ClsZipEntry> GetEntryByIndex(int index);
    Ref<ClsZipEntry> GetEntryByName(const XString& name);

    // Adding and removing
    Ref<ClsZipEntry> AppendBase64(const XString& name, const XString& deflated);
    Ref<ClsZipEntry> AppendBd(const XString& name, ClsBinData& data);
    Ref<ClsZipEntry> AppendCompressed(const XString& name, const DataBuffer& deflated);
    Ref<ClsZipEntry> AppendData(const XString& name, const DataBuffer& bytes);
    Ref<ClsZipEntry> AppendDataEncoded(const XString& name, const XString& encoding, const XString& data);
    Ref<ClsZipEntry> AppendHex(const XString& name, const XString& deflated);
    Ref<ClsZipEntry> AppendNew(const XString& name);
    Ref<ClsZipEntry> AppendNewDir(const XString& name);
    Ref<ClsZipEntry> AppendString(const XString& name, const XString& text);
    Ref<ClsZipEntry> AppendString2(const XString& name, const XString& text, const XString& charset);
    Ref<ClsZipEntry> InsertNew(const XString& name, int beforeIndex);
    bool AppendFiles(const XString& pattern, bool recurse, ProgressEvent* progress);
    bool AppendFilesEx(const XString& pattern, bool recurse, bool saveExtraPath, bool archiveOnly, bool includeHidden,
                       bool includeSystem, ProgressEvent* progress);
    bool AppendMultiple(ClsStringArray& patterns, bool recurse, ProgressEvent* progress);
    bool AppendOneFileOrDir(const XString& path, bool saveExtraPath, ProgressEvent* progress);
    bool AppendZip(const XString& path);
    bool DeleteEntry(ClsZipEntry& entry);

    // Writing
    bool QuickAppend(const XString& path, ProgressEvent* progress);
    bool WriteBd(ClsBinData& out, ProgressEvent* progress);
    bool WriteToMemory(DataBuffer& out, ProgressEvent* progress);
    bool WriteZip(ProgressEvent* progress);
    bool WriteZipAndClose(ProgressEvent* progress);

    // Extracting. Unzip… give the number of files that were written, or -1.
    bool Extract(const XString& directory, ProgressEvent* progress);
    bool ExtractInto(const XString& directory, ProgressEvent* progress);
    bool ExtractMatching(const XString& directory, const XString& pattern, ProgressEvent* progress);
    bool ExtractNewer(const XString& directory, ProgressEvent* progress);
    int Unzip(const XString& directory, ProgressEvent* progress);
    int UnzipInto(const XString& directory, ProgressEvent* progress);
    int UnzipMatching(const XString& directory, const XString& pattern, bool verbose, ProgressEvent* progress);
    int UnzipMatchingInto(const XString& directory, const XString& pattern, bool verbose, ProgressEvent* progress);
    int UnzipNewer(const XString& directory, ProgressEvent* progress);

    // Self-extracting programs, whose archive is no zip archive. JavaScript has no members for them.
    bool ExtractExe(const XString& exePath, const XString& directory, ProgressEvent* progress);
    Ref<ClsXml> getSfxConfig() const;

private:
    class LongCall;

    template <class Field>
    Field get(Field ZipSettings::*field) const {
        return m_zip.system().settings.read([&](const ZipSettings& settings) { return settings.*field; });
    }
    template <class Field>
    void put(Field ZipSettings::*field, const Field& value) {
        m_zip.system().settings.change([&](ZipSettings& settings) { settings.*field = value; });
    }

    Ref<ClsZipEntry> handleFor(uint32_t id) const;
    bool openFromMemory(const char* method, const DataBuffer& bytes);
    bool appendFiles(const char* method, const std::vector<XString>& patterns, const ZipArchive::FileChoice& choice,
                     ProgressEvent* progress);
    // The number of files that were written, or -1
    int unzip(const char* method, const XString& directory, const ZipArchive::Selection& selection,
              ProgressEvent* progress);

    ZipArchive m_zip;
};

}  // namespace quarvel
