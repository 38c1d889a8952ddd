#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "core/HeapTally.h"
#include "core/Ref.h"
#include "core/StringBuffer.h"
#include "core/TextTable.h"

namespace quarvel {

class _qvStringTable;
class StringPair;
template <class T>
class ExtPtrArray;

// A map from texts, compared byte for byte, to values that it owns. A key may have no value: then the map
// serves as a set. Looking up takes the same time however many keys there are.
//
// Listing the keys gives an order that never changes from run to run: by bucket, and the newest first in each.
// The number of buckets has no other meaning.
template <class Value>
class TextMap {
public:
    struct Entry {
        std::string_view key;
        const Value& value;
    };

    explicit TextMap(uint32_t buckets = 0) : m_buckets(buckets ? std::max(buckets, 101u) : 521) {}

    // Replaces the value of a key that is there. False for no key at all (a null text).
    bool insert(TextView key, Value value) {
        if (key.isNone()) return false;
        // Room for a new key's value first: memory may run out, and then there must be no key without one.
        if (m_values.size() <= m_keys.getPlaces()) m_values.resize(m_keys.getPlaces() + 1);
        m_values[m_keys.insert(key).first] = std::move(value);
        return true;
    }
    bool insertSb(const StringBuffer& key, Value value) { return insert(key, std::move(value)); }
    bool addKey(TextView key) { return insert(key, Value()); }
    bool containsKey(TextView key) const { return find(key) != nullptr; }
    bool containsKeySb(const StringBuffer& key) const { return containsKey(key); }
    bool removeKey(TextView key) {
        size_t place = key.isNone() ? TextTable::none : m_keys.remove(key);
        if (place == TextTable::none) return false;
        m_values[place] = Value();
        return true;
    }
    bool removeKeySb(const StringBuffer& key) { return removeKey(key); }
    void removeAll() {
        m_keys.clear();
        m_values.clear();
    }
    size_t getCount() const { return m_keys.getCount(); }
    // What keys and values take; the values' own size is for the caller to tell.
    template <class SizeOf>
    size_t getHeapSize(SizeOf sizeOf) const {
        return sampledHeapSize(m_keys.getPlaces(), [&](size_t place) {
            return 2 * sizeof(std::string) + m_keys.textAt(place).size() + sizeOf(m_values[place]);
        });
    }

    // Valid until the map changes.
    std::vector<Entry> entries() const {
        std::vector<Entry> entries;
        entries.reserve(getCount());
        for (size_t place : m_keys.placesByBucket(m_buckets))
            entries.push_back({m_keys.textAt(place), m_values[place]});
        return entries;
    }

protected:
    const Value* find(TextView key) const {
        size_t place = key.isNone() ? TextTable::none : m_keys.find(key);
        return place == TextTable::none ? nullptr : &m_values[place];
    }

private:
    uint32_t m_buckets;
    TextTable m_keys;
    std::vector<Value> m_values;  // by the key's place
};

// A map that owns objects of one type.
template <class T>
class ObjectMap : public TextMap<std::unique_ptr<T>> {
public:
    using TextMap<std::unique_ptr<T>>::TextMap;

    // Null for an absent key and for one without a value; the map keeps the object.
    T* lookup(TextView key) const {
        auto value = this->find(key);
        return value ? value->get() : nullptr;
    }
    T* lookupSb(const StringBuffer& key) const { return lookup(key); }
};

// A map from texts to texts.
class _qvHashMap : public ObjectMap<StringBuffer> {
public:
    using ObjectMap::ObjectMap;
    _qvHashMap(_qvHashMap&&) = default;
    _qvHashMap& operator=(_qvHashMap&&) = default;
    _qvHashMap(const _qvHashMap& other) : ObjectMap() {
        for (auto& [key, value] : other.entries())
            insert(key, value ? std::make_unique<StringBuffer>(*value) : nullptr);
    }

    size_t getHeapSize() const {
        return TextMap::getHeapSize([](auto& value) { return value ? heapSizeOf(*value) : 0; });
    }
    bool insertString(TextView key, TextView value) { return insert(key, std::make_unique<StringBuffer>(value)); }
    // Replaces the output, also when there is no value: then by nothing.
    bool lookupString(TextView key, StringBuffer& out) const;

    void keysToStringTable(_qvStringTable& table) const;
    // Both are false, and stop, at a key without a value.
    bool toKeyValueArrays(ExtPtrArraySb& keys, ExtPtrArraySb& values) const;
    bool toPairArray(ExtPtrArray<StringPair>& pairs) const;

    // The map's form for exchange. Reading adds to what the map holds; false when the text has no XML element.
    void toXml(XString& out) const;
    bool loadFromXml(TextView xml, LogBase& log);
};

// A map to shared objects.
template <class T = RefCountedObject>
class HashMapRc : public TextMap<Ref<T>> {
public:
    using TextMap<Ref<T>>::TextMap;

    // False for no object.
    bool insertRc(TextView key, Ref<T> object) { return object && this->insert(key, std::move(object)); }
    Ref<T> lookupRc(TextView key) const {
        auto value = this->find(key);
        return value ? *value : nullptr;
    }
};

}  // namespace quarvel
