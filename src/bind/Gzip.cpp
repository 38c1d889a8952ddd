#include "compress/api/Gzip.h"
#include "api/BinData.h"
#include "api/DateTime.h"
#include "bind/base.h"

namespace quarvel {

// Files and data in the format of gzip, also with several parts, and those of compress (.Z) when it reads: CompressFile
// and UncompressFile, or CompressMemory and UncompressMemory.
static constexpr Member members[] = {
    abortCurrent,
    // What is set goes into new files. Reading an archive shows its comment here, which goes nowhere else.
    property<&ClsGzip::get_Comment, &ClsGzip::put_Comment>("Comment"),
    // From 0 (none) to 9 (smallest and slowest); 6 at first.
    property<&ClsGzip::get_CompressionLevel, &ClsGzip::put_CompressionLevel>("CompressionLevel"),
    // Bytes for the extra field of new files. Reading an archive shows its own here, which go nowhere else.
    property<&ClsGzip::get_ExtraData, &ClsGzip::put_ExtraData>("ExtraData"),
    // What is set goes into new files, except where a file is compressed: it keeps its name. Shows the name that was
    // read or written last.
    property<&ClsGzip::get_Filename, &ClsGzip::put_Filename>("Filename"),
    heartbeatMs,
    // The time for new files, as in "Thu, 02 Sep 2021 13:15:00 +0200", except where a file is compressed: it keeps its
    // own. Shows the time that was read or written last.
    property<&ClsGzip::get_LastModStr, &ClsGzip::put_LastModStr>("LastModStr"),
    // Leaves unpacked files the time at which they are written, not that of the archive.
    property<&ClsGzip::get_UseCurrentDate, &ClsGzip::put_UseCurrentDate>("UseCurrentDate"),
    // Replaces the data by their compressed form.
    method<&ClsGzip::CompressBd>("CompressBd", withAsync),
    // When outPath is a folder, the new file gets the name of the old one and ".gz".
    method<&ClsGzip::CompressFile>("CompressFile", withAsync),
    // As CompressFile, with another name inside.
    method<&ClsGzip::CompressFile2>("CompressFile2", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsGzip::CompressFileToMem>("CompressFileToMem", withAsync),
    method<&ClsGzip::CompressMemToFile>("CompressMemToFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsGzip::CompressMemory>("CompressMemory", withAsync),
    // In this charset.
    method<&ClsGzip::CompressString>("CompressString", withAsync),
    // The compressed text as base64, hex or in another encoding.
    method<&ClsGzip::CompressStringENC>("CompressStringENC"),
    // In this charset.
    method<&ClsGzip::CompressStringToFile>("CompressStringToFile", withAsync),
    // Bytes from base64, hex or another encoding. Nothing is unpacked.
    method<&ClsGzip::Decode>("Decode"),
    // Compresses without the frame of a gzip file; InflateStringENC reads it.
    method<&ClsGzip::DeflateStringENC>("DeflateStringENC"),
    // Bytes as base64, hex or in another encoding. Nothing is compressed.
    method<&ClsGzip::Encode>("Encode"),
    // Reads the name, comment, time and extra field, and unpacks nothing.
    method<&ClsGzip::ExamineFile>("ExamineFile"),
    // As ExamineFile.
    method<&ClsGzip::ExamineMemory>("ExamineMemory"),
    // The time that LastModStr shows.
    method<&ClsGzip::GetDt>("GetDt"),
    // Undoes DeflateStringENC.
    method<&ClsGzip::InflateStringENC>("InflateStringENC"),
    // The bytes of any file, as they are.
    method<&ClsGzip::ReadFile>("ReadFile"),
    method<&ClsGzip::SetDt>("SetDt"),
    // Unpacks a .tar.gz archive into a folder. Nothing gets outside of it.
    method<&ClsGzip::UnTarGz>("UnTarGz", withAsync),
    // Replaces the data by their uncompressed form.
    method<&ClsGzip::UncompressBd>("UncompressBd", withAsync),
    // When outPath is a folder, the new file gets the name of the old one without ".gz".
    method<&ClsGzip::UncompressFile>("UncompressFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsGzip::UncompressFileToMem>("UncompressFileToMem", withAsync),
    // The text of a compressed file in that charset.
    method<&ClsGzip::UncompressFileToString>("UncompressFileToString", withAsync),
    method<&ClsGzip::UncompressMemToFile>("UncompressMemToFile", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsGzip::UncompressMemory>("UncompressMemory", withAsync),
    // The text in this charset.
    method<&ClsGzip::UncompressString>("UncompressString", withAsync),
    // Undoes CompressStringENC.
    method<&ClsGzip::UncompressStringENC>("UncompressStringENC"),
    // Writes any bytes, as they are.
    method<&ClsGzip::WriteFile>("WriteFile"),
    // The XML of a form in the XFDL format.
    method<&ClsGzip::XfdlToXml>("XfdlToXml"),
};

extern constinit const ClassBinding gzipBinding = classBinding<ClsGzip>("Gzip", members, withEvents | withTaskCaller);

}  // namespace quarvel
