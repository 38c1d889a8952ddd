// Encodings, check sums, compression, files and small helpers.

#include "compress/Bzip2.h"
#include "core/MethodFrame.h"
#include "crypto/cipher/api/Vedor2.h"
#include "crypto/hash/ZipCrcEngine.h"
#include "crypto/random/Random.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"
#include "io/Output.h"
#include "json/ItidaJson.h"

namespace quarvel {

// An encoder of this name for one call. What it needs beside the name comes from the object, and goes back there, when
// the object's own EncodingMode has use for it.

namespace {
bool isCalled(const _clsEncode& encode, TextView name) {
    return encode.getEncodingId() == _clsEncode::encodingIdFromName(name);
}
}  // namespace

_clsEncode ClsVedor2::encoderOf(const XString& encoding) const {
    _clsEncode own = setting(&Settings::encode), encode;
    if (isCalled(own, "uu")) encode = own;
    encode.setEncodingId(_clsEncode().getEncodingId());
    encode.put_EncodingMode(encoding);
    return encode;
}

bool ClsVedor2::Encode(const DataBuffer& bytes, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "Encode");
    if (!encoding.equalsUtf8("CanonicalizeITIDA"))
        return frame.finish(encoderOf(encoding).encodeBinary(bytes, out, false, frame.log()));
    DataBuffer canonical;
    return frame.finish(canonicalizeItida(bytes, canonical, frame.log()) && out.takeUtf8Db(canonical));
}

bool ClsVedor2::EncodeString(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "EncodeString");
    _clsEncode encode = setting(&Settings::encode);
    encode.setEncodingId(_clsEncode().getEncodingId());
    encode.put_EncodingMode(encoding);
    DataBuffer bytes;
    return frame.finish(toBytesIn(charset, text, bytes, frame.log()) &&
                        encode.encodeBinary(bytes, out, false, frame.log()));
}

bool ClsVedor2::EncodeInt(int64_t value, int numBytes, bool littleEndian, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "EncodeInt");
    constexpr int mostBytes = 1'000'000;
    if (numBytes < 1 || numBytes > mostBytes) {
        frame.log().LogError("Invalid number of bytes");
        frame.log().LogDataLong("numBytes", numBytes);
        return frame.finish(false);
    }
    DataBuffer bytes;
    bytes.appendUint64LE(value < 0 ? uint32_t(value) : uint64_t(value));
    bytes.setDataSize(std::min(size_t(numBytes), bytes.getSize()));
    bytes.appendCharN(0, size_t(numBytes) - bytes.getSize());
    if (!littleEndian) bytes.reverseBytes();
    return frame.finish(encoderOf(encoding).encodeBinary(bytes, out, false, frame.log()));
}

bool ClsVedor2::Decode(TextView text, const XString& encoding, DataBuffer& out) {
    MethodFrame frame(*this, "Decode");
    _clsEncode encode = encoderOf(encoding);
    const bool done = decodeWith(encode, text, out, frame.log());
    if (done && isCalled(setting(&Settings::encode), "uu")) keepUuNames(encode);
    return frame.finish(done);
}

void ClsVedor2::DecodeString(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "DecodeString");
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    DataBuffer bytes;
    const bool done = decodeWith(encode, text, bytes, frame.log());
    bytesToTextByCharsetName(charset, bytes, out, frame.log());
    keepUuNames(encode);
    put_LastMethodSuccess(frame.finish(done));
}

void ClsVedor2::ReEncode(const XString& text, const XString& fromEncoding, const XString& toEncoding, XString& out) {
    MethodFrame frame(*this, "ReEncode");
    DataBuffer bytes;
    const bool done = decodeNamed(text, fromEncoding, bytes, frame.log());
    put_LastMethodSuccess(frame.finish(encodeNamed(bytes, toEncoding, out, frame.log()) && done));
}

bool ClsVedor2::BytesToString(const DataBuffer& bytes, const XString& charset, XString& out) {
    MethodFrame frame(*this, "BytesToString");
    _qvCharset from;
    if (!from.setByName(charset)) {
        frame.log().LogError("Unrecognized fromCharset");
        frame.log().LogDataX("charsetName", charset);
        from.setByName("utf-8");
    }
    bytesToTextCp(from.getCodePage(), bytes, out, frame.log());
    return frame.finish(true);
}

bool ClsVedor2::StringToBytes(const XString& text, const XString& charset, DataBuffer& out) {
    MethodFrame frame(*this, "StringToBytes");
    return frame.finish(toBytesIn(charset, text, out, frame.log()));
}

bool ClsVedor2::GenRandomBytesENC(int numBytes, XString& out) {
    MethodFrame frame(*this, "GenRandomBytesENC");
    SecretBytes bytes;
    if (numBytes < 0) return frame.finish(fail(frame.log(), "The number of bytes is negative."));
    return frame.finish(genRandomBytes(size_t(numBytes), bytes, frame.log()) && encode(bytes, out, frame.log()));
}

bool ClsVedor2::GenerateUuid(XString& out) {
    MethodFrame frame(*this, "GenerateUuid");
    return frame.finish(generateUuid(out.getUtf8SbRw()));
}

// Check sums

