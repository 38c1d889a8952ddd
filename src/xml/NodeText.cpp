#include "xml/NodeText.h"

#include <algorithm>

#include "core/ByteStore.h"
#include "core/HeapTally.h"

namespace quarvel {

void NodeText::setBlock(char* data, size_t size) {
    Block block{data, size, uint8_t(outside)};
    std::memcpy(m_bytes, &block, sizeof block);
}

size_t NodeText::capacity() const {
    size_t capacity = inlineMax;
    if (!isInline()) std::memcpy(&capacity, block().data - sizeof capacity, sizeof capacity);
    return capacity;
}

void NodeText::release() {
    HeapTally::giveBack(capacity());
    delete[](block().data - sizeof(size_t));
}

void NodeText::setSize(size_t size) {
    if (isInline())
        setInlineSize(size);
    else
        setBlock(block().data, size);
}

// Gives memory for a text of this size, with the old text in it.
char* NodeText::makeRoom(size_t size, bool exactly) {
    size_t old = capacity();
    if (size <= old) return data();
    size_t grown = exactly ? size : std::max(size, old + old / 2);
    char* memory = new char[sizeof grown + grown];
    HeapTally::take(grown);
    std::memcpy(memory, &grown, sizeof grown);
    char* text = memory + sizeof grown;
    size_t kept = this->size();
    std::memcpy(text, data(), kept);
    if (!isInline()) release();
    setBlock(text, kept);
    return text;
}

void NodeText::assign(std::string_view text) {
    if (text.size() > capacity()) {
        NodeText fresh;
        std::memcpy(fresh.makeRoom(text.size(), true), text.data(), text.size());
        fresh.setSize(text.size());
        swap(fresh);
        return;
    }
    if (!text.empty()) std::memmove(data(), text.data(), text.size());
    setSize(text.size());
}

void NodeText::append(std::string_view text) {
    if (text.empty()) return;
    size_t old = size();
    if (old + text.size() > capacity() && text.data() >= data() && text.data() < data() + old) {
        NodeText copied;
        copied.assign(text);
        return append(copied.view());
    }
    std::memcpy(makeRoom(old + text.size(), old == 0) + old, text.data(), text.size());
    setSize(old + text.size());
}

void NodeText::erase(size_t at, size_t count) {
    size_t old = size();
    if (at >= old) return;
    count = std::min(count, old - at);
    std::memmove(data() + at, data() + at + count, old - at - count);
    setSize(old - count);
}

void NodeText::truncate(size_t size) {
    if (size < this->size()) setSize(size);
}

void NodeText::wipe() {
    wipeMemory(data(), capacity());
    clear();
}

}  // namespace quarvel
