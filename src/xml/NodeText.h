#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>

namespace quarvel {

// The texts of a document, of which there are millions: 16 bytes each, and no other memory for up to 15 bytes of text.
class NodeText {
public:
    NodeText() { setInlineSize(0); }
    NodeText(const NodeText&) = delete;
    NodeText(NodeText&& other) noexcept : NodeText() { swap(other); }
    NodeText& operator=(NodeText&& other) noexcept { return (swap(other), *this); }
    ~NodeText() {
        if (!isInline()) release();
    }

    std::string_view view() const { return {data(), size()}; }
    size_t size() const { return isInline() ? size_t(inlineMax - uint8_t(m_bytes[inlineMax])) : block().size; }
    bool empty() const { return size() == 0; }
    char* data() { return isInline() ? m_bytes : block().data; }
    const char* data() const { return isInline() ? m_bytes : block().data; }

    // The text may lie inside this one.
    void assign(std::string_view text);
    void append(std::string_view text);
    void erase(size_t at, size_t count);
    void truncate(size_t size);
    void clear() { truncate(0); }
    void wipe();

private:
    static constexpr size_t inlineMax = 15;
    static constexpr char outside = char(0xFF);
    struct Block {
        char* data;  // behind its capacity
        uint64_t size : 56;
        uint64_t mark : 8;  // lies over the last byte
    };

    bool isInline() const { return m_bytes[inlineMax] != outside; }
    void setInlineSize(size_t size) { m_bytes[inlineMax] = char(inlineMax - size); }
    Block block() const {
        Block block;
        std::memcpy(&block, m_bytes, sizeof block);
        return block;
    }
    void setBlock(char* data, size_t size);
    size_t capacity() const;
    char* makeRoom(size_t size, bool exactly);
    void setSize(size_t size);
    void release();
    void swap(NodeText& other) { std::swap(m_bytes, other.m_bytes); }

    alignas(8) char m_bytes[16];
};

}  // namespace quarvel
