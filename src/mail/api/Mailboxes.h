#pragma once

#include "core/ClsBase.h"
#include "mail/imap/ImapMailbox.h"

namespace quarvel {

// The mailboxes that an IMAP server has listed.
class ClsMailboxes final : public ClsBase {
public:
    ClsMailboxes() = default;
    explicit ClsMailboxes(std::vector<ImapMailbox> all) : m_all(std::move(all)) {}

    int get_Count() const { return int(m_all.size()); }

    bool GetName(int index, XString& out) const;
    int GetMailboxIndex(const XString& name) const;  // -1 where there is none
    bool GetFlags(int index, XString& out) const;    // "\HasNoChildren,\Sent"
    int GetNumFlags(int index) const;
    bool GetNthFlag(int index, int flagIndex, XString& out) const;
    bool HasFlag(int index, const XString& flag) const;
    bool HasInferiors(int index) const { return at(index) && !hasFlag(index, "\\Noinferiors"); }
    bool IsMarked(int index) const { return hasFlag(index, "\\Marked"); }
    bool IsSelectable(int index) const { return at(index) && !hasFlag(index, "\\Noselect"); }

private:
    const ImapMailbox* at(int index) const {
        return index >= 0 && size_t(index) < m_all.size() ? &m_all[size_t(index)] : nullptr;
    }
    bool hasFlag(int index, TextView flag) const {
        const ImapMailbox* mailbox = at(index);
        return mailbox && mailbox->hasFlag(flag);
    }

    const std::vector<ImapMailbox> m_all{};
};

}  // namespace quarvel
