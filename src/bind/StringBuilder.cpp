#include "api/StringBuilder.h"

#include "api/BinData.h"
#include "bind/binding.h"

namespace quarvel {

// A text to build and edit in place, for long ones, and for the many methods that take or fill one (their names end in
// "Sb"). In JavaScript it comes out by GetAsString. Places and lengths count as those of strings do, from 0 on.
static constexpr Member members[] = {
    // The number at the beginning of the text, 0 when there is none. Setting it replaces the text.
    property<&ClsStringBuilder::get_IntValue, &ClsStringBuilder::put_IntValue>("IntValue"),
    // Whether the text has no other characters than base64 and blanks: so it is for many plain words, too.
    property<&ClsStringBuilder::get_IsBase64>("IsBase64"),
    property<&ClsStringBuilder::get_Length>("Length"),
    method<&ClsStringBuilder::Append>("Append"),
    // From an offset of the data on, in bytes. For 0 bytes, all that follow.
    method<&ClsStringBuilder::AppendBd>("AppendBd"),
    // Adds the bytes as text in "base64", "hex" and so on: see BinData.GetEncoded.
    method<&ClsStringBuilder::AppendEncoded>("AppendEncoded"),
    method<&ClsStringBuilder::AppendInt>("AppendInt"),
    method<&ClsStringBuilder::AppendInt64>("AppendInt64"),
    // The line ends with CRLF, or with LF.
    method<&ClsStringBuilder::AppendLine>("AppendLine"),
    method<&ClsStringBuilder::AppendSb>("AppendSb"),
    method<&ClsStringBuilder::Clear>("Clear"),
    method<&ClsStringBuilder::Contains>("Contains"),
    // Whole words only: "cat" is in "cat-fish", and not in "cats".
    method<&ClsStringBuilder::ContainsWord>("ContainsWord"),
    method<&ClsStringBuilder::ContentsEqual>("ContentsEqual"),
    method<&ClsStringBuilder::ContentsEqualSb>("ContentsEqualSb"),
    // The text is bytes in "base64", "hex" and so on, and becomes what they say in the charset.
    method<&ClsStringBuilder::Decode>("Decode"),
    // Adds what a text says that stands for bytes in "base64", "hex" and so on.
    method<&ClsStringBuilder::DecodeAndAppend>("DecodeAndAppend"),
    // The text's bytes in the charset take its place as "base64", "hex" and so on: see BinData.GetEncoded.
    method<&ClsStringBuilder::Encode>("Encode"),
    method<&ClsStringBuilder::EndsWith>("EndsWith"),
    // Replaces `&lt;`, `&eacute;`, `&#233;` and all others of HTML 4.
    method<&ClsStringBuilder::EntityDecode>("EntityDecode"),
    // What stands between two marks that come after searchAfter. Null when one of the three is missing.
    method<&ClsStringBuilder::GetAfterBetween>("GetAfterBetween"),
    // What stands behind the last marker, or all of the text when there is none. remove takes it away, with the marker.
    method<&ClsStringBuilder::GetAfterFinal>("GetAfterFinal"),
    method<&ClsStringBuilder::GetAsString>("GetAsString"),
    // What stands before the first marker, or all of the text when there is none. remove takes it away, with the
    // marker.
    method<&ClsStringBuilder::GetBefore>("GetBefore"),
    // What stands between the first beginMark and the next endMark. Null when one is missing.
    method<&ClsStringBuilder::GetBetween>("GetBetween"),
    // The bytes that the text stands for in "base64", "hex" and so on.
    method<&ClsStringBuilder::GetDecoded>("GetDecoded"),
    // As Encode, with the text left as it is.
    method<&ClsStringBuilder::GetEncoded>("GetEncoded"),
    // One of the fields that a character parts; the first is 0. Null behind the last one. exceptDoubleQuoted leaves
    // fields in quotes whole and takes the quotes off; exceptEscaped does so for characters behind a backslash. For
    // tables take Csv: the inch of a 12" pipe opens quotes here.
    method<&ClsStringBuilder::GetNth>("GetNth"),
    // Less when the text ends before, and empty beyond its end. remove takes it away.
    method<&ClsStringBuilder::GetRange>("GetRange"),
    // The lines end with CRLF or LF.
    method<&ClsStringBuilder::LastNLines>("LastNLines"),
    // In place of what the object has. When it fails, the object is empty.
    method<&ClsStringBuilder::LoadFile>("LoadFile"),
    // Makes the text unreadable at first sight. No secret: anybody can undo it, as Unobfuscate does.
    method<&ClsStringBuilder::Obfuscate>("Obfuscate"),
    method<&ClsStringBuilder::Prepend>("Prepend"),
    // What PunyEncode has made.
    method<&ClsStringBuilder::PunyDecode>("PunyDecode"),
    // Names of hosts in ASCII, one part at a time: "münchen" becomes "mnchen-3ya", before which host names have "xn--".
    method<&ClsStringBuilder::PunyEncode>("PunyEncode"),
    // Removes the last marker and what follows. False, with nothing removed, when there is none.
    method<&ClsStringBuilder::RemoveAfterFinal>("RemoveAfterFinal"),
    // Removes all up to the first marker, with it. False, with nothing removed, when there is none.
    method<&ClsStringBuilder::RemoveBefore>("RemoveBefore"),
    method<&ClsStringBuilder::RemoveCharsAt>("RemoveCharsAt"),
    // All occurrences. The result is how many they were.
    method<&ClsStringBuilder::Replace>("Replace"),
    // Replaces what stands behind the last marker. False when there is none.
    method<&ClsStringBuilder::ReplaceAfterFinal>("ReplaceAfterFinal"),
    // Replaces all that stands between the first beginMark and the next endMark; replaceMarks takes the marks, too.
    // Later ones stay. False when a mark is missing.
    method<&ClsStringBuilder::ReplaceAllBetween>("ReplaceAllBetween"),
    // Replaces a text wherever it stands between two marks. The result is how often.
    method<&ClsStringBuilder::ReplaceBetween>("ReplaceBetween"),
    // False when it isn't there.
    method<&ClsStringBuilder::ReplaceFirst>("ReplaceFirst"),
    // As Replace, by a number.
    method<&ClsStringBuilder::ReplaceI>("ReplaceI"),
    // As Replace, whether letters are large or small.
    method<&ClsStringBuilder::ReplaceNoCase>("ReplaceNoCase"),
    // As Replace, for whole words: "cat" in "cat-fish", and not in "cats".
    method<&ClsStringBuilder::ReplaceWord>("ReplaceWord"),
    // Clear that leaves nothing of the text in memory.
    method<&ClsStringBuilder::SecureClear>("SecureClear"),
    // Replaces one of the fields that a character parts; the first is 0. Missing ones are added. See GetNth.
    method<&ClsStringBuilder::SetNth>("SetNth"),
    // Replaces the text.
    method<&ClsStringBuilder::SetString>("SetString"),
    // Removes so many characters at the end.
    method<&ClsStringBuilder::Shorten>("Shorten"),
    method<&ClsStringBuilder::StartsWith>("StartsWith"),
    method<&ClsStringBuilder::ToCRLF>("ToCRLF"),
    method<&ClsStringBuilder::ToLF>("ToLF"),
    method<&ClsStringBuilder::ToLowercase>("ToLowercase"),
    method<&ClsStringBuilder::ToUppercase>("ToUppercase"),
    // Removes blanks and line ends at the beginning and at the end.
    method<&ClsStringBuilder::Trim>("Trim"),
    // Each run of blanks, tabs and line ends becomes one blank.
    method<&ClsStringBuilder::TrimInsideSpaces>("TrimInsideSpaces"),
    method<&ClsStringBuilder::Unobfuscate>("Unobfuscate"),
    // Replaces a file that is there; emitBom puts a byte order mark in front. False, with nothing written, when the
    // charset lacks a character.
    method<&ClsStringBuilder::WriteFile>("WriteFile"),
    // As WriteFile, but a file that has the same content stays untouched, with its date.
    method<&ClsStringBuilder::WriteFileIfModified>("WriteFileIfModified"),
};

extern constinit const ClassBinding stringBuilderBinding =
    classBinding<ClsStringBuilder>("StringBuilder", members, withoutLog);

}  // namespace quarvel
