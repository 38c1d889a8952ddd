#include "compress/api/Gzip.h"
#include "api/BinData.h"
#include "api/DateTime.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsGzip::get_AbortCurrent, &ClsGzip::put_AbortCurrent>("AbortCurrent"),
    property<&ClsGzip::get_Comment, &ClsGzip::put_Comment>("Comment"),
    property<&ClsGzip::get_CompressionLevel, &ClsGzip::put_CompressionLevel>("CompressionLevel"),
    property<&ClsGzip::get_ExtraData, &ClsGzip::put_ExtraData>("ExtraData"),
    property<&ClsGzip::get_Filename, &ClsGzip::put_Filename>("Filename"),
    property<&ClsGzip::get_HeartbeatMs, &ClsGzip::put_HeartbeatMs>("HeartbeatMs"),
    property<&ClsGzip::get_LastModStr, &ClsGzip::put_LastModStr>("LastModStr"),
    property<&ClsGzip::get_UseCurrentDate, &ClsGzip::put_UseCurrentDate>("UseCurrentDate"),
    method<&ClsGzip::CompressBd>("CompressBd", withAsync),
    method<&ClsGzip::CompressFile>("CompressFile", withAsync),
    method<&ClsGzip::CompressFile2>("CompressFile2", withAsync),
    method<&ClsGzip::CompressFileToMem>("CompressFileToMem", withAsync),
    method<&ClsGzip::CompressMemToFile>("CompressMemToFile", withAsync),
    method<&ClsGzip::CompressMemory>("CompressMemory", withAsync),
    method<&ClsGzip::CompressString>("CompressString", withAsync),
    method<&ClsGzip::CompressStringENC>("CompressStringENC"),
    method<&ClsGzip::CompressStringToFile>("CompressStringToFile", withAsync),
    method<&ClsGzip::Decode>("Decode"),
    method<&ClsGzip::DeflateStringENC>("DeflateStringENC"),
    method<&ClsGzip::Encode>("Encode"),
    method<&ClsGzip::ExamineFile>("ExamineFile"),
    method<&ClsGzip::ExamineMemory>("ExamineMemory"),
    method<&ClsGzip::GetDt>("GetDt"),
    method<&ClsGzip::InflateStringENC>("InflateStringENC"),
    method<&ClsGzip::ReadFile>("ReadFile"),
    method<&ClsGzip::SetDt>("SetDt"),
    method<&ClsGzip::UnTarGz>("UnTarGz", withAsync),
    method<&ClsGzip::UncompressBd>("UncompressBd", withAsync),
    method<&ClsGzip::UncompressFile>("UncompressFile", withAsync),
    method<&ClsGzip::UncompressFileToMem>("UncompressFileToMem", withAsync),
    method<&ClsGzip::UncompressFileToString>("UncompressFileToString", withAsync),
    method<&ClsGzip::UncompressMemToFile>("UncompressMemToFile", withAsync),
    method<&ClsGzip::UncompressMemory>("UncompressMemory", withAsync),
    method<&ClsGzip::UncompressString>("UncompressString", withAsync),
    method<&ClsGzip::UncompressStringENC>("UncompressStringENC"),
    method<&ClsGzip::WriteFile>("WriteFile"),
    method<&ClsGzip::XfdlToXml>("XfdlToXml"),
};

extern constinit const ClassBinding gzipBinding = classBinding<ClsGzip>("Gzip", members, withEvents | withTaskCaller);

}  // namespace quarvel
