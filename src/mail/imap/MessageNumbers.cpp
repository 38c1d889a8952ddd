#include "mail/imap/MessageNumbers.h"

#include <algorithm>

#include "core/StringBuffer.h"

namespace quarvel {

// Up to a length, and gives where it has come.
static const uint32_t* writeRuns(const uint32_t* at, const uint32_t* end, StringBuffer& out,
                                 size_t longest = SIZE_MAX) {
    for (bool first = true; at != end && out.getSize() < longest; first = false) {
        const uint32_t* last = at;
        while (last + 1 != end && last[1] == *last + 1 && last[1]) ++last;
        if (!first) out.appendChar(',');
        out.appendUInt32(*at);
        if (last != at) {
            out.appendChar(':');
            out.appendUInt32(*last);
        }
        at = last + 1;
    }
    return at;
}

void writeMessageSet(const MessageNumbers& numbers, StringBuffer& out) {
    writeRuns(numbers.data(), numbers.data() + numbers.size(), out);
}

std::vector<StringBuffer> writeMessageSets(const MessageNumbers& numbers, size_t mostNumbers) {
    constexpr size_t longest = 8000;  // RFC 7162, 4
    std::vector<StringBuffer> texts;
    const uint32_t* const end = numbers.data() + numbers.size();
    for (const uint32_t* at = numbers.data(); at != end;)
        at = writeRuns(at, at + std::min(mostNumbers, size_t(end - at)), texts.emplace_back(), longest);
    return texts;
}

bool readMessageSet(TextView text, MessageNumbers& numbers) {
    constexpr uint32_t longestRange = 500000;
    const std::string_view all = text;
    size_t at = 0;
    const auto skipBlanks = [&] { at = std::min(all.find_first_not_of(" \t\r\n", at), all.size()); };
    // A number beyond 32 bits is the greatest one, which no mailbox has.
    const auto readNumber = [&](uint32_t& number) {
        const size_t begin = at;
        uint64_t value = 0;
        for (; at < all.size() && all[at] >= '0' && all[at] <= '9'; ++at)
            value = std::min<uint64_t>(value * 10 + uint64_t(all[at] - '0'), UINT32_MAX);
        number = uint32_t(value);
        return at > begin;
    };
    numbers.clear();
    for (uint32_t first, last;; ++at) {
        skipBlanks();
        if (!readNumber(first)) return true;
        skipBlanks();
        last = first;
        if (at < all.size() && all[at] == ':') {
            ++at;
            if (!readNumber(last) || last < first || last - first > longestRange) return false;
            skipBlanks();
        } else if (at < all.size() && all[at] != ',')
            return false;
        for (uint64_t number = first; number <= last; ++number) numbers.push_back(uint32_t(number));
        if (at == all.size()) return true;
        if (all[at] != ',') return false;
    }
}

}  // namespace quarvel
