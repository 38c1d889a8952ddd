#pragma once

#include "core/Guarded.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

// The channels of an application that names them by number. They stay, with what arrived and how they ended, when they
// are closed and when the connection is gone, until the application releases them; of those that are closed and read
// empty the newest thousand.
class ChannelPool2 {
public:
    // One of them. What the application has seen of it is no news.
    struct Entry : RefCountedObject {
        explicit Entry(Ref<SshChannel> which) : channel(std::move(which)) {}

        const Ref<SshChannel> channel;
        TurnLine readers;  // one at a time reads a channel
        std::atomic<uint64_t> seenByRead{0}, seenByWait{0}, reportedAt{0};
        std::atomic<uint64_t> textHeldAt{0}, errorsHeldAt{0};  // the news when a cut character was left for later
        std::atomic<bool> metEnd{false};                       // a read found the end, and nothing left
        std::atomic<bool> isReleased{false};
    };

    Ref<Entry> addChannel(Ref<SshChannel> channel);
    // None: there is no such channel.
    Ref<Entry> checkoutChannel(int number) const;
    // An open one stays until it is closed. False: there is no such channel.
    bool releaseChannel(int number);
    // One with news that no read and no wait has seen yet: who was longest not named comes first.
    Ref<Entry> findNews() const;
    // The first for which this holds.
    Ref<Entry> find(const std::function<bool(const Entry&)>& isIt) const;
    // All that are there
    std::vector<Ref<Entry>> channels();

private:
    using Entries = std::vector<Ref<Entry>>;
    static void checkForClosedChannels(Entries& entries, Entries& dropped);

    Guarded<Entries> m_entries;
};

}  // namespace quarvel
