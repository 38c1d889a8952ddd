#include "api/BinData.h"
#include "api/StringArray.h"
#include "archive/api/ZipCall.h"
#include "archive/zip/SelfExtractor.h"
#include "archive/zip/ZipNewEntry.h"
#include "text/Encode.h"

// Adding entries, writing archives, and extracting them.

namespace quarvel {

namespace {

// An unknown encoding is taken as base64.
bool decode(TextView encoding, const XString& text, DataBuffer& out, LogBase& log) {
    _clsEncode decoder;
    decoder.put_EncodingMode(XString(encoding));
    return decoder.decodeString(text, out, false, log);
}

}  // namespace

// Data

Ref<ClsZipEntry> ClsZip::AppendData(const XString& name, const DataBuffer& bytes) {
    MethodFrame frame(*this, "AppendData", MethodFrame::brief);
    return handleFor(m_zip.appendDataEntry(name, bytes.bytes(), frame.log()));
}

Ref<ClsZipEntry> ClsZip::AppendBd(const XString& name, ClsBinData& data) {
    MethodFrame frame(*this, "AppendBd", MethodFrame::brief);
    return data.read(
        [&](const DataBuffer& bytes) { return handleFor(m_zip.appendDataEntry(name, bytes.bytes(), frame.log())); });
}

Ref<ClsZipEntry> ClsZip::AppendString(const XString& name, const XString& text) {
    MethodFrame frame(*this, "AppendString", MethodFrame::brief);
    const std::span bytes(reinterpret_cast<const uint8_t*>(text.getUtf8()), text.getSizeUtf8());
    return handleFor(m_zip.appendDataEntry(name, bytes, frame.log()));
}

Ref<ClsZipEntry> ClsZip::AppendString2(const XString& name, const XString& text, const XString& charset) {
    MethodFrame frame(*this, "AppendString2", MethodFrame::brief);
    DataBuffer bytes;
    if (!convertToBytesByCharsetName(charset, text, bytes, false, frame.log())) return nullptr;
    return handleFor(m_zip.appendDataEntry(name, bytes.bytes(), frame.log()));
}

Ref<ClsZipEntry> ClsZip::AppendDataEncoded(const XString& name, const XString& encoding, const XString& data) {
    MethodFrame frame(*this, "AppendDataEncoded", MethodFrame::brief);
    LogBase& log = frame.log();
    DataBuffer bytes;
    if (decode(encoding, data, bytes, log)) return handleFor(m_zip.appendDataEntry(name, bytes.bytes(), log));
    log.LogDataX("filename", name);
    log.LogDataX("encoding", encoding);
    log.LogError("Failed to decode input data.");
    return nullptr;
}

// Each of these takes a bare deflate stream.
Ref<ClsZipEntry> ClsZip::AppendCompressed(const XString& name, const DataBuffer& deflated) {
    MethodFrame frame(*this, "AppendCompressed");
    const uint32_t id = m_zip.appendCompressedEntry(name, deflated.bytes(), frame.log());
    frame.finish(id != 0);
    return handleFor(id);
}

Ref<ClsZipEntry> ClsZip::AppendBase64(const XString& name, const XString& deflated) {
    MethodFrame frame(*this, "AppendBase64");
    LogBase& log = frame.log();
    DataBuffer bytes;
    uint32_t id = 0;
    if (name.isEmpty())
        log.LogError("No filename was provided");
    else if (!decode("base64", deflated, bytes, log))
        log.LogError("Base64 data is invalid");
    else if (bytes.isEmpty())
        log.LogError("Base64 data size is 0");
    else
        id = m_zip.appendCompressedEntry(name, bytes.bytes(), log);
    frame.finish(id != 0);
    return handleFor(id);
}

Ref<ClsZipEntry> ClsZip::AppendHex(const XString& name, const XString& deflated) {
    MethodFrame frame(*this, "AppendHex");
    LogBase& log = frame.log();
    DataBuffer bytes;
    uint32_t id = 0;
    if (name.isEmpty())
        log.LogError("No filename was provided");
    else if (!decode("hex", deflated, bytes, log))
        log.LogError("The hexadecimal data are invalid.");
    else
        id = m_zip.appendCompressedEntry(name, bytes.bytes(), log);
    frame.finish(id != 0);
    return handleFor(id);
}

Ref<ClsZipEntry> ClsZip::AppendNew(const XString& name) {
    MethodFrame frame(*this, "AppendNew", MethodFrame::brief);
    return handleFor(m_zip.system().appendEntry(ZipEntryData::createFromBytes(m_zip.system(), name, {})).id());
}

Ref<ClsZipEntry> ClsZip::AppendNewDir(const XString& name) {
    MethodFrame frame(*this, "AppendNewDir", MethodFrame::brief);
    return handleFor(m_zip.appendNewDir(name));
}

// Wherever it is wanted, the entry comes last.
Ref<ClsZipEntry> ClsZip::InsertNew(const XString& name, int) {
    MethodFrame frame(*this, "InsertNew", MethodFrame::brief);
    if (name.isEmpty()) return (frame.log().LogError("empty filename"), nullptr);
    return handleFor(m_zip.appendDataEntry(name, {}, frame.log()));
}

// Files and archives

bool ClsZip::appendFiles(const char* method, const std::vector<XString>& patterns, const ZipArchive::FileChoice& choice,
                         ProgressEvent* progress) {
    LongCall call(*this, method, progress);
    call.tell(&ProgressEvent::AddFilesBegin, "addFilesBegin");
    bool ok = true;
    int total = 0;
    for (const XString& pattern : patterns) {
        int count;
        ok &= m_zip.appendFileEx(pattern, choice, count, &call.monitor, call.log());
        total += count;
    }
    call.tell(&ProgressEvent::AddFilesEnd, "addFilesEnd");
    call.log().LogDataLong("totalNumFilesAdded", total);
    return call.finish(ok);
}

bool ClsZip::AppendFiles(const XString& pattern, bool recurse, ProgressEvent* progress) {
    return appendFiles("AppendFiles", {pattern}, {.recurse = recurse}, progress);
}

bool ClsZip::AppendFilesEx(const XString& pattern, bool recurse, bool saveExtraPath, bool archiveOnly,
                           bool includeHidden, bool includeSystem, ProgressEvent* progress) {
    return appendFiles("AppendFilesEx", {pattern}, {recurse, saveExtraPath, archiveOnly, includeHidden, includeSystem},
                       progress);
}

bool ClsZip::AppendMultiple(ClsStringArray& list, bool recurse, ProgressEvent* progress) {
    std::vector<XString> patterns;
    {
        CritSecExitor lock(list);
        for (int i = 0; i < list.get_Count(); ++i) patterns.emplace_back(list.getStringUtf8(i));
    }
    return appendFiles("AppendMultiple", patterns, {.recurse = recurse}, progress);
}

bool ClsZip::AppendOneFileOrDir(const XString& path, bool saveExtraPath, ProgressEvent* progress) {
    LongCall call(*this, "AppendOneFileOrDir", progress);
    return call.finish(m_zip.appendOneFileOrDir(path, saveExtraPath, &call.monitor, call.log()));
}

bool ClsZip::AppendZip(const XString& path) {
    MethodFrame frame(*this, "AppendZip");
    return frame.finish(m_zip.openZip(path, true, nullptr, frame.log()) || fail(frame.log(), "Failed to open zip."));
}

bool ClsZip::DeleteEntry(ClsZipEntry& entry) {
    MethodFrame frame(*this, "DeleteEntry", MethodFrame::brief);
    frame.log().LogDataLong("entryId", entry.get_EntryID());
    const bool wasThere = m_zip.system().deleteEntry(uint32_t(entry.get_EntryID()));
    frame.log().LogInfo(wasThere ? "Deleted entry." : "Nothing deleted.");
    return wasThere;
}

// Writing

bool ClsZip::WriteZip(ProgressEvent* progress) {
    LongCall call(*this, "WriteZip", progress);
    return call.finish(m_zip.writeZip(&call.monitor, call.log()));
}

bool ClsZip::WriteZipAndClose(ProgressEvent* progress) {
    LongCall call(*this, "WriteZipAndClose", progress);
    const bool ok = m_zip.writeZipToFile(&call.monitor, call.log());
    if (ok) m_zip.closeArchive();
    return call.finish(ok);
}

bool ClsZip::WriteToMemory(DataBuffer& out, ProgressEvent* progress) {
    LongCall call(*this, "WriteToMemory", progress);
    return call.finish(m_zip.writeZipToMemory(out, &call.monitor, call.log()));
}

bool ClsZip::WriteBd(ClsBinData& out, ProgressEvent* progress) {
    LongCall call(*this, "WriteBd", progress);
    DataBuffer archive;
    const bool ok = m_zip.writeZipToMemory(archive, &call.monitor, call.log());
    if (ok) out.appendAndEmpty(archive);
    return call.finish(ok);
}

bool ClsZip::QuickAppend(const XString& path, ProgressEvent* progress) {
    LongCall call(*this, "QuickAppend", progress);
    return call.finish(m_zip.quickAppend(path, &call.monitor, call.log()));
}

// Extracting

int ClsZip::unzip(const char* method, const XString& directory, const ZipArchive::Selection& selection,
                  ProgressEvent* progress) {
    LongCall call(*this, method, progress);
    LogBase& log = call.log();
    call.tell(&ProgressEvent::UnzipBegin, "unzipBegin");
    log.LogDataX("unzipDir", directory);
    if (selection.pattern) log.LogDataX("matchPattern", *selection.pattern);
    log.LogDataBool("onlyNewer", selection.onlyNewer);
    log.LogDataBool("ignoreZipDirs", selection.ignoreZipDirs);
    int count;
    const bool ok = m_zip.unzipFromBaseDir(directory, selection, count, &call.monitor, log);
    log.LogDataLong("numUnzipped", count);
    if (!ok) log.LogError("Not all files extracted successfully.");
    call.tell(&ProgressEvent::UnzipEnd, "unzipEnd");
    return call.finish(ok) ? count : -1;
}

bool ClsZip::Extract(const XString& directory, ProgressEvent* progress) {
    return unzip("Extract", directory, {.needsAll = true}, progress) >= 0;
}
bool ClsZip::ExtractInto(const XString& directory, ProgressEvent* progress) {
    return unzip("ExtractInto", directory, {.ignoreZipDirs = true, .needsAll = true}, progress) >= 0;
}
bool ClsZip::ExtractMatching(const XString& directory, const XString& pattern, ProgressEvent* progress) {
    return unzip("ExtractMatching", directory, {.pattern = pattern, .needsAll = true}, progress) >= 0;
}
bool ClsZip::ExtractNewer(const XString& directory, ProgressEvent* progress) {
    return unzip("ExtractNewer", directory, {.onlyNewer = true, .needsAll = true}, progress) >= 0;
}
int ClsZip::Unzip(const XString& directory, ProgressEvent* progress) { return unzip("Unzip", directory, {}, progress); }
int ClsZip::UnzipInto(const XString& directory, ProgressEvent* progress) {
    return unzip("UnzipInto", directory, {.ignoreZipDirs = true}, progress);
}
int ClsZip::UnzipMatching(const XString& directory, const XString& pattern, bool, ProgressEvent* progress) {
    return unzip("UnzipMatching", directory, {.pattern = pattern}, progress);
}
int ClsZip::UnzipMatchingInto(const XString& directory, const XString& pattern, bool, ProgressEvent* progress) {
    return unzip("UnzipMatchingInto", directory, {.pattern = pattern, .ignoreZipDirs = true}, progress);
}
int ClsZip::UnzipNewer(const XString& directory, ProgressEvent* progress) {
    return unzip("UnzipNewer", directory, {.onlyNewer = true}, progress);
}

bool ClsZip::ExtractExe(const XString& exePath, const XString& directory, ProgressEvent* progress) {
    LongCall call(*this, "ExtractExe", progress);
    return call.finish(extractExe(exePath, directory, m_zip.system().decryptPassword(), call.monitor, call.log()));
}

Ref<ClsXml> ClsZip::getSfxConfig() const { return makeSfxConfig(m_zip.system().settings.snapshot()); }

}  // namespace quarvel
