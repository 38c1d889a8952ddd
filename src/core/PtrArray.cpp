#include "core/PtrArray.h"

#include "core/LogBase.h"
#include "core/TextSort.h"

namespace quarvel {

const char* ExtPtrArraySb::stringAt(int index) const {
    const StringBuffer* text = sbAt(index);
    return text ? text->getString() : nullptr;
}

bool ExtPtrArraySb::getStringSb(int index, StringBuffer& out) const {
    const StringBuffer* text = sbAt(index);
    if (text != &out) out.weakClear();
    return text && out.setStringSb(*text);
}

bool ExtPtrArraySb::getStringX(int index, XString& out) const {
    const StringBuffer* text = sbAt(index);
    out.weakClear();
    return text && out.setFromSbUtf8(*text);
}

bool ExtPtrArraySb::popLastToX(XString& out) {
    out.weakClear();
    auto text = popLast();
    return text && out.takeUtf8Sb(*text);
}

bool ExtPtrArraySb::containsStringCase(TextView text, bool ignoreCase) const {
    return std::any_of(begin(), end(),
                       [&](const auto& item) { return ignoreCase ? item->equalsNoCase(text) : item->equals(text); });
}

bool ExtPtrArraySb::anyContainsSubstring(TextView text, bool ignoreCase) const {
    return std::any_of(begin(), end(), [&](const auto& item) {
        return ignoreCase ? item->containsNoCase(text) : item->contains(text);
    });
}

void ExtPtrArraySb::sortStrings(bool ascending) {
    std::vector<std::string_view> texts;
    texts.reserve(m_items.size());
    for (const auto& text : m_items) texts.push_back(text->view());
    std::vector<std::unique_ptr<StringBuffer>> sorted;
    sorted.reserve(m_items.size());
    for (size_t index : sortedOrder(texts, ascending, true)) sorted.push_back(std::move(m_items[index]));
    m_items = std::move(sorted);
}

void ExtPtrArraySb::joinToX(TextView separator, XString& out) const {
    StringBuffer joined;
    for (const auto& item : *this) {
        if (item != *begin()) joined.append(separator);
        joined.appendSb(*item);
    }
    out.takeUtf8Sb(joined);
}

void ExtPtrArraySb::appendSplitOnSubstring(TextView text, TextView boundary) {
    StringBuffer whole;
    whole.store().borrow(text.data(), text.size());
    whole.splitOnSubstr(boundary, *this);
}

void ExtPtrArraySb::logAll(LogBase& log, TextView tag) const {
    for (const auto& item : *this) log.LogDataSb(tag, *item);
}

}  // namespace quarvel
