#pragma once

#include <set>

#include "core/ClsBase.h"
#include "mail/imap/MessageNumbers.h"

namespace quarvel {

// Numbers of messages on an IMAP server, in the order in which they were found or added: UIDs, or places in a mailbox.
class ClsMessageSet final : public ClsBase {
public:
    static Ref<ClsMessageSet> create(MessageNumbers numbers, bool hasUids);

    // For other classes
    MessageNumbers getNumbers() const {
        return m_numbers.read([](auto& held) { return held.all; });
    }
    void setNumbers(MessageNumbers numbers, bool hasUids);

    int get_Count() const {
        return m_numbers.read([](auto& held) { return int(held.all.size()); });
    }
    bool get_HasUids() const { return m_hasUids; }
    void put_HasUids(bool hasUids) { m_hasUids = hasUids; }

    bool ContainsId(uint32_t id) const;
    void InsertId(uint32_t id);  // once
    void RemoveId(uint32_t id);
    int64_t GetId(int index) const;  // -1 where there is none
    void ToCompactString(XString& out) const;
    void ToCommaSeparatedStr(XString& out) const;
    bool FromCompactString(const XString& text);

    bool toString(XString& out) override { return (ToCompactString(out), true); }
    size_t getHeapSize() const override {
        return m_numbers.read([](auto& held) { return held.heapSize(); });
    }

private:
    struct Held {
        MessageNumbers all;
        bool ascends = true;  // as servers give them: one is found at once then

        void set(MessageNumbers numbers);
        bool contains(uint32_t id) const;
        void add(uint32_t id);
        void remove(uint32_t id);
        size_t heapSize() const { return all.capacity() * sizeof(uint32_t) + index.size() * 5 * sizeof(void*); }

    private:
        // Of others, from the time when many have been looked for. A server could choose numbers for a hash table.
        mutable std::set<uint32_t> index;
        mutable int numSearched = 0;
    };
    Guarded<Held> m_numbers;
    std::atomic<bool> m_hasUids{true};
};

}  // namespace quarvel
