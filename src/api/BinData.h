#pragma once

#include "core/ClsBase.h"
#include "core/DataBuffer.h"

namespace quarvel {

class ClsStringBuilder;

// Bytes to build, search and read: from buffers, files, encoded text, strings in a charset and numbers.
class ClsBinData final : public ClsBase {
public:
    bool toString(XString& out) override;
    size_t getHeapSize() const override { return m_data.getCapacity(); }

    // For other classes' methods. Each of these locks the object for itself, and no other object is locked or waited
    // for meanwhile: who talks to a peer copies before, and appends or replaces behind.
    DataBuffer copy() const {
        CritSecExitor lock(*this);
        return DataBuffer(m_data);
    }
    bool append(const DataBuffer& bytes) { return AppendBinary(bytes); }
    void appendAndEmpty(DataBuffer& bytes) {  // without a copy where there was nothing
        CritSecExitor lock(*this);
        if (m_data.isEmpty()) return m_data.takeDb(bytes);
        m_data.appendDb(bytes);
        bytes.clear();
    }
    void replace(DataBuffer& bytes) {  // takes them over
        CritSecExitor lock(*this);
        m_data.takeDb(bytes);
    }
    // Work in place, without a copy: data.read([&](const DataBuffer& bytes) { return hash(bytes, digest, log); })
    template <class Read>
    auto read(Read read) const {
        CritSecExitor lock(*this);
        m_sizeBefore = int64_t(m_data.getSize());
        return read(m_data);
    }
    template <class Change>
    auto change(Change change) {
        CritSecExitor lock(*this);
        m_sizeBefore = int64_t(m_data.getSize());
        return change(m_data);
    }

    int64_t get_NumBytes();

    bool AppendBd(ClsBinData& other);
    bool AppendBinary(const DataBuffer& bytes);
    bool AppendBom(const XString& charset);
    bool AppendByte(int value);
    bool AppendEncoded(TextView text, const XString& encoding);
    bool AppendEncodedSb(ClsStringBuilder& text, const XString& encoding);
    bool AppendInt2(int64_t value, bool littleEndian);
    bool AppendInt4(int64_t value, bool littleEndian);
    bool AppendPadded(const XString& text, const XString& charset, bool padWithSpace, int64_t fieldLength);
    bool AppendSb(ClsStringBuilder& text, const XString& charset);
    bool AppendString(const XString& text, const XString& charset);
    bool Clear();
    bool ContentsEqual(ClsBinData& other);
    int64_t FindString(const XString& text, int64_t startIndex, const XString& charset);
    bool GetBinary(DataBuffer& out);
    bool GetBinaryChunk(int64_t offset, int64_t count, DataBuffer& out);
    bool GetEncoded(const XString& encoding, XString& out);
    bool GetEncodedChunk(int64_t offset, int64_t count, const XString& encoding, XString& out);
    bool GetEncodedSb(const XString& encoding, ClsStringBuilder& out);
    int GetInt2(int index, bool littleEndian) const { return int16_t(number(index, 2, littleEndian)); }
    int GetUInt2(int index, bool littleEndian) const { return int(number(index, 2, littleEndian)); }
    int GetInt4(int index, bool littleEndian) const { return int(number(index, 4, littleEndian)); }
    int64_t GetUInt4(int index, bool littleEndian) const { return number(index, 4, littleEndian); }
    bool GetString(const XString& charset, XString& out);
    bool GetTextChunk(int64_t startIndex, int64_t count, const XString& charset, XString& out);
    bool LoadBinary(const DataBuffer& bytes);
    bool LoadEncoded(TextView text, const XString& encoding);
    bool LoadFile(const XString& path);
    bool RemoveChunk(int64_t offset, int64_t count);
    bool SecureClear();
    bool WriteFile(const XString& path);

private:
    bool appendEncoded(TextView text, const XString& encoding, bool append);
    bool appendText(const XString& text, const XString& charset);
    uint32_t number(int index, size_t size, bool littleEndian) const;

    DataBuffer m_data;
    mutable std::atomic<int64_t> m_sizeBefore{0};  // when another object's method began to work on it
};

}  // namespace quarvel
