#include "mail/api/MessageSet.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsMessageSet::get_Count>("Count"),
    property<&ClsMessageSet::get_HasUids, &ClsMessageSet::put_HasUids>("HasUids"),
    method<&ClsMessageSet::ContainsId>("ContainsId"),
    method<&ClsMessageSet::FromCompactString>("FromCompactString"),
    method<&ClsMessageSet::GetId>("GetId"),
    method<&ClsMessageSet::InsertId>("InsertId"),
    method<&ClsMessageSet::RemoveId>("RemoveId"),
    method<&ClsMessageSet::ToCommaSeparatedStr>("ToCommaSeparatedStr"),
    method<&ClsMessageSet::ToCompactString>("ToCompactString"),
};

extern constinit const ClassBinding messageSetBinding =
    classBinding<ClsMessageSet>("MessageSet", members, withoutLog | withTaskResult);

}  // namespace quarvel
