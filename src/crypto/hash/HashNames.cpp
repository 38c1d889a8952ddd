#include "crypto/hash/HashNames.h"

#include <iterator>

#include "core/LogBase.h"
#include "core/Numbers.h"
#include "core/StringBuffer.h"
#include "crypto/Oid.h"

namespace quarvel {

namespace {

struct Algorithm {
    const char* name = nullptr;
    const char* displayName = "None";
    uint8_t length = 16;
    const char* oid = nullptr;
};

// By their numbers.
constexpr Algorithm algorithms[] = {
    {},
    {"sha1", "SHA-1", 20, "1.3.14.3.2.26"},
    {"sha384", "SHA-384", 48, "2.16.840.1.101.3.4.2.2"},
    {"sha512", "SHA-512", 64, "2.16.840.1.101.3.4.2.3"},
    {"md2", "MD2", 16, "1.2.840.113549.2.2"},
    {"md5", "MD5", 16, "1.2.840.113549.2.5"},
    {"haval", "HAVAL"},
    {"sha256", "SHA-256", 32, "2.16.840.1.101.3.4.2.1"},
    {"md4", "MD4"},
    {"ripemd128", "RIPEMD128", 16},
    {"ripemd160", "RIPEMD160", 20},
    {"ripemd256", "RIPEMD256", 32},
    {"ripemd320", "RIPEMD320", 40},
    {"GOST R 34.11-94", "GOST"},
    {},
    {nullptr, "SHA1_96", 12},
    {nullptr, "ssl_shamd5"},
    {"sha256-tree-hash", "SHA256-TREE-HASH", 32},
    {"sha256-tree-combine", "SHA256-TREE-COMBINE", 32},
    {"sha3-224", "SHA3-224", 28, "2.16.840.1.101.3.4.2.7"},
    {"sha3-256", "SHA3-256", 32, "2.16.840.1.101.3.4.2.8"},
    {"sha3-384", "SHA3-384", 48, "2.16.840.1.101.3.4.2.9"},
    {"sha3-512", "SHA3-512", 64, "2.16.840.1.101.3.4.2.10"},
    {nullptr, "Blake2b-128", 16},
    {nullptr, "Blake2b-224", 28},
    {nullptr, "Blake2b-256", 32},
    {nullptr, "Blake2b-384", 48},
    {nullptr, "Blake2b-512", 64},
};

const Algorithm& algorithm(int hashId) {
    return algorithms[hashId > 0 && size_t(hashId) < std::size(algorithms) ? hashId : 0];
}

struct Part {
    const char* text;
    int hashId;
};

// The number that belongs to the first text that the name contains.
template <size_t count>
int findPart(const StringBuffer& name, const Part (&parts)[count], int otherwise) {
    for (const Part& part : parts)
        if (name.contains(part.text)) return part.hashId;
    return otherwise;
}

constexpr Part sha3Sizes[] = {
    {"256", HashId::sha3_256}, {"384", HashId::sha3_384}, {"512", HashId::sha3_512}, {"224", HashId::sha3_224}};
constexpr Part blakeSizes[] = {{"256", HashId::blake2b256},
                               {"384", HashId::blake2b384},
                               {"512", HashId::blake2b512},
                               {"224", HashId::blake2b224},
                               {"128", HashId::blake2b128}};

}  // namespace

size_t hashLen(int hashId) { return algorithm(hashId).length; }

int hashNameToIdLenient(TextView name, bool* found) {
    if (found) *found = true;
    StringBuffer text(name);
    for (char c : {' ', '\t', '-', '_'}) text.removeCharOccurrences(uint8_t(c));
    text.trim();
    text.toLowerCase();
    text.replaceAllOccurrences("digest", "");
    if (text.equals("none")) return HashId::none;
    // SHA-384 must come before SHA-3, whose name it begins with.
    enum { sha3 = -3, sha256 = -256, blake = -2 };
    static constexpr Part parts[] = {{"sha1", HashId::sha1},
                                     {"sha384", HashId::sha384},
                                     {"sha3", sha3},
                                     {"sha256", sha256},
                                     {"sha512", HashId::sha512},
                                     {"ripemd128", HashId::ripemd128},  // whose names hold "md2" and its like
                                     {"ripemd160", HashId::ripemd160},
                                     {"ripemd256", HashId::ripemd256},
                                     {"ripemd320", HashId::ripemd320},
                                     {"md5", HashId::md5},
                                     {"md2", HashId::md2},
                                     {"md4", HashId::md4},
                                     {"gost", HashId::gost},
                                     {"blake2b", blake}};
    const int id = findPart(text, parts, HashId::none);
    if (id == HashId::none) {
        if (found) *found = text.isEmpty() || text.equals("sha");
        return HashId::sha1;
    }
    if (id == sha3) return findPart(text, sha3Sizes, HashId::sha3_256);
    if (id == blake) return findPart(text, blakeSizes, HashId::blake2b256);
    // These are digests of their own.
    for (const char* shorter : {"sha512224", "sha512256", "sha512/224", "sha512/256"})
        if (found && text.contains(shorter)) *found = false;
    if (id != sha256) return id;
    if (!text.contains("tree")) return HashId::sha256;
    return text.contains("combine") ? HashId::sha256TreeCombine : HashId::sha256TreeHash;
}

int hashNameToId(TextView name, bool* found) {
    if (found) *found = true;
    StringBuffer text(name);
    text.removeCharOccurrences('-');
    text.trim();
    text.toLowerCase();
    for (int id : {HashId::sha1, HashId::sha256, HashId::sha384, HashId::sha512})
        if (text.equals(algorithms[id].name)) return id;
    if (text.contains("sha3") && !text.contains("sha384")) return findPart(text, sha3Sizes, HashId::sha3_256);
    for (int id : {HashId::md2, HashId::md4, HashId::md5, HashId::ripemd128, HashId::ripemd160, HashId::ripemd256,
                   HashId::ripemd320, HashId::haval})
        if (text.equals(algorithms[id].name)) return id;
    if (text.contains("gost")) return HashId::gost;
    if (text.contains("sha256treehash")) return HashId::sha256TreeHash;
    if (text.contains("sha256treecombine")) return HashId::sha256TreeCombine;
    if (text.contains("blake2b")) return findPart(text, blakeSizes, HashId::blake2b256);
    if (found) *found = text.isEmpty() || text.equals("sha");
    return HashId::sha1;
}

bool hashIdToName(int hashId, StringBuffer& out) {
    const char* name = algorithm(hashId).name;
    out.append(name ? name : "sha1");
    return name;
}

void hashIdToDisplayName(int hashId, StringBuffer& out) { out.setString(algorithm(hashId).displayName); }

void hashIdToDisplayNameNoDash(int hashId, StringBuffer& out) {
    hashIdToDisplayName(hashId, out);
    out.removeCharOccurrences('-');
}

void logHashAlg(int hashId, LogBase& log) { log.LogData("hashAlg", algorithm(hashId).displayName); }

bool hashIdToOidArcs(int hashId, Oid& out) {
    TextView text = algorithm(hashId).oid;
    if (text.isNone()) return false;
    uint32_t arcs[Oid::maxArcs];
    int count = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        size_t digits = 0;
        arcs[count++] = parseDecimalUIntEx(text.view().substr(at), digits);
        at += digits;
    }
    out.setArcs(arcs, count);
    return true;
}

