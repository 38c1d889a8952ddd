#include "archive/api/ZipCrc.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "core/ProgressMonitor.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

int crcOf(const DataBuffer& bytes) { return int(ZipCRC::bufferCRC(bytes.getData(), bytes.getSize())); }

}  // namespace

int ClsZipCrc::CalculateCrc(const DataBuffer& bytes) {
    MethodFrame frame(*this, "CalculateCrc", MethodFrame::brief);
    frame.log().LogDataInt64("szInput", int64_t(bytes.getSize()));
    return crcOf(bytes);
}

int ClsZipCrc::CrcBd(ClsBinData& data) {
    MethodFrame frame(*this, "CrcBd", MethodFrame::brief);
    return data.read(crcOf);
}

int ClsZipCrc::CrcSb(ClsStringBuilder& text, const XString& charset) {
    MethodFrame frame(*this, "CrcSb", MethodFrame::brief);
    DataBuffer bytes;
    text.read([&](const XString& content) { return content.getConvertedByName(charset, bytes); });
    return crcOf(bytes);
}

int ClsZipCrc::CrcString(const XString& text, const XString& charset) {
    MethodFrame frame(*this, "CrcString", MethodFrame::brief);
    DataBuffer bytes;
    text.getConvertedByName(charset, bytes);
    const int crc = crcOf(bytes);
    if (frame.log().isVerbose()) frame.log().LogDataInt64("crc", uint32_t(crc));
    return crc;
}

int ClsZipCrc::FileCrc(const XString& path, ProgressEvent* progress) {
    MethodFrame frame(*this, "FileCrc");
    bool ok;
    const auto size = int64_t(FileSys::fileSize64(path, ok, frame.log()));
    uint32_t crc = 0;
    if (ok) {
        ProgressMonitor monitor(*this, progress, size);
        ok = ZipCRC::fileCRC(path, crc, &monitor, frame.log());
        if (ok) monitor.consumeRemaining(frame.log());
    }
    put_LastMethodSuccess(frame.finish(ok));
    return int(crc);
}

void ClsZipCrc::ToHex(uint32_t crc, XString& out) const {
    const uint8_t bytes[] = {uint8_t(crc >> 24), uint8_t(crc >> 16), uint8_t(crc >> 8), uint8_t(crc)};
    out.clear();
    out.appendHexBytes(bytes, sizeof bytes);
}

void ClsZipCrc::BeginStream() {
    CritSecExitor lock(*this);
    m_stream.beginStream();
}

void ClsZipCrc::MoreData(const DataBuffer& bytes) {
    CritSecExitor lock(*this);
    m_stream.moreData(bytes.getData(), bytes.getSize());
}

int ClsZipCrc::EndStream() const {
    CritSecExitor lock(*this);
    return int(m_stream.endStream());
}

}  // namespace quarvel
