/*
 * Reads BER into a tree of Asn1 nodes and writes such a tree back with definite lengths in their
 * shortest form. DecodeToAsn runs an AsnReader, which reads a header, then takes a primitive
 * content whole or calls itself for the parts. A string in pieces is first tried as one joined
 * string, and read as ordinary parts where that fails. Encoding walks the tree twice in the same
 * order: measure lists the content sizes, and write uses up that list, one entry for a node. A
 * change to one walk has to be made in the other.
 */
#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"

namespace quarvel {

namespace {

// Bounds the recursion, as every level costs stack. Depths 0 to 99 are read; pieces of a string
// count on from the depth of the string itself.
constexpr int maxDepth = 100;

// The octets in front of a content.
struct AsnHeader {
    Asn1::Class tagClass;
    bool constructed, indefinite;
    uint32_t tag;
    // Holds 0x80, which is no size, where indefinite is set: test that first.
    uint64_t length;
};

// Makes sense for the universal class alone, which the caller checks. The range also takes in the
// times, 23 and 24, which BER lets come in pieces like strings.
bool isStringTag(uint32_t tag) {
    using Tag = Asn1::Tag;
    return tag == Tag::bitString || tag == Tag::octetString || tag == Tag::utf8String || (tag >= 18 && tag <= 30);
}

}  // namespace

// Reads BER. Nested ranges hold their parts, whatever lengths those announce.
class AsnReader {
public:
    using Bytes = Asn1::Bytes;

    const char* error = nullptr;  // why it failed

    Asn1::Node read(ByteReader& in, bool joinPieces = true, int depth = 0) {
        AsnHeader header;
        Bytes bytes;
        if (depth >= maxDepth) return (fail("ASN.1 is nested too deeply."), nullptr);
        if (!readHeader(in, header)) return nullptr;
        auto node = std::make_unique<Asn1>(header.tagClass, header.constructed, header.tag);
        if (!header.constructed) {
            if (!in.bytes(header.length, bytes)) return (fail("ASN.1 content is longer than the data."), nullptr);
            node->m_content.append(bytes);
            return node;
        }
        if (joinPieces && header.tagClass == Asn1::Class::universal && isStringTag(header.tag)) {
            // A copy, so that after a failed attempt the original still stands at the start of the
            // content for the second reading.
            ByteReader pieces = in;
            if (readPieces(pieces, header, header.tag, depth, node->m_content)) {
                // A bit string needs its count of unused bits even when there were no pieces: 23
                // 80 00 00 becomes 03 01 00.
                if (header.tag == Asn1::Tag::bitString && node->m_content.isEmpty()) node->m_content.appendChar(0);
                in = pieces;
                // From here on the node is encoded in the primitive form; the second flag keeps
                // the fact for the XML.
                node->m_constructed = false;
                node->m_wasInPieces = true;
                return node;
            }
            // Some writers put whole structures into what says it is a string: they stay as they are.
            node->m_content.clearWithDeallocate();
            // The failed attempt may have left a message, and fail keeps the first one it gets.
            error = nullptr;
            // Holds for the whole subtree. Otherwise each string nested in it would be tried
            // again, going through the same octets once more per level. Strings in pieces further
            // down stay constructed too.
            joinPieces = false;
        }
        const bool complete = readParts(
            in, header, [&](ByteReader& parts) { return node->appendPart(read(parts, joinPieces, depth + 1)); });
        return complete ? std::move(node) : nullptr;
    }

private:
    // Returns false so that it can end a condition; read turns that into a null node.
    bool fail(const char* why) {
        if (!error) error = why;
        return false;
    }

