#include "core/DataBufferView.h"

#include <algorithm>

namespace quarvel {

bool DataBufferView::append(const void* bytes, size_t count) {
    CritSecExitor lock(m_lock);
    return m_data.append(bytes, count);
}

size_t DataBufferView::getViewSize() const {
    CritSecExitor lock(m_lock);
    return m_data.getSize() - m_consumed;
}

bool DataBufferView::contains(TextView match) const {
    CritSecExitor lock(m_lock);
    const size_t held = m_data.getSize() - m_consumed;
    return held && DataBuffer::findBytesIn(m_data.getData() + m_consumed, held, match.data(), match.size());
}

bool DataBufferView::copyViewData(DataBuffer& out, size_t max) const {
    CritSecExitor lock(m_lock);
    return out.append(m_data.getData() + m_consumed, m_data.countFrom(m_consumed, max));
}

void DataBufferView::addToViewIdx(size_t count) {
    CritSecExitor lock(m_lock);
    consume(count);
}

bool DataBufferView::takeBytes(size_t count, void* out) {
    CritSecExitor lock(m_lock);
    if (!out || count > m_data.getSize() - m_consumed) return false;
    std::copy_n(m_data.getData() + m_consumed, count, static_cast<uint8_t*>(out));
    consume(count);
    return true;
}

bool DataBufferView::takeThrough(TextView match, DataBuffer& out) {
    CritSecExitor lock(m_lock);
    const size_t held = m_data.getSize() - m_consumed;
    const uint8_t* start = m_data.getData() + m_consumed;
    const uint8_t* found = held ? DataBuffer::findBytesIn(start, held, match.data(), match.size()) : nullptr;
    if (!found) return false;
    const size_t count = size_t(found - start) + match.size();
    out.append(start, count);
    consume(count);
    return true;
}

bool DataBufferView::takeAll(DataBuffer& out) {
    CritSecExitor lock(m_lock);
    if (out.isEmpty() && m_consumed == 0)
        out.takeDb(m_data);
    else
        out.append(m_data.getData() + m_consumed, m_data.getSize() - m_consumed);
    clear();
    return true;
}

void DataBufferView::replaceChar(uint8_t from, uint8_t to) {
    CritSecExitor lock(m_lock);
    std::ranges::replace(m_data.bytesRw().subspan(m_consumed), from, to);
}

void DataBufferView::clear() {
    CritSecExitor lock(m_lock);
    m_data.clear();
    m_consumed = 0;
}

// The rest moves to the front only once more was consumed than is left: each byte moves once at most.
void DataBufferView::consume(size_t count) {
    constexpr size_t worthMoving = 20'000;
    if (count >= m_data.getSize() - m_consumed) {
        clear();
        return;
    }
    m_consumed += count;
    if (m_consumed < worthMoving || m_consumed < m_data.getSize() / 2) return;
    m_data.removeHead(m_consumed);
    m_consumed = 0;
}

}  // namespace quarvel
