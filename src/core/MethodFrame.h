#pragma once

#include <exception>
#include <optional>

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
    enum Form {
        full,
        brief,    // for members that look something up or change a value: the log begins with the version alone
        waiting,  // for methods that wait for a peer: no lock of the object is held, so that others run beside it. The
                  // call has a log of its own, which becomes the object's when the call ends
    };

    MethodFrame(ClsBase& object, TextView method, Form form = full);
    ~MethodFrame();
    MethodFrame(const MethodFrame&) = delete;
    MethodFrame& operator=(const MethodFrame&) = delete;

    _qvLogger& log() { return m_log; }
    // Logs the outcome and gives it back.
    bool finish(bool success);

private:
    void takeOptions();

    ClsBase& m_object;
    CritSecExitor m_lock;
    std::optional<_qvLogger> m_ownLog;
    _qvLogger& m_log;
    int m_exceptions = std::uncaught_exceptions();
};

// For the time it is there: how the last method ended that this thread ran. The object may already tell of another
// thread's.
class MethodOutcome {
public:
    MethodOutcome() : m_outer(std::exchange(s_awaited, this)) {}
    ~MethodOutcome() { s_awaited = m_outer; }
    MethodOutcome(const MethodOutcome&) = delete;
    MethodOutcome& operator=(const MethodOutcome&) = delete;

    static bool isTask() { return s_awaited; }  // whether this thread runs a method for a task

    bool success = false;
    StringBuffer errorText;

private:
    friend class MethodFrame;
    static inline thread_local MethodOutcome* s_awaited = nullptr;
    MethodOutcome* const m_outer;
};

}  // namespace quarvel
