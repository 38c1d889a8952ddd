#include "mail/api/Mailboxes.h"

namespace quarvel {

bool ClsMailboxes::GetName(int index, XString& out) const {
    const ImapMailbox* mailbox = at(index);
    if (mailbox) out.setFromUtf8(mailbox->name);
    return mailbox != nullptr;
}

int ClsMailboxes::GetMailboxIndex(const XString& name) const {
    for (size_t i = 0; i < m_all.size(); ++i)
        if (name.equalsIgnoreCaseUtf8(m_all[i].name)) return int(i);
    return -1;
}

bool ClsMailboxes::GetFlags(int index, XString& out) const {
    const ImapMailbox* mailbox = at(index);
    if (!mailbox) return false;
    StringBuffer all;
    for (const StringBuffer& flag : mailbox->flags) {
        if (!all.isEmpty()) all.append(",");
        all.append(flag);
    }
    out.setFromUtf8(all);
    return true;
}

int ClsMailboxes::GetNumFlags(int index) const {
    const ImapMailbox* mailbox = at(index);
    return mailbox ? int(mailbox->flags.size()) : 0;
}

bool ClsMailboxes::GetNthFlag(int index, int flagIndex, XString& out) const {
    if (flagIndex < 0 || flagIndex >= GetNumFlags(index)) return false;
    out.setFromUtf8(at(index)->flags[size_t(flagIndex)]);
    return true;
}

bool ClsMailboxes::HasFlag(int index, const XString& flag) const { return hasFlag(index, flag); }

}  // namespace quarvel
