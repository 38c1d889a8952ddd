#pragma once

#include <tommath.h>

#include <memory>
#include <vector>

#include "core/DataBuffer.h"
#include "crypto/Oid.h"

namespace quarvel {

class LogBase;
class StringBuffer;

// One node of an ASN.1 tree with its children.
class Asn1 {
public:
    using Node = std::unique_ptr<Asn1>;
    static Node newSequence();
    static Node newSet();
    static Node newOid(TextView dotted);
    static Node newOid(const Oid& oid);
    static Node newInteger(uint32_t value);
    static Node newIntegerFromBytes(std::span<const uint8_t> content);
    static Node newUnsignedInteger(std::span<const uint8_t> bigEndian);
    static Node newMpInt(const mp_int& value, LogBase& log);
    static Node newOctetString(std::span<const uint8_t> bytes);
    static Node newConstructedOctetString();
    static Node newBitString(std::span<const uint8_t> bytes);
    static Node newNull();
    static Node newBoolean(bool value);
    static Node newString(int tag, TextView text);
    static Node newContextConstructed(int tag);

    bool appendPart(Node part);
    int numAsnParts() const { return int(m_parts.size()); }
    const Asn1* getAsnPart(int index) const;
    const Asn1* getAsnPartByPath(TextView path) const;
    bool getOid(StringBuffer& out) const;
    bool getInteger(uint32_t& out) const;
    bool getMpInt(mp_int& out) const;
    bool getAsnContent(DataBuffer& out) const;
    bool EncodeToDer(DataBuffer& out, LogBase& log) const;
    void toXml(StringBuffer& out) const;

private:
    std::vector<Node> m_parts;
    DataBuffer m_content;
};

std::unique_ptr<Asn1> DecodeToAsn(std::span<const uint8_t> der, size_t* consumed, LogBase& log);

}  // namespace quarvel
