#include "io/ReadUntilMatch.h"

#include <algorithm>

namespace quarvel {

bool ReadUntilMatchSrc::rumReceiveBytes(DataBuffer&, size_t, uint32_t, bool& end, const _qvIoParams&, LogBase&) {
    end = false;
    return false;
}

uint32_t rumTimeout(uint32_t timeoutMs) {
    constexpr uint32_t sixHours = 21'600'000;
    return timeoutMs == rumNoWait ? 0 : timeoutMs == 0 ? sixHours : timeoutMs;
}

// Where the match, or else the second one, ends; 0 without any.
static size_t endOfMatch(const DataBuffer& data, size_t from, TextView match, TextView secondMatch) {
    for (TextView each : {match, secondMatch}) {
        if (each.isNone()) continue;
        bool found;
        size_t at = data.findBytesIdx(each.data(), each.size(), found, from);
        if (found) return at + each.size();
    }
    return 0;
}

bool rumReceiveUntilMatchDb(ReadUntilMatchSrc& source, TextView match, TextView secondMatch, DataBuffer& out,
                            size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io, LogBase& log) {
    constexpr size_t mostAtOnce = 65536;
    end = false;
    out.clear();
    DataBufferView* ahead = source.rumGetBuffer();
    if (!ahead) {
        log.LogError("No buffer for reading until match.");
        return false;
    }
    if (ahead->takeThrough(match, out) || (!secondMatch.isNone() && ahead->takeThrough(secondMatch, out))) return true;
    ahead->takeAll(out);
    auto giveBack = [&] {
        ahead->append(out.bytes());
        return false;
    };
    const size_t longest = std::max(match.size(), secondMatch.size());
    for (;;) {
        if (!source.rumIsConnected(log)) {
            if (log.isVerbose()) log.LogInfo("No longer connected.");
            io.setConnectionClosed();
            return giveBack();
        }
        if (io.isSshChannelEof()) {
            if (log.isVerbose()) log.LogInfo("The EOF has been received on this connection.");
            return giveBack();
        }
        // A match may have begun in what was there before.
        const size_t from = out.getSize() > longest ? out.getSize() - longest : 0;
        const bool received = source.rumReceiveBytes(out, receiveSize, rumTimeout(timeoutMs), end, io, log);
        if (io.hasAnyError()) {
            if (log.isVerbose() && !out.isEmpty()) {
                log.LogDataInt64("nReceived", int64_t(out.getSize()));
            }
            return giveBack();
        }
        if (size_t matchEnd = endOfMatch(out, from, match, secondMatch)) {
            ahead->append(out.bytes().subspan(matchEnd));
            out.shorten(out.getSize() - matchEnd);
            end = false;  // what follows the match is still to be read
            return true;
        }
        if (!received) {
            log.LogError("Failed to receive more bytes.");
            return giveBack();
        }
        if (end) return false;
        receiveSize = std::max(receiveSize, std::min(out.getSize() / 10, mostAtOnce));
    }
}

bool rumReceiveUntilMatchSb(ReadUntilMatchSrc& source, const StringBuffer& match, StringBuffer& out, size_t receiveSize,
                            uint32_t timeoutMs, bool& end, const _qvIoParams& io, LogBase& log) {
    DataBuffer received;
    const bool found = rumReceiveUntilMatchDb(source, match, {}, received, receiveSize, timeoutMs, end, io, log);
    out.clear();
    out.append(received.text());
    return found;
}

bool rumReceiveN(ReadUntilMatchSrc& source, uint64_t count, DataBuffer& out, size_t receiveSize, uint32_t timeoutMs,
                 const _qvIoParams& io, LogBase& log) {
    DataBufferView* ahead = source.rumGetBuffer();
    if (!ahead) {
        log.LogError("No buffer for reading N bytes.");
        return false;
    }
    // A count that nobody can hold comes from a peer that lies.
    if (count > SIZE_MAX / 2 - out.getSize()) return fail(log, "The number of bytes is too large.");
    const size_t wanted = out.getSize() + size_t(count);
    if (const size_t held = std::min<uint64_t>(ahead->getViewSize(), count)) {
        ahead->copyViewData(out, held);
        ahead->addToViewIdx(held);
        if (held == count && io.monitor()) io.monitor()->consumeProgressNoAbort(int64_t(held), log);
    }
    for (bool end = false; out.getSize() < wanted;) {
        if (end) return false;
        const size_t before = out.getSize();
        if (!source.rumReceiveBytes(out, receiveSize, rumTimeout(timeoutMs), end, io, log)) return false;
        if (out.getSize() == before) {
            log.LogError("NumRead = 0");
            return false;
        }
    }
    const size_t surplus = out.getSize() - wanted;
    if (surplus) ahead->append(out.bytes().subspan(wanted));
    out.shorten(surplus);
    return true;
}

bool rumReceiveToEnd(ReadUntilMatchSrc& source, DataBuffer& out, size_t receiveSize, uint32_t timeoutMs,
                     const _qvIoParams& io, LogBase& log) {
    DataBufferView* ahead = source.rumGetBuffer();
    if (!ahead) {
        log.LogError("No buffer for reading N bytes.");
        return false;
    }
    ahead->takeAll(out);
    for (bool end = false; !end;) {
        const size_t before = out.getSize();
        if (!source.rumReceiveBytes(out, receiveSize, rumTimeout(timeoutMs), end, io, log)) break;
        if (out.getSize() == before) break;
    }
    return true;
}

bool rumReceiveSome(ReadUntilMatchSrc& source, DataBuffer& out, size_t receiveSize, uint32_t timeoutMs,
                    const _qvIoParams& io, LogBase& log) {
    DataBufferView* ahead = source.rumGetBuffer();
    if (!ahead) {
        log.LogError("No buffer for reading bytes.");
        return false;
    }
    if (ahead->getViewSize()) return ahead->takeAll(out);
    bool end;
    return source.rumReceiveBytes(out, receiveSize, rumTimeout(timeoutMs), end, io, log);
}

}  // namespace quarvel
