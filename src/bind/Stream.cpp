#include "api/Stream.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

// Bytes on their way from a source to a sink, for data that are too large for memory or come bit by bit. The source is
// a file (SourceFile), data, another stream or what the program writes; the sink is a file (SinkFile), another stream
// or what the program reads. Give it to a method such as Compression.CompressStream, or copy by RunStream. To write and
// read at the same time, run the Async form as a task.
static constexpr Member members[] = {
    abortCurrent,
    // Always true.
    property<&ClsStream::get_CanRead>("CanRead"),
    // Always true.
    property<&ClsStream::get_CanWrite>("CanWrite"),
    // Whether a read would give something at once.
    property<&ClsStream::get_DataAvailable>("DataAvailable"),
    // Bytes that are read from the source at a time. 65536 at first.
    property<&ClsStream::get_DefaultChunkSize, &ClsStream::put_DefaultChunkSize>("DefaultChunkSize"),
    // True when all has been read.
    property<&ClsStream::get_EndOfStream>("EndOfStream"),
    // True after WriteClose.
    property<&ClsStream::get_IsWriteClosed>("IsWriteClosed"),
    // Bytes that a source file still has. For other sources the number that you have set, which PercentDone is reckoned
    // by; -1: unknown.
    property<&ClsStream::get_Length, &ClsStream::put_Length>("Length"),
    // As Length; 0 when it is 2 GB or more.
    property<&ClsStream::get_Length32, &ClsStream::put_Length32>("Length32"),
    // Bytes that have come from the source.
    property<&ClsStream::get_NumReceived>("NumReceived"),
    // Bytes that have gone to the sink.
    property<&ClsStream::get_NumSent>("NumSent"),
    // Of the last read. 0: none. 1: nothing came in time. 2: stopped. 3: the stream had ended. 4: the source can't be
    // read. 5: there is no source.
    property<&ClsStream::get_ReadFailReason>("ReadFailReason"),
    // Milliseconds for which a read waits when nothing comes; the whole program waits with it, unless a task reads.
    // 30,000 at first.
    property<&ClsStream::get_ReadTimeoutMs, &ClsStream::put_ReadTimeoutMs>("ReadTimeoutMs"),
    // A file that gets all that is written. It is replaced, unless SinkFileAppend is true.
    property<&ClsStream::get_SinkFile, &ClsStream::put_SinkFile>("SinkFile"),
    // True adds to a SinkFile that is there.
    property<&ClsStream::get_SinkFileAppend, &ClsStream::put_SinkFileAppend>("SinkFileAppend"),
    property<&ClsStream::get_SourceFile, &ClsStream::put_SourceFile>("SourceFile"),
    // Which part of SourceFile is read, in pieces of SourceFilePartSize bytes: the first is 0.
    property<&ClsStream::get_SourceFilePart, &ClsStream::put_SourceFilePart>("SourceFilePart"),
    // 0, as at first, reads the whole file.
    property<&ClsStream::get_SourceFilePartSize, &ClsStream::put_SourceFilePartSize>("SourceFilePartSize"),
    // True puts a byte order mark in front of each text that is written.
    property<&ClsStream::get_StringBom, &ClsStream::put_StringBom>("StringBom"),
    // In which texts are read and written: "utf-8" at first, which any unknown name means, too.
    property<&ClsStream::get_StringCharset, &ClsStream::put_StringCharset>("StringCharset"),
    // Of the last write. 0: none. 2: stopped. 3: the stream was closed. 4: the sink can't be written, or there is none.
    property<&ClsStream::get_WriteFailReason>("WriteFailReason"),
    // Has no effect.
    property<&ClsStream::get_WriteTimeoutMs, &ClsStream::put_WriteTimeoutMs>("WriteTimeoutMs"),
    // As ReadBytes, added to what the object has.
    method<&ClsStream::ReadBd>("ReadBd", withAsync),
    // What is there, or else what comes next. Nothing at the end, which is no failure: ask EndOfStream.
    method<&ClsStream::ReadBytes>("ReadBytes", withAsync),
    // As ReadBytes, in "base64", "hex" and so on: see BinData.GetEncoded.
    method<&ClsStream::ReadBytesENC>("ReadBytesENC", withAsync),
    // Exactly so many. When fewer are left, they come with LastMethodSuccess false.
    method<&ClsStream::ReadNBytes>("ReadNBytes", withAsync),
    // As ReadNBytes, in "base64", "hex" and so on. Null when fewer are left.
    method<&ClsStream::ReadNBytesENC>("ReadNBytesENC", withAsync),
    // As ReadString, added to what the object has.
    method<&ClsStream::ReadSb>("ReadSb", withAsync),
    // The text that is there, in whole characters, or else what comes next. Empty at the end.
    method<&ClsStream::ReadString>("ReadString", withAsync),
    // One line with its CRLF; the last one may have none. A single LF ends no line: for that, ReadUntilMatch("\n").
    // Null at the end.
    method<&ClsStream::ReadToCRLF>("ReadToCRLF", withAsync),
    // All up to a text, with it; the last piece may lack it. Null at the end.
    method<&ClsStream::ReadUntilMatch>("ReadUntilMatch", withAsync),
    // Forgets source, sink and numbers, so that the stream can be used anew. SourceFile, SinkFile and the other
    // settings stay.
    method<&ClsStream::Reset>("Reset"),
    // Copies all of the source to the sink. A second call with the same files copies nothing, with true, unless Reset
    // comes before.
    method<&ClsStream::RunStream>("RunStream", withAsync | runsStream),
    // What this stream writes, the other one reads.
    method<&ClsStream::SetSinkStream>("SetSinkStream"),
    // A stream whose source has ended takes another one after Reset.
    method<&ClsStream::SetSourceBytes>("SetSourceBytes"),
    // This stream reads what the other one writes.
    method<&ClsStream::SetSourceStream>("SetSourceStream"),
    // As SetSourceBytes. False when the charset lacks a character.
    method<&ClsStream::SetSourceString>("SetSourceString"),
    // As WriteBytes.
    method<&ClsStream::WriteBd>("WriteBd", withAsync),
    // Of the number only the lowest eight bits.
    method<&ClsStream::WriteByte>("WriteByte", withAsync),
    // Needs a sink, or a task that works on the stream; without either it fails after 5 seconds.
    method<&ClsStream::WriteBytes>("WriteBytes", withAsync),
    // The text is bytes in "base64", "hex" and so on.
    method<&ClsStream::WriteBytesENC>("WriteBytesENC", withAsync),
    // Says that nothing more will come: without it, who reads keeps waiting. Closes SinkFile, too.
    method<&ClsStream::WriteClose>("WriteClose"),
    // As WriteString.
    method<&ClsStream::WriteSb>("WriteSb", withAsync),
    // In StringCharset. Needs a sink as WriteBytes does.
    method<&ClsStream::WriteString>("WriteString", withAsync),
};

extern constinit const ClassBinding streamBinding =
    classBinding<ClsStream>("Stream", members, withEvents | withTaskCaller);

}  // namespace quarvel
