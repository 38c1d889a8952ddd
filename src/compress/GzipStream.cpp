#include "compress/GzipStream.h"

#include <algorithm>

#include "compress/Deflate.h"
#include "compress/FileCodec.h"
#include "compress/Inflate.h"
#include "compress/SourceWindow.h"
#include "compress/SummedOutput.h"
#include "io/DataSource.h"
#include "io/FileInfo.h"
#include "io/FileSys.h"
#include "io/Output.h"

namespace quarvel {

namespace {

constexpr size_t trailerSize = 8;
constexpr uint8_t operatingSystem = 11;

bool reportBadHeader(const GzipHeader& header, LogBase& log) {
    if (header.hasSignature()) return fail(log, "Invalid GZip compression method");
    log.LogDataHex("initialBytes", header.start().data(), header.start().size());
    return fail(log, "Invalid GZip ID");
}

bool reportMissing(GzipHeader::Part part, LogBase& log) {
    switch (part) {
        case GzipHeader::Part::fixed:
            return fail(log, "Failed to read 1st 10 bytes.");
        case GzipHeader::Part::extraLength:
            return fail(log, "Failed to read XLEN");
        case GzipHeader::Part::extra:
            return fail(log, "Failed to read extra field");
        case GzipHeader::Part::fileName:
            return fail(log, "Failed to read original filename");
        case GzipHeader::Part::comment:
            return fail(log, "Failed to read comment");
        default:
            return fail(log, "Failed to read CRC");
    }
}

// A text ends at its first zero byte, or the reader would take the rest for something else.
void appendText(DataBuffer& out, const XString& text) { out.append(text.getUtf8(), std::strlen(text.getUtf8()) + 1); }

}  // namespace

// Writing

bool buildGzipHeader(DataBuffer& out, const GzipMember& member, LogBase& log) {
    const auto& [level, modTime, fileName, comment, extra] = member;
    if (extra.getSize() > 0xFFFF) return fail(log, "The extra data are longer than 65535 bytes.");
    const auto extraSize = uint16_t(extra.getSize());
    const bool hasName = *fileName.getUtf8(), hasComment = *comment.getUtf8();
    if (!modTime && log.isVerbose()) log.LogInfo("Not including file last-mod time in Gzip");
    const uint8_t start[] = {0x1F, 0x8B, 8, uint8_t((extraSize ? 4 : 0) | (hasName ? 8 : 0) | (hasComment ? 16 : 0))};
    out.append(start);
    out.appendUint32LE(modTime ? modTime->getUnixTime32() : 0);
    out.appendTwoBytes(0, operatingSystem);
    if (extraSize) {
        out.appendUint16LE(extraSize);
        out.append(extra.getData(), extraSize);
    }
    if (hasName) appendText(out, fileName);
    if (hasComment) appendText(out, comment);
    return true;
}

void writeDefaultGzipHeader(DataBuffer& out, LogBase&) {
    static constexpr uint8_t header[] = {0x1F, 0x8B, 8, 0, 0, 0, 0, 0, 0, operatingSystem};
    out.append(header);
}

void appendGzipTrailer(DataBuffer& out, uint32_t crc32, uint32_t size) {
    out.appendUint32LE(crc32);
    out.appendUint32LE(size);
}

bool gzipSource(_qvDataSource& source, _qvOutput& output, const GzipMember& member, const _qvIoParams& io,
                LogBase& log) {
    LogContextExitor context(log, "gzipSource");
    DataBuffer frame;
    if (!buildGzipHeader(frame, member, log)) return false;
    if (!output.writeDb(frame, io, log)) return fail(log, "Failed to write gzip header to output");
    uint32_t crc;
    uint64_t size;
    if (!deflateSourceWithCrc(source, output, crc, size, member.level, io, log))
        return fail(log, "Failed to deflate to output");
    frame.clear();
    appendGzipTrailer(frame, crc, uint32_t(size));
    return output.writeDb(frame, io, log);
}

bool gzipDbToDb(const DataBuffer& in, DataBuffer& out, int level, ProgressMonitor* monitor, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return gzipSource(source, output, {.level = level}, monitor, log);
}

bool gzipFile(TextView inPath, TextView outPath, ProgressMonitor* monitor, LogBase& log) {
    qvFileInfo info;
    GzipMember member;
    member.modTime = info.loadFileInfoUtf8(inPath, log) ? info.lastModified : FileTime64();
    FileSys::getFilenamePart(inPath, member.fileName);
    const _qvIoParams io(monitor);
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return gzipSource(in, out, member, io, log); });
}

// Reading

GzipDecoder::GzipDecoder() = default;
GzipDecoder::~GzipDecoder() = default;

bool GzipDecoder::hasHeader(LogBase& log) const { return !m_first || reportMissing(m_header.part(), log); }

