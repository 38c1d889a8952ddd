#include "ssh/transport/SshSessionLog.h"

#include "net/transport/SessionLog.h"

namespace quarvel {

void SshSessionLog::logToSessionLog(TextView prefix, TextView text) {
    if (!m_isKept) return;
    std::lock_guard lock(m_lock);
    if (text.view().starts_with("CHANNEL_DATA")) {
        if (m_text.endsWith("CHANNEL_DATA...\r\n")) return;
        if (m_text.endsWith("CHANNEL_DATA\r\n")) {
            m_text.shorten(2);
            m_text.append("...\r\n");
            return;
        }
    }
    m_text.append3(prefix, text, "\r\n");
    SessionLog::keepEnd(m_text);
}

void SshSessionLog::copyTo(StringBuffer& out) const {
    std::lock_guard lock(m_lock);
    out.setString(m_text);
}

void SshSessionLog::clear() {
    std::lock_guard lock(m_lock);
    m_text.clear();
}

}  // namespace quarvel
