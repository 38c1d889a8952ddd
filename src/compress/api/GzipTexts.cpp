#include "archive/tar/StreamingUntar.h"
#include "compress/Deflate.h"
#include "compress/GzipReader.h"
#include "compress/Inflate.h"
#include "compress/api/Gzip.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "io/EnsureDir.h"
#include "io/FileDataSource.h"
#include "io/Output.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"

namespace quarvel {

namespace {

constexpr uint32_t readTimeoutMs = 30000;

// Inflates a bare stream, which must be whole. Bytes behind it don't matter, and nothing becomes nothing.
bool inflateWhole(std::span<const uint8_t> bytes, DataBuffer& out, LogBase& log) {
    if (bytes.empty()) return true;
    InflateState inflater(false);
    OutputDataBuffer output(out);
    size_t unconsumed;
    if (!inflater.inflateBlock(bytes, unconsumed, output, {}, log)) return false;
    return inflater.isFinished() || fail(log, "The deflate data are cut off.");
}

// Blocks of a form in the format "asc-gzip": their two lengths, then a zlib header, deflate data and what may follow.
bool unAscGzip(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    size_t at = 0;
    do {
        uint16_t size, plainSize;
        if (!in.parseUint16(at, false, size)) return fail(log, "Failed to get compressed len (asc-gzip)");
        if (!in.parseUint16(at, false, plainSize)) return fail(log, "Failed to get uncompressed len (asc-gzip)");
        if (size == 0) return fail(log, "memory allocation failed (asc-gzip).");
        if (in.getSize() - at < size) return fail(log, "Failed to get compressed data (asc-gzip).");
        constexpr size_t zlibHeader = 2;
        if (size <= zlibHeader) return fail(log, "An asc-gzip block is too short.");
        if (!inflateWhole(in.bytes().subspan(at + zlibHeader, size - zlibHeader), out, log))
            return fail(log, "Failed to inflate asc-gzip");
        at += size;
    } while (at < in.getSize());
    return true;
}

}  // namespace

bool ClsGzip::DeflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "DeflateStringENC");
    LogBase& log = frame.log();
    log.LogDataX("charset", charset);
    log.LogDataX("encoding", encoding);
    DataBuffer bytes, packed;
    if (!convertToBytesByCharsetName(charset, text, bytes, false, log)) return frame.finish(false);
    log.LogDataInt64("inputLen", int64_t(bytes.getSize()));
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return frame.finish(deflateDbToDb(bytes, packed, DeflateForm::bare, get_CompressionLevel(), nullptr, log) &&
                        encode.encodeBinary(packed, out, false, log));
}

bool ClsGzip::InflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "InflateStringENC", MethodFrame::brief);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    DataBuffer packed, bytes;
    encode.decodeString(text, packed, false, frame.log());
    if (!inflateWhole(packed.bytes(), bytes, frame.log())) return fail(frame.log(), "Invalid compressed data (A)");
    return out.appendFromCharsetDb(bytes, charset, &frame.log());
}

bool ClsGzip::Encode(const DataBuffer& data, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "Encode");
    LogNull quiet;
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return frame.finish(encode.encodeBinary(data, out, false, quiet));
}

bool ClsGzip::Decode(const XString& text, const XString& encoding, DataBuffer& out) {
    MethodFrame frame(*this, "Decode");
    LogNull quiet;
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return frame.finish(encode.decodeString(text, out, false, quiet));
}

bool ClsGzip::ReadFile(const XString& path, DataBuffer& out) {
    MethodFrame frame(*this, "ReadFile", MethodFrame::brief);
    return out.loadFileUtf8(path, frame.log());
}

bool ClsGzip::WriteFile(const XString& path, const DataBuffer& data) {
    MethodFrame frame(*this, "WriteFile", MethodFrame::brief);
    return data.saveToFileUtf8(path, frame.log());
}

bool ClsGzip::UnTarGz(const XString& path, const XString& directory, bool noAbsolutePaths, ProgressEvent* progress) {
    MethodFrame frame(*this, "UnTarGz");
    LogBase& log = frame.log();
    log.LogDataX("filename", path);
    log.LogDataX("untarDir", directory);
    log.LogDataLong("noAbsolute", noAbsolutePaths);
    m_lastInputPath = path;
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, log)) {
        log.LogError("Failed to open file");
        log.LogDataX("filename", path);
        return frame.finish(false);
    }
    ProgressMonitor monitor(*this, progress, source.getFileSize64(&log));
    source.progressByCount = true;
    if (!ensureDirUtf8(directory, log)) {
        log.LogError("Failed to set or create directory to untar root");
        log.LogDataX("untarRoot", directory);
        return frame.finish(false);
    }
    UntarSettings settings;
    settings.directory = directory;
    settings.noAbsolutePaths = noAbsolutePaths;
    return frame.finish(unTarGzSource(source, settings, &monitor, log));
}

bool ClsGzip::unTarGzSource(_qvDataSource& source, const UntarSettings& settings, const _qvIoParams& io, LogBase& log) {
    GzipHeader header;
    while (!header.isComplete()) {
        uint8_t buffer[1024];
        const size_t count =
            source.readSourceBytes(buffer, std::min(header.needs(), sizeof buffer), io, readTimeoutMs, log);
        std::span<const uint8_t> bytes(buffer, count);
        if (count == 0) return fail(log, "(unTarGz) " + std::string(GzipReader::missingPart(header.part())));
        if (!header.read(bytes))
            return fail(
                log, header.hasSignature() ? "(unTarGz) Invalid GZip compression method" : "(unTarGz) Invalid GZip ID");
    }
    takeHeader(header);
    log.LogInfo("GZip header OK.");
    source.rewindSource();
    StreamingUntar untar(settings);
    return untar.finishAfter(GzipReader().readAll(
                                 source, [&](const GzipHeader*) { return &untar; }, io, log),
                             log);
}

bool ClsGzip::XfdlToXml(const XString& xfdl, XString& out) {
    MethodFrame frame(*this, "XfdlToXml");
    LogBase& log = frame.log();
    XString lines(xfdl);
    lines.toCRLF();
    std::string_view encoded = lines.view(), firstLine;
    const size_t lineEnd = encoded.find('\n');
    if (lineEnd == std::string_view::npos) {
        log.LogInfo("No LF found?");
    } else {
        firstLine = encoded.substr(0, lineEnd);
        encoded.remove_prefix(lineEnd + 1);
    }
    StringBuffer format{TextView(firstLine)};
    format.trim();
    if (lineEnd != std::string_view::npos) log.LogDataSb("firstLine", format);

    DataBuffer packed, xml;
    ContentCoding::decodeBase64ToDb(encoded, packed);
    log.LogDataInt64("decodedSize", int64_t(packed.getSize()));
    if (!(format.containsNoCase("asc-gzip") ? unAscGzip(packed, xml, log) : uncompressMemory(packed, xml, {}, log)))
        return frame.finish(false);

    StringBuffer charset;
    xml.getXmlCharset(charset);
    if (charset.containsNoCase("gzip")) charset.clear();
    if (xml.text().starts_with("\xEF\xBB\xBF")) charset.setString("utf-8");
    if (charset.isEmpty())
        charset.setString(isValidUtf8Text(xml.text()) ? "utf-8" : "windows-1252");
    else
        log.LogDataSb("charset", charset);
    log.LogDataInt64("ungzippedSize", int64_t(xml.getSize()));
    out.appendFromCharsetDb(xml, charset);
    if (out.isEmpty()) out.appendFromCharsetDb(xml, "windows-1252");
    return frame.finish(true);
}

}  // namespace quarvel
