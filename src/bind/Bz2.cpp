#include "compress/api/Bz2.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    method<&ClsBz2::CompressFile>("CompressFile", withAsync),
    method<&ClsBz2::CompressFileToMem>("CompressFileToMem", withAsync),
    method<&ClsBz2::CompressMemToFile>("CompressMemToFile", withAsync),
    method<&ClsBz2::CompressMemory>("CompressMemory", withAsync),
    method<&ClsBz2::UncompressFile>("UncompressFile", withAsync),
    method<&ClsBz2::UncompressFileToMem>("UncompressFileToMem", withAsync),
    method<&ClsBz2::UncompressMemToFile>("UncompressMemToFile", withAsync),
    method<&ClsBz2::UncompressMemory>("UncompressMemory", withAsync),
};

extern constinit const ClassBinding bz2Binding = classBinding<ClsBz2>("Bz2", members, withEvents | withTaskCaller);

}  // namespace quarvel
