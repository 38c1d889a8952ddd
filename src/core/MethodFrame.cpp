#include "core/MethodFrame.h"

#include "core/Version.h"

namespace quarvel {

MethodFrame::MethodFrame(ClsBase& object, TextView method, Form form)
    : m_object(object),
      m_lock(form == waiting ? nullptr : &object),
      m_log(form == waiting ? m_ownLog.emplace() : object.m_log) {
    const bool isPutOff = form == brief && object.m_clearLog && m_log.putOff(method);
    if (m_ownLog)
        m_log.takeSettings(object.m_log);
    else if (object.m_clearLog && !isPutOff)
        m_log.ClearLog();
    takeOptions();
    m_log.clearLastJsonData();
    m_log.forgetAbortRequest();
    if (isPutOff) return;

    m_log.EnterContext(method);
    if (form != brief) m_log.LogData("DllDate", libraryDate());
    m_log.LogData("QuarvelVersion", libraryVersion());
    if (form == brief) return;
    m_log.LogData("Architecture", "Little Endian; 64-bit");
    m_log.LogData("Language", "Node.js");
    m_log.LogDataLong("VerboseLogging", m_log.isVerbose());
}

MethodFrame::~MethodFrame() {
    if (std::uncaught_exceptions() > m_exceptions) {
        m_log.LogError("Out of memory, or an internal error.");
        finish(false);
    }
    m_log.LeaveContext();
    if (MethodOutcome* outcome = MethodOutcome::s_awaited) m_log.LastErrorText(outcome->errorText);
    if (m_ownLog) m_object.m_log.takeOutcome(m_log);
}

bool MethodFrame::finish(bool success) {
    if (success)
        m_log.LogInfo("Success.");
    else
        m_log.LogError("Failed.");
    // A task keeps it to itself: the program may be reading that of its own call.
    if (MethodOutcome* outcome = MethodOutcome::s_awaited)
        outcome->success = success;
    else
        m_object.put_LastMethodSuccess(success);
    return success;
}

// The options that go down with the log are copied when they have changed. A task may have others than the object.
void MethodFrame::takeOptions() {
    const uint32_t changes = m_object.m_optionsChanges;
    const bool isTask = MethodOutcome::isTask();
    if (changes == (m_ownLog ? 0 : m_object.m_optionsInLog) && !isTask) return;
    m_object.m_options.read([&](auto& options) { m_log.setOptions(options); });
    if (!m_ownLog) m_object.m_optionsInLog = isTask ? UINT32_MAX : changes;
}

}  // namespace quarvel
