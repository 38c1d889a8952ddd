#include "ssh/client/ChannelPool2.h"

#include <algorithm>

namespace quarvel {

namespace {

constexpr size_t mostReadEmpty = 1000;

}  // namespace

// Channels are let go outside of the lock: that may send a message.
void ChannelPool2::checkForClosedChannels(Entries& entries, Entries& dropped) {
    size_t readEmpty = 0;
    for (size_t i = entries.size(); i-- > 0;) {
        const SshChannel::Status status = entries[i]->channel->status();
        if (!status.isClosed()) continue;
        const bool isOneTooMany = status.dataSize == 0 && status.errorSize == 0 && ++readEmpty > mostReadEmpty;
        if (!entries[i]->isReleased && !isOneTooMany) continue;
        dropped.push_back(std::move(entries[i]));
        entries.erase(entries.begin() + ptrdiff_t(i));
    }
}

Ref<ChannelPool2::Entry> ChannelPool2::addChannel(Ref<SshChannel> channel) {
    Entries dropped;
    const auto entry = makeRef<Entry>(std::move(channel));
    m_entries.change([&](Entries& entries) {
        checkForClosedChannels(entries, dropped);
        entries.push_back(entry);
    });
    return entry;
}

Ref<ChannelPool2::Entry> ChannelPool2::find(const std::function<bool(const Entry&)>& isIt) const {
    return m_entries.read([&](const Entries& entries) {
        const auto found = std::ranges::find_if(entries, [&](auto& entry) { return isIt(*entry); });
        return found == entries.end() ? nullptr : *found;
    });
}

Ref<ChannelPool2::Entry> ChannelPool2::checkoutChannel(int number) const {
    return find([&](const Entry& entry) { return int(entry.channel->number()) == number; });
}

Ref<ChannelPool2::Entry> ChannelPool2::findNews() const {
    return m_entries.read([](const Entries& entries) {
        Ref<Entry> first;
        for (auto& entry : entries) {
            const bool hasNews =
                entry->channel->status().news > std::max<uint64_t>(entry->seenByRead, entry->seenByWait);
            if (hasNews && (!first || entry->reportedAt < first->reportedAt)) first = entry;
        }
        return first;
    });
}

bool ChannelPool2::releaseChannel(int number) {
    const Ref<Entry> entry = checkoutChannel(number);
    if (!entry) return false;
    entry->isReleased = true;
    channels();
    return true;
}

std::vector<Ref<ChannelPool2::Entry>> ChannelPool2::channels() {
    Entries dropped;
    return m_entries.change([&](Entries& entries) {
        checkForClosedChannels(entries, dropped);
        return entries;
    });
}

}  // namespace quarvel
