#pragma once

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <vector>

#include "core/Ref.h"
#include "core/StringBuffer.h"
#include "core/TextHash.h"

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
        auto [at, isNew] = m_items.try_emplace(std::string(key.view()));
        at->second.value = std::move(value);
        if (isNew) at->second.age = ++m_newest;
        return true;
    }
    bool insertSb(const StringBuffer& key, Value value) { return insert(key, std::move(value)); }
    bool addKey(TextView key) { return insert(key, Value()); }
    bool containsKey(TextView key) const { return find(key) != nullptr; }
    bool containsKeySb(const StringBuffer& key) const { return containsKey(key); }
    bool removeKey(TextView key) {
        auto at = m_items.find(key.view());
        if (key.isNone() || at == m_items.end()) return false;
        m_items.erase(at);
        return true;
    }
    bool removeKeySb(const StringBuffer& key) { return removeKey(key); }
    void removeAll() { m_items.clear(); }
    size_t getCount() const { return m_items.size(); }

    // Valid until the map changes.
    std::vector<Entry> entries() const {
        struct Place {
            uint64_t bucket, age;
            const typename Items::value_type* item;
        };
        std::vector<Place> places;
        places.reserve(m_items.size());
        for (const auto& item : m_items) places.push_back({orderHash(item.first) % m_buckets, item.second.age, &item});
        std::ranges::sort(places, [](const Place& a, const Place& b) {
            return a.bucket != b.bucket ? a.bucket < b.bucket : a.age > b.age;
        });
        std::vector<Entry> entries;
        entries.reserve(places.size());
        for (const Place& place : places) entries.push_back({place.item->first, place.item->second.value});
        return entries;
    }

protected:
    const Value* find(TextView key) const {
        auto at = m_items.find(key.view());
        return key.isNone() || at == m_items.end() ? nullptr : &at->second.value;
    }

private:
    struct Item {
        Value value;
        uint64_t age;
    };
    using Items = std::unordered_map<std::string, Item, TextHash, std::equal_to<>>;

    uint32_t m_buckets;
    uint64_t m_newest = 0;
    Items m_items;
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
