#pragma once

#include "archive/zip/ZipSystem.h"
#include "core/ClsBase.h"
#include "core/ProgressEvent.h"

namespace quarvel {

class ClsBinData;
class ClsDateTime;
class ClsStream;
class ClsStringBuilder;

// One entry of a Zip's archive, which stays alive as long as this object. The entry is found by its id at each call:
// once it is deleted, everything reads empty and all methods fail.
//
// Who unpacks takes a copy of the entry: several may do so at once, and an event function may use the archive.
class ClsZipEntry final : public ClsBase {
public:
    ClsZipEntry() = default;  // of no archive
    ClsZipEntry(ZipSystem& archive, uint32_t id) : m_archive(&archive), m_id(id) {}

    int get_EntryID() const { return int(m_id); }
    int get_EntryType() const { return int(get(&ZipEntryBase::type)); }
    void get_FileName(XString& out) const { out.setFromSbUtf8(get(&ZipEntryBase::getFileName)); }
    void put_FileName(const XString& name);
    void get_FileNameHex(XString& out) const { out.setFromSbUtf8(get(&ZipEntryBase::getFileNameHex)); }
    void get_Comment(XString& out) const { out.setFromSbUtf8(get(&ZipEntryBase::getComment)); }
    void put_Comment(const XString& comment);
    bool get_IsDirectory() const { return get(&ZipEntryBase::isDirectory); }
    bool get_IsAesEncrypted() const { return get(&ZipEntryBase::isAesEncrypted); }
    int get_EncryptionKeyLen() const { return get(&ZipEntryBase::getEncryptionKeyLen); }
    int get_Crc() const { return int(get(&ZipEntryBase::getCrc32)); }
    int get_CompressedLength() const { return in32Bits(get(&ZipEntryBase::getCompressedSize)); }
    int64_t get_CompressedLength64() const { return int64_t(get(&ZipEntryBase::getCompressedSize)); }
    int get_UncompressedLength() const { return in32Bits(get(&ZipEntryBase::getUncompressedSize)); }
    int64_t get_UncompressedLength64() const { return int64_t(get(&ZipEntryBase::getUncompressedSize)); }
    int get_CompressionLevel() const { return get(&ZipEntryBase::getCompressionLevel); }
    void put_CompressionLevel(int level);
    int get_CompressionMethod() const { return get(&ZipEntryBase::getCompressionMethod); }
    void put_CompressionMethod(int method);
    bool get_TextFlag() const { return get(&ZipEntryBase::isText); }
    void put_TextFlag(bool isText);
    void get_FileDateTimeStr(XString& out) const;
    void put_FileDateTimeStr(const XString& date);
    Ref<ClsDateTime> GetDt();
    void SetDt(ClsDateTime& time);

    Ref<ClsZipEntry> NextEntry();
    Ref<ClsZipEntry> NextMatchingEntry(const XString& pattern);

    // The content as the archive stores it
    bool Copy(DataBuffer& out);
    bool CopyToBase64(XString& out);
    bool CopyToHex(XString& out);

    bool Extract(const XString& directory, ProgressEvent* progress);
    bool ExtractInto(const XString& directory, ProgressEvent* progress);
    bool Inflate(DataBuffer& out, ProgressEvent* progress);
    bool UnzipToBd(ClsBinData& out, ProgressEvent* progress);
    bool UnzipToSb(int lineEnds, const XString& charset, ClsStringBuilder& out, ProgressEvent* progress);
    bool UnzipToStream(ClsStream& out, ProgressEvent* progress);
    bool UnzipToString(int lineEnds, const XString& charset, XString& out, ProgressEvent* progress);

    bool AppendData(const DataBuffer& bytes, ProgressEvent* progress);
    bool AppendString(const XString& text, const XString& charset, ProgressEvent* progress);
    bool ReplaceData(const DataBuffer& bytes);
    bool ReplaceString(const XString& text, const XString& charset);

private:
    template <class T>
    T get(T (ZipEntryBase::*getter)() const) const {
        if (!m_archive) return T();
        CritSecExitor lock(*m_archive);
        const ZipEntryBase* entry = m_archive->getEntryById(m_id);
        return entry ? (entry->*getter)() : T();
    }
    // Does it to the entry, under the archive's lock. False when there is none, or when it must stay as it is.
    template <class Change>
    bool change(LogBase& log, Change change);
    template <class Work>
    void runSetter(const char* method, Work work);
    template <class Change>
    void changeProperty(const char* method, Change change);
    static int in32Bits(uint64_t size) { return int(uint32_t(std::min<uint64_t>(size, UINT32_MAX))); }

    Ref<ClsZipEntry> handleFor(uint32_t id) const;
    std::unique_ptr<ZipEntryBase> copyOfEntry(LogBase& log) const;
    bool readStored(DataBuffer& out, LogBase& log) const;
    bool inflateToOutput(_qvOutput& out, ProgressEvent* progress, LogBase& log);
    bool inflateToText(int lineEnds, const XString& charset, XString& out, ProgressEvent* progress, LogBase& log);
    bool extract(const char* method, const XString& directory, bool discardPaths, ProgressEvent* progress);
    bool appendContent(const DataBuffer& bytes, ProgressEvent* progress, LogBase& log);
    bool replaceContent(DataBuffer bytes, LogBase& log);

    const Ref<ZipSystem> m_archive{};
    const uint32_t m_id = 0;
};

}  // namespace quarvel
