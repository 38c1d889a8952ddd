#pragma once

#include <memory>
#include <vector>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

class Asn1;
class LogBase;
class XString;

// The attributes of a PKCS#12 bag, which the key or certificate from it carries along: a plain value.
class SafeBagAttributes {
public:
    StringBuffer friendlyName;
    DataBuffer localKeyId;
    StringBuffer cspName;              // the Windows provider that stored the key
    std::vector<StringBuffer> others;  // each a whole attribute, as DER in XML

    void clear();
    bool copyFrom(const SafeBagAttributes& other);
    bool hasAny() const;

    // The identifier must be dotted text. Nothing but digits and dots goes into the XML.
    bool addOtherAttr(TextView oid, std::span<const uint8_t> value, LogBase& log);
    // The value in hexadecimal; none, or "<No Values>", makes an attribute without a value.
    bool addOtherAttrHex(TextView oid, TextView value, LogBase& log);
    void removeOtherAttr(TextView oid);

    // The "Bag Attributes" lines in front of a PEM block. Appends; nothing when there is nothing to tell.
    bool exportPemBagAttributes(StringBuffer& out, LogBase& log) const;
    // Reads them from a text that begins with that line and goes on to the block.
    bool setBagAttributes(TextView pemText, LogBase& log);

    // From the SafeBag of a PKCS#12 file, and what a new bag holds: its attributes, appended to a SET.
    void getSafeBagAttributes(const Asn1& safeBag, bool isCertificate, LogBase& log);
    void addSafeBagAttrsToAsn(Asn1& set, LogBase& log) const;

    // By the names that `Pfx` knows them by ("friendlyName", "localKeyId", "enhancedKeyUsage" …).
    bool getByName(TextView name, XString& out, LogBase& log) const;
    bool setByName(TextView name, TextView value, TextView encoding, LogBase& log);
};

struct KeyUsageName {
    StringBuffer oid, name;  // a usage without a name stands for itself
};
bool decodeEnhancedKeyUsage(std::span<const uint8_t> der, std::vector<KeyUsageName>& out, LogBase& log);

}  // namespace quarvel
