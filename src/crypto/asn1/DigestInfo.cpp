/*
 * Takes the digest out of a DigestInfo structure, and converts text in a separate helper. The
 * structure is decoded, checked for its shape, its hash and the digest's length, and then encoded
 * again for comparison with the input.
 */
#include "core/XString.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

bool unpackCertVerifyAsn(std::span<const uint8_t> digestInfo, DataBuffer& digest, LogBase& log) {
    digest.clear();
    auto root = DecodeToAsn(digestInfo, nullptr, log);
    const Asn1* algorithm = root ? root->getAsnPart(0) : nullptr;
    const Asn1* octets = root ? root->getAsnPart(1) : nullptr;
    // Where there is a second part, there are a root and a first part too, so testing this one
    // covers all three.
    if (!octets || !root->isSequence() || root->numAsnParts() != 2 || !algorithm->isSequence() ||
        algorithm->numAsnParts() < 1 || algorithm->numAsnParts() > 2 || !octets->isOctetString())
        return false;
    const Asn1* parameters = algorithm->getAsnPart(1);
    // Parameters may be absent or an empty null.
    if (parameters && (parameters->tagNumber() != Asn1::Tag::null || parameters->contentSize() > 0)) return false;

    StringBuffer oid;
    algorithm->getAsnPart(0)->getOid(oid);
    const int hashId = oid.equals(ripemd160Oid) ? int(HashId::ripemd160) : hashOidToId(oid);
    DataBuffer again;
    // The decoder accepts BER and data behind the element. Equal bytes after encoding rule out
    // both, such as a length of 5 written as 81 05. The digest is filled last, after all checks.
    return hashId != 0 && octets->contentSize() == hashLen(hashId) && root->EncodeToDer(again, log) &&
           again.equalsBytes(digestInfo.data(), digestInfo.size()) && octets->getAsnContent(digest);
}

void toIa5Text(const XString& text, StringBuffer& out) { out.setString(text); }

}  // namespace quarvel
