#include "compress/GzipReader.h"

#include <algorithm>

#include "compress/Inflate.h"
#include "compress/Lzw.h"
#include "compress/SourceWindow.h"
#include "compress/SummedOutput.h"
#include "core/ByteReader.h"
#include "core/DataBuffer.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

namespace {

constexpr uint8_t signatureStart = 0x1F, gzipMark = 0x8B, compressMark = 0x9D;
constexpr size_t trailerSize = 8;

// Keeps the beginning of what may turn out to be no member. What is longer is one.
class HeldOutput final : public _qvOutput {
public:
    explicit HeldOutput(_qvOutput& next) : m_next(next) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        constexpr size_t most = 1 << 20;
        if (m_passesOn) return m_next.writeBytes(bytes, count, io, log);
        m_held.append(bytes, count);
        return m_held.getSize() <= most || passOn(io, log);
    }
    bool passOn(const _qvIoParams& io, LogBase& log) {
        if (std::exchange(m_passesOn, true)) return true;
        return m_next.writeBytes(m_held.getData(), m_held.getSize(), io, log);
    }
    bool passesOn() const { return m_passesOn; }

private:
    _qvOutput& m_next;
    DataBuffer m_held;
    bool m_passesOn = false;
};

}  // namespace

const char* GzipReader::missingPart(GzipHeader::Part part) {
    switch (part) {
        case GzipHeader::Part::fixed:
            return "Failed to get gzip signature";
        case GzipHeader::Part::extraLength:
            return "Failed to get extra length";
        case GzipHeader::Part::extra:
            return "Failed to get extra data";
        case GzipHeader::Part::fileName:
            return "Failed to get filename";
        case GzipHeader::Part::comment:
            return "Failed to get comment";
        default:
            return "Failed to get CRC";
    }
}

// Leaves the window on the first byte of a signature.
GzipReader::Found GzipReader::findSignature(SourceWindow& window, LogBase& log) {
    for (bool first = true;;) {
        std::span<const uint8_t> bytes = window.unread();
        while (bytes.size() < 2) {
            if (window.ended()) return Found::nothing;
            if (!window.readMore()) return Found::failure;
            bytes = window.unread();
        }
        if (first && !m_header && bytes[0] == 'P' && bytes[1] == 'K') {
            log.LogError("This is a zip archive, not a GZIP.");
            return Found::failure;
        }
        first = false;
        auto isSignature = [](uint8_t a, uint8_t b) {
            return a == signatureStart && (b == gzipMark || b == compressMark);
        };
        const auto at = std::adjacent_find(bytes.begin(), bytes.end(), isSignature);
        if (at != bytes.end()) {
            m_skipped = m_skipped || at != bytes.begin();
            window.keep({at, bytes.end()});
            return at[1] == gzipMark ? Found::gzip : Found::compress;
        }
        m_skipped = true;
        window.keep(bytes.last(1));
    }
}

bool GzipReader::readHeader(SourceWindow& window, GzipHeader& header, LogBase& log) {
    for (;;) {
        std::span<const uint8_t> bytes = window.unread();
        const bool valid = header.read(bytes);
        window.keep(bytes);
        if (!valid) {
            log.LogError("Invalid GZip compression method");
            log.LogDataLong("compressionMethod", header.method());
            return false;
        }
        if (header.isComplete()) break;
        if (window.ended() || !window.readMore()) return fail(log, missingPart(header.part()));
    }
    if (!header.fileName.isEmpty()) log.LogDataSb("Filename", header.fileName);
    if (!header.comment.isEmpty()) log.LogDataSb("Comment", header.comment);
    if (header.hasCrc()) log.LogHex("storedCrc", header.storedCrc());
    return true;
}

bool GzipReader::readData(SourceWindow& window, _qvOutput& output, const _qvIoParams& io, LogBase& log) {
    SummedOutput summed(output);
    {
        LogContextExitor context(log, "inflateFromSource");
        InflateState inflater(false);
        for (;;) {
            size_t unconsumed;
            if (!inflater.inflateBlock(window.unread(), unconsumed, summed, io, log))
                return fail(log, "Failed to inflate");
            window.keep(window.unread().last(unconsumed));
            if (inflater.isFinished()) break;
            if (window.ended() || !window.readMore()) return fail(log, "The gzip data are cut off.");
        }
    }
    while (window.unread().size() < trailerSize) {
        if (!window.ended() && window.readMore()) continue;
        if (window.unread().empty()) log.LogInfo("End of stream encountered prior to CRC32 and ISIZE.");
        log.LogDataInt64("nReceived", int64_t(window.unread().size()));
        return fail(log, "Failed to get CRC32 and ISIZE");
    }
    ByteReader trailer(window.unread());
    uint32_t crc, size;
    if (!trailer.u32le(crc) || !trailer.u32le(size) || crc != summed.crc || size != uint32_t(summed.getBytesWritten()))
        return fail(log, "The data do not match their CRC32 and ISIZE.");
    window.keep(trailer.rest());
    return true;
}

bool GzipReader::readAll(_qvDataSource& source, const OutputFor& outputFor, const _qvIoParams& io, LogBase& log) {
    SourceWindow window(source, io, log);
    m_header.reset();
    m_skipped = false;
    _qvOutput* output = nullptr;
    for (;;) {
        const Found found = findSignature(window, log);
        if (output && (found == Found::nothing || found == Found::compress)) return true;
        if (found == Found::failure) return false;
        if (found == Found::nothing) return fail(log, "Failed to get 1st gzip signature bytes");

        if (found == Found::compress) {
            output = outputFor(nullptr);
            if (!output) return fail(log, "Failed to create output file.");
            if (!source.seekRelative(2 - int64_t(window.unread().size()), log)) return false;
            return QuarvelLzw().decompressStream(source, *output, false, io, log);
        }
        GzipHeader header;
        if (!readHeader(window, header, log)) {
            // Behind the members and some other bytes, what looks like a signature need not be one.
            if (!output || !m_skipped || window.failed()) return false;
            continue;
        }
        if (output && m_skipped) {
            HeldOutput held(*output);
            if (!readData(window, held, io, log)) {
                if (held.passesOn() || window.failed() || io.checkAborted(log)) return false;
                log.LogInfo("What follows the last gzip member is none.");
                return true;
            }
            if (!held.passOn(io, log)) return false;
            m_header = std::move(header);
            m_skipped = false;
            continue;
        }
        m_header = std::move(header);
        if (!output) output = outputFor(&*m_header);
        if (!output) return fail(log, "Failed to open output file.");
        if (!readData(window, *output, io, log)) return false;
        m_skipped = false;
        if (!window.unread().empty())
            log.LogDataInt64("numBytesProcessed", int64_t(source.getByteCount() - window.unread().size()));
    }
}

bool GzipReader::examine(_qvDataSource& source, const _qvIoParams& io, LogBase& log) {
    SourceWindow window(source, io, log);
    m_header.reset();
    switch (findSignature(window, log)) {
        case Found::failure:
            return false;
        case Found::nothing:
            return fail(log, "Failed to get 1st gzip signature bytes");
        case Found::compress:
            return true;
        case Found::gzip:
            break;
    }
    GzipHeader header;
    if (!readHeader(window, header, log)) return false;
    m_header = std::move(header);
    return true;
}

}  // namespace quarvel
