#include "compress/api/CompressionCall.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "platform/Clock.h"

namespace quarvel {

static void logSize(LogBase& log, TextView tag, const DataBuffer& data) {
    log.LogDataInt64(tag, int64_t(data.getSize()));
}

ClsCompression::ClsCompression() {
    m_settings.change([](auto& settings) {
        settings.algorithm.setFromUtf8("ppmd");
        settings.charset.setByCodePage(codepage::ansi);
    });
}

ClsCompression::Call::Call(ClsCompression& object, TextView method) : MethodFrame(object, method) {
    object.m_settings.read([&](auto& settings) {
        object.m_charset = settings.charset;
        object.m_encode = settings.encode;
        object.m_compress.algorithm = settings.algorithmId;
    });
    object.m_compress.level = object.m_deflateLevel;
}

// Properties

void ClsCompression::get_Algorithm(XString& out) const {
    m_settings.read([&](auto& settings) { out.copyFromX(settings.algorithm); });
}

void ClsCompression::put_Algorithm(const XString& name) {
    StringBuffer wanted(name);
    wanted.trim();
    wanted.toLowerCase();
    auto choose = [&](const char* algorithm, QuarvelCompress::Algorithm id) {
        m_settings.change([&](auto& settings) {
            settings.algorithm.setFromUtf8(algorithm);
            settings.algorithmId = id;
        });
    };
    if (wanted.equals("deflate")) return choose("deflate", QuarvelCompress::rawDeflate);
    if (wanted.contains("zlib")) return choose("zlib", QuarvelCompress::zlib);
    if (wanted.contains("bz")) return choose("bz2", QuarvelCompress::bzip2);
    if (wanted.contains("none")) return choose("none", QuarvelCompress::none);
    if (wanted.contains("lz")) return choose("lzw", QuarvelCompress::lzw);
    if (wanted.isEmpty() || wanted.contains("ppm")) return choose("ppmd", QuarvelCompress::ppmd);
    m_settings.change([&](auto& settings) {
        settings.algorithm = name;
        settings.algorithmId = unknownAlgorithm;
    });
}

bool ClsCompression::knowsAlgorithm(LogBase& log) {
    if (m_compress.algorithm != unknownAlgorithm) return true;
    XString name;
    get_Algorithm(name);
    log.LogError("Algorithm is not one that is known. There are deflate, zlib, bz2, lzw, ppmd and none.");
    log.LogDataX("Algorithm", name);
    return false;
}

void ClsCompression::get_Charset(XString& out) const {
    m_settings.read([&](auto& settings) { out.setFromUtf8(settings.charset.getName()); });
}
void ClsCompression::put_Charset(const XString& name) {
    m_settings.change([&](auto& settings) { settings.charset.setByName(name); });
}
void ClsCompression::get_EncodingMode(XString& out) const {
    m_settings.read([&](auto& settings) { settings.encode.get_EncodingMode(out); });
}
void ClsCompression::put_EncodingMode(const XString& name) {
    m_settings.change([&](auto& settings) { settings.encode.put_EncodingMode(name); });
}

// Text and bytes

bool ClsCompression::toBytes(const XString& text, DataBuffer& out, LogBase& log) {
    return prepInputString(m_charset, text, out, false, true, log);
}

// Text is read as UTF-8 when the charset that was set is unknown.
int ClsCompression::textCodePage() {
    if (m_charset.getCodePage() == 0) m_charset.setByCodePage(codepage::utf8);
    return m_charset.getCodePage();
}

bool ClsCompression::appendText(int codePage, const DataBuffer& bytes, XString& out, LogBase& log) {
    const size_t before = out.getSizeUtf8();
    return bytes.isEmpty() || bytesToTextCp(codePage, bytes, out, log) || out.getSizeUtf8() > before ||
           out.appendAnsi(bytes.text());
}

bool ClsCompression::appendCharsetText(const DataBuffer& bytes, XString& out, LogBase& log) {
    return bytes.isEmpty() || appendText(textCodePage(), bytes, out, log);
}

// Wholes

bool ClsCompression::run(Whole work, const DataBuffer& in, DataBuffer& out, ProgressEvent* progress, LogBase& log) {
    ProgressMonitor monitor(*this, progress, int64_t(in.getSize()));
    DataBuffer result;
    if (!knowsAlgorithm(log) || !(m_compress.*work)(in, result, &monitor, log)) return false;
    monitor.consumeRemaining(log);
    out.takeDb(result);
    return true;
}

bool ClsCompression::CompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    Call frame(*this, "CompressBytes");
    logSize(frame.log(), "inSize", data);
    const bool done = run(&QuarvelCompress::compressBytes, data, out, progress, frame.log());
    logSize(frame.log(), "outSize", out);
    return frame.finish(done);
}

bool ClsCompression::CompressBytesENC(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    Call frame(*this, "CompressBytesENC");
    logSize(frame.log(), "InSize", data);
    DataBuffer packed;
    return frame.finish(run(&QuarvelCompress::compressBytes, data, packed, progress, frame.log()) &&
                        m_encode.encodeBinary(packed, out, false, frame.log()));
}

