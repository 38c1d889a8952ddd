#include "compress/api/Compression.h"
#include "api/BinData.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    // "ppmd" at first; "deflate", "zlib", "bz2", "lzw" and "none", too. With any other name nothing is compressed.
    property<&ClsCompression::get_Algorithm, &ClsCompression::put_Algorithm>("Algorithm"),
    property<&ClsCompression::get_Charset, &ClsCompression::put_Charset>("Charset"),
    property<&ClsCompression::get_DeflateLevel, &ClsCompression::put_DeflateLevel>("DeflateLevel"),
    property<&ClsCompression::get_EncodingMode, &ClsCompression::put_EncodingMode>("EncodingMode"),
    heartbeatMs,
    method<&ClsCompression::BeginCompressBytes>("BeginCompressBytes", withAsync),
    method<&ClsCompression::BeginCompressBytesENC>("BeginCompressBytesENC", withAsync),
    method<&ClsCompression::BeginCompressString>("BeginCompressString", withAsync),
    method<&ClsCompression::BeginCompressStringENC>("BeginCompressStringENC", withAsync),
    method<&ClsCompression::BeginDecompressBytes>("BeginDecompressBytes", withAsync),
    method<&ClsCompression::BeginDecompressBytesENC>("BeginDecompressBytesENC", withAsync),
    method<&ClsCompression::BeginDecompressString>("BeginDecompressString", withAsync),
    method<&ClsCompression::BeginDecompressStringENC>("BeginDecompressStringENC", withAsync),
    method<&ClsCompression::CompressBd>("CompressBd", withAsync),
    method<&ClsCompression::CompressBytes>("CompressBytes", withAsync),
    method<&ClsCompression::CompressBytesENC>("CompressBytesENC", withAsync),
    method<&ClsCompression::CompressFile>("CompressFile", withAsync),
    method<&ClsCompression::CompressSb>("CompressSb", withAsync),
    method<&ClsCompression::CompressStream>("CompressStream", withAsync | runsStream),
    method<&ClsCompression::CompressString>("CompressString", withAsync),
    method<&ClsCompression::CompressStringENC>("CompressStringENC", withAsync),
    method<&ClsCompression::DecompressBd>("DecompressBd", withAsync),
    method<&ClsCompression::DecompressBytes>("DecompressBytes", withAsync),
    method<&ClsCompression::DecompressBytesENC>("DecompressBytesENC", withAsync),
    method<&ClsCompression::DecompressFile>("DecompressFile", withAsync),
    method<&ClsCompression::DecompressSb>("DecompressSb", withAsync),
    method<&ClsCompression::DecompressStream>("DecompressStream", withAsync | runsStream),
    method<&ClsCompression::DecompressString>("DecompressString", withAsync),
    method<&ClsCompression::DecompressStringENC>("DecompressStringENC", withAsync),
    method<&ClsCompression::EndCompressBytes>("EndCompressBytes", withAsync),
    method<&ClsCompression::EndCompressBytesENC>("EndCompressBytesENC", withAsync),
    method<&ClsCompression::EndCompressString>("EndCompressString", withAsync),
    method<&ClsCompression::EndCompressStringENC>("EndCompressStringENC", withAsync),
    method<&ClsCompression::EndDecompressBytes>("EndDecompressBytes", withAsync),
    method<&ClsCompression::EndDecompressBytesENC>("EndDecompressBytesENC", withAsync),
    method<&ClsCompression::EndDecompressString>("EndDecompressString", withAsync),
    method<&ClsCompression::EndDecompressStringENC>("EndDecompressStringENC", withAsync),
    method<&ClsCompression::MoreCompressBytes>("MoreCompressBytes", withAsync),
    method<&ClsCompression::MoreCompressBytesENC>("MoreCompressBytesENC", withAsync),
    method<&ClsCompression::MoreCompressString>("MoreCompressString", withAsync),
    method<&ClsCompression::MoreCompressStringENC>("MoreCompressStringENC", withAsync),
    method<&ClsCompression::MoreDecompressBytes>("MoreDecompressBytes", withAsync),
    method<&ClsCompression::MoreDecompressBytesENC>("MoreDecompressBytesENC", withAsync),
    method<&ClsCompression::MoreDecompressString>("MoreDecompressString", withAsync),
    method<&ClsCompression::MoreDecompressStringENC>("MoreDecompressStringENC", withAsync),
};

extern constinit const ClassBinding compressionBinding =
    classBinding<ClsCompression>("Compression", members, withEvents | withTaskCaller);

}  // namespace quarvel
