// Inserting, removing, cutting, replacing, trimming and case.

#include <algorithm>

#include "core/StringBuffer.h"

namespace quarvel {

namespace {

bool isBlank(uint8_t c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

}  // namespace

void StringBuffer::removeChunk(size_t index, size_t count) {
    if (index < getSize() && count <= getSize() - index) m_store.erase(index, count);
}

size_t StringBuffer::trimRight() {
    size_t size = getSize(), kept = size;
    while (kept && isBlank(charAt(kept - 1))) --kept;
    truncateTo(kept);
    return size - kept;
}

size_t StringBuffer::trim() {
    size_t removed = trimRight(), lead = 0;
    while (isBlank(charAt(lead))) ++lead;
    removeChunk(0, lead);
    return removed + lead;
}

}  // namespace quarvel
