#include "api/StringBuilder.h"

#include "api/BinData.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsStringBuilder::get_IntValue, &ClsStringBuilder::put_IntValue>("IntValue"),
    property<&ClsStringBuilder::get_IsBase64>("IsBase64"),
    property<&ClsStringBuilder::get_Length>("Length"),
    method<&ClsStringBuilder::Append>("Append"),
    method<&ClsStringBuilder::AppendBd>("AppendBd"),
    method<&ClsStringBuilder::AppendEncoded>("AppendEncoded"),
    method<&ClsStringBuilder::AppendInt>("AppendInt"),
    method<&ClsStringBuilder::AppendInt64>("AppendInt64"),
    method<&ClsStringBuilder::AppendLine>("AppendLine"),
    method<&ClsStringBuilder::AppendSb>("AppendSb"),
    method<&ClsStringBuilder::Clear>("Clear"),
    method<&ClsStringBuilder::Contains>("Contains"),
    method<&ClsStringBuilder::ContainsWord>("ContainsWord"),
    method<&ClsStringBuilder::ContentsEqual>("ContentsEqual"),
    method<&ClsStringBuilder::ContentsEqualSb>("ContentsEqualSb"),
    method<&ClsStringBuilder::Decode>("Decode"),
    method<&ClsStringBuilder::DecodeAndAppend>("DecodeAndAppend"),
    method<&ClsStringBuilder::Encode>("Encode"),
    method<&ClsStringBuilder::EndsWith>("EndsWith"),
    method<&ClsStringBuilder::EntityDecode>("EntityDecode"),
    method<&ClsStringBuilder::GetAfterBetween>("GetAfterBetween"),
    method<&ClsStringBuilder::GetAfterFinal>("GetAfterFinal"),
    method<&ClsStringBuilder::GetAsString>("GetAsString"),
    method<&ClsStringBuilder::GetBefore>("GetBefore"),
    method<&ClsStringBuilder::GetBetween>("GetBetween"),
    method<&ClsStringBuilder::GetDecoded>("GetDecoded"),
    method<&ClsStringBuilder::GetEncoded>("GetEncoded"),
    method<&ClsStringBuilder::GetNth>("GetNth"),
    method<&ClsStringBuilder::GetRange>("GetRange"),
    method<&ClsStringBuilder::LastNLines>("LastNLines"),
    method<&ClsStringBuilder::LoadFile>("LoadFile"),
    method<&ClsStringBuilder::Obfuscate>("Obfuscate"),
    method<&ClsStringBuilder::Prepend>("Prepend"),
    method<&ClsStringBuilder::PunyDecode>("PunyDecode"),
    method<&ClsStringBuilder::PunyEncode>("PunyEncode"),
    method<&ClsStringBuilder::RemoveAfterFinal>("RemoveAfterFinal"),
    method<&ClsStringBuilder::RemoveBefore>("RemoveBefore"),
    method<&ClsStringBuilder::RemoveCharsAt>("RemoveCharsAt"),
    method<&ClsStringBuilder::Replace>("Replace"),
    method<&ClsStringBuilder::ReplaceAfterFinal>("ReplaceAfterFinal"),
    method<&ClsStringBuilder::ReplaceAllBetween>("ReplaceAllBetween"),
    method<&ClsStringBuilder::ReplaceBetween>("ReplaceBetween"),
    method<&ClsStringBuilder::ReplaceFirst>("ReplaceFirst"),
    method<&ClsStringBuilder::ReplaceI>("ReplaceI"),
    method<&ClsStringBuilder::ReplaceNoCase>("ReplaceNoCase"),
    method<&ClsStringBuilder::ReplaceWord>("ReplaceWord"),
    method<&ClsStringBuilder::SecureClear>("SecureClear"),
    method<&ClsStringBuilder::SetNth>("SetNth"),
    method<&ClsStringBuilder::SetString>("SetString"),
    method<&ClsStringBuilder::Shorten>("Shorten"),
    method<&ClsStringBuilder::StartsWith>("StartsWith"),
    method<&ClsStringBuilder::ToCRLF>("ToCRLF"),
    method<&ClsStringBuilder::ToLF>("ToLF"),
    method<&ClsStringBuilder::ToLowercase>("ToLowercase"),
    method<&ClsStringBuilder::ToUppercase>("ToUppercase"),
    method<&ClsStringBuilder::Trim>("Trim"),
    method<&ClsStringBuilder::TrimInsideSpaces>("TrimInsideSpaces"),
    method<&ClsStringBuilder::Unobfuscate>("Unobfuscate"),
    method<&ClsStringBuilder::WriteFile>("WriteFile"),
    method<&ClsStringBuilder::WriteFileIfModified>("WriteFileIfModified"),
};

extern constinit const ClassBinding stringBuilderBinding =
    classBinding<ClsStringBuilder>("StringBuilder", members, withoutLog);

}  // namespace quarvel
