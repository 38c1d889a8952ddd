#include "mail/api/MessageSet.h"

#include <algorithm>
#include <functional>

namespace quarvel {

void ClsMessageSet::Held::set(MessageNumbers numbers) {
    all = std::move(numbers);
    ascends = std::ranges::adjacent_find(all, std::greater_equal()) == all.end();
}

MessageNumbers::const_iterator ClsMessageSet::Held::find(uint32_t id) const {
    if (!ascends) return std::ranges::find(all, id);
    const auto at = std::ranges::lower_bound(all, id);
    return at != all.end() && *at == id ? at : all.end();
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
    return m_numbers.read([&](auto& held) { return held.find(id) != held.all.end(); });
}

void ClsMessageSet::InsertId(uint32_t id) {
    m_numbers.change([&](auto& held) {
        if (held.find(id) != held.all.end()) return;
        held.ascends = held.ascends && (held.all.empty() || id > held.all.back());
        held.all.push_back(id);
    });
}

void ClsMessageSet::RemoveId(uint32_t id) {
    m_numbers.change([&](auto& held) {
        if (!held.ascends)
            std::erase(held.all, id);
        else if (const auto at = held.find(id); at != held.all.end())
            held.all.erase(at);
    });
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
