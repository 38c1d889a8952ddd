#pragma once

#include <vector>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

class ClsXml;
class LogBase;

// Whom a certificate is for, or who issued it: parts in the certificate's order, each with one attribute or more.
//
// As text its parts are joined by ", " and attributes of one part by " + ": "C=DE, O=Example, CN=www.example.org".
// Names are compared by sameName or dnNormalize, never by their bytes or texts.
class DistinguishedName {
public:
    struct Attribute {
        StringBuffer oid;         // dotted
        StringBuffer value;       // UTF-8
        bool inSamePart = false;  // as the attribute before it
    };
    struct Format {
        bool names = true;  // else the values alone
        bool reversed = false;
        // 1 writes e-mail address, serial number, title and what has no name as dotted identifiers, 2 puts "OID." in
        // front of those, 3 calls the title "T".
        int namingMode = 0;
    };

    // Replaces the name; a failure leaves it empty.
    bool loadDer(std::span<const uint8_t> der, LogBase& log);
    bool loadDer(const DataBuffer& der, LogBase& log) { return loadDer(der.bytes(), log); }
    std::span<const uint8_t> der() const { return m_der.bytes(); }
    const std::vector<Attribute>& attributes() const { return m_attributes; }
    bool isEmpty() const { return m_attributes.empty(); }

    // These append.
    bool toDnString(StringBuffer& out, LogBase& log) const { return format(out, Format(), log); }
    bool format(StringBuffer& out, const Format& how, LogBase& log) const;
    // The first attribute with this short name or dotted identifier.
    bool getPart(TextView name, StringBuffer& out) const;

private:
    DataBuffer m_der;
    std::vector<Attribute> m_attributes;
};

// Part by part: letter case, runs of blanks and string types make no difference.
bool sameName(const DistinguishedName& a, const DistinguishedName& b);
// Whether a name begins with the parts of another: an entry below it in a directory.
bool isNameWithin(const DistinguishedName& name, const DistinguishedName& top);

// Names as text. These replace the output.
bool dnStringToDer(TextView text, DataBuffer& out, LogBase& log);
bool dnGetPart(TextView text, TextView name, StringBuffer& out);
void dnStripAttributeNames(TextView text, StringBuffer& out);
// One text for one name, whatever order and spelling it came in: a key for maps.
bool dnNormalize(TextView text, StringBuffer& out, LogBase& log);
void dnNormalize(const DistinguishedName& name, StringBuffer& out);

// "CN" for 2.5.4.3; what has no short name stays dotted.
TextView dnAttributeName(const StringBuffer& oid);

// One part of a name in DER as XML, a `set`, in the same text form. Appends.
bool appendRdnToDn(ClsXml& set, StringBuffer& out, LogBase& log);

}  // namespace quarvel
