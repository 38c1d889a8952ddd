#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "core/Ref.h"
#include "core/StringBuffer.h"
#include "core/XString.h"

namespace quarvel {

// A growable array that owns its objects. An index outside gives none, or changes nothing.
// An array that only borrows is a std::vector of plain pointers.
template <class T>
class ExtPtrArray {
public:
    int getSize() const { return int(m_items.size()); }
    T* elementAt(int index) const { return has(index) ? m_items[index].get() : nullptr; }
    T* lastElement() const { return m_items.empty() ? nullptr : m_items.back().get(); }

    // Ignores none.
    bool appendObject(std::unique_ptr<T> object) {
        if (object) m_items.push_back(std::move(object));
        return true;
    }
    void insertAt(int index, std::unique_ptr<T> object) {
        if (object) m_items.insert(m_items.begin() + std::clamp(index, 0, getSize()), std::move(object));
    }
    // Gives the object that stood there; outside the array nothing changes.
    std::unique_ptr<T> setAt(int index, std::unique_ptr<T> object) {
        if (!object || !has(index)) return nullptr;
        return std::exchange(m_items[index], std::move(object));
    }
    std::unique_ptr<T> removeAt(int index) {
        if (!has(index)) return nullptr;
        auto object = std::move(m_items[index]);
        m_items.erase(m_items.begin() + index);
        return object;
    }
    std::unique_ptr<T> popLast() { return removeAt(getSize() - 1); }
    void discardFirst(int count) { m_items.erase(m_items.begin(), m_items.begin() + std::clamp(count, 0, getSize())); }
    bool swap(int i, int j) {
        if (!has(i) || !has(j)) return false;
        std::swap(m_items[i], m_items[j]);
        return true;
    }
    // A negative target is the last place.
    bool moveItem(int from, int to) {
        if (to < 0) to = getSize() - 1;
        if (!has(from) || !has(to)) return false;
        auto at = m_items.begin();
        if (from < to)
            std::rotate(at + from, at + from + 1, at + to + 1);
        else
            std::rotate(at + to, at + from, at + from + 1);
        return true;
    }
    void removeAllObjects() { m_items.clear(); }
    // Appends the other's objects and leaves it empty.
    void transferAllFrom(ExtPtrArray& other) {
        if (this == &other) return;
        std::move(other.m_items.begin(), other.m_items.end(), std::back_inserter(m_items));
        other.m_items.clear();
    }
    // Sorts by "a comes before b". Equal objects keep their order; a comparison that is no total order
    // gives some order, never a wild read.
    template <class Before>
    void sortWith(Before before) {
        std::stable_sort(m_items.begin(), m_items.end(), [&](const auto& a, const auto& b) { return before(*a, *b); });
    }

    auto begin() const { return m_items.begin(); }
    auto end() const { return m_items.end(); }

protected:
    bool has(int index) const { return index >= 0 && index < getSize(); }

    std::vector<std::unique_ptr<T>> m_items;
};

// An array of texts.
class ExtPtrArraySb : public ExtPtrArray<StringBuffer> {
public:
    bool appendSb(std::unique_ptr<StringBuffer> text) { return appendObject(std::move(text)); }
    bool appendString(TextView text) { return appendObject(std::make_unique<StringBuffer>(text)); }
    StringBuffer* sbAt(int index) const { return elementAt(index); }
    const char* stringAt(int index) const;  // null outside
    bool getStringSb(int index, StringBuffer& out) const;
    bool getStringX(int index, XString& out) const;
    bool popLastToX(XString& out);
    bool containsString(TextView text) const { return containsStringCase(text, false); }
    bool containsStringCase(TextView text, bool ignoreCase) const;
    bool anyContainsSubstring(TextView text, bool ignoreCase) const;
    void sortStrings(bool ascending);
    void joinToX(TextView separator, XString& out) const;
    void appendSplitOnSubstring(TextView text, TextView boundary);
    void logAll(LogBase& log, TextView tag) const;
};

class ExtPtrArrayXs : public ExtPtrArray<XString> {
public:
    bool containsUtf8(TextView text, bool ignoreCase) const;
};

// An array of shared objects that threads may use together.
template <class T>
class ExtPtrArrayRc {
public:
    void appendRefCounted(Ref<T> object) {
        if (!object) return;
        CritSecExitor lock(m_lock);
        m_items.push_back(std::move(object));
    }
    Ref<T> elementAt(int index) const {
        CritSecExitor lock(m_lock);
        return has(index) ? m_items[index] : nullptr;
    }
    int getSize() const {
        CritSecExitor lock(m_lock);
        return int(m_items.size());
    }
    Ref<T> removeAt(int index) {
        CritSecExitor lock(m_lock);
        if (!has(index)) return nullptr;
        auto object = std::move(m_items[index]);
        m_items.erase(m_items.begin() + index);
        return object;
    }
    // Gives the object that stood there.
    Ref<T> replaceAt(int index, Ref<T> object) {
        CritSecExitor lock(m_lock);
        if (index < 0) return nullptr;
        if (size_t(index) >= m_items.size()) m_items.resize(size_t(index) + 1);
        return std::exchange(m_items[index], std::move(object));
    }
    void removeAll() {
        std::vector<Ref<T>> released;  // outside the lock: a destructor may come back here
        CritSecExitor lock(m_lock);
        released.swap(m_items);
    }
    void moveAllTo(ExtPtrArrayRc& other) {
        if (this == &other) return;
        std::vector<Ref<T>> moved;
        {
            CritSecExitor lock(m_lock);
            moved.swap(m_items);
        }
        for (auto& object : moved) other.appendRefCounted(std::move(object));
    }

private:
    bool has(int index) const { return index >= 0 && size_t(index) < m_items.size(); }

    QuarvelCritSec m_lock;
    std::vector<Ref<T>> m_items;
};

}  // namespace quarvel
