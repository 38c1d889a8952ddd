#include "core/Logger.h"

#include "core/ErrorLog.h"
#include "core/Version.h"
#include "platform/DebugFile.h"

namespace quarvel {

namespace {

// A tag must serve as an element name in LastErrorXml.
std::string cleanTag(TextView tag) {
    std::string_view text = tag;
    size_t from = text.find_first_not_of(" \t\r\n");
    if (from == std::string_view::npos) return {};
    std::string clean(text.substr(from, text.find_last_not_of(" \t\r\n") - from + 1));
    for (char& c : clean)
        if (c == ' ') c = '_';
    return clean;
}

}  // namespace

_qvLogger::_qvLogger() : m_tree(std::make_unique<_qvErrorLog>()) {}

_qvLogger::~_qvLogger() = default;

bool _qvLogger::putOff(TextView method) {
    constexpr size_t worthFreeing = 4096;
    CritSecExitor lock(m_lock);
    if (isSilent() || isVerbose() || !m_debugPath.empty() || m_tree->getHeapSize() > worthFreeing) return false;
    m_putOff.assign(method);
    m_hasLeft = false;
    return true;
}

_qvErrorLog& _qvLogger::tree() {
    if (!m_putOff.empty()) {
        m_tree->reset(m_rootTag);
        m_tree->enterContext(m_putOff, false);
        m_tree->logData("QuarvelVersion", libraryVersion());
        if (m_hasLeft) m_tree->leaveContext(false);
        m_debugDepth = !m_hasLeft;
        m_putOff.clear();
    }
    return *m_tree;
}

void _qvLogger::debugLine(size_t depth, TextView a, TextView b, TextView c) {
    if (m_debugPath.empty()) return;
    std::string line(4 * depth, ' ');
    line.append(a.view()).append(b.view()).append(c.view()).append("\r\n");
    platform::appendDebugLine(m_debugPath.c_str(), line);
}

void _qvLogger::LogError(TextView text) {
    if (isSilent() || text.isNone()) return;
    CritSecExitor lock(m_lock);
    tree().logError(text);
    debugLine(m_debugDepth, text);
}

void _qvLogger::LogInfo(TextView text) {
    if (isSilent() || text.isNone()) return;
    CritSecExitor lock(m_lock);
    tree().logInfo(text);
    debugLine(m_debugDepth, text);
}

void _qvLogger::LogXml(TextView text) {
    if (isSilent() || text.isNone()) return;
    CritSecExitor lock(m_lock);
    tree().logXml(text);
}

void _qvLogger::LogData(TextView tag, TextView value) {
    if (isSilent()) return;
    std::string clean = cleanTag(tag);
    if (clean.empty()) return;
    if (value.isNone()) value = "(NULL)";
    CritSecExitor lock(m_lock);
    tree().logData(clean, value);
    debugLine(m_debugDepth, clean, ": ", value);
}

void _qvLogger::EnterContext(TextView name) {
    CritSecExitor lock(m_lock);
    if (isSilent()) {
        tree().enterSilently();
        return;
    }
    tree().enterContext(name, isVerbose());
    debugLine(m_debugDepth++, name, ":");
}

void _qvLogger::LeaveContext() {
    CritSecExitor lock(m_lock);
    if (!m_putOff.empty()) {
        m_hasLeft = true;
        return;
    }
    const bool wasSilent = tree().isInSilentContext();
    uint32_t took = tree().leaveContext(isVerbose());
    if (wasSilent) return;
    if (!isSilent()) debugLine(m_debugDepth, "(leaveContext", took ? " " + std::to_string(took) + "ms)" : ")");
    if (m_debugDepth) --m_debugDepth;
}

void _qvLogger::ClearLog() {
    CritSecExitor lock(m_lock);
    m_putOff.clear();
    m_tree->reset(m_rootTag);
    m_debugDepth = 0;
}

void _qvLogger::LastErrorText(StringBuffer& out) {
    CritSecExitor lock(m_lock);
    out.weakClear();
    tree().renderText(out);
}

void _qvLogger::LastErrorHtml(StringBuffer& out) {
    CritSecExitor lock(m_lock);
    out.weakClear();
    tree().renderHtml(out);
}

void _qvLogger::LastErrorXml(StringBuffer& out) {
    CritSecExitor lock(m_lock);
    out.weakClear();
    tree().renderXml(out);
}

size_t _qvLogger::getHeapSize() const {
    CritSecExitor lock(m_lock);
    return m_tree->getHeapSize();
}

void _qvLogger::getDebugLogFilePath(XString& out) const {
    CritSecExitor lock(m_lock);
    out.setFromUtf8(m_debugPath);
}

void _qvLogger::setDebugLogFilePath(const XString& path) {
    CritSecExitor lock(m_lock);
    m_debugPath = path.getUtf8();
}

void _qvLogger::DebugLogLine(TextView text) {
    CritSecExitor lock(m_lock);
    if (!text.isNone()) debugLine(0, text);
}

void _qvLogger::DebugLogData(TextView tag, TextView value) {
    CritSecExitor lock(m_lock);
    std::string clean = cleanTag(tag);
    if (!clean.empty()) debugLine(0, clean, ": ", value.isNone() ? TextView("(NULL)") : value);
}

void _qvLogger::setRootTag(TextView tag) {
    CritSecExitor lock(m_lock);
    m_rootTag = std::string(tag);
}

void _qvLogger::takeErrorLog(_qvLogger& other) {
    if (this == &other) return;
    CritSecPairExitor lock(m_lock, other.m_lock);
    other.tree();
    m_putOff.clear();
    m_tree = std::exchange(other.m_tree, std::make_unique<_qvErrorLog>());
}

void _qvLogger::takeSettings(_qvLogger& owner) {
    CritSecPairExitor lock(m_lock, owner.m_lock);
    m_debugPath = owner.m_debugPath;
    setVerbose(owner.isVerbose());
    amzClockSkew = owner.amzClockSkew;
    shareAbortRequest(owner);
}

void _qvLogger::takeOutcome(_qvLogger& call) {
    takeErrorLog(call);
    takeJsonNotes(call);
    CritSecExitor lock(m_lock);
    amzClockSkew = call.amzClockSkew;
}

}  // namespace quarvel
