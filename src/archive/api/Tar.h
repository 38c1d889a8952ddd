#pragma once

#include "archive/tar/TarReader.h"
#include "archive/tar/TarWriter.h"
#include "core/ClsBase.h"
#include "core/ProgressEvent.h"

namespace quarvel {

class ClsBinData;
class _qvDataSource;

// Tar archives, plain or compressed, and Debian packages.
class ClsTar final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override { ClsBase::keepSettings(kept.keep(m_settings)); }
    ClsTar();

    bool get_CaptureXmlListing() const { return get(&UntarSettings::capturesListing); }
    void put_CaptureXmlListing(bool capture) { put(&UntarSettings::capturesListing, capture); }
    void get_Charset(XString& out) const { out = get(&UntarSettings::charset); }
    void put_Charset(const XString& charset) { put(&UntarSettings::charset, charset); }
    int get_DirMode() const { return int(get(&TarContent::dirMode).value_or(0755)); }
    void put_DirMode(int mode) { put(&TarContent::dirMode, std::optional(uint32_t(mode))); }
    void get_DirPrefix(XString& out) const { out = get(&TarContent::dirPrefix); }
    void put_DirPrefix(const XString& prefix);
    int get_FileMode() const { return int(get(&TarContent::fileMode).value_or(0644)); }
    void put_FileMode(int mode) { put(&TarContent::fileMode, std::optional(uint32_t(mode))); }
    uint32_t get_GroupId() const { return get(&TarContent::groupId); }
    void put_GroupId(uint32_t id) { put(&TarContent::groupId, id); }
    void get_GroupName(XString& out) const { out = get(&TarContent::groupName); }
    void put_GroupName(const XString& name) { put(&TarContent::groupName, name); }
    void get_MustMatch(XString& out) const { out = get(&TarPatterns::mustMatch); }
    void put_MustMatch(const XString& pattern) { put(&TarPatterns::mustMatch, pattern); }
    void get_MustNotMatch(XString& out) const { out = get(&TarPatterns::mustNotMatch); }
    void put_MustNotMatch(const XString& pattern) { put(&TarPatterns::mustNotMatch, pattern); }
    bool get_NoAbsolutePaths() const { return get(&UntarSettings::noAbsolutePaths); }
    void put_NoAbsolutePaths(bool none) { put(&UntarSettings::noAbsolutePaths, none); }
    int get_NumDirRoots() const { return int(get(&TarContent::roots).size()); }
    int get_ScriptFileMode() const { return int(get(&TarContent::scriptMode).value_or(0755)); }
    void put_ScriptFileMode(int mode) { put(&TarContent::scriptMode, std::optional(uint32_t(mode))); }
    bool get_SuppressOutput() const { return get(&UntarSettings::suppressesOutput); }
    void put_SuppressOutput(bool suppress) { put(&UntarSettings::suppressesOutput, suppress); }
    bool get_UntarCaseSensitive() const { return get(&TarPatterns::caseSensitive); }
    void put_UntarCaseSensitive(bool sensitive) { put(&TarPatterns::caseSensitive, sensitive); }
    bool get_UntarDebugLog() const { return get(&UntarSettings::logsEntries); }
    void put_UntarDebugLog(bool log) { put(&UntarSettings::logsEntries, log); }
    bool get_UntarDiscardPaths() const { return get(&UntarSettings::discardsPaths); }
    void put_UntarDiscardPaths(bool discard) { put(&UntarSettings::discardsPaths, discard); }
    void get_UntarFromDir(XString& out) const { out = get(&UntarSettings::directory); }
    void put_UntarFromDir(const XString& directory) { put(&UntarSettings::directory, directory); }
    int get_UntarMaxCount() const { return int(get(&UntarSettings::maxCount)); }
    void put_UntarMaxCount(int count) { put(&UntarSettings::maxCount, uint32_t(count)); }
    uint32_t get_UserId() const { return get(&TarContent::userId); }
    void put_UserId(uint32_t id) { put(&TarContent::userId, id); }
    void get_UserName(XString& out) const { out = get(&TarContent::userName); }
    void put_UserName(const XString& name) { put(&TarContent::userName, name); }
    void get_WriteFormat(XString& out) const;
    void put_WriteFormat(const XString& format);
    void get_XmlListing(XString& out) const { out = m_listing.snapshot(); }
    void put_XmlListing(const XString& listing) { setListing(listing); }

    bool AddDirRoot(const XString& directory);
    bool AddDirRoot2(const XString& pathPrefix, const XString& directory);
    bool AddFile(const XString& path);
    bool AddFile2(const XString& path, const XString& pathInTar);
    bool ClearDirRootsAndFiles();
    bool GetDirRoot(int index, XString& out);

    bool WriteTar(const XString& path, ProgressEvent* progress);
    bool WriteTarBz2(const XString& path, ProgressEvent* progress);
    bool WriteTarGz(const XString& path, ProgressEvent* progress);
    bool CreateDeb(const XString& controlPath, const XString& dataPath, const XString& debPath);

    bool ListXml(const XString& path, XString& out, ProgressEvent* progress);
    int Untar(const XString& path, ProgressEvent* progress);
    int UntarFromMemory(const DataBuffer& tar, ProgressEvent* progress);
    bool VerifyTar(const XString& path, ProgressEvent* progress);
    bool UntarFirstMatchingToBd(const XString& path, const XString& pattern, ClsBinData& out);
    bool UntarFirstMatchingToMemory(const DataBuffer& tar, const XString& pattern, DataBuffer& out);
    bool UntarBz2(const XString& path, ProgressEvent* progress);
    bool UntarGz(const XString& path, ProgressEvent* progress);
    bool UntarZ(const XString& path, ProgressEvent* progress);

private:
    // The patterns serve packing and unpacking alike.
    struct Settings : TarContent, UntarSettings, TarPatterns {};

    template <class Field, class Part>
    Field get(Field Part::*field) const {
        return m_settings.read([&](const Settings& settings) { return static_cast<const Part&>(settings).*field; });
    }
    template <class Field, class Part>
    void put(Field Part::*field, const Field& value) {
        m_settings.change([&](Settings& settings) { static_cast<Part&>(settings).*field = value; });
    }
    // One side of the settings, with the patterns
    template <class Part>
    Part settingsFor() const {
        return m_settings.read([](const Settings& settings) {
            Part copy = settings;
            copy.patterns = settings;
            return copy;
        });
    }
    void setListing(const XString& listing) {
        m_listing.change([&](XString& kept) { kept = listing; });
    }

    bool addDirRoot(const XString& pathPrefix, const XString& directory, LogBase& log);
    bool write(const char* method, const char* pathTag, TarPacking packing, const XString& path,
               ProgressEvent* progress);
    int untarSource(_qvDataSource& source, bool extracts, ProgressMonitor& monitor, LogBase& log);
    template <class Decompress>
    bool untarCompressed(const char* method, const XString& path, ProgressEvent* progress, Decompress decompress);

    Guarded<Settings> m_settings;
    Guarded<XString> m_listing;
};

}  // namespace quarvel
