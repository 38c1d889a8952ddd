#include "api/BinData.h"

#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// Bytes, to build, search and read. Many classes have methods that take or fill one (their names end in "Bd"); where
// they take a Buffer, that will do. In JavaScript they come out by GetBinary.
static constexpr Member members[] = {
    property<&ClsBinData::get_NumBytes>("NumBytes"),
    method<&ClsBinData::AppendBd>("AppendBd"),
    method<&ClsBinData::AppendBinary>("AppendBinary"),
    // The byte order mark of a charset: "utf-8", "utf-16" or "utf-16be". Others have none.
    method<&ClsBinData::AppendBom>("AppendBom"),
    // From 0 to 255.
    method<&ClsBinData::AppendByte>("AppendByte"),
    // The bytes that the text stands for in "base64", "hex" and so on: see GetEncoded.
    method<&ClsBinData::AppendEncoded>("AppendEncoded"),
    method<&ClsBinData::AppendEncodedSb>("AppendEncodedSb"),
    // Two bytes, the lower one first with littleEndian.
    method<&ClsBinData::AppendInt2>("AppendInt2"),
    // Four bytes, the lowest first with littleEndian.
    method<&ClsBinData::AppendInt4>("AppendInt4"),
    // Fills up with spaces or zero bytes to a length in bytes. False when the text is longer.
    method<&ClsBinData::AppendPadded>("AppendPadded"),
    // As AppendString.
    method<&ClsBinData::AppendSb>("AppendSb"),
    // False, with nothing added, when the charset lacks a character.
    method<&ClsBinData::AppendString>("AppendString"),
    method<&ClsBinData::Clear>("Clear"),
    method<&ClsBinData::ContentsEqual>("ContentsEqual"),
    // The offset of the text in bytes, from startIndex on, or -1.
    method<&ClsBinData::FindString>("FindString"),
    method<&ClsBinData::GetBinary>("GetBinary"),
    // The first byte is 0. Fewer than count at the end; all that follow for -1.
    method<&ClsBinData::GetBinaryChunk>("GetBinaryChunk"),
    // As text: "base64", "base64url", "base64_mime" (in lines), "base32", "base58", "hex" (upper case), "hex_lower",
    // "fingerprint" ("0a:1b"), "url", "qp", "decimal", "declist" ("10,27"), "json" (inside of quotes), "uu" or
    // "ascii85". Any other name means base64.
    method<&ClsBinData::GetEncoded>("GetEncoded"),
    // As GetEncoded, from an offset on.
    method<&ClsBinData::GetEncodedChunk>("GetEncodedChunk"),
    // As GetEncoded, added to what the object has.
    method<&ClsBinData::GetEncodedSb>("GetEncodedSb"),
    // From two bytes at an offset, from -32768 to 32767. 0 beyond the end.
    method<&ClsBinData::GetInt2>("GetInt2"),
    // From four bytes at an offset. 0 beyond the end.
    method<&ClsBinData::GetInt4>("GetInt4"),
    // Bytes that are no text in the charset become "�".
    method<&ClsBinData::GetString>("GetString"),
    // Offset and count are bytes. Null when the object has fewer.
    method<&ClsBinData::GetTextChunk>("GetTextChunk"),
    // From two bytes at an offset, from 0 to 65535. 0 beyond the end.
    method<&ClsBinData::GetUInt2>("GetUInt2"),
    // From four bytes at an offset, from 0 on. 0 beyond the end.
    method<&ClsBinData::GetUInt4>("GetUInt4"),
    // In place of what the object has.
    method<&ClsBinData::LoadBinary>("LoadBinary"),
    // In place of what the object has. Encodings as in GetEncoded. When it fails, the object is empty.
    method<&ClsBinData::LoadEncoded>("LoadEncoded"),
    // In place of what the object has. When it fails, the object is empty.
    method<&ClsBinData::LoadFile>("LoadFile"),
    // The first byte is 0.
    method<&ClsBinData::RemoveChunk>("RemoveChunk"),
    // Clear that leaves nothing of the bytes in memory.
    method<&ClsBinData::SecureClear>("SecureClear"),
    // Replaces a file that is there.
    method<&ClsBinData::WriteFile>("WriteFile"),
};

extern constinit const ClassBinding binDataBinding = classBinding<ClsBinData>("BinData", members, withoutLog);

}  // namespace quarvel