bool GzipDecoder::decode(std::span<const uint8_t>& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    while (!in.empty() && !isEnded()) {
        switch (m_step) {
            case Step::header: {
                // What does not begin like another member does not belong to the data.
                static constexpr uint8_t signature[] = {0x1F, 0x8B};
                if (!m_first && m_header.length() < 2 && in.front() != signature[m_header.length()]) {
                    m_step = Step::ended;
                    break;
                }
                if (!m_first && m_header.length() < 2) {
                    auto byte = in.first(1);
                    m_header.read(byte);
                    in = in.subspan(1);
                    break;
                }
                if (!m_header.read(in)) return reportBadHeader(m_header, log);
                if (!m_header.isComplete()) break;
                m_inflater = std::make_unique<InflateState>(false);
                m_crc = m_size = 0;
                m_first = false;
                m_step = Step::data;
                break;
            }
            case Step::data: {
                size_t unconsumed;
                SummedOutput summed(out);
                summed.crc = m_crc;
                if (!m_inflater->inflateBlock(in, unconsumed, summed, io, log)) return false;
                m_crc = summed.crc;
                m_size += uint32_t(summed.getBytesWritten());
                in = in.last(unconsumed);
                if (m_inflater->isFinished()) m_step = Step::trailer;
                break;
            }
            case Step::trailer: {
                const size_t count = std::min(trailerSize - m_trailer.getSize(), in.size());
                m_trailer.append(in.first(count));
                in = in.subspan(count);
                if (m_trailer.getSize() < trailerSize) break;
                DataBuffer expected;
                appendGzipTrailer(expected, m_crc, m_size);
                m_isDamaged |= !m_trailer.equals(expected);
                m_trailer.clear();
                m_header = {};
                m_step = Step::header;
                break;
            }
            case Step::ended:
                break;
        }
    }
    return true;
}

uint32_t consumeGzipHeader(_qvDataSource& source, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "consumeGzipHeader");
    GzipHeader header;
    uint8_t buffer[1024];
    while (!header.isComplete()) {
        const size_t count =
            source.readSourceBytes(buffer, std::min(header.needs(), sizeof buffer), io, timeoutMs, log);
        std::span<const uint8_t> bytes(buffer, count);
        if (count == 0) return reportMissing(header.part(), log);
        if (!header.read(bytes)) return reportBadHeader(header, log);
    }
    return header.length();
}

static bool decodeSource(GzipDecoder& decoder, _qvDataSource& source, _qvOutput& output, const _qvIoParams& io,
                         LogBase& log, uint32_t timeoutMs) {
    LogContextExitor context(log, "unGzipSource");
    SourceWindow window(source, io, log, timeoutMs);
    while (!window.ended() && !decoder.isEnded()) {
        if (!window.readMore()) return fail(log, "Data source read failed.");
        std::span<const uint8_t> bytes = window.unread();
        if (!decoder.decode(bytes, output, io, log)) return false;
        window.keep(bytes);
    }
    if (!window.unread().empty()) source.seekRelative(-int64_t(window.unread().size()), log);
    return decoder.hasHeader(log);
}

bool unGzipSource(_qvDataSource& source, _qvOutput& output, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log) {
    GzipDecoder decoder;
    return decodeSource(decoder, source, output, io, log, timeoutMs);
}

bool unGzipDbToDb(const DataBuffer& in, DataBuffer& out, ProgressMonitor* monitor, LogBase& log) {
    DataBuffer result;
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(result);
    const bool done = unGzipSource(source, output, 0, monitor, log);
    out.takeDb(result);
    return done;
}

static bool unGzipWhole(_qvDataSource& source, _qvOutput& output, const _qvIoParams& io, LogBase& log) {
    GzipDecoder decoder;
    if (!decodeSource(decoder, source, output, io, log, SourceWindow::usualTimeoutMs)) return false;
    return decoder.isWhole() || fail(log, "The gzip data are cut off.");
}

bool unGzipFile(TextView inPath, TextView outPath, ProgressMonitor* monitor, LogBase& log) {
    const _qvIoParams io(monitor);
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return unGzipWhole(in, out, io, log); });
}

bool inPlaceUnGzipFile(TextView path, int64_t gzBeginIndex, ProgressMonitor* monitor, LogBase& log) {
    const _qvIoParams io(monitor);
    return codeFile(path, path, io, log, [&](_qvDataSource& in, _qvOutput& out) {
        if (gzBeginIndex) log.LogDataInt64("gzBeginIndex", gzBeginIndex);
        if (!in.copyNToOutput(out, gzBeginIndex, io, 0, log)) return false;
        return unGzipWhole(in, out, io, log) || fail(log, "Failed to unGzip output file");
    });
}

}  // namespace quarvel
