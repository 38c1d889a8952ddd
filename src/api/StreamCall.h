#pragma once

#include "api/Stream.h"
#include "core/Version.h"

namespace quarvel {

// The frame of the methods that wait: it holds no lock. Each call logs apart, and what it says becomes the object's log
// when it ends.
class ClsStream::Call {
public:
    Call(ClsStream& stream, TextView method, ProgressEvent* progress, int64_t total = 0)
        : m_stream(stream), m_monitor(stream, progress, total), m_io(&m_monitor) {
        XString debugFile;
        stream.get_DebugLogFilePath(debugFile);
        if (!debugFile.isEmpty()) m_log.setDebugLogFilePath(debugFile);
        m_log.setVerbose(stream.get_VerboseLogging());
        m_log.shareAbortRequest(stream.log());
        m_log.EnterContext(method);
        m_log.LogData("QuarvelVersion", libraryVersion());
    }
    ~Call() {
        if (std::uncaught_exceptions() > m_exceptions) {
            m_log.LogError("Out of memory, or an internal error.");
            m_log.LogError("Failed.");
        }
        m_log.LeaveContext();
        CritSecExitor lock(m_stream);
        m_stream.log().takeErrorLog(m_log);
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    _qvLogger& log() { return m_log; }
    ProgressMonitor& monitor() { return m_monitor; }
    const _qvIoParams& io() const { return m_io; }
    bool finish(bool success) {
        logSuccessFailureToLog(success, m_log);
        return success;
    }

private:
    ClsStream& m_stream;
    _qvLogger m_log;
    ProgressMonitor m_monitor;
    _qvIoParams m_io;
    int m_exceptions = std::uncaught_exceptions();
};

}  // namespace quarvel
