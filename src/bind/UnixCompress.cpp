#include "compress/api/UnixCompress.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    method<&ClsUnixCompress::CompressFile>("CompressFile", withAsync),
    method<&ClsUnixCompress::CompressFileToMem>("CompressFileToMem", withAsync),
    method<&ClsUnixCompress::CompressMemToFile>("CompressMemToFile"),
    method<&ClsUnixCompress::CompressMemory>("CompressMemory"),
    method<&ClsUnixCompress::CompressString>("CompressString"),
    method<&ClsUnixCompress::CompressStringToFile>("CompressStringToFile"),
    method<&ClsUnixCompress::UnTarZ>("UnTarZ", withAsync),
    method<&ClsUnixCompress::UncompressFile>("UncompressFile", withAsync),
    method<&ClsUnixCompress::UncompressFileToMem>("UncompressFileToMem", withAsync),
    method<&ClsUnixCompress::UncompressFileToString>("UncompressFileToString", withAsync),
    method<&ClsUnixCompress::UncompressMemToFile>("UncompressMemToFile"),
    method<&ClsUnixCompress::UncompressMemory>("UncompressMemory"),
    method<&ClsUnixCompress::UncompressString>("UncompressString"),
};

extern constinit const ClassBinding unixCompressBinding =
    classBinding<ClsUnixCompress>("UnixCompress", members, withEvents | withTaskCaller);

}  // namespace quarvel
