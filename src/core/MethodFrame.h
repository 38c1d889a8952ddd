#pragma once

#include <exception>

#include "core/ClsBase.h"

namespace quarvel {

// What every API method does around its work, on every way out:
//
//     bool ClsGzip::CompressFile(const XString& in, const XString& out, ProgressEvent* progress) {
//         MethodFrame frame(*this, "CompressFile");     // locks, clears the log, opens its context
//         ProgressMonitor monitor(*this, progress);
//         return frame.finish(gzipFile(in, out, &monitor, frame.log()));   // "Success." or "Failed."
//     }
//
// A method that is left by an exception logs it as its failure.
class MethodFrame {
public:
    MethodFrame(ClsBase& object, TextView method);
    ~MethodFrame();

    _qvLogger& log() { return m_object.log(); }
    // Logs the outcome and gives it back.
    bool finish(bool success) {
        m_object.logSuccessFailureOwnLog(success);
        return success;
    }

private:
    CritSecExitor m_lock;
    ClsBase& m_object;
    int m_exceptions = std::uncaught_exceptions();
};

// The frame of methods that wait for a peer: it holds no lock of the object meanwhile. The call has a log of its own,
// with the settings that the object's log carries down, and it becomes the object's when the call ends.
class WaitingFrame {
public:
    WaitingFrame(ClsBase& object, TextView method);
    ~WaitingFrame();
    WaitingFrame(const WaitingFrame&) = delete;
    WaitingFrame& operator=(const WaitingFrame&) = delete;

    _qvLogger& log() { return m_log; }
    bool finish(bool success) {
        ClsBase::logSuccessFailureToLog(success, m_log);
        return success;
    }

private:
    ClsBase& m_object;
    _qvLogger m_log;
    int m_exceptions = std::uncaught_exceptions();
};

// The lighter frame of methods that only look something up or change a value: locks the object, clears the log
// and opens the method's context with the library's version. What happened shows in the result alone.
class ContextFrame {
public:
    ContextFrame(ClsBase& object, TextView method);
    ~ContextFrame() { m_object.log().LeaveContext(); }
    ContextFrame(const ContextFrame&) = delete;
    ContextFrame& operator=(const ContextFrame&) = delete;

    _qvLogger& log() { return m_object.log(); }
    bool finish(bool success) {
        m_object.logSuccessFailureOwnLog(success);
        return success;
    }

private:
    CritSecExitor m_lock;
    ClsBase& m_object;
};

}  // namespace quarvel
