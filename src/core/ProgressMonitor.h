#pragma once

#include <atomic>
#include <cstdint>

#include "core/ProgressEvent.h"
#include "core/TextView.h"

namespace quarvel {

class ClsBase;
class LogBase;

// What an engine tells of its progress, and where it asks in its loops whether to stop. The monitor turns
// amounts into a percentage, tells the listener when that rises, asks it at the object's heartbeat while it
// stands still, and remembers an abort: once seen, every later question is answered "stop".
class ProgressMonitor {
public:
    // For one call of an API method. Nobody may listen.
    ProgressMonitor(const ClsBase& object, ProgressEvent* listener, int64_t total = 0);
    ProgressMonitor(ProgressEvent* listener, uint32_t heartbeatMs, uint32_t percentDoneScale, int64_t total);

    // Starts anew with this total amount.
    void progressReset(int64_t total);
    void addToTotal(int64_t amount) { m_total += amount > 0 ? amount : 0; }
    // Adds an amount that was done. True: stop.
    bool consumeProgress(int64_t amount, LogBase& log);
    bool consumeProgressForced(int64_t amount, LogBase& log);
    void consumeProgressNoAbort(int64_t amount, LogBase& log);
    void consumeRemaining(LogBase& log);
    bool setAmountConsumed(int64_t amount, LogBase& log);
    int64_t getConsumed() const { return m_consumed; }
    int64_t getRemaining() const { return m_total - m_consumed; }

    // True: stop. An engine asks in every loop.
    bool abortCheck(LogBase& log);
    // True when an abort was seen or is wished; asks nobody.
    bool isAborted(LogBase& log);
    // Asks from any thread to stop: for an object that keeps its monitor between calls.
    void requestAbort() { m_nobody.abortRequested = true; }
    // The same, but who still hears from his peer may finish.
    void requestAbortWhenSilent() { m_endsWhenSilent = true; }
    // Who waits for a peer tells how long.
    void noteSilence(uint32_t ms) { m_silentMs += mayBeSilent ? 0 : ms; }
    bool endedInSilence() const { return m_endsWhenSilent && m_silentMs >= longestSilenceMs; }
    bool endsWhenSilent() const { return m_endsWhenSilent; }
    // Forgets that, and an abort that was seen. A listener's own wish to stop stays.
    void clearAbort();

    void progressInfo(const char* name, const char* value);
    void progressInfoInt(const char* name, int64_t value);
    void reservedEvent6(const char* text);
    ProgressEvent& getProgressEvent() { return *m_listener; }

    bool accountingSuspended = false;  // amounts are not counted
    bool heartbeatSuspended = false;   // consumeProgress asks nobody
    bool holdFinalPercent = false;     // the last percentage waits for consumeRemaining
    bool mayBeSilent = false;          // the peer has reason to be, so that noteSilence counts nothing

    // Gives the milliseconds by which heartbeats are measured. Tests script it.
    static uint32_t (*clock)();

private:
    static constexpr uint32_t longestSilenceMs = 2000;

    uint32_t percentOf(int64_t consumed) const;
    bool reportRise(uint32_t before, uint32_t after);

    ProgressEvent m_nobody;
    ProgressEvent* m_listener;
    uint32_t m_heartbeatMs;
    uint32_t m_scale;
    int64_t m_total = 0;
    int64_t m_consumed = 0;
    uint32_t m_lastPercent = 0;
    uint32_t m_lastEventTick;
    uint32_t m_lastHeartbeatTick = 0;
    bool m_aborted = false;
    std::atomic<bool> m_endsWhenSilent{false};
    uint32_t m_silentMs = 0;  // waited for the peer since something last came or went
};

}  // namespace quarvel
