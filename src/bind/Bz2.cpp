#include "compress/api/Bz2.h"
#include "bind/base.h"

namespace quarvel {

// Files and data in the format of bzip2 (.bz2): smaller than gzip, and much slower.
static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    // Both are whole paths, with the names of the files.
    method<&ClsBz2::CompressFile>("CompressFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsBz2::CompressFileToMem>("CompressFileToMem", withAsync),
    method<&ClsBz2::CompressMemToFile>("CompressMemToFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsBz2::CompressMemory>("CompressMemory", withAsync),
    method<&ClsBz2::UncompressFile>("UncompressFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsBz2::UncompressFileToMem>("UncompressFileToMem", withAsync),
    method<&ClsBz2::UncompressMemToFile>("UncompressMemToFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsBz2::UncompressMemory>("UncompressMemory", withAsync),
};

extern constinit const ClassBinding bz2Binding = classBinding<ClsBz2>("Bz2", members, withEvents | withTaskCaller);

}  // namespace quarvel