namespace {

bool isCrc8(const XString& algorithm) {
    return algorithm.equalsIgnoreCaseUsAscii("crc8") || algorithm.equalsIgnoreCaseUsAscii("crc-8");
}

// x^8 + x^2 + x + 1
uint8_t crc8(std::span<const uint8_t> bytes) {
    static constexpr auto table = [] {
        std::array<uint8_t, 256> made{};
        for (int i = 0; i < 256; ++i) {
            int crc = i;
            for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x80 ? 0x107 : 0);
            made[size_t(i)] = uint8_t(crc);
        }
        return made;
    }();
    uint8_t crc = 0;
    for (uint8_t byte : bytes) crc = table[crc ^ byte];
    return crc;
}

}  // namespace

uint32_t ClsVedor2::CrcBytes(const XString& algorithm, const DataBuffer& data) {
    MethodFrame frame(*this, "CrcBytes");
    if (frame.log().isVerbose()) frame.log().LogDataInt64("numBytes", int64_t(data.getSize()));
    return isCrc8(algorithm) ? crc8(data.bytes()) : ZipCRC::bufferCRC(data.getData(), data.getSize());
}

uint32_t ClsVedor2::CrcFile(const XString& algorithm, const XString& path, ProgressEvent* progress) {
    MethodFrame frame(*this, "CrcFile");
    LogBase& log = frame.log();
    _qvFileDataSource file;
    uint32_t crc = 0;
    bool done = false;
    if (isCrc8(algorithm)) {
        DataBuffer data;
        done = data.loadFileX(path, log);
        if (done) crc = crc8(data.bytes());
    } else if (file.openDataSourceFile(path, log)) {
        ProgressMonitor monitor(*this, progress, file.getFileSize64(&log));
        file.progressByCount = file.computeCrc = true;
        _qvOutput nowhere;
        uint64_t total;
        done = file.copyToOutput(nowhere, total, &monitor, 0, log);
        crc = file.getCrc32();
    }
    put_LastMethodSuccess(frame.finish(done));
    return done ? crc : 0;
}

// Compression

bool ClsVedor2::CompressBytes(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "CompressBytes");
    return frame.finish(QuarvelBzip2().compressWithSizeHeader(data, out));
}

bool ClsVedor2::CompressBytesENC(const DataBuffer& data, XString& out) {
    MethodFrame frame(*this, "CompressBytesENC");
    DataBuffer compressed;
    return frame.finish(QuarvelBzip2().compressWithSizeHeader(data, compressed) &&
                        encode(compressed, out, frame.log()));
}

bool ClsVedor2::CompressString(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "CompressString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && QuarvelBzip2().compressWithSizeHeader(bytes, out));
}

bool ClsVedor2::CompressStringENC(const XString& text, XString& out) {
    MethodFrame frame(*this, "CompressStringENC");
    DataBuffer bytes, compressed;
    return frame.finish(toBytes(text, bytes, frame.log()) && QuarvelBzip2().compressWithSizeHeader(bytes, compressed) &&
                        encode(compressed, out, frame.log()));
}

static bool inflate(const DataBuffer& data, DataBuffer& out, LogBase& log) {
    return QuarvelBzip2().decompressWithSizeHeader(data, out) || fail(log, "These are no compressed data, or damaged.");
}

bool ClsVedor2::InflateBytes(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "InflateBytes");
    return frame.finish(inflate(data, out, frame.log()));
}

bool ClsVedor2::InflateBytesENC(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "InflateBytesENC");
    DataBuffer data;
    return frame.finish(decode(text, data, frame.log()) && inflate(data, out, frame.log()));
}

void ClsVedor2::InflateString(const DataBuffer& data, XString& out) {
    MethodFrame frame(*this, "InflateString");
    DataBuffer bytes;
    const bool done = inflate(data, bytes, frame.log());
    toText(bytes, out, frame.log());
    put_LastMethodSuccess(frame.finish(done));
}

void ClsVedor2::InflateStringENC(const XString& text, XString& out) {
    MethodFrame frame(*this, "InflateStringENC");
    DataBuffer data, bytes;
    const bool done = decode(text, data, frame.log()) && inflate(data, bytes, frame.log());
    toText(bytes, out, frame.log());
    put_LastMethodSuccess(frame.finish(done));
}

// Files and small helpers

bool ClsVedor2::ReadFile(const XString& path, DataBuffer& out) {
    MethodFrame frame(*this, "ReadFile");
    return frame.finish(out.loadFileX(path, frame.log()));
}

bool ClsVedor2::WriteFile(const XString& path, const DataBuffer& bytes) {
    MethodFrame frame(*this, "WriteFile");
    return frame.finish(FileSys::writeFileDb(path, bytes, frame.log()));
}

bool ClsVedor2::ByteSwap4321(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "ByteSwap4321");
    out.appendDb(data);
    out.byteSwap32();
    return frame.finish(true);
}

bool ClsVedor2::TrimEndingWith(const XString& text, const XString& ending, XString& out) {
    MethodFrame frame(*this, "TrimEndingWith");
    std::string_view rest = text.view();
    while (!ending.isEmpty() && rest.ends_with(ending.view())) rest.remove_suffix(ending.getSizeUtf8());
    out.setFromUtf8(rest);
    return frame.finish(true);
}

}  // namespace quarvel
