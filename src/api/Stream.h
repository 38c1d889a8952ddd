#pragma once

#include "core/ClsBase.h"
#include "io/ByteStream.h"
#include "text/CharsetChoice.h"
#include "text/TextPieces.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;

// A stream of bytes, and of text, for programs: see ByteStream.
class ClsStream final : public ClsBase, public ByteStream {
public:
    ClsStream() = default;
    size_t getHeapSize() const override { return getPipesSize(); }
    void keepSettings(KeptSettings& kept) const override { ClsBase::keepSettings(kept.keep(files, m_charset)); }

    bool get_CanRead() const { return true; }
    bool get_CanWrite() const { return true; }
    bool get_DataAvailable() const { return hasUnread(); }
    int get_DefaultChunkSize() const { return chunkSize; }
    void put_DefaultChunkSize(int size) { chunkSize = size; }
    bool get_EndOfStream() const { return isAtEnd(); }
    bool get_IsWriteClosed() const { return isWriteClosed(); }
    int64_t get_Length() { return remainingLength(); }
    void put_Length(int64_t length) { announcedLength = std::max<int64_t>(length, -1); }
    int get_Length32();
    void put_Length32(int length) { put_Length(length); }
    int64_t get_NumReceived() const { return numReceived(); }
    int64_t get_NumSent() const { return numSent(); }
    int get_ReadFailReason() const { return readFailReason(); }
    int get_ReadTimeoutMs() const { return readTimeoutMs; }
    void put_ReadTimeoutMs(int ms) { readTimeoutMs = ms; }
    void get_SinkFile(XString& out) const;
    void put_SinkFile(const XString& path);
    bool get_SinkFileAppend() const { return choice(&Files::sinkAppend); }
    void put_SinkFileAppend(bool append) { choose(&Files::sinkAppend, append); }
    void get_SourceFile(XString& out) const;
    void put_SourceFile(const XString& path);
    int get_SourceFilePart() const { return choice(&Files::part); }
    void put_SourceFilePart(int part) {
        if (part >= 0) choose(&Files::part, part);
    }
    int64_t get_SourceFilePartSize() const { return choice(&Files::partSize); }
    void put_SourceFilePartSize(int64_t size) {
        if (size >= 0) choose(&Files::partSize, size);
    }
    bool get_StringBom() const {
        return m_charset.read([](auto& charset) { return charset.bom; });
    }
    void put_StringBom(bool bom) {
        m_charset.change([=](auto& charset) { charset.bom = bom; });
    }
    void get_StringCharset(XString& out) const;
    void put_StringCharset(const XString& charset);
    int get_WriteFailReason() const { return writeFailReason(); }
    int get_WriteTimeoutMs() const { return writeTimeoutMs; }
    void put_WriteTimeoutMs(int ms) { writeTimeoutMs = ms; }

    bool ReadBd(ClsBinData& out, ProgressEvent* progress);
    bool ReadBytes(DataBuffer& out, ProgressEvent* progress);
    bool ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* progress);
    bool ReadNBytes(int count, DataBuffer& out, ProgressEvent* progress);
    bool ReadNBytesENC(int count, const XString& encoding, XString& out, ProgressEvent* progress);
    bool ReadSb(ClsStringBuilder& out, ProgressEvent* progress);
    bool ReadString(XString& out, ProgressEvent* progress);
    bool ReadToCRLF(XString& out, ProgressEvent* progress);
    bool ReadUntilMatch(const XString& match, XString& out, ProgressEvent* progress);
    void Reset();
    bool RunStream(ProgressEvent* progress);
    bool SetSinkStream(ClsStream& other);
    bool SetSourceBytes(const DataBuffer& bytes);
    bool SetSourceStream(ClsStream& other);
    bool SetSourceString(const XString& text, const XString& charset);
    bool WriteBd(ClsBinData& data, ProgressEvent* progress);
    bool WriteByte(int byte, ProgressEvent* progress);
    bool WriteBytes(const DataBuffer& bytes, ProgressEvent* progress);
    bool WriteBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress);
    bool WriteClose();
    bool WriteSb(ClsStringBuilder& text, ProgressEvent* progress);
    bool WriteString(const XString& text, ProgressEvent* progress);

private:
    class Call;

    template <class T>
    T choice(T Files::*which) const {
        return files.read([=](auto& all) { return all.*which; });
    }
    template <class T>
    void choose(T Files::*which, T value) {
        files.change([=](auto& all) { all.*which = value; });
    }
    int codePage() const {
        return m_charset.read([](auto& charset) { return charset.codePage; });
    }
    size_t wholeCharacters(const DataBuffer& bytes) const;
    bool decode(const DataBuffer& bytes, XString& out, LogBase& log);
    void encodeMatch(const XString& match, DataBuffer& out) const;
    bool readText(XString& out, const _qvIoParams& io, LogBase& log);
    bool readTextThrough(const DataBuffer& match, XString& out, const _qvIoParams& io, LogBase& log);
    bool writeText(const XString& text, const _qvIoParams& io, LogBase& log);

    struct Charset {
        StringBuffer name{"utf-8"};
        int codePage = codepage::utf8;
        bool bom = false;  // in front of each text that is written
    };
    Guarded<Charset> m_charset;
    Guarded<TextPieces> m_pieces;  // what the text read so far says of the rest: its byte order and modes
};

// Writes into a stream, for everything that writes to an output.
class OutputStream final : public _qvOutput {
public:
    explicit OutputStream(Ref<ClsStream> stream) : m_stream(std::move(stream)) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        return m_stream && m_stream->appWrite(bytes, count, io, log);
    }

private:
    Ref<ClsStream> m_stream;
};

}  // namespace quarvel
