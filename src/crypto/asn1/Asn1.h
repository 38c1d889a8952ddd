#pragma once

#include <tommath.h>

#include <memory>
#include <vector>

#include "core/DataBuffer.h"
#include "crypto/Oid.h"

namespace quarvel {

class LogBase;
class StringBuffer;

// One node of an ASN.1 tree with its children: built and written by certificates, keys and CMS, read by everybody.
//
//     auto algorithm = Asn1::newSequence();
//     algorithm->appendPart(Asn1::newOid("1.2.840.113549.1.1.1"));
//     algorithm->appendPart(Asn1::newNull());
//     algorithm->EncodeToDer(der, log);
//
// The questions isSequence, isOid … look at the tag number alone, so that they also serve implicitly tagged parts.
// Contents are wiped when a node goes: many are keys.
class Asn1 {
public:
    using Node = std::unique_ptr<Asn1>;
    using Bytes = std::span<const uint8_t>;

    enum class Class : uint8_t { universal, application, contextSpecific, privateUse };
    // Universal tag numbers
    struct Tag {
        enum : uint32_t {
            boolean = 1,
            integer = 2,
            bitString = 3,
            octetString = 4,
            null = 5,
            oid = 6,
            enumerated = 10,
            utf8String = 12,
            sequence = 16,
            set = 17,
            printableString = 19,
            t61String = 20,
            ia5String = 22,
            utcTime = 23,
            generalizedTime = 24,
            bmpString = 30
        };
    };

    Asn1(Class tagClass, bool constructed, uint32_t tagNumber);

    static Node newSequence() { return constructedNode(Class::universal, Tag::sequence); }
    static Node newSet() { return constructedNode(Class::universal, Tag::set); }
    static Node newOid(TextView dotted);  // none for a text that is no identifier
    static Node newOid(const Oid& oid);
    static Node newInteger(uint32_t value);
    // The content octets as they are, for serial numbers.
    static Node newIntegerFromBytes(Bytes content) { return primitiveNode(Class::universal, Tag::integer, content); }
    static Node newUnsignedInteger(Bytes bigEndian);
    static Node newMpInt(const mp_int& value, LogBase& log);  // none for a negative number
    static Node newOctetString(Bytes bytes) { return primitiveNode(Class::universal, Tag::octetString, bytes); }
    // Takes octet strings as its parts.
    static Node newConstructedOctetString() { return constructedNode(Class::universal, Tag::octetString); }
    static Node newBitString(Bytes bytes);  // of whole bytes
    static Node newNull() { return primitiveNode(Class::universal, Tag::null, {}); }
    static Node newBoolean(bool value);
    static Node newString(uint32_t tag, TextView text);
    static Node newBmpString(TextView utf8);
    static Node newUtcTimeNow();
    static Node newContextConstructed(uint32_t tag) { return constructedNode(Class::contextSpecific, tag); }
    static Node newContextPrimitive(uint32_t tag, Bytes bytes) {
        return primitiveNode(Class::contextSpecific, tag, bytes);
    }

    // False for none, and when this node is primitive.
    bool appendPart(Node part);
    // Turns a SET into [0], and back: the content stays.
    void setTag(Class tagClass, bool constructed, uint32_t tagNumber);

    Class tagClass() const { return m_class; }
    uint32_t tagNumber() const { return m_tag; }
    bool isConstructed() const { return m_constructed; }
    bool isSequence() const { return m_tag == Tag::sequence; }
    bool isSet() const { return m_tag == Tag::set; }
    bool isInteger() const { return m_tag == Tag::integer; }
    bool isBitString() const { return m_tag == Tag::bitString; }
    bool isOctetString() const { return m_tag == Tag::octetString; }
    bool isOid() const { return m_tag == Tag::oid; }
    // Whether the string was read from pieces, which are joined here.
    bool wasInPieces() const { return m_wasInPieces; }

    int numAsnParts() const { return int(m_parts.size()); }
    const Asn1* getAsnPart(int index) const;  // none outside
    Asn1* getAsnPart(int index) { return const_cast<Asn1*>(std::as_const(*this).getAsnPart(index)); }
    // By digits that count from 1: "12" is the second part of the first part.
    const Asn1* getAsnPartByPath(TextView path) const;

    // Dotted text; any other node gives false and an empty text.
    bool getOid(StringBuffer& out) const;
    bool getInteger(uint32_t& out) const;
    bool getMpInt(mp_int& out) const;  // the content as an unsigned number, as long as keys have
    // Of a primitive node, without a copy.
    Bytes content() const { return m_content.bytes(); }
    size_t contentSize() const;
    // These hand the bytes over without a copy, and leave nothing where they were.
    void takeContent(DataBuffer& out) { out.takeDb(m_content); }
    void setContent(DataBuffer& content) { m_content.takeDb(content); }
    // Appends the content octets, those of a BIT STRING with the count of unused bits in front. A string in pieces
    // gives their content.
    bool getAsnContent(DataBuffer& out) const;

    // Appends DER with definite lengths. The members of a SET stay in their order.
    bool EncodeToDer(DataBuffer& out, LogBase& log) const;
    // Appends the form of AsnXml.h.
    void toXml(StringBuffer& out) const;

private:
    friend class AsnReader;

    static Node constructedNode(Class tagClass, uint32_t tag);
    static Node primitiveNode(Class tagClass, uint32_t tag, Bytes content);

    Class m_class;
    bool m_constructed;
    bool m_wasInPieces = false;
    uint32_t m_tag;
    std::vector<Node> m_parts;
    DataBuffer m_content;
};

// Reads the first element of BER or DER; what follows it is left alone, and "consumed" tells where it ended.
Asn1::Node DecodeToAsn(std::span<const uint8_t> der, size_t* consumed, LogBase& log);

// In a DigestInfo, which is the only place that has it.
inline constexpr const char* ripemd160Oid = "1.3.36.3.2.1";

// The digest of a DER DigestInfo that is exactly that, and names a digest of this length. Nothing that a signer could
// choose freely is let through: with small exponents it would be enough to forge a signature.
bool unpackCertVerifyAsn(std::span<const uint8_t> digestInfo, DataBuffer& digest, LogBase& log);

// The text for an IA5String; characters beyond ASCII go out as UTF-8.
void toIa5Text(const XString& text, StringBuffer& out);

}  // namespace quarvel
