#include "mail/api/MessageSet.h"

#include "bind/binding.h"

namespace quarvel {

// Numbers of messages, as Imap.Search finds them and Imap.FetchBundle, SetFlags or CopyMultiple take them. Count is 0
// when nothing was found.
static constexpr Member members[] = {
    property<&ClsMessageSet::get_Count>("Count"),
    // True, as at first: the numbers are UIDs, which stay with their messages. False: they are places in the mailbox,
    // from 1 on, which change when messages go.
    property<&ClsMessageSet::get_HasUids, &ClsMessageSet::put_HasUids>("HasUids"),
    method<&ClsMessageSet::ContainsId>("ContainsId"),
    // Replaces all numbers by those of a text like "1:3,7". "*" is not understood.
    method<&ClsMessageSet::FromCompactString>("FromCompactString"),
    // The first index is 0. -1 when there is none.
    method<&ClsMessageSet::GetId>("GetId"),
    // Behind the others, unless it is there.
    method<&ClsMessageSet::InsertId>("InsertId"),
    method<&ClsMessageSet::RemoveId>("RemoveId"),
    // As in "1,2,3,7", in their order.
    method<&ClsMessageSet::ToCommaSeparatedStr>("ToCommaSeparatedStr"),
    // As in "1:3,7", in their order.
    method<&ClsMessageSet::ToCompactString>("ToCompactString"),
};

extern constinit const ClassBinding messageSetBinding =
    classBinding<ClsMessageSet>("MessageSet", members, withoutLog | withTaskResult);

}  // namespace quarvel
