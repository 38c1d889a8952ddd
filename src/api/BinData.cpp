#include "api/BinData.h"

#include <algorithm>

#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "text/CharsetChoice.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"

namespace quarvel {

bool ClsBinData::toString(XString& out) {
    CritSecExitor lock(*this);
    out.clear();
    return ContentCoding::encodeBase64NoCrLf(m_data.bytes().data(), m_data.getSize(), out.getUtf8SbRw());
}

// Answers at once, also while another object's method works on the bytes.
int64_t ClsBinData::get_NumBytes() {
    if (!tryEnterCriticalSection()) return m_sizeBefore;
    const auto size = int64_t(m_data.getSize());
    leaveCriticalSection();
    return size;
}

bool ClsBinData::AppendBd(ClsBinData& other) {
    CritSecPairExitor lock(*this, other);
    return m_data.appendDb(other.m_data);
}

bool ClsBinData::AppendBinary(const DataBuffer& bytes) {
    CritSecExitor lock(*this);
    return m_data.appendDb(bytes);
}

bool ClsBinData::AppendBom(const XString& name) {
    MethodFrame frame(*this, "AppendBom", MethodFrame::brief);
    _qvCharset charset;
    if (!charset.setByName(name)) return false;
    switch (charset.getCodePage()) {
        case 0:
        case codepage::utf8:
            return m_data.append("\xEF\xBB\xBF", 3);
        case codepage::utf16:
            return m_data.append("\xFF\xFE", 2);
        case codepage::utf16BE:
            return m_data.append("\xFE\xFF", 2);
    }
    return true;
}

bool ClsBinData::AppendByte(int value) {
    CritSecExitor lock(*this);
    return m_data.appendChar(value < 0 || value > 255 ? 255 : uint8_t(value));
}

bool ClsBinData::appendEncoded(TextView text, const XString& encoding, bool append) {
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return encode.decodeString(text, m_data, append, log());
}

bool ClsBinData::AppendEncoded(TextView text, const XString& encoding) {
    MethodFrame frame(*this, "AppendEncoded", MethodFrame::brief);
    return appendEncoded(text, encoding, true);
}

bool ClsBinData::AppendEncodedSb(ClsStringBuilder& text, const XString& encoding) {
    CritSecPairExitor lock(*this, text);
    MethodFrame frame(*this, "AppendEncodedSb", MethodFrame::brief);
    return text.read([&](const XString& content) { return appendEncoded(content, encoding, true); });
}

bool ClsBinData::AppendInt2(int64_t value, bool littleEndian) {
    CritSecExitor lock(*this);
    return littleEndian ? m_data.appendUint16LE(uint16_t(value)) : m_data.appendUint16BE(uint16_t(value));
}

bool ClsBinData::AppendInt4(int64_t value, bool littleEndian) {
    CritSecExitor lock(*this);
    return littleEndian ? m_data.appendUint32LE(uint32_t(value)) : m_data.appendUint32BE(uint32_t(value));
}

bool ClsBinData::AppendPadded(const XString& text, const XString& name, bool padWithSpace, int64_t fieldLength) {
    MethodFrame frame(*this, "AppendPadded", MethodFrame::brief);
    _qvCharset charset;
    if (fieldLength <= 0 || !charset.setByName(name)) return false;
    DataBuffer bytes;
    if (!text.getConvertedCharset(charset, bytes)) {
        frame.log().LogDataX("charset", name);
        frame.log().LogError("Failed to get input string in indicated charset");
        return false;
    }
    if (bytes.getSize() > size_t(fieldLength)) {
        frame.log().LogDataLong("fieldLen", fieldLength);
        frame.log().LogDataLong("inputStrLen", int64_t(bytes.getSize()));
        frame.log().LogError("Input string longer than fieldLen");
        return false;
    }
    return bytes.appendCharN(padWithSpace ? ' ' : 0, size_t(fieldLength) - bytes.getSize()) && m_data.appendDb(bytes);
}

bool ClsBinData::appendText(const XString& text, const XString& name) {
    _qvCharset charset;
    DataBuffer bytes;
    return charset.setByName(name) && text.getConvertedCharset(charset, bytes) && m_data.appendDb(bytes);
}

bool ClsBinData::AppendSb(ClsStringBuilder& text, const XString& charset) {
    CritSecPairExitor lock(*this, text);
    MethodFrame frame(*this, "AppendSb", MethodFrame::brief);
    return text.read([&](const XString& content) { return appendText(content, charset); });
}

bool ClsBinData::AppendString(const XString& text, const XString& charset) {
    MethodFrame frame(*this, "AppendString", MethodFrame::brief);
    return appendText(text, charset);
}

bool ClsBinData::Clear() {
    CritSecExitor lock(*this);
    m_data.clear();
    return true;
}

bool ClsBinData::ContentsEqual(ClsBinData& other) {
    CritSecPairExitor lock(*this, other);
    return m_data.equals(other.m_data);
}

int64_t ClsBinData::FindString(const XString& text, int64_t startIndex, const XString& charset) {
    MethodFrame frame(*this, "FindString", MethodFrame::brief);
    DataBuffer wanted;
    if (!text.getConvertedByName(charset, wanted)) {
        wanted.clear();
        wanted.appendStr(text);
    }
    size_t start = size_t(std::max<int64_t>(startIndex, 0));
    if (wanted.isEmpty()) return start <= m_data.getSize() ? int64_t(start) : -1;
    bool found = false;
    size_t at = m_data.findBytesIdx(std::as_const(wanted).getData(), wanted.getSize(), found, start);
    return found ? int64_t(at) : -1;
}

bool ClsBinData::GetBinary(DataBuffer& out) {
    CritSecExitor lock(*this);
    return out.appendDb(m_data);
}

namespace {

// The bytes from an offset on: this many at most, all of them for a negative count.
std::span<const uint8_t> chunkOf(const DataBuffer& data, int64_t offset, int64_t count) {
    if (offset < 0 || size_t(offset) >= data.getSize()) return {};
    auto rest = data.bytes().subspan(size_t(offset));
    return count < 0 ? rest : rest.first(std::min(size_t(count), rest.size()));
}

}  // namespace

bool ClsBinData::GetBinaryChunk(int64_t offset, int64_t count, DataBuffer& out) {
    MethodFrame frame(*this, "GetBinaryChunk", MethodFrame::brief);
    auto chunk = chunkOf(m_data, offset, count);
    return chunk.data() && out.append(chunk);
}

bool ClsBinData::GetEncoded(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncoded", MethodFrame::brief);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return encode.encodeBinary(m_data, out, false, frame.log());
}

bool ClsBinData::GetEncodedChunk(int64_t offset, int64_t count, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetEncodedChunk", MethodFrame::brief);
    auto chunk = chunkOf(m_data, offset, count);
    return chunk.data() && DataBuffer::encodeByName(encoding, chunk.data(), chunk.size(), out.getUtf8SbRw());
}

bool ClsBinData::GetEncodedSb(const XString& encoding, ClsStringBuilder& out) {
    CritSecPairExitor lock(*this, out);
    MethodFrame frame(*this, "GetEncodedSb", MethodFrame::brief);
    XString text;
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return encode.encodeBinary(m_data, text, false, frame.log()) && out.append(text);
}

uint32_t ClsBinData::number(int index, size_t size, bool littleEndian) const {
    CritSecExitor lock(*this);
    if (index < 0 || m_data.getSize() < size || size_t(index) > m_data.getSize() - size) return 0;
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i)
        value = value << 8 | m_data.byteAt(size_t(index) + (littleEndian ? size - 1 - i : i));
    return value;
}

