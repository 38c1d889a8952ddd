#include "net/names/DnsCache.h"

#include <memory>

#include "core/GlobalSettings.h"
#include "core/HashMap.h"
#include "net/names/IpAddress.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

struct DnsCacheRecord {
    std::string address;
    uint32_t tickInserted;
};
using Records = ObjectMap<DnsCacheRecord>;

// When the newer generation is full it becomes the older one.
struct DnsCache {
    static constexpr size_t generationSize = 800;
    QuarvelCritSec lock;
    Records newer, older;
};

DnsCache& cache() {
    static auto& cache = *new DnsCache;
    return cache;
}

bool isExpired(const DnsCacheRecord& record) {
    uint32_t timeToLive = globalSettings().dnsTimeToLive;
    return timeToLive && platform::tickCount() - record.tickInserted > timeToLive;
}

}  // namespace

void dnsCacheInsert(TextView hostname, TextView address) {
    if (!globalSettings().enableDnsCaching || hostname.empty() || address.empty()) return;
    DnsCache& names = cache();
    CritSecExitor lock(names.lock);
    if (names.newer.getCount() >= DnsCache::generationSize) {
        names.older = std::move(names.newer);
        names.newer = Records();
    }
    names.newer.insert(hostname,
                       std::make_unique<DnsCacheRecord>(DnsCacheRecord{std::string(address), platform::tickCount()}));
}

bool dnsCacheLookup(TextView hostname, StringBuffer& address) {
    address.clear();
    if (!globalSettings().enableDnsCaching) return false;
    DnsCache& names = cache();
    CritSecExitor lock(names.lock);
    for (Records* records : {&names.newer, &names.older}) {
        const DnsCacheRecord* record = records->lookup(hostname);
        if (!record) continue;
        if (!isExpired(*record)) return address.append(record->address);
        records->removeKey(hostname);
        return false;
    }
    return false;
}

bool dnsCacheLookupOrLiteral(TextView hostname, StringBuffer& address) {
    // 255.255.255.255 is nobody's address.
    const bool literal = isDottedIpv4(hostname) && hostname.view() != "255.255.255.255";
    return literal ? address.setString(hostname) : dnsCacheLookup(hostname, address);
}

void dnsCacheClear() {
    DnsCache& names = cache();
    CritSecExitor lock(names.lock);
    names.newer = Records();
    names.older = Records();
}

}  // namespace quarvel
