#include "crypto/asn1/Asn1.h"

#include "core/LogBase.h"
#include "core/Memory.h"
#include "crypto/asn1/AsnOid.h"
#include "io/SysTime.h"

namespace quarvel {

Asn1::Asn1(Class tagClass, bool constructed, uint32_t tagNumber)
    : m_class(tagClass), m_constructed(constructed), m_tag(tagNumber) {
    m_content.setSecure(true);
}

Asn1::Node Asn1::constructedNode(Class tagClass, uint32_t tag) { return std::make_unique<Asn1>(tagClass, true, tag); }

Asn1::Node Asn1::primitiveNode(Class tagClass, uint32_t tag, Bytes content) {
    auto node = std::make_unique<Asn1>(tagClass, false, tag);
    node->m_content.append(content);
    return node;
}

Asn1::Node Asn1::newOid(TextView dotted) {
    auto node = primitiveNode(Class::universal, Tag::oid, {});
    return oidFromDotted(dotted, node->m_content) ? std::move(node) : nullptr;
}

Asn1::Node Asn1::newOid(const Oid& oid) {
    StringBuffer dotted;
    oid.appendDotted(dotted);
    return newOid(dotted);
}

Asn1::Node Asn1::newInteger(uint32_t value) {
    uint8_t bytes[4];
    writeUInt<std::endian::big>(value, bytes);
    return newUnsignedInteger(bytes);
}

Asn1::Node Asn1::newUnsignedInteger(Bytes bigEndian) {
    while (!bigEndian.empty() && !bigEndian[0]) bigEndian = bigEndian.subspan(1);
    auto node = primitiveNode(Class::universal, Tag::integer, {});
    if (bigEndian.empty() || bigEndian[0] & 0x80) node->m_content.appendChar(0);
    node->m_content.append(bigEndian);
    return node;
}

Asn1::Node Asn1::newMpInt(const mp_int& value, LogBase& log) {
    if (mp_isneg(&value)) return (log.LogError("AsnItem: Appending negative number."), nullptr);
    DataBuffer bytes;
    bytes.setSecure(true);
    const size_t size = mp_ubin_size(&value);
    if (mp_to_ubin(&value, bytes.getAppendPtr(size), size, nullptr) != MP_OKAY) return nullptr;
    bytes.addToSize(size);
    return newUnsignedInteger(bytes.bytes());
}

Asn1::Node Asn1::newBitString(Bytes bytes) {
    auto node = primitiveNode(Class::universal, Tag::bitString, {});
    node->m_content.ensureBuffer(bytes.size() + 1);
    node->m_content.appendChar(0);  // unused bits
    node->m_content.append(bytes);
    return node;
}

Asn1::Node Asn1::newBoolean(bool value) {
    const uint8_t octet = value ? 0xFF : 0;
    return primitiveNode(Class::universal, Tag::boolean, {&octet, 1});
}

Asn1::Node Asn1::newString(uint32_t tag, TextView text) {
    return primitiveNode(Class::universal, tag, {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

Asn1::Node Asn1::newBmpString(TextView utf8) {
    auto node = primitiveNode(Class::universal, Tag::bmpString, {});
    XString text;
    text.setSecure(true);
    text.setFromUtf8(utf8);
    text.getUtf16BEDb(false, node->m_content);
    return node;
}

Asn1::Node Asn1::newUtcTimeNow() {
    QuarvelSysTime now;
    now.getCurrentGmt();
    StringBuffer text;
    now.getIsoBasicUtc(text);  // 20260102T030405Z
    text.removeCharOccurrences('T');
    return newString(Tag::utcTime, text.view().substr(2));
}

bool Asn1::appendPart(Node part) {
    if (!part || !m_constructed) return false;
    m_parts.push_back(std::move(part));
    return true;
}

void Asn1::setTag(Class tagClass, bool constructed, uint32_t tagNumber) {
    m_class = tagClass;
    m_constructed = constructed;
    m_tag = tagNumber;
}

const Asn1* Asn1::getAsnPart(int index) const {
    return index >= 0 && index < numAsnParts() ? m_parts[size_t(index)].get() : nullptr;
}

const Asn1* Asn1::getAsnPartByPath(TextView path) const {
    const Asn1* node = this;
    for (char digit : path)
        if (!(node = node->getAsnPart(digit - '1'))) return nullptr;
    return node;
}

bool Asn1::getOid(StringBuffer& out) const {
    out.weakClear();
    return isOid() && !m_constructed && oidToDotted(content(), out);
}

bool Asn1::getInteger(uint32_t& out) const {
    if (!isInteger() || m_constructed || m_content.isEmpty()) return false;
    uint64_t value = 0;
    for (uint8_t octet : content())
        if ((value = value << 8 | octet) >> 32) return false;
    out = uint32_t(value);
    return true;
}

// Reading takes a time that grows with the square of the size. No key has such numbers.
bool Asn1::getMpInt(mp_int& out) const {
    constexpr size_t maxSize = 4096;
    return !m_constructed && !m_content.isEmpty() && m_content.getSize() <= maxSize &&
           mp_from_ubin(&out, m_content.getData(), m_content.getSize()) == MP_OKAY;
}

}  // namespace quarvel
