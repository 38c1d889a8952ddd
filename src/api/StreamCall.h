#pragma once

#include "api/Stream.h"
#include "core/MethodFrame.h"

namespace quarvel {

// What the methods that wait are given: their frame, which holds no lock, and who watches their progress.
class ClsStream::Call {
public:
    Call(ClsStream& stream, TextView method, ProgressEvent* progress, int64_t total = 0)
        : m_frame(stream, method, MethodFrame::waiting), m_monitor(stream, progress, total), m_io(&m_monitor) {}

    _qvLogger& log() { return m_frame.log(); }
    ProgressMonitor& monitor() { return m_monitor; }
    const _qvIoParams& io() const { return m_io; }
    bool finish(bool success) { return m_frame.finish(success); }

private:
    MethodFrame m_frame;
    ProgressMonitor m_monitor;
    _qvIoParams m_io;
};

}  // namespace quarvel
