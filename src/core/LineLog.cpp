#include "core/LineLog.h"

#include "platform/Clock.h"
#include "platform/DebugFile.h"

namespace quarvel {

void QuarvelLog::EnterContext(TextView name) {
    CritSecExitor lock(m_lock);
    m_pending.emplace_back(name.view());
}

void QuarvelLog::LeaveContext() {
    CritSecExitor lock(m_lock);
    if (!m_pending.empty())
        m_pending.pop_back();
    else if (m_depth > 0)
        --m_depth;
}

void QuarvelLog::LogMessage(TextView text) { write(text, {}, {}); }
void QuarvelLog::LogDataLine(TextView tag, TextView value) { write(tag, ": ", value); }

void QuarvelLog::write(TextView a, TextView b, TextView c) {
    CritSecExitor lock(m_lock);
    if (!m_keep && m_path.isEmpty()) return;
    for (const std::string& name : m_pending) {
        writeLine(name, ": ", {});
        ++m_depth;
    }
    m_pending.clear();
    writeLine(a, b, c);
}

void QuarvelLog::writeLine(TextView a, TextView b, TextView c) {
    StringBuffer line(platform::localTimestamp());
    line.appendCharN(' ', 1 + 4 * m_depth);
    line.append3(a, b, c);
    if (m_keep) {
        m_text.appendSb(line);
        m_text.appendCrlf();
    }
    if (m_path.isEmpty()) return;
    line.trim();
    line.appendCrlf();
    platform::appendDebugLine(m_path.getString(), line.view());
}

void QuarvelLog::clearLog(TextView firstText) {
    CritSecExitor lock(m_lock);
    m_text.clear();
    m_pending.clear();
    m_depth = 0;
    StringBuffer text(firstText);
    text.trim();
    if (!text.isEmpty()) LogMessage(text);
}

void QuarvelLog::appendText(StringBuffer& out) const {
    CritSecExitor lock(m_lock);
    out.appendSb(m_text);
}

void QuarvelLog::setKeep(bool keep) {
    CritSecExitor lock(m_lock);
    m_keep = keep;
}

bool QuarvelLog::isKept() const {
    CritSecExitor lock(m_lock);
    return m_keep;
}

void QuarvelLog::setFilePath(TextView path) {
    CritSecExitor lock(m_lock);
    m_path.setString(path);
}

void QuarvelLog::getFilePath(StringBuffer& out) const {
    CritSecExitor lock(m_lock);
    out.setStringSb(m_path);
}

}  // namespace quarvel
