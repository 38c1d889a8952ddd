#include "xml/api/HtmlToText.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsHtmlToText::get_DecodeHtmlEntities, &ClsHtmlToText::put_DecodeHtmlEntities>("DecodeHtmlEntities"),
    property<&ClsHtmlToText::get_RightMargin, &ClsHtmlToText::put_RightMargin>("RightMargin"),
    property<&ClsHtmlToText::get_SuppressLinks, &ClsHtmlToText::put_SuppressLinks>("SuppressLinks"),
    method<&ClsHtmlToText::ReadFileToString>("ReadFileToString"),
    method<&ClsHtmlToText::ToText>("ToText"),
    method<&ClsHtmlToText::WriteStringToFile>("WriteStringToFile"),
};

extern constinit const ClassBinding htmlToTextBinding = classBinding<ClsHtmlToText>("HtmlToText", members);

}  // namespace quarvel
