#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "core/HashMap.h"

namespace quarvel {

// What a session has learned of its mailbox. Messages have numbers from 1 on, which hold for this session, and most
// servers know each by a text that stays (UIDL).
class PopMailbox {
public:
    int count = 0;
    int64_t size = 0;
    bool isCounted = false;  // the two above are known
    bool hasSizes = false, hasUidls = false;
    bool lacksUidls = false;  // the server doesn't know the command
    // To be deleted when the session ends, by their numbers, with the UIDL of those that have a known one
    std::map<int, std::string> marked;

    int64_t getSize(int number) const { return isIn(m_sizes, number) ? m_sizes[size_t(number)] : -1; }  // -1: not known
    // Empty: not known
    TextView getUidl(int number) const { return isIn(m_uidls, number) ? TextView(m_uidls[size_t(number)]) : ""; }
    int getLastNumber() const { return int(std::max(m_uidls.size(), size_t(1))) - 1; }  // of those with a UIDL
    int lookupMsgnum(TextView uidl) const { return m_numbers.numberOf(uidl); }          // -1: not known

    // False for a number that no message has.
    bool setSize(int number, int64_t size) { return set(m_sizes, number, size, int64_t(-1)); }
    bool setUidl(int number, TextView uidl) {
        return set(m_uidls, number, std::string(uidl.view()), std::string()) && m_numbers.insert(uidl, number);
    }
    void clearSizes() { m_sizes.clear(); }
    void clearUidls() {
        m_uidls.clear();
        m_numbers.removeAll();
    }

    // Those that are there, without the marked ones: the server no longer counts them.
    std::vector<int> numbers() const;
    // What fetching these is expected to bring
    int64_t estimateFetchSize(std::span<const int> numbers) const;

private:
    static constexpr int longestNumber = 4'999'999;

    class Numbers : TextMap<int> {
    public:
        int numberOf(TextView uidl) const {
            const int* found = find(uidl);
            return found ? *found : -1;
        }
        using TextMap::insert;
        using TextMap::removeAll;
    };

    template <class List>
    static bool isIn(const List& list, int number) {
        return number > 0 && size_t(number) < list.size();
    }
    template <class T>
    static bool set(std::vector<T>& list, int number, T value, T unknown) {
        if (number < 1 || number > longestNumber) return false;
        if (size_t(number) >= list.size()) list.resize(size_t(number) + 1, unknown);
        list[size_t(number)] = std::move(value);
        return true;
    }

    std::vector<int64_t> m_sizes;
    std::vector<std::string> m_uidls;
    Numbers m_numbers;
};

}  // namespace quarvel
