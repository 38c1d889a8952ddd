#include <algorithm>

#include "ssh/api/Ssh.h"
#include "text/CharsetChoice.h"

// What has arrived on a channel, for the application to take. None of this needs a connection.

namespace quarvel {

bool ClsSsh::toCharset(const XString& text, const XString& charset, DataBuffer& out) {
    StringBuffer name(charset);
    name.trim();
    _qvCharset encoding;
    return encoding.setByName(name.equalsNoCase("unicode") ? TextView("utf-8") : TextView(name)) &&
           text.getConvertedCharset(encoding, out);
}

// Finds the channel; the use gives the outcome.
template <class Use>
bool ClsSsh::withReceived(const char* method, int channel, Use use) {
    MethodFrame frame(*this, method, MethodFrame::waiting);
    LogBase& log = frame.log();
    log.LogDataLong("channel", channel);
    const Ref<Entry> entry = findChannel(channel);
    if (!entry) {
        log.LogInfo("Channel is no longer open.");
        return frame.finish(false);
    }
    // What the application has looked at is no news for its next read.
    const uint64_t news = entry->channel->status().news;
    if (news > entry->seenByRead) entry->seenByRead = news;
    return frame.finish(use(*entry, log));
}

// All that is text by now. The rest waits for more once, and not after the channel's end: else whoever reads while
// there is something would never be done.
template <class Measure>
static void takeText(DataBuffer& from, const SshChannel::Status& status, std::atomic<uint64_t>& heldAt, Measure measure,
                     DataBuffer& out) {
    const size_t whole = status.hasEnded() || heldAt == status.news ? from.getSize() : measure();
    heldAt = whole < from.getSize() ? status.news : 0;
    if (whole == from.getSize()) return out.takeDb(from);
    out.append(from.bytes().first(whole));
    from.removeHead(whole);
}

// A colour code whose rest is still to come would not be known as one.
static size_t beforeCutCode(std::string_view text) {
    constexpr size_t longestCode = 16;
    const size_t start = text.rfind('\x1B');
    if (start == text.npos || text.size() - start >= longestCode) return text.size();
    const std::string_view code = text.substr(start + 1);
    const auto isLast = [](char c) { return c >= '@' && c <= '~'; };
    const bool isCut = code.empty() || (code[0] == '[' && std::ranges::none_of(code.substr(1), isLast));
    return isCut ? start : text.size();
}

bool ClsSsh::GetReceivedData(int channel, DataBuffer& out) {
    out.clear();
    return withReceived("GetReceivedData", channel, [&](Entry& entry, LogBase& log) {
        log.LogDataInt64("numBytes", int64_t(entry.channel->take(out)));
        return true;
    });
}

bool ClsSsh::GetReceivedDataN(int channel, int maxNumBytes, DataBuffer& out) {
    out.clear();
    return withReceived("GetReceivedDataN", channel, [&](Entry& entry, LogBase& log) {
        log.LogDataLong("numBytes", maxNumBytes);
        log.LogDataInt64("numBytesAvailable", int64_t(entry.channel->status().dataSize));
        entry.channel->take(out, maxNumBytes < 0 ? SIZE_MAX : size_t(maxNumBytes));
        return true;
    });
}

int ClsSsh::GetReceivedNumBytes(int channel) {
    const Ref<Entry> entry = findChannel(channel);
    return entry ? int(std::min<size_t>(entry->channel->status().dataSize, INT32_MAX)) : -1;
}

bool ClsSsh::GetReceivedStderr(int channel, DataBuffer& out) {
    out.clear();
    if (const Ref<Entry> entry = findChannel(channel)) entry->channel->takeErrors(out);
    return true;
}

bool ClsSsh::GetReceivedStderrText(int channel, const XString& charset, XString& out) {
    out.clear();
    return withReceived("GetReceivedStderrText", channel, [&](Entry& entry, LogBase& log) {
        DataBuffer bytes;
        log.LogDataX("charset", charset);
        const SshChannel::Status status = entry.channel->status();
        entry.channel->received([&](DataBuffer&, DataBuffer& errors) {
            takeText(
                errors, status, entry.errorsHeldAt, [&] { return wholeText(errors, charset); }, bytes);
        });
        log.LogDataInt64("numBytes", int64_t(bytes.getSize()));
        out.takeFromEncodedDb(bytes, charset);
        return true;
    });
}

bool ClsSsh::GetReceivedText(int channel, const XString& charset, XString& out) {
    out.clear();
    return withReceived("GetReceivedText", channel, [&](Entry& entry, LogBase& log) {
        DataBuffer bytes;
        const SshChannel::Status status = entry.channel->status();
        entry.channel->received([&](DataBuffer& data, DataBuffer&) {
            const auto measure = [&] {
                const size_t whole = wholeText(data, charset);
                return m_stripColorCodes ? std::min(whole, beforeCutCode(std::as_const(data).text())) : whole;
            };
            takeText(data, status, entry.textHeldAt, measure, bytes);
        });
        log.LogDataInt64("numBytes", int64_t(bytes.getSize()));
        if (m_stripColorCodes) bytes.stripAnsiEscapes();
        out.takeFromEncodedDb(bytes, charset);
        return true;
    });
}

bool ClsSsh::GetReceivedTextS(int channel, const XString& substring, const XString& charset, XString& out) {
    out.clear();
    return withReceived("GetReceivedTextS", channel, [&](Entry& entry, LogBase& log) {
        DataBuffer wanted, bytes;
        if (!toCharset(substring, charset, wanted) || wanted.isEmpty())
            return fail(log, "Invalid substring or charset.");
        entry.channel->received([&](DataBuffer& data, DataBuffer&) {
            if (m_stripColorCodes) data.stripAnsiEscapes();
            bool isFound;
            const size_t at = data.findBytesIdx(wanted.getData(), wanted.getSize(), isFound);
            if (!isFound) return;
            bytes.append(data.bytes().first(at + wanted.getSize()));
            data.removeHead(bytes.getSize());
        });
        out.takeFromEncodedDb(bytes, charset);
        return true;
    });
}

bool ClsSsh::PeekReceivedText(int channel, const XString& charset, XString& out) {
    out.clear();
    return withReceived("PeekReceivedText", channel, [&](Entry& entry, LogBase& log) {
        log.LogDataX("charset", charset);
        entry.channel->received(
            [&](const DataBuffer& data, const DataBuffer&) { out.appendFromCharsetDb(data, charset); });
        return true;
    });
}

}  // namespace quarvel
