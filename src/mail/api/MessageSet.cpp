#include "mail/api/MessageSet.h"

#include <algorithm>
#include <functional>

namespace quarvel {

void ClsMessageSet::Held::set(MessageNumbers numbers) {
    all = std::move(numbers);
    ascends = std::ranges::adjacent_find(all, std::greater_equal()) == all.end();
    index.clear();
}

bool ClsMessageSet::Held::contains(uint32_t id) const {
    constexpr int worthAnIndex = 20;
    if (ascends) return std::ranges::binary_search(all, id);
    if (index.empty() && ++numSearched < worthAnIndex) return std::ranges::find(all, id) != all.end();
    if (index.empty()) index.insert(all.begin(), all.end());
    return index.contains(id);
}

void ClsMessageSet::Held::add(uint32_t id) {
    ascends = ascends && (all.empty() || id > all.back());
    all.push_back(id);
    if (!index.empty()) index.insert(id);
}

void ClsMessageSet::Held::remove(uint32_t id) {
    if (!contains(id)) return;
    if (ascends)
        all.erase(std::ranges::lower_bound(all, id));
    else
        std::erase(all, id);
    index.erase(id);
}

Ref<ClsMessageSet> ClsMessageSet::create(MessageNumbers numbers, bool hasUids) {
    Ref<ClsMessageSet> set = makeRef<ClsMessageSet>();
    set->setNumbers(std::move(numbers), hasUids);
    return set;
}

void ClsMessageSet::setNumbers(MessageNumbers numbers, bool hasUids) {
    m_numbers.change([&](auto& held) { held.set(std::move(numbers)); });
    m_hasUids = hasUids;
}

bool ClsMessageSet::ContainsId(uint32_t id) const {
    return m_numbers.read([&](auto& held) { return held.contains(id); });
}

void ClsMessageSet::InsertId(uint32_t id) {
    m_numbers.change([&](auto& held) {
        if (!held.contains(id)) held.add(id);
    });
}

void ClsMessageSet::RemoveId(uint32_t id) {
    m_numbers.change([&](auto& held) { held.remove(id); });
}

int64_t ClsMessageSet::GetId(int index) const {
    return m_numbers.read([&](auto& held) {
        return index >= 0 && size_t(index) < held.all.size() ? int64_t(held.all[size_t(index)]) : -1;
    });
}

void ClsMessageSet::ToCompactString(XString& out) const {
    StringBuffer text;
    m_numbers.read([&](auto& held) { writeMessageSet(held.all, text); });
    out.setFromUtf8(text);
}

void ClsMessageSet::ToCommaSeparatedStr(XString& out) const {
    StringBuffer text;
    m_numbers.read([&](auto& held) {
        for (const uint32_t number : held.all) {
            if (!text.isEmpty()) text.append(",");
            text.appendUInt32(number);
        }
    });
    out.setFromUtf8(text);
}

bool ClsMessageSet::FromCompactString(const XString& text) {
    return m_numbers.change([&](auto& held) {
        MessageNumbers numbers;
        const bool isRead = readMessageSet(text, numbers);
        held.set(std::move(numbers));
        return isRead;
    });
}

}  // namespace quarvel
