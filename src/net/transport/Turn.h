#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "net/transport/SocketParams.h"

namespace quarvel {

// What one thread at a time may use: one side of a connection, or a whole session. The others stand in line for it.
class TurnLine {
public:
    TurnLine() = default;
    TurnLine(const TurnLine&) = delete;
    TurnLine& operator=(const TurnLine&) = delete;

    // Whether somebody waits: for who has the turn and can give it up.
    bool isAwaited() const {
        std::lock_guard lock(m_lock);
        return !m_waiting.empty();
    }

    // For who closes what the turn is for, made before he stands in line: stops all others who have the turn, or come
    // before him, as an abort does; with requestAbortWhenSilent, who still hears from the peer finishes first. A task
    // waits for them instead: what was to be done before gets done.
    class Closing {
    public:
        using Stop = void (ProgressMonitor::*)();
        explicit Closing(TurnLine& line, Stop stopOne = &ProgressMonitor::requestAbort);
        ~Closing();
        Closing(const Closing&) = delete;
        Closing& operator=(const Closing&) = delete;

        bool hasStopped() const { return m_hasStopped; }  // anybody

    private:
        friend class Turn;
        void stop(ProgressMonitor* monitor);

        TurnLine& m_line;
        const Stop m_stop;
        const std::thread::id m_who = std::this_thread::get_id();
        bool m_hasStopped = false;
    };

private:
    friend class Turn;
    struct Place {
        std::thread::id who;
        ProgressMonitor* monitor;
        std::condition_variable called;
    };
    void endThoseBehind();
    bool await(std::unique_lock<std::mutex>& lock, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    mutable std::mutex m_lock;             // of the rest, held for no wait
    std::thread::id m_owner;               // nobody's: the line is empty
    ProgressMonitor* m_monitor = nullptr;  // the owner's
    int m_depth = 0;                       // how often the owner holds it
    std::vector<Place*> m_waiting;         // in the order in which they came
    Closing* m_closing = nullptr;          // of who does not stand in line yet
};

// A turn, held for a scope: who came first is served first. Who has to wait waits as for the network: by the time-out,
// and until the application stops it. A thread that has its turn may take it again.
class Turn {
public:
    Turn(TurnLine& line, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    explicit operator bool() const { return m_line != nullptr; }

private:
    TurnLine* m_line = nullptr;
};

}  // namespace quarvel
