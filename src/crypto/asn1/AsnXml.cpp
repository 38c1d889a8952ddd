/*
 * Writes an ASN.1 tree as XML and builds a tree from XML. XmlWriter tries the element named after
 * the type and falls back to one named after the class, with base64 or parts, where the content
 * does not fit. XmlReader finds its way back by element name through the same two tables, so a
 * change to a table affects both directions. The DER functions put decoding in front of the writer
 * and encoding behind the reader. With an external list, the writer takes large contents out of
 * the tree, which is then no longer complete.
 */
#include "crypto/asn1/AsnXml.h"

#include "core/LogBase.h"
#include "core/Unicode.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/PemBlocks.h"

#include "xml/api/Xml.h"

namespace quarvel {

namespace {

using Tag = Asn1::Tag;

// The universal types that have an element of their own.
struct NamedType {
    uint32_t tag;
    std::string_view name;
    // The content stands in the element as characters, not as hexadecimal or base64.
    bool isText = false;
};
// Searched by tag when writing and by name when reading, so both have to be unique. Universal
// types that are not listed are written by tag number.
constexpr NamedType namedTypes[] = {
    {Tag::sequence, "sequence"},
    {Tag::set, "set"},
    {Tag::integer, "int"},
    {Tag::oid, "oid"},
    {Tag::octetString, "octets"},
    {Tag::bitString, "bits"},
    {Tag::null, "null"},
    {Tag::printableString, "printable", true},
    {Tag::utf8String, "utf8", true},
    {Tag::ia5String, "ia5", true},
    {Tag::t61String, "t61", true},
    {Tag::utcTime, "utctime", true},
};
// In the order of the class numbers: the writer uses the class as an index, and the reader makes
// the index a class again.
constexpr std::string_view classNames[] = {"universal", "application", "contextSpecific", "private"};
constexpr size_t externalSize = 257;

const NamedType* typeOf(uint32_t tag) {
    for (const NamedType& type : namedTypes)
        if (type.tag == tag) return &type;
    return nullptr;
}

// Without characters that XML has no way to write.
bool isXmlText(std::string_view text) {
    // XML 1.0 has no way to write these, not even as references. The cast matters where char is
    // signed: octets from 0x80 on would count as less than a blank.
    for (char c : text)
        if (uint8_t(c) < ' ' && c != '\t' && c != '\n' && c != '\r') return false;
    // U+FFFE and U+FFFF are valid UTF-8 but no XML characters. Text that fails here ends up as
    // base64 in an element by tag.
    return isValidUtf8Text(text) && text.find("\xEF\xBF\xBE") == text.npos && text.find("\xEF\xBF\xBF") == text.npos;
}

void appendEscaped(std::string_view text, StringBuffer& out) {
    // A bare carriage return would reach the reader as a line feed, since XML parsers normalise
    // line ends. Each round appends the run before the special character, then its replacement,
    // and drops both from the text.
    for (size_t special; (special = text.find_first_of("&<>\r")) != text.npos; text.remove_prefix(special + 1)) {
        const char c = text[special];
        out.append2(text.substr(0, special), c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : "&#13;");
    }
    out.append(text);
}

// T61 is read as Latin-1.
void latin1ToUtf8(std::string_view text, std::string& out) {
    // Every octet is the character of the same number, so E9 becomes C3 A9 and no octet fails.
    for (char c : text) appendUtf8(uint8_t(c), out);
}
bool utf8ToLatin1(std::string_view text, DataBuffer& out) {
    for (const char *at = text.data(), *end = at + text.size(); at < end;) {
        const char32_t c = nextUtf8(at, end);
        // By now the output may hold the characters before this one; the caller gives up its
        // buffer then.
        if (c > 0xFF) return false;
        out.appendChar(uint8_t(c));
    }
    return true;
}

// A tree that may change gives its large contents to the list, where there is one.
template <class Node>
class XmlWriter {
public:
    XmlWriter(StringBuffer& out, ExtPtrArray<DataBuffer>* external) : m_out(out), m_external(external) {}

