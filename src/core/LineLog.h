#pragma once

#include "core/Lock.h"
#include "core/LogBase.h"

namespace quarvel {

// A log for work that goes on in the background of its owner's methods, where a tree that each method clears
// would be of no use. Every event is at once one line with the time, indented by its contexts, in a file, in
// memory, or both. A context appears when something is logged in it. Threads may share it.
class QuarvelLog final : public LogBase {
public:
    void LogError(TextView text) override { LogMessage(text); }
    void LogInfo(TextView text) override { LogMessage(text); }
    void LogXml(TextView text) override { LogMessage(text); }
    void LogData(TextView tag, TextView value) override { LogDataLine(tag, value); }
    void EnterContext(TextView name) override;
    void LeaveContext() override;

    void LogMessage(TextView text);
    void LogDataLine(TextView tag, TextView value);
    // Empties what is in memory, and starts over with a text, unless it is blank.
    void clearLog(TextView firstText = {});
    // Appends what is in memory.
    void appendText(StringBuffer& out) const;

    void setKeep(bool keep);  // in memory
    bool isKept() const;
    void setFilePath(TextView path);  // empty: no file
    void getFilePath(StringBuffer& out) const;

private:
    void write(TextView a, TextView b, TextView c);
    void writeLine(TextView a, TextView b, TextView c);

    QuarvelCritSec m_lock;
    StringBuffer m_text;
    StringBuffer m_path;
    std::vector<std::string> m_pending;  // contexts in which nothing was written yet
    size_t m_depth = 0;                  // contexts that were written
    bool m_keep = false;
};

}  // namespace quarvel
