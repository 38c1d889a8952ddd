#include "xml/api/HtmlToXml.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// Makes well-formed XML of HTML of any quality, for programs that look for something in pages: set Html, call ToXml,
// and load that into an Xml.
static constexpr Member members[] = {
    // True leaves out elements that HTML doesn't know, but not what is in them.
    property<&ClsHtmlToXml::get_DropCustomTags, &ClsHtmlToXml::put_DropCustomTags>("DropCustomTags"),
    // The page to convert. SetHtmlFromFile and its like set it, too.
    property<&ClsHtmlToXml::get_Html, &ClsHtmlToXml::put_Html>("Html"),
    // What becomes of `&nbsp;`: 0, as at first: a space. 1: a no-break space. 2: nothing. 3: it stays as it is written.
    property<&ClsHtmlToXml::get_Nbsp, &ClsHtmlToXml::put_Nbsp>("Nbsp"),
    // What the XML says of its charset. Empty: what the page says, else "utf-8". ToXml gives a string in any case;
    // ConvertFile writes the file in it.
    property<&ClsHtmlToXml::get_XmlCharset, &ClsHtmlToXml::put_XmlCharset>("XmlCharset"),
    // From an HTML file to an XML file. Html stays as it is.
    method<&ClsHtmlToXml::ConvertFile>("ConvertFile"),
    // Leaves out elements of this name, as in "table", but not what is in them. "comment" leaves out the comments.
    method<&ClsHtmlToXml::DropTagType>("DropTagType"),
    // As at first: leaves out b, i, u, s, font, big, small, center, br and their like, so that a sentence is one text.
    method<&ClsHtmlToXml::DropTextFormattingTags>("DropTextFormattingTags"),
    // The bytes of any file, as they are.
    method<&ClsHtmlToXml::ReadFile>("ReadFile"),
    // The text of any file that is in this charset. It is not kept in Html.
    method<&ClsHtmlToXml::ReadFileToString>("ReadFileToString"),
    // As SetHtmlBytes.
    method<&ClsHtmlToXml::SetHtmlBd>("SetHtmlBd"),
    // Sets Html, in the charset that the page names.
    method<&ClsHtmlToXml::SetHtmlBytes>("SetHtmlBytes"),
    // As SetHtmlBytes, from a file.
    method<&ClsHtmlToXml::SetHtmlFromFile>("SetHtmlFromFile"),
    // In the element "root" are those of the page, and texts in elements "text". Those in pre are as the page has them,
    // with `&lt;` for "<": Xml.DecodeEntities reads them. Prefixes like that of `<o:p>` are declared.
    method<&ClsHtmlToXml::ToXml>("ToXml"),
    // As ToXml. Replaces the text that is there.
    method<&ClsHtmlToXml::ToXmlSb>("ToXmlSb"),
    // Keeps what DropTagType leaves out, or a single one of DropTextFormattingTags.
    method<&ClsHtmlToXml::UndropTagType>("UndropTagType"),
    // Keeps b, i and their like as elements.
    method<&ClsHtmlToXml::UndropTextFormattingTags>("UndropTextFormattingTags"),
    // Writes any bytes, as they are.
    method<&ClsHtmlToXml::WriteFile>("WriteFile"),
    // Fails, and writes nothing, where the charset lacks a character.
    method<&ClsHtmlToXml::WriteStringToFile>("WriteStringToFile"),
};

extern constinit const ClassBinding htmlToXmlBinding = classBinding<ClsHtmlToXml>("HtmlToXml", members);

}  // namespace quarvel
