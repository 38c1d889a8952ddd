#include "xml/api/HtmlToText.h"

#include "bind/binding.h"

namespace quarvel {

// Makes text for reading of HTML, with its paragraphs, lists and links: ToText. Scripts and styles are left out.
static constexpr Member members[] = {
    // False leaves `&hellip;`, `&rarr;` and other names as they are that old programs don't know. True at first.
    property<&ClsHtmlToText::get_DecodeHtmlEntities, &ClsHtmlToText::put_DecodeHtmlEntities>("DecodeHtmlEntities"),
    // Characters in a line; 80 at first. 0: lines end where the page says.
    property<&ClsHtmlToText::get_RightMargin, &ClsHtmlToText::put_RightMargin>("RightMargin"),
    // True leaves out the addresses of links, which else follow their text: `<https://…>`.
    property<&ClsHtmlToText::get_SuppressLinks, &ClsHtmlToText::put_SuppressLinks>("SuppressLinks"),
    // The text of any file that is in this charset. Nothing is converted from HTML.
    method<&ClsHtmlToText::ReadFileToString>("ReadFileToString"),
    // Also of a part of a page, and of HTML that has mistakes.
    method<&ClsHtmlToText::ToText>("ToText"),
    // Fails, and writes nothing, where the charset lacks a character.
    method<&ClsHtmlToText::WriteStringToFile>("WriteStringToFile"),
};

extern constinit const ClassBinding htmlToTextBinding = classBinding<ClsHtmlToText>("HtmlToText", members);

}  // namespace quarvel
