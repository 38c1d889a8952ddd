#include "mail/api/MessageSet.h"

#include <algorithm>

namespace quarvel {

Ref<ClsMessageSet> ClsMessageSet::create(MessageNumbers numbers, bool hasUids) {
    Ref<ClsMessageSet> set = makeRef<ClsMessageSet>();
    set->setNumbers(std::move(numbers), hasUids);
    return set;
}

void ClsMessageSet::setNumbers(MessageNumbers numbers, bool hasUids) {
    m_numbers.change([&](auto& all) { all = std::move(numbers); });
    m_hasUids = hasUids;
}

bool ClsMessageSet::ContainsId(uint32_t id) const {
    return m_numbers.read([&](auto& all) { return std::ranges::find(all, id) != all.end(); });
}

void ClsMessageSet::InsertId(uint32_t id) {
    m_numbers.change([&](auto& all) {
        if (std::ranges::find(all, id) == all.end()) all.push_back(id);
    });
}

void ClsMessageSet::RemoveId(uint32_t id) {
    m_numbers.change([&](auto& all) { std::erase(all, id); });
}

int64_t ClsMessageSet::GetId(int index) const {
    return m_numbers.read(
        [&](auto& all) { return index >= 0 && size_t(index) < all.size() ? int64_t(all[size_t(index)]) : -1; });
}

void ClsMessageSet::ToCompactString(XString& out) const {
    StringBuffer text;
    m_numbers.read([&](auto& all) { writeMessageSet(all, text); });
    out.setFromUtf8(text);
}

void ClsMessageSet::ToCommaSeparatedStr(XString& out) const {
    StringBuffer text;
    m_numbers.read([&](auto& all) {
        for (const uint32_t number : all) {
            if (!text.isEmpty()) text.append(",");
            text.appendUInt32(number);
        }
    });
    out.setFromUtf8(text);
}

bool ClsMessageSet::FromCompactString(const XString& text) {
    return m_numbers.change([&](auto& all) { return readMessageSet(text, all); });
}

}  // namespace quarvel
