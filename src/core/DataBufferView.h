#pragma once

#include <vector>

#include "core/DataBuffer.h"
#include "core/Lock.h"
#include "core/TextView.h"

namespace quarvel {

// Bytes that one thread appends and another consumes from the front, as a connection's received bytes.
// Every operation takes the view's lock; no pointer leaves it, since the other thread may move the memory.
class DataBufferView {
public:
    bool append(const void* bytes, size_t count);
    bool append(std::span<const uint8_t> bytes) { return append(bytes.data(), bytes.size()); }
    bool appendDb(const DataBuffer& data) { return append(data.bytes()); }

    size_t getViewSize() const;
    bool contains(TextView match) const;
    // Appends the unconsumed bytes to a buffer, all of them or this many at most; they stay unconsumed.
    bool copyViewData(DataBuffer& out, size_t max = 0) const;
    // Consumes bytes; a count beyond the end empties the view.
    void addToViewIdx(size_t count);
    // Copies this many bytes and consumes them; changes nothing when there are fewer.
    bool takeBytes(size_t count, void* out);
    // Appends everything up to and with the first place of these bytes to a buffer, and consumes it; changes nothing
    // when they are not there.
    bool takeThrough(TextView match, DataBuffer& out);
    // Appends all to a buffer and consumes it.
    bool takeAll(DataBuffer& out);
    void replaceChar(uint8_t from, uint8_t to);
    void clear();

private:
    void consume(size_t count);

    QuarvelCritSec m_lock;
    DataBuffer m_data;
    size_t m_consumed = 0;
};

// Byte ranges that a digest reads as one message. It owns none of them.
class _qvBufferSet {
public:
    void add(std::span<const uint8_t> bytes) { m_ranges.push_back(bytes); }
    void add(const void* bytes, size_t count) { add({static_cast<const uint8_t*>(bytes), bytes ? count : 0}); }
    void clear() { m_ranges.clear(); }
    size_t size() const { return m_ranges.size(); }
    auto begin() const { return m_ranges.begin(); }
    auto end() const { return m_ranges.end(); }

private:
    std::vector<std::span<const uint8_t>> m_ranges;
};

}  // namespace quarvel
