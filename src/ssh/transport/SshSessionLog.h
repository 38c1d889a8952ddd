#pragma once

#include <atomic>
#include <mutex>

#include "core/StringBuffer.h"

namespace quarvel {

// What an application may read of a connection's course: a line for each event, with "TRAN> " before what was sent,
// "TRAN< " before what was received, and "TRAN* " before the rest. Of a long one the beginning falls away.
class SshSessionLog {
public:
    void keep(bool on) { m_isKept = on; }
    // Ask before composing a long line.
    bool isKept() const { return m_isKept; }

    void sent(TextView text) { logToSessionLog("TRAN> ", text); }
    void received(TextView text) { logToSessionLog("TRAN< ", text); }
    void event(TextView text) { logToSessionLog("TRAN* ", text); }
    // A run of bare CHANNEL_DATA lines becomes one.
    void logToSessionLog(TextView prefix, TextView text);

    void copyTo(StringBuffer& out) const;  // replaces
    void clear();

private:
    std::atomic<bool> m_isKept{false};
    mutable std::mutex m_lock;
    StringBuffer m_text;
};

}  // namespace quarvel