    // writeNamed has to give up before its first append, or the element by tag would follow half
    // of another one.
    void write(Node& node) {
        if (node.tagClass() != Asn1::Class::universal || !writeNamed(node)) writeByTag(node);
    }

private:
    // False for a node whose form or content its type's element cannot hold.
    bool writeNamed(Node& node) {
        const uint32_t tag = node.tagNumber();
        const NamedType* type = typeOf(tag);
        if (!type) return false;
        if (tag == Tag::sequence || tag == Tag::set) {
            // The element has no attribute for its form, so a primitive sequence or set goes by
            // tag.
            if (node.isConstructed()) writeParts(type->name, "", node);
            return node.isConstructed();
        }
        if (tag == Tag::octetString) return writeOctets(node);
        // Other types in constructed form keep their parts in an element by tag.
        if (node.isConstructed()) return false;

        const std::span<const uint8_t> content = node.content();
        std::string_view text(reinterpret_cast<const char*>(content.data()), content.size());
        std::string converted;
        if (type->isText) {
            // The comma converts first and then points the text at the result, which therefore has
            // to live outside this block.
            if (tag == Tag::t61String) text = (latin1ToUtf8(text, converted), converted);
            if (!isXmlText(text)) return false;
            return writeElement(type->name, text.empty(), [&] { appendEscaped(text, m_out); });
        }
        if (tag == Tag::oid) {
            StringBuffer dotted;
            // An identifier without a dotted form is kept as base64.
            if (!oidToDotted(content, dotted)) return false;
            return writeElement(type->name, false, [&] { m_out.append(dotted); });
        }
        if (tag == Tag::null && !content.empty()) return false;
        return writeElement(type->name, content.empty(), [&] {
            // These are the content octets and not a number: 00 FF is written as 00FF, with the
            // zero that keeps it positive.
            if (tag == Tag::integer)
                m_out.appendHexBytes(content.data(), content.size(), false);
            else
                m_out.appendBase64(content.data(), content.size());
        });
    }

    bool writeOctets(Node& node) {
        DataBuffer joined;
        joined.setSecure(true);
        for (int i = 0; i < node.numAsnParts(); ++i) {
            // Something other than a string among the pieces: nothing is written yet, so the
            // element by tag can still take the node.
            if (!node.getAsnPart(i)->isOctetString()) return false;
            node.getAsnPart(i)->getAsnContent(joined);
        }
        // Pieces may have been joined already by the decoder, or may still be parts of this node.
        const bool inPieces = node.isConstructed() || node.wasInPieces();
        m_out.append2("<octets", inPieces ? " fromConstructed=\"1\"" : "");
        std::span<const uint8_t> content = node.isConstructed() ? joined.bytes() : node.content();
        // A const tree cannot give its content away, so this branch must not even be compiled for
        // it.
        if constexpr (!std::is_const_v<Node>) {
            if (m_external && content.size() >= externalSize) {
                auto moved = std::make_unique<DataBuffer>();
                // The span still refers to the buffer that is emptied here and must not be used
                // after this line; the branch returns without touching it.
                node.isConstructed() ? moved->takeDb(joined) : node.takeContent(*moved);
                m_out.append(" src=\"ext\">");
                // Has to come before the append: the size of the list is now the index that the
                // new buffer will get.
                m_out.appendInt(m_external->getSize());
                m_external->appendObject(std::move(moved));
                return m_out.append("</octets>");
            }
        }
        if (content.empty()) return m_out.append(" />");
        m_out.appendChar('>');
        m_out.appendBase64(content.data(), content.size());
        return m_out.append("</octets>");
    }

