#include "xml/api/HtmlToXml.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsHtmlToXml::get_DropCustomTags, &ClsHtmlToXml::put_DropCustomTags>("DropCustomTags"),
    property<&ClsHtmlToXml::get_Html, &ClsHtmlToXml::put_Html>("Html"),
    property<&ClsHtmlToXml::get_Nbsp, &ClsHtmlToXml::put_Nbsp>("Nbsp"),
    property<&ClsHtmlToXml::get_XmlCharset, &ClsHtmlToXml::put_XmlCharset>("XmlCharset"),
    method<&ClsHtmlToXml::ConvertFile>("ConvertFile"),
    method<&ClsHtmlToXml::DropTagType>("DropTagType"),
    method<&ClsHtmlToXml::DropTextFormattingTags>("DropTextFormattingTags"),
    method<&ClsHtmlToXml::ReadFile>("ReadFile"),
    method<&ClsHtmlToXml::ReadFileToString>("ReadFileToString"),
    method<&ClsHtmlToXml::SetHtmlBd>("SetHtmlBd"),
    method<&ClsHtmlToXml::SetHtmlBytes>("SetHtmlBytes"),
    method<&ClsHtmlToXml::SetHtmlFromFile>("SetHtmlFromFile"),
    method<&ClsHtmlToXml::ToXml>("ToXml"),
    method<&ClsHtmlToXml::ToXmlSb>("ToXmlSb"),
    method<&ClsHtmlToXml::UndropTagType>("UndropTagType"),
    method<&ClsHtmlToXml::UndropTextFormattingTags>("UndropTextFormattingTags"),
    method<&ClsHtmlToXml::WriteFile>("WriteFile"),
    method<&ClsHtmlToXml::WriteStringToFile>("WriteStringToFile"),
};

extern constinit const ClassBinding htmlToXmlBinding = classBinding<ClsHtmlToXml>("HtmlToXml", members);

}  // namespace quarvel
