#include "compress/Deflate.h"
#include "compress/GzipReader.h"
#include "compress/api/Gzip.h"
#include "core/MethodFrame.h"
#include "io/FileDataSource.h"
#include "io/Output.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr uint32_t readTimeoutMs = 30000;

bool reportError(LogBase& log, TextView message) {
    log.LogError(message);
    return false;
}

// Blocks of a form in the format "asc-gzip": their two lengths, then a zlib header, deflate data and what may follow.
bool unAscGzip(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    size_t at = 0;
    do {
        uint16_t size, plainSize;
        if (!in.parseUint16(at, false, size)) return reportError(log, "Failed to get compressed len (asc-gzip)");
        if (!in.parseUint16(at, false, plainSize)) return reportError(log, "Failed to get uncompressed len (asc-gzip)");
        if (size == 0) return reportError(log, "memory allocation failed (asc-gzip).");
        if (in.getSize() - at < size) return reportError(log, "Failed to get compressed data (asc-gzip).");
        DataBuffer block;
        block.borrowData(in.bytes().subspan(at, size));
        at += size;
        if (size < 2) return reportError(log, "An asc-gzip block is too short.");
        block.borrowData(block.bytes().subspan(2));
        if (!inflateDbToDb(false, block, out, false, {}, 0, log)) return reportError(log, "Failed to inflate asc-gzip");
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
    return frame.finish(deflateDbToDb(false, bytes, packed, m_level, nullptr, log) &&
                        encode.encodeBinary(packed, out, false, log));
}

bool ClsGzip::InflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    ContextFrame frame(*this, "InflateStringENC");
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    DataBuffer packed, bytes, utf8;
    encode.decodeString(text, packed, false, frame.log());
    if (!inflateDbToDb(false, packed, bytes, false, {}, readTimeoutMs, frame.log()))
        return reportError(frame.log(), "Invalid compressed data (A)");
    EncodingConvert().convertFromCharsetName(charset, codepage::utf8, bytes.getData(), bytes.getSize(), utf8,
                                             frame.log());
    return out.appendUtf8(utf8.text());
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
    ContextFrame frame(*this, "ReadFile");
    return out.loadFileUtf8(path, frame.log());
}

bool ClsGzip::WriteFile(const XString& path, const DataBuffer& data) {
    ContextFrame frame(*this, "WriteFile");
    return data.saveToFileUtf8(path, frame.log());
}

bool ClsGzip::UnTarGz(const XString& path, const XString& directory, bool noAbsolutePaths, ProgressEvent*) {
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
    GzipHeader header;
    while (!header.isComplete()) {
        uint8_t buffer[1024];
        const size_t count =
            source.readSourceBytes(buffer, std::min(header.needs(), sizeof buffer), {}, readTimeoutMs, log);
        std::span<const uint8_t> bytes(buffer, count);
        if (count == 0)
            return frame.finish(reportError(log, "(unTarGz) " + std::string(GzipReader::missingPart(header.part()))));
        if (!header.read(bytes))
            return frame.finish(reportError(log, header.hasSignature() ? "(unTarGz) Invalid GZip compression method"
                                                                       : "(unTarGz) Invalid GZip ID"));
    }
    takeHeader(header);
    log.LogInfo("GZip header OK.");
    return frame.finish(reportError(log, "Tar archives cannot be unpacked yet."));
}

bool ClsGzip::XfdlToXml(const XString& xfdl, XString& out) {
    MethodFrame frame(*this, "XfdlToXml");
    LogBase& log = frame.log();
    std::string_view encoded = xfdl.view(), firstLine;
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
        charset.setString("windows-1252");
    else
        log.LogDataSb("charset", charset);
    log.LogDataInt64("ungzippedSize", int64_t(xml.getSize()));
    out.appendFromCharsetDb(xml, charset);
    if (out.isEmpty()) out.appendFromCharsetDb(xml, "windows-1252");
    return frame.finish(true);
}

}  // namespace quarvel
