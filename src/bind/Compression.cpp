#include "compress/api/Compression.h"
#include "api/BinData.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

// Compresses bytes and texts by an algorithm of your choice: set Algorithm, then CompressBytes and DecompressBytes.
// There is no mark in the data, so the reader needs the same Algorithm. For .gz, .bz2 and .zip files there are Gzip,
// Bz2 and Zip. Methods that end with ENC have compressed bytes as text.
static constexpr Member members[] = {
    // "ppmd", as at first, which is small and known to few programs; "deflate" (zlib.inflateRawSync reads it), "zlib"
    // (zlib.inflateSync), "bz2", "lzw" or "none". With any other name nothing is compressed.
    property<&ClsCompression::get_Algorithm, &ClsCompression::put_Algorithm>("Algorithm"),
    // That of the texts which are compressed; "utf-8" at first.
    property<&ClsCompression::get_Charset, &ClsCompression::put_Charset>("Charset"),
    // For "deflate" and "zlib": from 0 (none) to 9 (smallest and slowest); 6 at first, and always for streams and for
    // data that come in pieces.
    property<&ClsCompression::get_DeflateLevel, &ClsCompression::put_DeflateLevel>("DeflateLevel"),
    // How methods that end with ENC write bytes as text: "base64", as at first, "base64url", "hex" and others.
    property<&ClsCompression::get_EncodingMode, &ClsCompression::put_EncodingMode>("EncodingMode"),
    heartbeatMs,
    // For data that come in pieces: the first with Begin…, the next ones with More…, and End… for the rest. Each gives
    // some of the compressed bytes, also none; joined they are the whole. "lzw" cannot do that.
    method<&ClsCompression::BeginCompressBytes>("BeginCompressBytes", withAsync),
    // As BeginCompressBytes.
    method<&ClsCompression::BeginCompressBytesENC>("BeginCompressBytesENC", withAsync),
    // As BeginCompressBytes.
    method<&ClsCompression::BeginCompressString>("BeginCompressString", withAsync),
    // As BeginCompressBytes.
    method<&ClsCompression::BeginCompressStringENC>("BeginCompressStringENC", withAsync),
    // For compressed data that come in pieces of any size: the first with Begin…, the next ones with More…, and End…
    // for the rest, which fails when the data were cut off (ask LastMethodSuccess). Joined, the results are the whole.
    method<&ClsCompression::BeginDecompressBytes>("BeginDecompressBytes", withAsync),
    // As BeginDecompressBytes.
    method<&ClsCompression::BeginDecompressBytesENC>("BeginDecompressBytesENC", withAsync),
    // As BeginDecompressBytes.
    method<&ClsCompression::BeginDecompressString>("BeginDecompressString", withAsync),
    // As BeginDecompressBytes.
    method<&ClsCompression::BeginDecompressStringENC>("BeginDecompressStringENC", withAsync),
    // Replaces the data by their compressed form.
    method<&ClsCompression::CompressBd>("CompressBd", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsCompression::CompressBytes>("CompressBytes", withAsync),
    method<&ClsCompression::CompressBytesENC>("CompressBytesENC", withAsync),
    // Both are whole paths, with the names of the files.
    method<&ClsCompression::CompressFile>("CompressFile", withAsync),
    // Adds the compressed text to the data that are there.
    method<&ClsCompression::CompressSb>("CompressSb", withAsync),
    // From the stream's source to its sink, piece by piece.
    method<&ClsCompression::CompressStream>("CompressStream", withAsync | runsStream),
    method<&ClsCompression::CompressString>("CompressString", withAsync),
    method<&ClsCompression::CompressStringENC>("CompressStringENC", withAsync),
    // Replaces the data by their uncompressed form.
    method<&ClsCompression::DecompressBd>("DecompressBd", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsCompression::DecompressBytes>("DecompressBytes", withAsync),
    method<&ClsCompression::DecompressBytesENC>("DecompressBytesENC", withAsync),
    method<&ClsCompression::DecompressFile>("DecompressFile", withAsync),
    // Adds to the text that is there.
    method<&ClsCompression::DecompressSb>("DecompressSb", withAsync),
    // From the stream's source to its sink, piece by piece.
    method<&ClsCompression::DecompressStream>("DecompressStream", withAsync | runsStream),
    method<&ClsCompression::DecompressString>("DecompressString", withAsync),
    method<&ClsCompression::DecompressStringENC>("DecompressStringENC", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::EndCompressBytes>("EndCompressBytes", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::EndCompressBytesENC>("EndCompressBytesENC", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::EndCompressString>("EndCompressString", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::EndCompressStringENC>("EndCompressStringENC", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::EndDecompressBytes>("EndDecompressBytes", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::EndDecompressBytesENC>("EndDecompressBytesENC", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::EndDecompressString>("EndDecompressString", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::EndDecompressStringENC>("EndDecompressStringENC", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::MoreCompressBytes>("MoreCompressBytes", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::MoreCompressBytesENC>("MoreCompressBytesENC", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::MoreCompressString>("MoreCompressString", withAsync),
    // See BeginCompressBytes.
    method<&ClsCompression::MoreCompressStringENC>("MoreCompressStringENC", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::MoreDecompressBytes>("MoreDecompressBytes", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::MoreDecompressBytesENC>("MoreDecompressBytesENC", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::MoreDecompressString>("MoreDecompressString", withAsync),
    // See BeginDecompressBytes.
    method<&ClsCompression::MoreDecompressStringENC>("MoreDecompressStringENC", withAsync),
};

extern constinit const ClassBinding compressionBinding =
    classBinding<ClsCompression>("Compression", members, withEvents | withTaskCaller);

}  // namespace quarvel
