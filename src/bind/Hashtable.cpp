#include "api/Hashtable.h"

#include "api/StringBuilder.h"
#include "api/StringTable.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsHashtable::AddFromXmlSb>("AddFromXmlSb"),
    method<&ClsHashtable::AddInt>("AddInt"),
    method<&ClsHashtable::AddQueryParams>("AddQueryParams"),
    method<&ClsHashtable::AddStr>("AddStr"),
    method<&ClsHashtable::Clear>("Clear"),
    method<&ClsHashtable::ClearWithNewCapacity>("ClearWithNewCapacity"),
    method<&ClsHashtable::Contains>("Contains"),
    method<&ClsHashtable::ContainsIntKey>("ContainsIntKey"),
    method<&ClsHashtable::GetKeys>("GetKeys"),
    method<&ClsHashtable::LookupInt>("LookupInt"),
    method<&ClsHashtable::LookupStr>("LookupStr"),
    method<&ClsHashtable::Remove>("Remove"),
    method<&ClsHashtable::ToXmlSb>("ToXmlSb"),
};

extern constinit const ClassBinding hashtableBinding = classBinding<ClsHashtable>("Hashtable", members, withoutLog);

}  // namespace quarvel
