#pragma once

#include <vector>

#include "core/LogBase.h"

namespace quarvel {

// Holds what one step of many tells, and passes it on only where the step failed: so the log of a tree of files is
// short, and names the one that went wrong.
//
//     TentativeLog step(log);
//     if (!upload(file, io, step)) return step.failed();
class TentativeLog final : public LogBase {
public:
    explicit TentativeLog(LogBase& log) : m_log(log) {
        setOptions(log.options());
        shareAbortRequest(log);
        if (!log.abortRequested()) forgetAbortRequest();  // of an earlier call, which has answered it
    }

    void LogError(TextView text) override { add(&LogBase::LogError, text); }
    void LogInfo(TextView text) override { add(&LogBase::LogInfo, text); }
    void LogXml(TextView text) override { add(&LogBase::LogXml, text); }
    void LogData(TextView tag, TextView value) override { m_events.push_back({nullptr, text(tag), text(value)}); }
    void EnterContext(TextView name) override { add(&LogBase::EnterContext, name); }
    void LeaveContext() override { m_events.push_back({}); }
    void ClearLog() override { m_events.clear(); }

    // Passes on what was told. Always false.
    bool failed() {
        for (const Event& event : m_events) {
            if (event.log)
                (m_log.*event.log)(event.text);
            else if (event.text.empty())
                m_log.LeaveContext();
            else
                m_log.LogData(event.text, event.value);
        }
        m_events.clear();
        return false;
    }

private:
    using Log = void (LogBase::*)(TextView);
    struct Event {
        Log log = nullptr;
        std::string text, value;
    };
    static std::string text(TextView view) { return std::string(view.view()); }
    void add(Log log, TextView view) { m_events.push_back({log, text(view), {}}); }

    LogBase& m_log;
    std::vector<Event> m_events;
};

}  // namespace quarvel
