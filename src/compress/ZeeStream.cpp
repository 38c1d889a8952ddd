#include "compress/ZeeStream.h"

#include <algorithm>

#include "compress/DeflateState.h"
#include "core/Adler32.h"
#include "core/LogBase.h"

namespace quarvel {

ZeeStream::ZeeStream() = default;
ZeeStream::~ZeeStream() = default;

bool ZeeStream::init(int level, bool computeAdler) {
    m_state = std::make_unique<ZeeDeflateState>(level < 0 || level > 9 ? 6 : level);
    m_computeAdler = computeAdler;
    m_adler = 1;
    m_flush = FlushStep::none;
    m_ended = m_wasFull = false;
    return true;
}

// Moves what is pending to the caller's output. True when nothing is left.
bool ZeeStream::giveOut() {
    const std::span<const uint8_t> pending = m_state->blocks.pending();
    const size_t count = std::min(pending.size(), out.size());
    std::copy_n(pending.begin(), count, out.begin());
    m_state->blocks.take(count);
    out = out.subspan(count);
    return count == pending.size();
}

bool ZeeStream::deflateChunk(bool finish, bool& done) {
    done = false;
    if (!m_state || out.empty() || (m_ended && (!finish || !in.empty()))) return false;
    if (!finish && in.empty() && m_state->blocks.pending().empty() && !m_wasFull) return false;

    const std::span<const uint8_t> input = in;
    while (giveOut() && !m_ended) {
        const auto result =
            m_state->compress(in, finish ? ZeeDeflateState::Flush::finish : ZeeDeflateState::Flush::none);
        if (result == ZeeDeflateState::Result::needsInput) break;
        m_ended = result == ZeeDeflateState::Result::done;
    }
    m_wasFull = out.empty();
    if (m_computeAdler) m_adler = adler32(m_adler, input.data(), input.size() - in.size());
    done = m_ended && m_state->blocks.pending().empty();
    return true;
}

bool ZeeStream::compressChunkFullFlush(bool storeOnly, LogBase& log) {
    if (!m_state || out.empty()) return false;
    if (in.empty() && !isFlushing()) return true;
    if (m_ended) {
        log.LogError("Zlib compression stream error (2).");
        return false;
    }
    constexpr size_t worthCompressing = 64;
    if (!isFlushing()) {
        m_storeOnly = storeOnly || in.size() < worthCompressing;
        m_flush = FlushStep::begin;
    }
    const std::span<const uint8_t> input = in;
    while (giveOut() && isFlushing()) {
        if (m_flush == FlushStep::begin) {
            m_state->prepareFullFlush(m_storeOnly);
            m_flush = FlushStep::compress;
        } else if (m_flush == FlushStep::compress) {
            if (m_state->compress(in, ZeeDeflateState::Flush::full) == ZeeDeflateState::Result::done)
                m_flush = FlushStep::giveOut;
        } else {
            m_flush = FlushStep::none;
        }
    }
    if (m_computeAdler) m_adler = adler32(m_adler, input.data(), input.size() - in.size());
    return true;
}

}  // namespace quarvel