bool hashAlgToOid(int hashId, StringBuffer& out) {
    const char* oid = hashId == HashId::gost ? "1.2.643.2.2.9" : algorithm(hashId).oid;
    return oid && out.append(oid);
}

bool calgToHashOid(uint32_t calg, Oid& out) {
    switch (calg) {
        case 0x8001:
            return hashIdToOidArcs(HashId::md2, out);
        case 0x8003:
            return hashIdToOidArcs(HashId::md5, out);
        case 0x8004:
            return hashIdToOidArcs(HashId::sha1, out);
        case 0x800C:
            return hashIdToOidArcs(HashId::sha256, out);
        case 0x800D:
            return hashIdToOidArcs(HashId::sha384, out);
        case 0x800E:
            return hashIdToOidArcs(HashId::sha512, out);
    }
    return false;
}

int hashOidToId(TextView oid) {
    for (size_t id = 0; id < std::size(algorithms); ++id)
        if (algorithms[id].oid && oid.view() == algorithms[id].oid) return int(id);
    return HashId::none;
}

void hashNameToOidText(TextView name, StringBuffer& out) {
    const int hashId = hashNameToIdLenient(name);
    out.weakClear();
    hashAlgToOid(hashId, out);
}

bool macIdToName(int macId, StringBuffer& out) {
    return out.append(macId == MacId::poly1305 ? "poly1305" : macId == MacId::umac ? "umac" : "hmac");
}

int macNameToId(TextView name) {
    StringBuffer text(name);
    text.removeCharOccurrences('-');
    text.trim();
    text.toLowerCase();
    return text.beginsWith("poly") ? MacId::poly1305 : text.equals("umac") ? MacId::umac : MacId::hmac;
}

}  // namespace quarvel
