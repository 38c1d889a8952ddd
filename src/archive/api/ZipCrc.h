#pragma once

#include "core/ClsBase.h"
#include "core/ProgressEvent.h"
#include "crypto/hash/ZipCrcEngine.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;

// The CRC-32 that zip archives have, of bytes, texts and files. Half of all are negative in JavaScript.
class ClsZipCrc final : public ClsBase {
public:
    int CalculateCrc(const DataBuffer& bytes);
    int CrcBd(ClsBinData& data);
    int CrcSb(ClsStringBuilder& text, const XString& charset);
    int CrcString(const XString& text, const XString& charset);
    int FileCrc(const XString& path, ProgressEvent* progress);  // LastMethodSuccess tells a failure from a CRC of 0
    void ToHex(uint32_t crc, XString& out) const;

    // In pieces. What comes behind EndStream continues the same CRC.
    void BeginStream();
    void MoreData(const DataBuffer& bytes);
    int EndStream() const;

private:
    ZipCRC m_stream;
};

}  // namespace quarvel
