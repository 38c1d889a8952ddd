#pragma once

#include <algorithm>

#include "compress/GzipStream.h"
#include "core/ClsBase.h"
#include "core/DataBuffer.h"
#include "core/ProgressEvent.h"

namespace quarvel {

class ClsBinData;
class ClsDateTime;
class GzipReader;
struct UntarSettings;

// Gzip files and data. What a member's header says stands in properties: set before compressing, and read after
// uncompressing.
class ClsGzip final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override {
        ClsBase::keepSettings(kept.keep(m_settings, m_useCurrentDate));
    }
    void get_Comment(XString& out) const;
    void put_Comment(const XString& comment);
    int get_CompressionLevel() const {
        return m_settings.read([](auto& settings) { return settings.written.level; });
    }
    void put_CompressionLevel(int level) {
        m_settings.change([&](auto& settings) { settings.written.level = std::clamp(level, 0, 9); });
    }
    void get_ExtraData(DataBuffer& out) const;
    void put_ExtraData(const DataBuffer& data);
    void get_Filename(XString& out) const;
    void put_Filename(const XString& name);
    void get_LastModStr(XString& out) const;
    void put_LastModStr(const XString& date);
    bool get_UseCurrentDate() const { return m_useCurrentDate; }
    void put_UseCurrentDate(bool use) { m_useCurrentDate = use; }
    Ref<ClsDateTime> GetDt();
    bool SetDt(ClsDateTime& time);

    bool CompressBd(ClsBinData& data, ProgressEvent* progress);
    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool CompressFile2(const XString& inPath, const XString& storedName, const XString& outPath,
                       ProgressEvent* progress);
    bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress);
    bool CompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool CompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress);
    bool CompressString(const XString& text, const XString& charset, DataBuffer& out, ProgressEvent* progress);
    bool CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath,
                              ProgressEvent* progress);

    bool ExamineFile(const XString& path);
    bool ExamineMemory(const DataBuffer& data);
    bool UncompressBd(ClsBinData& data, ProgressEvent* progress);
    bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress);
    bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress);
    bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* progress);
    bool UncompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress);
    bool UncompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress);
    bool UncompressString(const DataBuffer& data, const XString& charset, XString& out, ProgressEvent* progress);
    bool UncompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);

    bool UnTarGz(const XString& path, const XString& directory, bool noAbsolutePaths, ProgressEvent* progress);
    bool XfdlToXml(const XString& xfdl, XString& out);

    // Text and bytes without a gzip header
    bool DeflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool InflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool Encode(const DataBuffer& data, const XString& encoding, XString& out);
    bool Decode(const XString& text, const XString& encoding, DataBuffer& out);
    bool ReadFile(const XString& path, DataBuffer& out);
    bool WriteFile(const XString& path, const DataBuffer& data);

    // For other classes: reads all members into an output, or only the first header where there is none.
    bool unGzipAllMembers(_qvDataSource& source, _qvOutput* output, const _qvIoParams& io, LogBase& log);

private:
    GzipMember memberToWrite() const {
        return m_settings.read([](auto& settings) { return settings.written; });
    }
    GzipMember memberOfFile(const XString& path, const XString& storedName, LogBase& log) const;
    bool gzipToOutput(_qvDataSource& source, _qvOutput& output, const GzipMember& member, const _qvIoParams& io,
                      LogBase& log);
    bool gzipToOutput(_qvDataSource& source, _qvOutput& output, const _qvIoParams& io, LogBase& log) {
        return gzipToOutput(source, output, memberToWrite(), io, log);
    }
    bool compressText(const XString& text, const XString& charset, DataBuffer& out, const _qvIoParams& io,
                      LogBase& log);
    bool compressFileTo(const XString& inPath, const XString& storedName, const XString& outPath,
                        ProgressEvent* progress, LogBase& log);
    template <class T, class Value>
    void set(T GzipMember::*field, const Value& value) {
        m_settings.change([&](auto& settings) {
            settings.written.*field = T(value);
            settings.known.*field = T(value);
        });
    }
    QuarvelSysTime localModTime() const;

    bool uncompressMemory(const DataBuffer& data, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool uncompressToFile(_qvDataSource& source, const XString& outPath, const _qvIoParams& io, LogBase& log);
    bool unTarGzSource(_qvDataSource& source, const UntarSettings& settings, const _qvIoParams& io, LogBase& log);
    XString outputNameFromData();
    void takeHeader(const GzipHeader& header);
    void takeTimeRead(const GzipReader& reader, bool success);

    struct Settings {
        GzipMember written;  // into new files, as the application set it
        GzipMember known;    // for the application to read: that, or what the last call found or wrote
    };
    Guarded<Settings> m_settings;
    Setting<bool> m_useCurrentDate{false};
    XString m_lastInputPath;
};

}  // namespace quarvel