bool ClsBinData::GetString(const XString& charset, XString& out) {
    MethodFrame frame(*this, "GetString", MethodFrame::brief);
    return out.appendFromCharsetDb(m_data, charset);
}

bool ClsBinData::GetTextChunk(int64_t startIndex, int64_t count, const XString& charset, XString& out) {
    MethodFrame frame(*this, "GetTextChunk", MethodFrame::brief);
    if (startIndex < 0 || count < 0 || size_t(startIndex) + size_t(count) > m_data.getSize()) return false;
    return out.appendFromCharsetN(m_data.bytes().data() + startIndex, size_t(count), charset);
}

bool ClsBinData::LoadBinary(const DataBuffer& bytes) {
    CritSecExitor lock(*this);
    m_data.copyFrom(bytes);
    return true;
}

bool ClsBinData::LoadEncoded(TextView text, const XString& encoding) {
    MethodFrame frame(*this, "LoadEncoded", MethodFrame::brief);
    return appendEncoded(text, encoding, false);
}

bool ClsBinData::LoadFile(const XString& path) {
    MethodFrame frame(*this, "LoadFile", MethodFrame::brief);
    return m_data.loadFileX(path, frame.log());
}

bool ClsBinData::RemoveChunk(int64_t offset, int64_t count) {
    MethodFrame frame(*this, "RemoveChunk", MethodFrame::brief);
    return m_data.removeChunk(offset, count);
}

bool ClsBinData::SecureClear() {
    MethodFrame frame(*this, "SecureClear");
    m_data.secureClear();
    return true;
}

bool ClsBinData::WriteFile(const XString& path) {
    MethodFrame frame(*this, "WriteFile", MethodFrame::brief);
    return m_data.saveToFileUtf8(path, frame.log());
}

}  // namespace quarvel
