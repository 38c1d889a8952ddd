#pragma once

#include "core/MethodFrame.h"
#include "core/ProgressMonitor.h"

namespace quarvel {

// The frame of a method that may wait for others, and who follows its progress. It holds no lock of the object.
class WaitingCall {
public:
    WaitingCall(ClsBase& object, TextView method, ProgressEvent* progress, int64_t total = 0)
        : m_frame(object, method, MethodFrame::waiting), m_monitor(object, progress, total) {}

    _qvLogger& log() { return m_frame.log(); }
    ProgressMonitor& monitor() { return m_monitor; }
    // Logs the outcome and gives it back.
    bool finish(bool success) { return m_frame.finish(success); }

private:
    MethodFrame m_frame;
    ProgressMonitor m_monitor;
};

}  // namespace quarvel
