#pragma once

#include "core/ByteReader.h"

namespace quarvel {

// One element where it stands in the data.
struct DerElement {
    using Bytes = std::span<const uint8_t>;

    uint8_t tag = 0;  // the identifier octet: class, form and number; a number above 30 has all five bits set
    Bytes content;
    Bytes whole;  // with its tag and length

    std::string_view text() const { return {reinterpret_cast<const char*>(content.data()), content.size()}; }
};

// Reads the elements of one level, front to back, without a copy or a tree: for certificates and others that are read
// often and keep their own bytes. BER's indefinite lengths are understood; strings in pieces are for DecodeToAsn.
//
//     DerReader certificate, parts;
//     return DerReader(der).enter(DerTag::sequence, certificate) && certificate.enter(DerTag::sequence, parts) && …
class DerReader {
public:
    using Bytes = std::span<const uint8_t>;

    DerReader() = default;
    explicit DerReader(Bytes bytes) : m_in(bytes) {}

    bool atEnd() const { return m_in.atEnd(); }
    // The tag of the next element; 0 at the end.
    uint8_t peek() const { return atEnd() ? 0 : m_in.rest()[0]; }

    // These fail at the end, at what is damaged, and at another tag, and then the reader stays where it was.
    bool next(DerElement& out);
    bool next(uint8_t tag, DerElement& out) { return peek() == tag && next(out); }
    bool enter(uint8_t tag, DerReader& inside);
    // True also where the next element has another tag: then it is absent, and nothing changes.
    bool optional(uint8_t tag, DerElement& out) { return peek() != tag || next(out); }

private:
    ByteReader m_in;
};

// Identifier octets.
struct DerTag {
    enum : uint8_t {
        boolean = 0x01,
        integer = 0x02,
        bitString = 0x03,
        octetString = 0x04,
        null = 0x05,
        oid = 0x06,
        enumerated = 0x0A,
        utcTime = 0x17,
        generalizedTime = 0x18,
        sequence = 0x30,
        set = 0x31
    };
    static constexpr uint8_t context(int number) { return uint8_t(0x80 | number); }
    static constexpr uint8_t contextConstructed(int number) { return uint8_t(0xA0 | number); }
};

}  // namespace quarvel