    // Takes what writeNamed refuses and all classes but the universal one. Tag and form are
    // written out, as the name tells neither.
    void writeByTag(Node& node) {
        const std::string_view name = classNames[size_t(node.tagClass())];
        StringBuffer attributes(" tag=\"");
        attributes.appendUInt32(node.tagNumber());
        attributes.append3("\" constructed=\"", node.isConstructed() ? "1" : "0", "\"");
        if (node.isConstructed()) return writeParts(name, attributes, node);
        const std::span<const uint8_t> content = node.content();
        m_out.append3("<", name, attributes);
        if (content.empty()) return void(m_out.append(" />"));
        m_out.appendChar('>');
        m_out.appendBase64(content.data(), content.size());
        m_out.append3("</", name, ">");
    }

    void writeParts(std::string_view name, TextView attributes, Node& node) {
        m_out.append3("<", name, attributes);
        // An empty sequence is still read back as constructed because of its name, and an element
        // by tag because of its attribute.
        if (node.numAsnParts() == 0) return void(m_out.append(" />"));
        m_out.appendChar('>');
        for (int i = 0; i < node.numAsnParts(); ++i) write(*node.getAsnPart(i));
        m_out.append3("</", name, ">");
    }

    template <class Write>
    bool writeElement(std::string_view name, bool empty, Write writeContent) {
        // Returns a result so that writeNamed can pass it on as "written".
        m_out.append2("<", name);
        if (empty) return m_out.append(" />");
        m_out.appendChar('>');
        writeContent();
        return m_out.append3("</", name, ">");
    }

    StringBuffer& m_out;
    // Not owned and may be null: then all contents stay in the XML. The buffers appended to it are
    // handed over.
    ExtPtrArray<DataBuffer>* m_external;
};

// Walks through a document with one handle, which ends where it began.
class XmlReader {
public:
    XmlReader(ClsXml& xml, LogBase& log) : m_xml(xml), m_log(log) {}

    // Expects the handle on the element to read. Names must match exactly; those of types come
    // before those of classes.
    Asn1::Node read(int depth = 0) {
        constexpr int maxDepth = 100;
        const std::string tag(m_xml.getTagPtr());
        if (depth >= maxDepth) return fail("ASN.1 is nested too deeply.", tag);
        for (const NamedType& type : namedTypes)
            if (tag == type.name) return readNamed(type, depth);
        for (size_t i = 0; i < std::size(classNames); ++i)
            if (tag == classNames[i]) return readByTag(Asn1::Class(i), depth);
        return fail("This element stands for no ASN.1.", tag);
    }

private:
    Asn1::Node readNamed(const NamedType& type, int depth) {
        if (type.tag == Tag::sequence || type.tag == Tag::set)
            return readParts(Asn1::Class::universal, type.tag, depth);
        StringBuffer text;
        readText(text);
        DataBuffer content;
        content.setSecure(true);
        if (type.tag == Tag::oid) {
            // Blanks around the identifier are dropped here, while the text types below keep
            // theirs.
            text.trim();
            auto node = Asn1::newOid(text);
            return node ? std::move(node) : fail("Invalid object identifier.", text);
        }
        if (type.tag == Tag::integer) {
            text.removeWhitespace();
            // Hexadecimal digits go in pairs, so 1 FF is read as 01FF. An empty element gives an
            // empty content.
            text.prependZeroIfOddLength();
            if (!text.isEmpty() && !text.isHexDigits()) return fail("Invalid hexadecimal number.", type.name);
            text.decodeHexToDb(content);
        } else if (type.tag == Tag::t61String) {
            if (!utf8ToLatin1(text.view(), content)) return fail("Not a T61 string.", type.name);
        } else if (type.isText) {
            content.appendSb(text);
        } else if (type.tag != Tag::null) {
            // The element holds an index then, and one such as 1234 would pass as base64 and give
            // a wrong content.
            if (m_xml.hasAttrWithValueUtf8("src", "ext"))
                return fail("The content stands outside of the XML.", type.name);
            if (!decodeWholeBase64(text, content)) return fail("Invalid base64.", type.name);
        }
        return primitive(Asn1::Class::universal, type.tag, content);
    }

