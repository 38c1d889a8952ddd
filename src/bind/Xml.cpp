#include "xml/api/Xml.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// An element of an XML document, at first its root: LoadXml, then FindChild, GetChildContent and GetAttrValue; NewChild
// and UpdateChildContent write. Objects on elements of one document share it: what one changes, the others see. A
// tagPath leads down from here: "buyer|name", "item[2]" for the third item, "item[i]" for the one whose number is in I,
// "*:name" with any prefix. Letter case counts. Methods whose name ends with a 2 move this object to where the others
// give a new one.
static constexpr Member members[] = {
    // Whether the content is written as `<![CDATA[…]]>`. Content reads the same either way.
    property<&ClsXml::get_Cdata, &ClsXml::put_Cdata>("Cdata"),
    // The text in this element, without that of its children. Setting it leaves the children alone. Control characters
    // make a document that others refuse: see Scrub.
    property<&ClsXml::get_Content, &ClsXml::put_Content>("Content"),
    // 0 when there is no number.
    property<&ClsXml::get_ContentInt, &ClsXml::put_ContentInt>("ContentInt"),
    // As written: `<!DOCTYPE html>`. Empty when there is none.
    property<&ClsXml::get_DocType, &ClsXml::put_DocType>("DocType"),
    // Whether GetXmlBd and SaveXml begin with a byte-order mark. False at first.
    property<&ClsXml::get_EmitBom, &ClsXml::put_EmitBom>("EmitBom"),
    // True writes the document without line ends and indentation. False at first.
    property<&ClsXml::get_EmitCompact, &ClsXml::put_EmitCompact>("EmitCompact"),
    // False leaves out the first line, `<?xml … ?>`. It counts for this object, and for those that it gives later.
    property<&ClsXml::get_EmitXmlDecl, &ClsXml::put_EmitXmlDecl>("EmitXmlDecl"),
    // The charset that GetXmlBd and SaveXml write; "utf-8" at first. They fail when it lacks a character.
    property<&ClsXml::get_Encoding, &ClsXml::put_Encoding>("Encoding"),
    // The number that "[i]" stands for in a tagPath. It counts for this object, and for those that it gives later.
    property<&ClsXml::get_I, &ClsXml::put_I>("I"),
    // Whether the content can be base64; a plain word may look like that, too.
    property<&ClsXml::get_IsBase64>("IsBase64"),
    // The number that "[j]" stands for in a tagPath.
    property<&ClsXml::get_J, &ClsXml::put_J>("J"),
    // The number that "[k]" stands for in a tagPath.
    property<&ClsXml::get_K, &ClsXml::put_K>("K"),
    property<&ClsXml::get_NumAttributes>("NumAttributes"),
    property<&ClsXml::get_NumChildren>("NumChildren"),
    // Whether the sorts of texts take "a" and "A" for equal. It counts for this object, and for those that it gives
    // later. False at first.
    property<&ClsXml::get_SortCaseInsensitive, &ClsXml::put_SortCaseInsensitive>("SortCaseInsensitive"),
    // What the first line of the document says of it: standalone="yes".
    property<&ClsXml::get_Standalone, &ClsXml::put_Standalone>("Standalone"),
    // With its prefix, as in "soap:Body".
    property<&ClsXml::get_Tag, &ClsXml::put_Tag>("Tag"),
    // What stands before the ":" in Tag. Empty: no prefix.
    property<&ClsXml::get_TagNsPrefix, &ClsXml::put_TagNsPrefix>("TagNsPrefix"),
    // The way here from the root, for a tagPath there: "order|item[2]". Empty for the root itself.
    property<&ClsXml::get_TagPath>("TagPath"),
    // Tag without its prefix.
    property<&ClsXml::get_TagUnprefixed, &ClsXml::put_TagUnprefixed>("TagUnprefixed"),
    // Equal for all elements of one document, and no others.
    property<&ClsXml::get_TreeId>("TreeId"),
    // The contents of all elements of that tag in here, at any depth, joined by blanks. Those inside of elements named
    // in skipTags ("script|style") are left out. An empty tag means all.
    method<&ClsXml::AccumulateTagContent>("AccumulateTagContent"),
    // Stands beside an attribute of that name, which makes bad XML: UpdateAttribute replaces it.
    method<&ClsXml::AddAttribute>("AddAttribute"),
    // As AddAttribute.
    method<&ClsXml::AddAttributeInt>("AddAttributeInt"),
    // Moves the other element with all that is in it to the end of this one; it leaves its own document.
    method<&ClsXml::AddChildTree>("AddChildTree"),
    // As UpdateAttribute.
    method<&ClsXml::AddOrUpdateAttribute>("AddOrUpdateAttribute"),
    // As UpdateAttributeInt.
    method<&ClsXml::AddOrUpdateAttributeI>("AddOrUpdateAttributeI"),
    // A whole line, as in `<?xml-stylesheet type="text/css" href="a.css"?>`. It is written as it is given.
    method<&ClsXml::AddStyleSheet>("AddStyleSheet"),
    // Adds to the whole number in an attribute, which counts as 0 when it is missing. Not for money: 12.50 and 5 give
    // 17.
    method<&ClsXml::AddToAttribute>("AddToAttribute"),
    // As AddToAttribute, in a child, which is made when it is missing.
    method<&ClsXml::AddToChildContent>("AddToChildContent"),
    // As AddToAttribute, in here. AppendToContent adds text.
    method<&ClsXml::AddToContent>("AddToContent"),
    method<&ClsXml::AppendToContent>("AppendToContent"),
    // Makes the bytes the content, in the way of mail headers: "=?utf-8?B?…?=". DecodeContent gives them back.
    method<&ClsXml::BEncodeContent>("BEncodeContent"),
    // The pattern has to match all of the content; "*" stands for any text.
    method<&ClsXml::ChildContentMatches>("ChildContentMatches"),
    // Goes to a new, empty document. Other objects keep the old one.
    method<&ClsXml::Clear>("Clear"),
    // The pattern has to match all of the content; "*" stands for any text.
    method<&ClsXml::ContentMatches>("ContentMatches"),
    // Takes tag, content and attributes of the other element, and not its children. The own children stay.
    method<&ClsXml::Copy>("Copy"),
    // Moves this object to the other one's element. Nothing is copied.
    method<&ClsXml::CopyRef>("CopyRef"),
    // The bytes that BEncodeContent or QEncodeContent put here; of any other content the text in UTF-8.
    method<&ClsXml::DecodeContent>("DecodeContent"),
    // Of any text: `&lt;&eacute;` is "<é". The document has no part in it.
    method<&ClsXml::DecodeEntities>("DecodeEntities"),
    // Undoes EncryptContent. A wrong password fails nearly always, but not for certain.
    method<&ClsXml::DecryptContent>("DecryptContent"),
    // AES with a key that is quickly made of the password, so that short ones can be guessed, and the same text always
    // looks the same. For real secrets take Vedor2.
    method<&ClsXml::EncryptContent>("EncryptContent"),
    // Takes the child out of this document into one of its own. The first is 0.
    method<&ClsXml::ExtractChildByIndex>("ExtractChildByIndex"),
    // Takes the first child out whose attribute has this value ("*" stands for any text) into a document of its own. An
    // empty name asks for no attribute.
    method<&ClsXml::ExtractChildByName>("ExtractChildByName"),
    // Gives null when there is none.
    method<&ClsXml::FindChild>("FindChild"),
    // False: there is none, and this object stays where it is.
    method<&ClsXml::FindChild2>("FindChild2"),
    // This element or the next one beside it that has a child of this tag with such content; "*" stands for any text.
    // To find the one after it, go on from its NextSibling.
    method<&ClsXml::FindNextRecord>("FindNextRecord"),
    // Makes what is missing on the way.
    method<&ClsXml::FindOrAddNewChild>("FindOrAddNewChild"),
    // Gives null when there is none.
    method<&ClsXml::FirstChild>("FirstChild"),
    // False: there is none, and this object stays where it is.
    method<&ClsXml::FirstChild2>("FirstChild2"),
    // By name. Gives null when there is none.
    method<&ClsXml::GetAttrValue>("GetAttrValue"),
    // By name. 0 when it is missing or no number.
    method<&ClsXml::GetAttrValueInt>("GetAttrValueInt"),
    // The first is 0. Empty when there is none.
    method<&ClsXml::GetAttributeName>("GetAttributeName", setsSuccessItself),
    // By index; the first is 0. GetAttrValue takes a name.
    method<&ClsXml::GetAttributeValue>("GetAttributeValue"),
    // By index; the first is 0. GetAttrValueInt takes a name.
    method<&ClsXml::GetAttributeValueInt>("GetAttributeValueInt"),
    // What SetBinaryContent has put here, with the same choices.
    method<&ClsXml::GetBinaryContent>("GetBinaryContent"),
    // The first is 0. Gives null when there is none.
    method<&ClsXml::GetChild>("GetChild"),
    // The first is 0. False: there is none, and this object stays where it is.
    method<&ClsXml::GetChild2>("GetChild2"),
    // Gives null when the child or its attribute is missing.
    method<&ClsXml::GetChildAttrValue>("GetChildAttrValue"),
    // True for "true" in any letter case, and for numbers but 0. False when it is missing, too.
    method<&ClsXml::GetChildBoolValue>("GetChildBoolValue"),
    // Gives null when there is no such child, and '' when it is empty.
    method<&ClsXml::GetChildContent>("GetChildContent"),
    // The first is 0. Gives null when there is none.
    method<&ClsXml::GetChildContentByIndex>("GetChildContentByIndex"),
    // Adds to the text that is there.
    method<&ClsXml::GetChildContentSb>("GetChildContentSb"),
    // The first child with this tag and this very content, or null.
    method<&ClsXml::GetChildExact>("GetChildExact"),
    // 0 when it is missing or no number.
    method<&ClsXml::GetChildIntValue>("GetChildIntValue"),
    // The first is 0. Empty when there is none.
    method<&ClsXml::GetChildTag>("GetChildTag", setsSuccessItself),
    // As GetChildTag.
    method<&ClsXml::GetChildTagByIndex>("GetChildTagByIndex", setsSuccessItself),
    // The first one whose attribute has this very value, or null.
    method<&ClsXml::GetChildWithAttr>("GetChildWithAttr"),
    // The first one with this very content, or null.
    method<&ClsXml::GetChildWithContent>("GetChildWithContent"),
    // As FindChild.
    method<&ClsXml::GetChildWithTag>("GetChildWithTag"),
    // The first is 0. Gives null when there is none.
    method<&ClsXml::GetNthChildWithTag>("GetNthChildWithTag"),
    // The first is 0. False: there is none, and this object stays where it is.
    method<&ClsXml::GetNthChildWithTag2>("GetNthChildWithTag2"),
    // Gives null for the root.
    method<&ClsXml::GetParent>("GetParent"),
    // False for the root.
    method<&ClsXml::GetParent2>("GetParent2"),
    method<&ClsXml::GetRoot>("GetRoot"),
    // Moves this object to the root of its document.
    method<&ClsXml::GetRoot2>("GetRoot2"),
    // A second object on the same element, for going on from here while this one stays.
    method<&ClsXml::GetSelf>("GetSelf"),
    // This element with all that is in it; for the root with the document's first lines, too. Comments are lost, and
    // text between children comes before the first of them: `Pay <b>not</b> 100` becomes `Pay 100<b>not</b>`.
    method<&ClsXml::GetXml>("GetXml"),
    // As GetXml, as a file would have it (see Encoding). Adds to the data that are there.
    method<&ClsXml::GetXmlBd>("GetXmlBd"),
    // As GetXml. Adds to the text that is there.
    method<&ClsXml::GetXmlSb>("GetXmlSb"),
    // Whether the value is this very one.
    method<&ClsXml::HasAttrWithValue>("HasAttrWithValue"),
    method<&ClsXml::HasAttribute>("HasAttribute"),
    // Whether any child has this very content.
    method<&ClsXml::HasChildWithContent>("HasChildWithContent"),
    method<&ClsXml::HasChildWithTag>("HasChildWithTag"),
    // Whether any such child has this very content.
    method<&ClsXml::HasChildWithTagAndContent>("HasChildWithTagAndContent"),
    // Moves the other element with all that is in it behind the child of that index. -1: before all of them.
    method<&ClsXml::InsertChildTreeAfter>("InsertChildTreeAfter"),
    // Moves the other element with all that is in it before the child of that index.
    method<&ClsXml::InsertChildTreeBefore>("InsertChildTreeBefore"),
    // Gives null when there is none.
    method<&ClsXml::LastChild>("LastChild"),
    // False: there is none, and this object stays where it is.
    method<&ClsXml::LastChild2>("LastChild2"),
    // In the charset that the document names, as LoadXmlFile2 reads it; a text that has become UTF-8 and still names
    // another one is for LoadSb. autoTrim takes blanks and line ends off the ends of contents.
    method<&ClsXml::LoadBd>("LoadBd"),
    // autoTrim takes blanks and line ends off the ends of contents.
    method<&ClsXml::LoadSb>("LoadSb"),
    // True for nearly any text: what is not closed is closed, and text without an element gives a root called "empty".
    // So look at Tag. Blanks at the ends of contents go; LoadXml2 can keep them. A short text that ends with ".xml" is
    // taken for a path: for what strangers send take LoadSb.
    method<&ClsXml::LoadXml>("LoadXml"),
    // As LoadXml. autoTrim takes blanks and line ends off the ends of contents.
    method<&ClsXml::LoadXml2>("LoadXml2"),
    // Blanks and line ends go from the ends of contents; LoadXmlFile2 can keep them. When the file can't be read, the
    // document stays as it was.
    method<&ClsXml::LoadXmlFile>("LoadXmlFile"),
    // autoTrim takes blanks and line ends off the ends of contents.
    method<&ClsXml::LoadXmlFile2>("LoadXmlFile2"),
    // At the end; what is missing on the way is made. There may be others of that tag: UpdateChildContent sets the
    // first.
    method<&ClsXml::NewChild>("NewChild"),
    // As NewChild, for when the new child is not needed. This object stays where it is.
    method<&ClsXml::NewChild2>("NewChild2"),
    // Behind the child of that index; the first is 0.
    method<&ClsXml::NewChildAfter>("NewChildAfter"),
    // Before the child of that index; the first is 0.
    method<&ClsXml::NewChildBefore>("NewChildBefore"),
    // As NewChild2.
    method<&ClsXml::NewChildInt2>("NewChildInt2"),
    // Goes through all that is in this element, children first. Begin with an empty StringBuilder, and give the same
    // one each time; at the end it is false, and this object is where it began.
    method<&ClsXml::NextInTraversal2>("NextInTraversal2"),
    // Gives null behind the last one.
    method<&ClsXml::NextSibling>("NextSibling"),
    // False behind the last one, where this object stays.
    method<&ClsXml::NextSibling2>("NextSibling2"),
    // -1 when there is no such element.
    method<&ClsXml::NumChildrenAt>("NumChildrenAt", succeedsUnlessNegative),
    method<&ClsXml::NumChildrenHavingTag>("NumChildrenHavingTag"),
    // Gives null before the first one.
    method<&ClsXml::PreviousSibling>("PreviousSibling"),
    // False before the first one, where this object stays.
    method<&ClsXml::PreviousSibling2>("PreviousSibling2"),
    // Removes it from this element and all in it. The result is how many there were.
    method<&ClsXml::PruneAttribute>("PruneAttribute"),
    // Removes all elements of that tag in here, at any depth, with all that is in them. The result is how many there
    // were.
    method<&ClsXml::PruneTag>("PruneTag"),
    // As BEncodeContent, in the form that leaves letters readable: "=?utf-8?Q?…?=".
    method<&ClsXml::QEncodeContent>("QEncodeContent"),
    // Walks a tagPath whose last step says what to do: `item[2]|*` gives the content, "item[2]|(id)" the attribute
    // "id", and "item[2]|$" moves this object there. Other steps: "[2]" any third child, "{text}" the child with that
    // content, ".." up, "++" and "--" to the next and the previous one, "/T/name" the nearest of that tag at any depth,
    // `/C/name,text*` the same with that content, "/A/name,id,7" with that attribute. Gives null when it leads nowhere.
    method<&ClsXml::QuarvelPath>("QuarvelPath"),
    method<&ClsXml::RemoveAllAttributes>("RemoveAllAttributes"),
    // The content stays.
    method<&ClsXml::RemoveAllChildren>("RemoveAllChildren"),
    // True, too, when there was none.
    method<&ClsXml::RemoveAttribute>("RemoveAttribute"),
    // Removes all children of that tag; "item[0]" removes the first alone.
    method<&ClsXml::RemoveChild>("RemoveChild"),
    // The first is 0.
    method<&ClsXml::RemoveChildByIndex>("RemoveChildByIndex"),
    // Removes all children with this very content.
    method<&ClsXml::RemoveChildWithContent>("RemoveChildWithContent"),
    // Takes this element with all that is in it out of the document into one of its own.
    method<&ClsXml::RemoveFromTree>("RemoveFromTree"),
    // Those whose attribute has this value, such as "href". The result is how many there were.
    method<&ClsXml::RemoveStyleSheet>("RemoveStyleSheet", succeedsUnlessNegative),
    // As GetBinaryContent, into a file.
    method<&ClsXml::SaveBinaryContent>("SaveBinaryContent"),
    // As GetXml, also without comments; for the whole document call it on the root.
    method<&ClsXml::SaveXml>("SaveXml"),
    // Cleans this element and all in it, by any of these words: "ContentTrimEnds", "ContentTrimInside" (one blank for
    // many), "AttrTrimEnds", "AttrTrimInside", "RemoveCtrl", "LowerCaseTags", "LowerCaseAttrs".
    method<&ClsXml::Scrub>("Scrub"),
    // As SearchForTag, for content that matches, whatever the tag. "*" stands for any text.
    method<&ClsXml::SearchAllForContent>("SearchAllForContent"),
    // As SearchAllForContent, and moves this object. Keep another one on the element to search in, for the next call.
    method<&ClsXml::SearchAllForContent2>("SearchAllForContent2"),
    // As SearchForTag, with an attribute whose value matches. "*" stands for any text, as a tag for any tag.
    method<&ClsXml::SearchForAttribute>("SearchForAttribute"),
    // As SearchForAttribute, and moves this object.
    method<&ClsXml::SearchForAttribute2>("SearchForAttribute2"),
    // As SearchForTag, with content that matches. "*" stands for any text.
    method<&ClsXml::SearchForContent>("SearchForContent"),
    // As SearchForContent, and moves this object.
    method<&ClsXml::SearchForContent2>("SearchForContent2"),
    // The nearest one in here, at any depth, this element included. null begins; then give the last one found for
    // "after" until there is none.
    method<&ClsXml::SearchForTag>("SearchForTag"),
    // As SearchForTag, and moves this object.
    method<&ClsXml::SearchForTag2>("SearchForTag2"),
    // Bytes as base64; with zip compressed before, with encrypt as EncryptContent does it.
    method<&ClsXml::SetBinaryContent>("SetBinaryContent"),
    // As SetBinaryContent.
    method<&ClsXml::SetBinaryContentFromFile>("SetBinaryContentFromFile"),
    // The children, as texts: "10" comes before "9".
    method<&ClsXml::SortByAttribute>("SortByAttribute"),
    // The children, as numbers. Unlike the others, it puts the largest first when ascending is true.
    method<&ClsXml::SortByAttributeInt>("SortByAttributeInt"),
    // The children, as texts: "10" comes before "9".
    method<&ClsXml::SortByContent>("SortByContent"),
    // The children.
    method<&ClsXml::SortByTag>("SortByTag"),
    // The children, by an attribute of a child that each one has.
    method<&ClsXml::SortRecordsByAttribute>("SortRecordsByAttribute"),
    // The children, by the content of a child that each one has, as texts: "10" comes before "9".
    method<&ClsXml::SortRecordsByContent>("SortRecordsByContent"),
    // As SortRecordsByContent, as numbers.
    method<&ClsXml::SortRecordsByContentInt>("SortRecordsByContentInt"),
    // Exchanges tags, contents and attributes. The children stay.
    method<&ClsXml::SwapNode>("SwapNode"),
    // Exchanges the two elements with all that is in them, also between documents.
    method<&ClsXml::SwapTree>("SwapTree"),
    // The content of the nearest element of that tag, at any depth, or null.
    method<&ClsXml::TagContent>("TagContent"),
    // With its prefix.
    method<&ClsXml::TagEquals>("TagEquals"),
    // The place of that element among its siblings, whatever their tags; the first is 0. -1: there is none.
    method<&ClsXml::TagIndex>("TagIndex", succeedsUnlessNegative),
    // Compares TagNsPrefix.
    method<&ClsXml::TagNsEquals>("TagNsEquals"),
    // Compares TagUnprefixed.
    method<&ClsXml::TagUnpEquals>("TagUnpEquals"),
    method<&ClsXml::UnzipContent>("UnzipContent"),
    // Undoes ZipTree.
    method<&ClsXml::UnzipTree>("UnzipTree"),
    // When create is true, makes what is missing on the way; else it fails then.
    method<&ClsXml::UpdateAt>("UpdateAt"),
    // When create is true, makes the elements that are missing on the way; else it fails then.
    method<&ClsXml::UpdateAttrAt>("UpdateAttrAt"),
    // Adds it when there is none.
    method<&ClsXml::UpdateAttribute>("UpdateAttribute"),
    // Adds it when there is none.
    method<&ClsXml::UpdateAttributeInt>("UpdateAttributeInt"),
    // Makes what is missing on the way.
    method<&ClsXml::UpdateChildContent>("UpdateChildContent"),
    // Makes what is missing on the way.
    method<&ClsXml::UpdateChildContentInt>("UpdateChildContentInt"),
    // Compresses the content into base64. UnzipContent undoes it.
    method<&ClsXml::ZipContent>("ZipContent"),
    // Compresses all that is in here, children and content, into one content of base64. The tag and the attributes
    // stay.
    method<&ClsXml::ZipTree>("ZipTree"),
};

extern constinit const ClassBinding xmlBinding = classBinding<ClsXml>("Xml", members);

}  // namespace quarvel
