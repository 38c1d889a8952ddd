#include "api/BinData.h"

#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsBinData::get_NumBytes>("NumBytes"),
    method<&ClsBinData::AppendBd>("AppendBd"),
    method<&ClsBinData::AppendBinary>("AppendBinary"),
    method<&ClsBinData::AppendBom>("AppendBom"),
    method<&ClsBinData::AppendByte>("AppendByte"),
    method<&ClsBinData::AppendEncoded>("AppendEncoded"),
    method<&ClsBinData::AppendEncodedSb>("AppendEncodedSb"),
    method<&ClsBinData::AppendInt2>("AppendInt2"),
    method<&ClsBinData::AppendInt4>("AppendInt4"),
    method<&ClsBinData::AppendPadded>("AppendPadded"),
    method<&ClsBinData::AppendSb>("AppendSb"),
    method<&ClsBinData::AppendString>("AppendString"),
    method<&ClsBinData::Clear>("Clear"),
    method<&ClsBinData::ContentsEqual>("ContentsEqual"),
    method<&ClsBinData::FindString>("FindString"),
    method<&ClsBinData::GetBinary>("GetBinary"),
    method<&ClsBinData::GetBinaryChunk>("GetBinaryChunk"),
    method<&ClsBinData::GetEncoded>("GetEncoded"),
    method<&ClsBinData::GetEncodedChunk>("GetEncodedChunk"),
    method<&ClsBinData::GetEncodedSb>("GetEncodedSb"),
    method<&ClsBinData::GetInt2>("GetInt2"),
    method<&ClsBinData::GetInt4>("GetInt4"),
    method<&ClsBinData::GetString>("GetString"),
    method<&ClsBinData::GetTextChunk>("GetTextChunk"),
    method<&ClsBinData::GetUInt2>("GetUInt2"),
    method<&ClsBinData::GetUInt4>("GetUInt4"),
    method<&ClsBinData::LoadBinary>("LoadBinary"),
    method<&ClsBinData::LoadEncoded>("LoadEncoded"),
    method<&ClsBinData::LoadFile>("LoadFile"),
    method<&ClsBinData::RemoveChunk>("RemoveChunk"),
    method<&ClsBinData::SecureClear>("SecureClear"),
    method<&ClsBinData::WriteFile>("WriteFile"),
};

extern constinit const ClassBinding binDataBinding = classBinding<ClsBinData>("BinData", members, withoutLog);

}  // namespace quarvel