    Asn1::Node readByTag(Asn1::Class tagClass, int depth) {
        // A negative number counts as 0.
        const uint32_t tag = uint32_t(std::max(0, m_xml.getAttrValueIntUtf8("tag")));
        // Child elements are enough to make it constructed. One without children needs the
        // attribute, or it is read as a primitive element with empty content.
        if (m_xml.hasAttrWithValueUtf8("constructed", "1") || m_xml.get_NumChildren()) {
            return readParts(tagClass, tag, depth);
        }
        StringBuffer text;
        readText(text);
        DataBuffer content;
        content.setSecure(true);
        if (!decodeWholeBase64(text, content)) return fail("Invalid base64.", classNames[size_t(tagClass)]);
        return primitive(tagClass, tag, content);
    }

    // Decodes what the writer escapes: the document itself keeps references to a character by its number.
    void readText(StringBuffer& text) {
        text.setSecure(true);
        // References have no meaning inside CDATA, so this text is taken as it stands.
        if (m_xml.get_Cdata()) return m_xml.getContentSb(text);
        text.append(m_xml.getContentPtr());
        // Has to come before the entities are decoded: an escaped ampersand in front of the
        // characters #13; would otherwise turn into a carriage return.
        text.replaceAllOccurrences("&#13;", "\r");
        text.replaceAllOccurrences("&#xD;", "\r");
        text.decodeXmlEntitiesFrom(0);
    }

    Asn1::Node readParts(Asn1::Class tagClass, uint32_t tag, int depth) {
        auto node = std::make_unique<Asn1>(tagClass, true, tag);
        bool complete = true;
        // The loop ends at the first index without a child, or after a part that failed.
        for (int i = 0; complete && m_xml.moveToChild(i); ++i) {
            complete = node->appendPart(read(depth + 1));
            // Also done after a failure, so that the handle is back on this element at every
            // level.
            m_xml.moveToParent();
        }
        return complete ? std::move(node) : nullptr;
    }

    static Asn1::Node primitive(Asn1::Class tagClass, uint32_t tag, DataBuffer& content) {
        auto node = std::make_unique<Asn1>(tagClass, false, tag);
        node->setContent(content);
        return node;
    }

    // Called where the fault is found; the levels above just pass the null on, so it is logged
    // once.
    Asn1::Node fail(TextView why, TextView where) {
        m_log.LogError(why);
        m_log.LogData("element", where);
        return nullptr;
    }

    ClsXml& m_xml;
    LogBase& m_log;
};

}  // namespace

// Appends, while der_to_xml replaces.
void Asn1::toXml(StringBuffer& out) const { XmlWriter<const Asn1>(out, nullptr).write(*this); }

bool der_to_xml(std::span<const uint8_t> der, StringBuffer& out, ExtPtrArray<DataBuffer>* external, LogBase& log) {
    // Cleared before anything can fail, so that no earlier text is taken for a result.
    out.weakClear();
    if (der.empty()) log.LogError("Failed to decode DER -- number of bytes in DER is zero.");
    auto root = der.empty() ? nullptr : DecodeToAsn(der, nullptr, log);
    if (!root) return fail(log, "DER contains no ASN.1 nodes.");
    // The tree is dropped after this, so its contents may be moved out instead of copied.
    XmlWriter<Asn1>(out, external).write(*root);
    return true;
}

Asn1::Node xml_to_asn(ClsXml& xml, LogBase& log) { return XmlReader(xml, log).read(); }

bool xml_to_der(ClsXml& xml, DataBuffer& out, LogBase& log) {
    auto root = xml_to_asn(xml, log);
    // The output is touched only once the whole tree has been read.
    return root && root->EncodeToDer(out, log);
}

}  // namespace quarvel