bool ClsCompression::CompressString(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    Call frame(*this, "CompressString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) &&
                        run(&QuarvelCompress::compressBytes, bytes, out, progress, frame.log()));
}

bool ClsCompression::CompressStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    Call frame(*this, "CompressStringENC");
    DataBuffer bytes, packed;
    return frame.finish(toBytes(text, bytes, frame.log()) &&
                        run(&QuarvelCompress::compressBytes, bytes, packed, progress, frame.log()) &&
                        m_encode.encodeBinary(packed, out, false, frame.log()));
}

bool ClsCompression::CompressSb(ClsStringBuilder& text, ClsBinData& out, ProgressEvent* progress) {
    Call frame(*this, "CompressSb");
    DataBuffer bytes, packed;
    return frame.finish(toBytes(text.copy(), bytes, frame.log()) &&
                        run(&QuarvelCompress::compressBytes, bytes, packed, progress, frame.log()) &&
                        out.append(packed));
}

bool ClsCompression::DecompressBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    Call frame(*this, "DecompressBytes");
    logSize(frame.log(), "InSize", data);
    const bool done = run(&QuarvelCompress::decompressBytes, data, out, progress, frame.log());
    logSize(frame.log(), "OutSize", out);
    return frame.finish(done);
}

bool ClsCompression::DecompressBytesENC(const XString& text, DataBuffer& out, ProgressEvent* progress) {
    Call frame(*this, "DecompressBytesENC");
    DataBuffer packed;
    m_encode.decodeString(text, packed, false, frame.log());
    logSize(frame.log(), "InDecodedBytesLen", packed);
    return frame.finish(run(&QuarvelCompress::decompressBytes, packed, out, progress, frame.log()));
}

bool ClsCompression::DecompressString(const DataBuffer& data, XString& out, ProgressEvent* progress) {
    Call frame(*this, "DecompressString");
    logSize(frame.log(), "InSize", data);
    DataBuffer bytes;
    return frame.finish(run(&QuarvelCompress::decompressBytes, data, bytes, progress, frame.log()) &&
                        appendCharsetText(bytes, out, frame.log()));
}

bool ClsCompression::DecompressStringENC(const XString& text, XString& out, ProgressEvent* progress) {
    Call frame(*this, "DecompressStringENC");
    DataBuffer packed, bytes;
    m_encode.decodeString(text, packed, false, frame.log());
    logSize(frame.log(), "InDecodedBytesLen", packed);
    if (!run(&QuarvelCompress::decompressBytes, packed, bytes, progress, frame.log())) return frame.finish(false);
    logSize(frame.log(), "OutBytesLen", bytes);
    return frame.finish(appendCharsetText(bytes, out, frame.log()));
}

bool ClsCompression::DecompressSb(ClsBinData& data, ClsStringBuilder& out, ProgressEvent* progress) {
    Call frame(*this, "DecompressSb");
    const DataBuffer packed = data.copy();
    DataBuffer bytes;
    XString text;
    logSize(frame.log(), "InSize", packed);
    return frame.finish(run(&QuarvelCompress::decompressBytes, packed, bytes, progress, frame.log()) &&
                        appendCharsetText(bytes, text, frame.log()) && out.append(text));
}

bool ClsCompression::runBinData(TextView method, Whole work, ClsBinData& data, ProgressEvent* progress) {
    Call frame(*this, method);
    return frame.finish(data.change([&](DataBuffer& bytes) {
        const bool verbose = frame.log().isVerbose();
        if (verbose) logSize(frame.log(), "inSize", bytes);
        const bool done = run(work, bytes, bytes, progress, frame.log());
        if (done && verbose) logSize(frame.log(), "outSize", bytes);
        return done;
    }));
}

bool ClsCompression::CompressBd(ClsBinData& data, ProgressEvent* progress) {
    return runBinData("CompressBd", &QuarvelCompress::compressBytes, data, progress);
}

bool ClsCompression::DecompressBd(ClsBinData& data, ProgressEvent* progress) {
    return runBinData("DecompressBd", &QuarvelCompress::decompressBytes, data, progress);
}

bool ClsCompression::runFile(TextView method, WholeFile work, const XString& inPath, const XString& outPath,
                             ProgressEvent* progress) {
    Call frame(*this, method);
    frame.log().LogDataX("InFilename", inPath);
    frame.log().LogDataX("OutFilename", outPath);
    ProgressMonitor monitor(*this, progress);
    const uint32_t start = platform::tickCount();
    const bool done = knowsAlgorithm(frame.log()) && (m_compress.*work)(inPath, outPath, &monitor, frame.log());
    frame.log().LogElapsedMs("compressTime", start);
    return frame.finish(done);
}

bool ClsCompression::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    return runFile("CompressFile", &QuarvelCompress::compressFile, inPath, outPath, progress);
}

bool ClsCompression::DecompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    return runFile("DecompressFile", &QuarvelCompress::decompressFile, inPath, outPath, progress);
}

}  // namespace quarvel
