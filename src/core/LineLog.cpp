#include "core/LineLog.h"

#include "platform/Clock.h"
#include "platform/DebugFile.h"

namespace quarvel {

bool QuarvelLog::EnterContext(TextView name) {
    CritSecExitor lock(m_lock);
    m_pending.emplace_back(name.view());
    return true;
}

bool QuarvelLog::LeaveContext() {
    CritSecExitor lock(m_lock);
    if (!m_pending.empty())
        m_pending.pop_back();
    else if (m_depth > 0)
        --m_depth;
    return true;
}

bool QuarvelLog::LogMessage(TextView text) { return write(text, {}, {}); }
bool QuarvelLog::LogDataLine(TextView tag, TextView value) { return write(tag, ": ", value); }

bool QuarvelLog::write(TextView a, TextView b, TextView c) {
    CritSecExitor lock(m_lock);
    if (!m_keep && m_path.isEmpty()) return true;
    for (const std::string& name : m_pending) {
        writeLine(name, ": ", {});
        ++m_depth;
    }
    m_pending.clear();
    writeLine(a, b, c);
    return true;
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

bool QuarvelLog::clearLog(TextView firstText) {
    CritSecExitor lock(m_lock);
    m_text.clear();
    m_pending.clear();
    m_depth = 0;
    StringBuffer text(firstText);
    text.trim();
    return text.isEmpty() || LogMessage(text);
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