    // Leaves the reader at the first content octet. 30 82 01 0A gives the constructed universal
    // tag 16 with a length of 266.
    bool readHeader(ByteReader& in, AsnHeader& header) {
        uint8_t first = 0, octet = 0;
        if (!in.u8(first)) return fail("ASN.1 ends too early.");
        header.tagClass = Asn1::Class(first >> 6);
        header.constructed = first & 0x20;
        header.tag = first & 0x1F;
        if (header.tag == 0x1F) {
            header.tag = 0;
            do {
                // Tested before the shift by seven, which would push bits out of the 32 if any of
                // the top seven were set. 81 00 gives 128.
                if (!in.u8(octet) || header.tag >> 25) return fail("Invalid ASN.1 tag.");
                header.tag = header.tag << 7 | (octet & 0x7F);
            } while (octet & 0x80);
        }
        if (!in.u8(octet)) return fail("ASN.1 ends too early.");
        header.indefinite = octet == 0x80;
        header.length = octet;
        if (octet > 0x80) {
            header.length = 0;
            for (int count = octet & 0x7F; count > 0; --count) {
                // The limit is on the value, not on the count of octets: leading zeros pass, a
                // ninth significant octet fails.
                if (!in.u8(octet) || header.length >> 56) return fail("Invalid ASN.1 length.");
                header.length = header.length << 8 | octet;
            }
        }
        // The end of an indefinite content is found by reading its parts, so a primitive element
        // cannot have one.
        return !header.indefinite || header.constructed || fail("Invalid ASN.1 length.");
    }

    // Calls for each part, up to the end of the range or of the indefinite content.
    template <class ReadPart>
    bool readParts(ByteReader& in, const AsnHeader& header, ReadPart readPart) {
        if (header.indefinite) {
            // Data that stops without the two zeros ends the loop as well, because the next part
            // then finds no header.
            while (!in.expect({0, 0}))
                if (!readPart(in)) return false;
            return true;
        }
        Bytes range;
        // Takes the range off the outer reader first: no part can read past its parent's end, and
        // the outer reader goes on behind the range whatever the parts do. An empty range has no
        // parts.
        if (!in.bytes(header.length, range)) return fail("ASN.1 content is longer than the data.");
        for (ByteReader parts(range); !parts.atEnd();)
            if (!readPart(parts)) return false;
        return true;
    }

    // A string in pieces, which may be in pieces again.
    bool readPieces(ByteReader& in, const AsnHeader& header, uint32_t tag, int depth, DataBuffer& out) {
        // On failure the output may hold some of the pieces, which read then clears.
        if (depth >= maxDepth) return fail("ASN.1 is nested too deeply.");
        return readParts(in, header, [&](ByteReader& pieces) {
            AsnHeader piece;
            Bytes bytes;
            if (!readHeader(pieces, piece) || piece.tagClass != Asn1::Class::universal) return false;
            // Pieces have the string's own tag or are octet strings, so a UTF-8 string may consist
            // of 0C or 04. Bit strings accept nothing but bit strings, whose first octet is the
            // count. Deeper pieces are held to the tag of the outermost string.
            if (piece.tag != tag && (piece.tag != Asn1::Tag::octetString || tag == Asn1::Tag::bitString)) return false;
            if (piece.constructed) return readPieces(pieces, piece, tag, depth + 1, out);
            if (!pieces.bytes(piece.length, bytes)) return false;
            return tag == Asn1::Tag::bitString ? appendBits(bytes, out) : out.append(bytes);
        });
    }

