#include "api/Stream.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    abortCurrent,
    property<&ClsStream::get_CanRead>("CanRead"),
    property<&ClsStream::get_CanWrite>("CanWrite"),
    property<&ClsStream::get_DataAvailable>("DataAvailable"),
    property<&ClsStream::get_DefaultChunkSize, &ClsStream::put_DefaultChunkSize>("DefaultChunkSize"),
    property<&ClsStream::get_EndOfStream>("EndOfStream"),
    property<&ClsStream::get_IsWriteClosed>("IsWriteClosed"),
    property<&ClsStream::get_Length, &ClsStream::put_Length>("Length"),
    property<&ClsStream::get_Length32, &ClsStream::put_Length32>("Length32"),
    property<&ClsStream::get_NumReceived>("NumReceived"),
    property<&ClsStream::get_NumSent>("NumSent"),
    property<&ClsStream::get_ReadFailReason>("ReadFailReason"),
    property<&ClsStream::get_ReadTimeoutMs, &ClsStream::put_ReadTimeoutMs>("ReadTimeoutMs"),
    property<&ClsStream::get_SinkFile, &ClsStream::put_SinkFile>("SinkFile"),
    property<&ClsStream::get_SinkFileAppend, &ClsStream::put_SinkFileAppend>("SinkFileAppend"),
    property<&ClsStream::get_SourceFile, &ClsStream::put_SourceFile>("SourceFile"),
    property<&ClsStream::get_SourceFilePart, &ClsStream::put_SourceFilePart>("SourceFilePart"),
    property<&ClsStream::get_SourceFilePartSize, &ClsStream::put_SourceFilePartSize>("SourceFilePartSize"),
    property<&ClsStream::get_StringBom, &ClsStream::put_StringBom>("StringBom"),
    property<&ClsStream::get_StringCharset, &ClsStream::put_StringCharset>("StringCharset"),
    property<&ClsStream::get_WriteFailReason>("WriteFailReason"),
    property<&ClsStream::get_WriteTimeoutMs, &ClsStream::put_WriteTimeoutMs>("WriteTimeoutMs"),
    method<&ClsStream::ReadBd>("ReadBd", withAsync),
    method<&ClsStream::ReadBytes>("ReadBytes", withAsync),
    method<&ClsStream::ReadBytesENC>("ReadBytesENC", withAsync),
    method<&ClsStream::ReadNBytes>("ReadNBytes", withAsync),
    method<&ClsStream::ReadNBytesENC>("ReadNBytesENC", withAsync),
    method<&ClsStream::ReadSb>("ReadSb", withAsync),
    method<&ClsStream::ReadString>("ReadString", withAsync),
    method<&ClsStream::ReadToCRLF>("ReadToCRLF", withAsync),
    method<&ClsStream::ReadUntilMatch>("ReadUntilMatch", withAsync),
    method<&ClsStream::Reset>("Reset"),
    method<&ClsStream::RunStream>("RunStream", withAsync | runsStream),
    method<&ClsStream::SetSinkStream>("SetSinkStream"),
    // A stream whose source has ended takes another one after Reset.
    method<&ClsStream::SetSourceBytes>("SetSourceBytes"),
    method<&ClsStream::SetSourceStream>("SetSourceStream"),
    method<&ClsStream::SetSourceString>("SetSourceString"),
    method<&ClsStream::WriteBd>("WriteBd", withAsync),
    method<&ClsStream::WriteByte>("WriteByte", withAsync),
    method<&ClsStream::WriteBytes>("WriteBytes", withAsync),
    method<&ClsStream::WriteBytesENC>("WriteBytesENC", withAsync),
    method<&ClsStream::WriteClose>("WriteClose"),
    method<&ClsStream::WriteSb>("WriteSb", withAsync),
    method<&ClsStream::WriteString>("WriteString", withAsync),
};

extern constinit const ClassBinding streamBinding =
    classBinding<ClsStream>("Stream", members, withEvents | withTaskCaller);

}  // namespace quarvel
