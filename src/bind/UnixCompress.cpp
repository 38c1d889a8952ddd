#include "compress/api/UnixCompress.h"
#include "bind/base.h"

namespace quarvel {

// Files and data of the old UNIX program compress (.Z). Reads gzip data, too. For new files take Gzip.
static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    // When outPath is a folder, the new file gets the name of the old one and ".Z".
    method<&ClsUnixCompress::CompressFile>("CompressFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsUnixCompress::CompressFileToMem>("CompressFileToMem", withAsync),
    method<&ClsUnixCompress::CompressMemToFile>("CompressMemToFile"),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsUnixCompress::CompressMemory>("CompressMemory"),
    // In this charset.
    method<&ClsUnixCompress::CompressString>("CompressString"),
    // In this charset.
    method<&ClsUnixCompress::CompressStringToFile>("CompressStringToFile"),
    // Unpacks a .tar.Z archive into a folder. Nothing gets outside of it.
    method<&ClsUnixCompress::UnTarZ>("UnTarZ", withAsync),
    // When outPath is a folder, the new file gets the name of the old one without ".Z".
    method<&ClsUnixCompress::UncompressFile>("UncompressFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsUnixCompress::UncompressFileToMem>("UncompressFileToMem", withAsync),
    // The text of the file in this charset.
    method<&ClsUnixCompress::UncompressFileToString>("UncompressFileToString", withAsync),
    method<&ClsUnixCompress::UncompressMemToFile>("UncompressMemToFile"),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsUnixCompress::UncompressMemory>("UncompressMemory"),
    // The text in this charset.
    method<&ClsUnixCompress::UncompressString>("UncompressString"),
};

extern constinit const ClassBinding unixCompressBinding =
    classBinding<ClsUnixCompress>("UnixCompress", members, withEvents | withTaskCaller);

}  // namespace quarvel
