#include "mail/api/Mailboxes.h"

#include "bind/binding.h"

namespace quarvel {

// The mailboxes that Imap.ListMailboxes has found: Count and GetName.
static constexpr Member members[] = {
    property<&ClsMailboxes::get_Count>("Count"),
    // As in "\HasNoChildren,\Sent": what the server says of a mailbox.
    method<&ClsMailboxes::GetFlags>("GetFlags"),
    // -1 when there is none of that name. Letter case does not matter.
    method<&ClsMailboxes::GetMailboxIndex>("GetMailboxIndex"),
    // The whole path, by which Imap.SelectMailbox opens it. The first index is 0.
    method<&ClsMailboxes::GetName>("GetName"),
    // The first of both numbers is 0.
    method<&ClsMailboxes::GetNthFlag>("GetNthFlag"),
    method<&ClsMailboxes::GetNumFlags>("GetNumFlags"),
    // As in "\Sent", "\Trash", "\Drafts": how servers mark such mailboxes, whatever their names.
    method<&ClsMailboxes::HasFlag>("HasFlag"),
    // True when there may be mailboxes below it.
    method<&ClsMailboxes::HasInferiors>("HasInferiors"),
    // True when the server says that there may be new mail. Few do.
    method<&ClsMailboxes::IsMarked>("IsMarked"),
    // False for one that only holds others: it has no mails, and can not be opened.
    method<&ClsMailboxes::IsSelectable>("IsSelectable"),
};

extern constinit const ClassBinding mailboxesBinding =
    classBinding<ClsMailboxes>("Mailboxes", members, withoutLog | withTaskResult);

}  // namespace quarvel
