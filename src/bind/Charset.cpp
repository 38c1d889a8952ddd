#include "api/Charset.h"

#include "bind/binding.h"

namespace quarvel {

// Converts bytes, texts, files and HTML pages from FromCharset to ToCharset. For a single text, BinData.GetString and
// Buffer are simpler.
static constexpr Member members[] = {
    // For ErrorAction 6.
    property<&ClsCharset::get_AltToCharset, &ClsCharset::put_AltToCharset>("AltToCharset"),
    // What becomes of characters that ToCharset lacks. 0, as at first: they are dropped. 1: the bytes of SetErrorBytes
    // take their place. 2: references such as `&#xE9;`. 6: they are written in AltToCharset. 7: their bytes stay as
    // they were. The result comes all the same, with LastMethodSuccess false.
    property<&ClsCharset::get_ErrorAction, &ClsCharset::put_ErrorAction>("ErrorAction"),
    // "utf-8" at first. A name that nobody knows changes nothing.
    property<&ClsCharset::get_FromCharset, &ClsCharset::put_FromCharset>("FromCharset"),
    // What the last conversion got, while SaveLast is true.
    property<&ClsCharset::get_LastInputAsHex>("LastInputAsHex"),
    // The same as quoted-printable.
    property<&ClsCharset::get_LastInputAsQP>("LastInputAsQP"),
    // What the last conversion gave, while SaveLast is true.
    property<&ClsCharset::get_LastOutputAsHex>("LastOutputAsHex"),
    // The same as quoted-printable.
    property<&ClsCharset::get_LastOutputAsQP>("LastOutputAsQP"),
    // True keeps what goes in and comes out, for LastInputAsHex and its like.
    property<&ClsCharset::get_SaveLast, &ClsCharset::put_SaveLast>("SaveLast"),
    // "utf-8" at first. A name that nobody knows changes nothing.
    property<&ClsCharset::get_ToCharset, &ClsCharset::put_ToCharset>("ToCharset"),
    // The number that Windows has for a charset: 65001 for "utf-8". 0: nobody knows it.
    method<&ClsCharset::CharsetToCodePage>("CharsetToCodePage"),
    // For the numbers of CharsetToCodePage. Null when there is none.
    method<&ClsCharset::CodePageToCharset>("CodePageToCharset"),
    // See ErrorAction for characters that get lost.
    method<&ClsCharset::ConvertData>("ConvertData"),
    // Puts a byte order mark in front if ToCharset has one. Both paths may be the same.
    method<&ClsCharset::ConvertFile>("ConvertFile"),
    // Without a byte order mark.
    method<&ClsCharset::ConvertFileNoPreamble>("ConvertFileNoPreamble"),
    // Gives the text's bytes in ToCharset.
    method<&ClsCharset::ConvertFromUnicode>("ConvertFromUnicode"),
    // Takes bytes in UTF-16, lower one first, whatever FromCharset says.
    method<&ClsCharset::ConvertFromUtf16>("ConvertFromUtf16"),
    // What the page says of its charset counts more than FromCharset, and is corrected. Characters that ToCharset lacks
    // become references such as `&#x4E2D;`.
    method<&ClsCharset::ConvertHtml>("ConvertHtml"),
    // As ConvertHtml, from file to file.
    method<&ClsCharset::ConvertHtmlFile>("ConvertHtmlFile"),
    // Takes bytes in FromCharset and gives the text.
    method<&ClsCharset::ConvertToUnicode>("ConvertToUnicode"),
    // Gives bytes in UTF-16, lower one first, whatever ToCharset says.
    method<&ClsCharset::ConvertToUtf16>("ConvertToUtf16"),
    // Writes what is no ASCII as in `&#233;`. "<" and "&" stay as they are.
    method<&ClsCharset::EntityEncodeDec>("EntityEncodeDec"),
    // Writes what is no ASCII as in `&#xe9;`. "<" and "&" stay as they are.
    method<&ClsCharset::EntityEncodeHex>("EntityEncodeHex"),
    // What the page says of itself. Null when it says nothing.
    method<&ClsCharset::GetHtmlCharset>("GetHtmlCharset"),
    // As GetHtmlCharset, for a file.
    method<&ClsCharset::GetHtmlFileCharset>("GetHtmlFileCharset"),
    // Replaces `&lt;`, `&eacute;` and all others of HTML 4.
    method<&ClsCharset::HtmlDecodeToStr>("HtmlDecodeToStr"),
    // As HtmlDecodeToStr, for bytes in FromCharset, which come out in ToCharset.
    method<&ClsCharset::HtmlEntityDecode>("HtmlEntityDecode"),
    // As HtmlEntityDecode, from file to file.
    method<&ClsCharset::HtmlEntityDecodeFile>("HtmlEntityDecodeFile"),
    method<&ClsCharset::LowerCase>("LowerCase"),
    method<&ClsCharset::ReadFile>("ReadFile"),
    // Bytes that are no text in the charset become "�".
    method<&ClsCharset::ReadFileToString>("ReadFileToString"),
    // For ErrorAction 1.
    method<&ClsCharset::SetErrorBytes>("SetErrorBytes"),
    // For ErrorAction 1: the text in that charset.
    method<&ClsCharset::SetErrorString>("SetErrorString"),
    method<&ClsCharset::UpperCase>("UpperCase"),
    // "%20" and "+" become a blank.
    method<&ClsCharset::UrlDecodeStr>("UrlDecodeStr"),
    // Whether all bytes are text in the charset.
    method<&ClsCharset::VerifyData>("VerifyData"),
    // Whether all of a file is text in the charset.
    method<&ClsCharset::VerifyFile>("VerifyFile"),
    // Replaces a file that is there.
    method<&ClsCharset::WriteFile>("WriteFile"),
    // Replaces a file that is there. False, with nothing written, when the charset lacks a character.
    method<&ClsCharset::WriteStringToFile>("WriteStringToFile"),
};

extern constinit const ClassBinding charsetBinding = classBinding<ClsCharset>("Charset", members);

}  // namespace quarvel
