#pragma once

#include "crypto/asn1/Asn1.h"

namespace quarvel {

// Finding one's way in the trees of messages, where a part that isn't there is none, and joining new ones.

inline bool isUniversal(const Asn1* node, uint32_t tag) {
    return node && node->tagClass() == Asn1::Class::universal && node->tagNumber() == tag;
}
inline bool isContext(const Asn1* node, uint32_t tag) {
    return node && node->tagClass() == Asn1::Class::contextSpecific && node->tagNumber() == tag;
}

// The part with the tag [n], of which there is one at most.
inline const Asn1* contextPart(const Asn1* parent, uint32_t tag) {
    for (int i = 0; parent && i < parent->numAsnParts(); ++i)
        if (isContext(parent->getAsnPart(i), tag)) return parent->getAsnPart(i);
    return nullptr;
}
inline const Asn1* partAt(const Asn1* parent, TextView path) {
    return parent ? parent->getAsnPartByPath(path) : nullptr;
}
inline bool oidAt(const Asn1* parent, TextView path, StringBuffer& out) {
    out.weakClear();
    const Asn1* part = partAt(parent, path);
    return isUniversal(part, Asn1::Tag::oid) && part->getOid(out);
}

template <class... Parts>
Asn1::Node sequenceOf(Parts... parts) {
    auto sequence = Asn1::newSequence();
    (sequence->appendPart(std::move(parts)), ...);
    return sequence;
}
inline Asn1::Node contextOf(uint32_t tag, Asn1::Node content) {
    auto node = Asn1::newContextConstructed(tag);
    node->appendPart(std::move(content));
    return node;
}

// Moves the bytes of a string out of the tree; pieces are joined.
inline bool takeOctets(Asn1& octets, DataBuffer& out) {
    out.clear();
    return octets.isConstructed() ? octets.getAsnContent(out) : (octets.takeContent(out), true);
}

}  // namespace quarvel
