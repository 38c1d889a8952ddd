#include "crypto/hash/HashChoice.h"

#include "core/LogBase.h"

namespace quarvel {

static bool refuse(TextView place, TextView name, LogBase& log) {
    StringBuffer text(place);
    text.append(
        " is not a digest that is known. There are sha1, sha256, sha384, sha512, sha3-224, sha3-256, sha3-384, "
        "sha3-512, blake2b-128, blake2b-224, blake2b-256, blake2b-384, blake2b-512, md2, md4, md5, ripemd128, "
        "ripemd160, ripemd256 and ripemd320.");
    log.LogError(text.getString());
    log.LogData(place, name);
    return false;
}

void HashChoice::choose(const XString& name, int (*byName)(TextView, bool*)) {
    bool known;
    id = byName(name, &known);
    if (!known) id = HashId::none;
    unknown.copyFromX(name);
}

void HashChoice::getName(XString& out) const {
    if (id == HashId::none) return out.copyFromX(unknown);
    StringBuffer name;
    if (!hashIdToName(id, name)) {  // BLAKE2b has a name for people alone
        hashIdToDisplayName(id, name);
        name.toLowerCase();
    }
    out.takeUtf8Sb(name);
}

bool HashChoice::isKnown(TextView property, LogBase& log) const {
    return id != HashId::none || refuse(property, unknown, log);
}

bool findHash(TextView name, int& hashId, LogBase& log) {
    return findHashOrNone(name, hashId, log) && (hashId != HashId::none || refuse("hashName", name, log));
}

bool findHashOrNone(TextView name, int& hashId, LogBase& log) {
    bool known;
    hashId = hashNameToIdLenient(name, &known);
    return (known && hashId != HashId::gost) || refuse("hashName", name, log);
}

}  // namespace quarvel
