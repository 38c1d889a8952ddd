#include "mail/api/Mailboxes.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsMailboxes::get_Count>("Count"),
    method<&ClsMailboxes::GetFlags>("GetFlags"),
    method<&ClsMailboxes::GetMailboxIndex>("GetMailboxIndex"),
    method<&ClsMailboxes::GetName>("GetName"),
    method<&ClsMailboxes::GetNthFlag>("GetNthFlag"),
    method<&ClsMailboxes::GetNumFlags>("GetNumFlags"),
    method<&ClsMailboxes::HasFlag>("HasFlag"),
    method<&ClsMailboxes::HasInferiors>("HasInferiors"),
    method<&ClsMailboxes::IsMarked>("IsMarked"),
    method<&ClsMailboxes::IsSelectable>("IsSelectable"),
};

extern constinit const ClassBinding mailboxesBinding =
    classBinding<ClsMailboxes>("Mailboxes", members, withoutLog | withTaskResult);

}  // namespace quarvel
