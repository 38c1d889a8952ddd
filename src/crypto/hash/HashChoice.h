#pragma once

#include "core/XString.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

// A digest that a program chose by its name. One that nobody knows can be read again, and fails those who need it.
struct HashChoice {
    int id;
    XString unknown{};  // the name, where there is no digest

    void choose(const XString& name, int (*byName)(TextView, bool*) = hashNameToId);
    void getName(XString& out) const;
    bool isKnown(TextView property, LogBase& log) const;
};

// The digest that an argument of a method names, read leniently. False, and a line in the log, for one that cannot be
// computed.
bool findHash(TextView name, int& hashId, LogBase& log);
bool findHashOrNone(TextView name, int& hashId, LogBase& log);  // "none" gives 0

}  // namespace quarvel
