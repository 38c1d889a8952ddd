/*
 * Steps over BER elements where they stand and gives out views of the caller's bytes, which have
 * to outlive them. DerReader works on a copy of its position and takes it over only on success.
 * Nested elements are looked at only to find the end of an indefinite length; otherwise the length
 * alone is enough.
 */
#include "crypto/asn1/DerReader.h"

namespace quarvel {

namespace {

bool readLength(ByteReader& in, uint64_t& length) {
    uint8_t first = 0, octet = 0;
    if (!in.u8(first)) return false;
    length = first;
    // 0x80 goes on and yields 0, just like a real zero, so the caller has to look for it
    // beforehand.
    if (first < 0x80) return true;
    length = 0;
    for (int count = first & 0x7F; count > 0; --count) {
        if (!in.u8(octet) || length >> 56) return false;
        length = length << 8 | octet;
    }
    return true;
}

// Passes over one element. The content of an indefinite length ends with two zeros, at its own depth.
bool readElement(ByteReader& in, DerElement& out, int depth) {
    const auto start = in.rest();
    uint8_t octet = 0;
    if (depth > 50 || !in.u8(out.tag)) return false;
    // Passes over a long tag number; out.tag keeps the first octet.
    if ((out.tag & 0x1F) == 0x1F) do
            if (!in.u8(octet)) return false;
        while (octet & 0x80);
    // Looks at the length octet without taking it.
    const bool indefinite = !in.atEnd() && in.rest()[0] == 0x80;
    uint64_t length = 0;
    if (!readLength(in, length)) return false;
    if (indefinite) {
        if (!(out.tag & 0x20)) return false;
        const auto content = in.rest();
        for (DerElement part; !in.expect({0, 0});)
            if (!readElement(in, part, depth + 1)) return false;
        // The two closing zeros are already read and don't belong to the content: of 30 80 05 00
        // 00 00 it is 05 00.
        out.content = content.first(content.size() - in.left() - 2);
    } else if (!in.bytes(length, out.content)) {
        return false;
    }
    out.whole = start.first(start.size() - in.left());
    return true;
}

}  // namespace

bool DerReader::next(DerElement& out) {
    ByteReader in = m_in;
    DerElement element;
    if (!readElement(in, element, 0)) return false;
    m_in = in;
    // Set at the very end, so a failure changes neither the reader nor the output.
    out = element;
    return true;
}

bool DerReader::enter(uint8_t tag, DerReader& inside) {
    DerElement element;
    if (!next(tag, element)) return false;
    inside = DerReader(element.content);
    return true;
}

}  // namespace quarvel
