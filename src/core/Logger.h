#pragma once

#include <memory>

#include "core/Lock.h"
#include "core/LogBase.h"

namespace quarvel {

class _qvErrorLog;

// The log that every API object owns: a tree for LastErrorText and its kin, and the same events as lines
// of a file while DebugLogFilePath is set, written at once, so that a program that hangs leaves a trace.
// It has a lock of its own: reading it never waits for the object's running method.
class _qvLogger final : public LogBase {
public:
    _qvLogger();
    ~_qvLogger() override;

    void LogError(TextView text) override;
    void LogInfo(TextView text) override;
    void LogXml(TextView text) override;
    void LogData(TextView tag, TextView value) override;
    void EnterContext(TextView name) override;
    void LeaveContext() override;
    void ClearLog() override;
    // Instead of clearing it and opening the context of a call that mostly tells nothing: that is done once somebody
    // logs or reads anything. False where it must be done at once.
    bool putOff(TextView method);
    void LastErrorText(StringBuffer& out) override;
    void LastErrorHtml(StringBuffer& out) override;
    void LastErrorXml(StringBuffer& out) override;

    size_t getHeapSize() const;
    bool SaveXmlToFile(TextView path);
    void getDebugLogFilePath(XString& out) const;
    void setDebugLogFilePath(const XString& path);
    // Lines for the debug file alone.
    void DebugLogLine(TextView text);
    void DebugLogData(TextView tag, TextView value);
    // The name of the root after the next clearing.
    void setRootTag(TextView tag);
    // Takes the other's tree over and leaves it an empty one.
    void takeErrorLog(_qvLogger& other);
    // For the log of one call beside the object's own: what the object has chosen, and at its end what the call found.
    void takeSettings(_qvLogger& owner);
    void takeOutcome(_qvLogger& call);

private:
    void debugLine(size_t depth, TextView a, TextView b = {}, TextView c = {});
    _qvErrorLog& tree();  // with what was put off

    QuarvelCritSec m_lock;
    std::unique_ptr<_qvErrorLog> m_tree;
    std::string m_rootTag = "QuarvelLog";
    std::string m_debugPath;
    size_t m_debugDepth = 0;
    std::string m_putOff;  // the method
    bool m_hasLeft = false;
};

}  // namespace quarvel