    // The count of unused bits, in front, is that of the last piece.
    static bool appendBits(Bytes piece, DataBuffer& out) {
        // A count other than zero from an earlier piece means that it ended within an octet, so
        // nothing can follow. Pieces 00 AA and 04 B0 join to 04 AA B0.
        if (piece.empty() || out.firstByte()) return false;
        if (out.isEmpty()) out.appendChar(0);
        out.getData()[0] = piece[0];
        return out.append(piece.subspan(1));
    }
};

// Gives the tree, or null after logging one message. Data behind the first element is no error: a
// caller who minds compares the consumed size. After a failure that size is merely how far the
// reader came.
Asn1::Node DecodeToAsn(std::span<const uint8_t> der, size_t* consumed, LogBase& log) {
    AsnReader reader;
    ByteReader in(der);
    // A leading zero would otherwise pass as a primitive element with tag 0. No reader error is
    // set here, hence the general message below.
    auto root = !der.empty() && der[0] == 0 ? nullptr : reader.read(in);
    if (consumed) *consumed = der.size() - in.left();
    if (!root) log.LogError(reader.error ? reader.error : "This is no ASN.1.");
    return root;
}

namespace {

// Seven bits to an octet, rounded up: tag 128 has 8 bits, so two octets follow the first and the
// size is 3.
size_t tagSize(uint32_t tag) { return tag < 0x1F ? 1 : 1 + (std::bit_width(tag) + 6) / 7; }
// Length 200 takes 2 octets, 256 takes 3.
size_t lengthSize(size_t length) { return length < 0x80 ? 1 : 1 + (std::bit_width(length) + 7) / 8; }

// Has to write exactly as many octets as tagSize and lengthSize promise, since the lengths of the
// outer nodes are built on them.
void writeHeader(const Asn1& node, size_t length, DataBuffer& out) {
    const uint8_t lead = uint8_t(uint8_t(node.tagClass()) << 6 | (node.isConstructed() ? 0x20 : 0));
    const uint32_t tag = node.tagNumber();
    out.appendChar(lead | (tag < 0x1F ? tag : 0x1F));
    // The highest seven bits come first, and each octet but the last has its top bit set. Tags
    // below 31 skip this loop.
    for (size_t left = tagSize(tag) - 1; left-- > 0;) out.appendChar((tag >> (7 * left) & 0x7F) | (left ? 0x80 : 0));
    const size_t octets = lengthSize(length) - 1;
    // 300 is written as 82 01 2C.
    out.appendChar(uint8_t(octets ? 0x80 | octets : length));
    for (size_t left = octets; left-- > 0;) out.appendChar(uint8_t(length >> (8 * left)));
}

// The sizes of all contents, in the order in which they are written, so that none is measured twice.
size_t measure(const Asn1& node, std::vector<size_t>& sizes) {
    // An index and not a reference, because the calls for the parts grow the vector and may move
    // it. A sequence with one null gives the sizes 2 and 0 and returns 4, its own header included.
    const size_t place = sizes.size();
    sizes.push_back(node.content().size());
    for (int i = 0; i < node.numAsnParts(); ++i) {
        const size_t part = measure(*node.getAsnPart(i), sizes);
        sizes[place] += part;
    }
    return tagSize(node.tagNumber()) + lengthSize(sizes[place]) + sizes[place];
}

// The pointer is passed by reference, so the calls for the parts move it on for the siblings that
// follow.
void write(const Asn1& node, const size_t*& sizes, DataBuffer& out) {
    writeHeader(node, *sizes++, out);
    out.append(node.content());  // of a constructed node: parts that were encoded before
    for (int i = 0; i < node.numAsnParts(); ++i) write(*node.getAsnPart(i), sizes, out);
}

}  // namespace

bool Asn1::EncodeToDer(DataBuffer& out, LogBase&) const {
    std::vector<size_t> sizes;
    // measure fills the list, so the pointer to its data can be taken only after this line.
    out.ensureBuffer(out.getSize() + measure(*this, sizes));
    const size_t* next = sizes.data();
    write(*this, next, out);
    return true;
}

size_t Asn1::contentSize() const {
    if (!m_constructed) return m_content.getSize();
    std::vector<size_t> sizes;
    measure(*this, sizes);
    // The node itself is measured first, so this is its content without the header, in the size it
    // would be written with.
    return sizes[0];
}

bool Asn1::getAsnContent(DataBuffer& out) const {
    if (!m_constructed) return out.append(content());
    // The pieces of an octet string give their bare octets, at any depth; the parts of other nodes
    // are appended with their headers.
    const bool pieces = m_class == Class::universal && m_tag == Tag::octetString;
    LogNull log;
    for (const Node& part : m_parts)
        if (!(pieces && part->isOctetString() ? part->getAsnContent(out) : part->EncodeToDer(out, log))) return false;
    return true;
}

}  // namespace quarvel
