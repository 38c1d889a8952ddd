#include "api/Charset.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCharset::get_AltToCharset, &ClsCharset::put_AltToCharset>("AltToCharset"),
    property<&ClsCharset::get_ErrorAction, &ClsCharset::put_ErrorAction>("ErrorAction"),
    property<&ClsCharset::get_FromCharset, &ClsCharset::put_FromCharset>("FromCharset"),
    property<&ClsCharset::get_LastInputAsHex>("LastInputAsHex"),
    property<&ClsCharset::get_LastInputAsQP>("LastInputAsQP"),
    property<&ClsCharset::get_LastOutputAsHex>("LastOutputAsHex"),
    property<&ClsCharset::get_LastOutputAsQP>("LastOutputAsQP"),
    property<&ClsCharset::get_SaveLast, &ClsCharset::put_SaveLast>("SaveLast"),
    property<&ClsCharset::get_ToCharset, &ClsCharset::put_ToCharset>("ToCharset"),
    method<&ClsCharset::CharsetToCodePage>("CharsetToCodePage"),
    method<&ClsCharset::CodePageToCharset>("CodePageToCharset"),
    method<&ClsCharset::ConvertData>("ConvertData"),
    method<&ClsCharset::ConvertFile>("ConvertFile"),
    method<&ClsCharset::ConvertFileNoPreamble>("ConvertFileNoPreamble"),
    method<&ClsCharset::ConvertFromUnicode>("ConvertFromUnicode"),
    method<&ClsCharset::ConvertFromUtf16>("ConvertFromUtf16"),
    method<&ClsCharset::ConvertHtml>("ConvertHtml"),
    method<&ClsCharset::ConvertHtmlFile>("ConvertHtmlFile"),
    method<&ClsCharset::ConvertToUnicode>("ConvertToUnicode"),
    method<&ClsCharset::ConvertToUtf16>("ConvertToUtf16"),
    method<&ClsCharset::EntityEncodeDec>("EntityEncodeDec"),
    method<&ClsCharset::EntityEncodeHex>("EntityEncodeHex"),
    method<&ClsCharset::GetHtmlCharset>("GetHtmlCharset"),
    method<&ClsCharset::GetHtmlFileCharset>("GetHtmlFileCharset"),
    method<&ClsCharset::HtmlDecodeToStr>("HtmlDecodeToStr"),
    method<&ClsCharset::HtmlEntityDecode>("HtmlEntityDecode"),
    method<&ClsCharset::HtmlEntityDecodeFile>("HtmlEntityDecodeFile"),
    method<&ClsCharset::LowerCase>("LowerCase"),
    method<&ClsCharset::ReadFile>("ReadFile"),
    method<&ClsCharset::ReadFileToString>("ReadFileToString"),
    method<&ClsCharset::SetErrorBytes>("SetErrorBytes"),
    method<&ClsCharset::SetErrorString>("SetErrorString"),
    method<&ClsCharset::UpperCase>("UpperCase"),
    method<&ClsCharset::UrlDecodeStr>("UrlDecodeStr"),
    method<&ClsCharset::VerifyData>("VerifyData"),
    method<&ClsCharset::VerifyFile>("VerifyFile"),
    method<&ClsCharset::WriteFile>("WriteFile"),
    method<&ClsCharset::WriteStringToFile>("WriteStringToFile"),
};

extern constinit const ClassBinding charsetBinding = classBinding<ClsCharset>("Charset", members);

}  // namespace quarvel
