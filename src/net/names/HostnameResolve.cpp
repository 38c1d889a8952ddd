#include "net/names/HostnameResolve.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>

#include "core/LogBase.h"
#include "net/names/DnsCache.h"
#include "net/names/IpAddress.h"
#include "net/names/NetworkErrors.h"
#include "platform/NetworkSocket.h"

namespace quarvel {

int (*systemResolver)(const std::string&, platform::AddressFamily, platform::ResolvedHost&) = platform::resolveHost;

namespace {

using platform::AddressFamily;
using platform::ResolvedHost;

// What the thread and who waits for it share. Whoever leaves last frees it.
struct Query {
    std::string name;
    AddressFamily family;
    decltype(systemResolver) resolver = systemResolver;

    std::mutex lock;
    std::condition_variable finished;
    bool done = false;
    int error = 0;
    ResolvedHost host;
};

void answer(const std::shared_ptr<Query>& query) {
    ResolvedHost host;
    int error = platform::noBuffers;
    try {
        error = query->resolver(query->name, query->family, host);
    } catch (const std::bad_alloc&) {  // nobody above could catch it
    }
    std::lock_guard lock(query->lock);
    query->host = std::move(host);
    query->error = error;
    query->done = true;
    query->finished.notify_all();
}

enum class Answer { found, notFound, noThread, timedOut, aborted };

Answer ask(TextView name, AddressFamily family, ResolvedHost& out, int& error, uint32_t timeoutMs,
           ProgressMonitor* monitor, LogBase& log) {
    const auto query = std::make_shared<Query>();
    query->name = name.view();
    query->family = family;
    try {
        std::thread(answer, query).detach();
    } catch (const std::system_error&) {
        return Answer::noThread;
    }
    using Clock = std::chrono::steady_clock;
    constexpr auto step = std::chrono::milliseconds(50);
    const auto end = Clock::now() + std::chrono::milliseconds(timeoutMs ? timeoutMs : 21'600'000);
    std::unique_lock lock(query->lock);
    while (!query->finished.wait_until(lock, std::min(Clock::now() + step, end), [&] { return query->done; })) {
        lock.unlock();  // who asks the application may take long
        if (log.abortRequested() || (monitor && monitor->abortCheck(log))) return Answer::aborted;
        if (Clock::now() >= end) return Answer::timedOut;
        lock.lock();
    }
    out = std::move(query->host);
    error = query->error;
    return error ? Answer::notFound : Answer::found;
}

bool normalise(TextView given, StringBuffer& host, LogBase& log) {
    host.setString(given);
    host.replaceFirstOccurrence("http://", "", false);
    host.replaceFirstOccurrence("https://", "", false);
    host.chopAtFirstChar('/');
    host.chopAtFirstChar(':');
    host.trim();
    if (!host.isEmpty() && !host.containsChar('\0')) return true;
    log.LogError("Invalid hostname for resolving hostname to IP address.");
    log.LogData("hostname", given);
    return false;
}

// Whether an answer came. Logs why not.
bool answered(Answer answer, const char* noThread, ResolveOutcome& outcome, LogBase& log) {
    if (answer == Answer::noThread) log.LogError(noThread);
    if (answer == Answer::aborted) log.LogError("DNS lookup aborted by application callback");
    outcome.aborted = answer == Answer::aborted;
    outcome.timedOut = answer == Answer::timedOut;
    return answer == Answer::found || answer == Answer::notFound;
}

}  // namespace

bool resolveIpv4(TextView host, StringBuffer& address, ResolveOutcome& outcome, uint32_t timeoutMs,
                 ProgressMonitor* monitor, LogBase& log) {
    address.clear();
    outcome = {};
    StringBuffer name;
    if (!normalise(host, name, log)) return false;
    if (monitor) monitor->progressInfo("HostnameResolve", name.getString());
    log.LogData("dnsCacheLookup", name);
    if (dnsCacheLookupOrLiteral(name, address) && isDottedIpv4(address)) {
        log.LogData("dnsCacheHit", address);
    } else {
        address.clear();
        log.LogInfo("Resolving domain name (IPV4)");
        ResolvedHost found;
        int error = 0;
        const Answer answer = ask(name, AddressFamily::ipv4, found, error, timeoutMs, monitor, log);
        if (!answered(answer, "Failed to start background thread for resolving IPV4 domain name.", outcome, log) ||
            found.addresses.empty())
            return false;
        ipAddressToText(found.addresses.front(), address);
        dnsCacheInsert(name, address);
        log.LogData("resolvedToIp", address);
    }
    if (monitor) monitor->progressInfo("ResolvedToIp", address.getString());
    return true;
}

bool resolveHostname6(TextView host, int port, ResolvedHost& out, ResolveOutcome& outcome, uint32_t timeoutMs,
                      ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "resolveHostname6");
    outcome = {};
    StringBuffer name;
    if (!normalise(host, name, log)) return false;
    if (monitor) monitor->progressInfo("HostnameResolve", name.getString());
    if (log.isVerbose()) log.LogInfo("Resolving domain name (IPV4/IPV6)...");
    int error = 0;
    const Answer answer = ask(name, AddressFamily::any, out, error, timeoutMs, monitor, log);
    if (!answered(answer, "Failed to start background thread for resolving domain name.", outcome, log)) {
        if (outcome.timedOut) log.LogError("Timeout in resolving domain name.");
        return false;
    }
    if (answer == Answer::found) return true;
    log.LogError("Failed to get host address info. (3)");
    logNetworkError(error, log);
    log.LogData("hostOrIpAddr", name);
    log.LogDataLong("port", port);
    return false;
}

void cleanHostname(TextView host, StringBuffer& out) {
    out.setString(host);
    out.trim();
    for (char c : std::string_view(" \t\r\n'\"<>:/@?")) out.removeCharOccurrences(uint8_t(c));
    out.toLowerCase();
}

bool qv_gethostbyname(TextView host, ResolvedHost& out, uint32_t timeoutMs, LogBase& log) {
    LogContextExitor context(log, "qv_gethostbyname");
    auto find = [&](TextView name) {
        int error = platform::connectTimedOut;
        if (ask(name, AddressFamily::ipv4, out, error, timeoutMs, nullptr, log) == Answer::found) return true;
        logNetworkError(error, log);
        log.LogData("gethostbyname_arg", name);
        return false;
    };
    if (find(host)) return true;
    StringBuffer cleaned;
    cleanHostname(host, cleaned);
    if (cleaned.isEmpty()) return false;
    if (cleaned.getSize() != host.size() && find(cleaned)) return true;
    if (cleaned.countCharOccurrences('.') != 1) return false;
    cleaned.prepend("www.");
    return find(cleaned);
}

}  // namespace quarvel
