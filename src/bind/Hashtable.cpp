#include "api/Hashtable.h"

#include "api/StringBuilder.h"
#include "api/StringTable.h"
#include "bind/binding.h"

namespace quarvel {

// Texts by their keys, as a Map has them, for methods that take one, such as JsonObject.EmitWithSubs. Keys differ in
// large and small letters.
static constexpr Member members[] = {
    // Adds what ToXmlSb has made.
    method<&ClsHashtable::AddFromXmlSb>("AddFromXmlSb"),
    // Kept as text.
    method<&ClsHashtable::AddInt>("AddInt"),
    // Adds the parameters of a URL's query, decoded, as in "a=1&b=x%20y".
    method<&ClsHashtable::AddQueryParams>("AddQueryParams"),
    // Replaces what the key had.
    method<&ClsHashtable::AddStr>("AddStr"),
    method<&ClsHashtable::Clear>("Clear"),
    // Makes room for about so many keys, for speed.
    method<&ClsHashtable::ClearWithNewCapacity>("ClearWithNewCapacity"),
    method<&ClsHashtable::Contains>("Contains"),
    // The key is the number as text.
    method<&ClsHashtable::ContainsIntKey>("ContainsIntKey"),
    // Adds the keys to a table, in no order. False while nothing was ever stored.
    method<&ClsHashtable::GetKeys>("GetKeys"),
    // The number at the beginning of the text, 0 when there is none.
    method<&ClsHashtable::LookupInt>("LookupInt"),
    // Null when there is no such key.
    method<&ClsHashtable::LookupStr>("LookupStr"),
    // False when there was none.
    method<&ClsHashtable::Remove>("Remove"),
    // Adds the table as XML to a text.
    method<&ClsHashtable::ToXmlSb>("ToXmlSb"),
};

extern constinit const ClassBinding hashtableBinding = classBinding<ClsHashtable>("Hashtable", members, withoutLog);

}  // namespace quarvel
