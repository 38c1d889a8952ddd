#include "http/engine/EventHistorian.h"

#include "core/LogBase.h"

namespace quarvel {

void EventHistorian::PercentDone(int percent, bool& abort) {
    m_lastPercentDone = uint32_t(percent);
    record("PercentDone", std::to_string(percent));
    ask(&ProgressEvent::PercentDone, abort, percent);
    if (!m_listener) abort = abortAnswer;
}

void EventHistorian::AbortCheck(bool& abort) {
    ask(&ProgressEvent::AbortCheck, abort);
    if (!m_listener) abort = abortAnswer;
}

void EventHistorian::ProgressInfo(const char* name, const char* value) {
    record(name, value);
    tell(&ProgressEvent::ProgressInfo, name, value);
}

void EventHistorian::SendByteCount(uint64_t sent, uint32_t bytesPerSecond) {
    record("SendByteCount", std::to_string(sent));
    record("SendBytesPerSec", std::to_string(bytesPerSecond));
    tell(&ProgressEvent::SendByteCount, sent, bytesPerSecond);
}

void EventHistorian::RecvByteCount(uint64_t received, uint32_t bytesPerSecond) {
    record("RecvByteCount", std::to_string(received));
    record("RecvBytesPerSec", std::to_string(bytesPerSecond));
    tell(&ProgressEvent::RecvByteCount, received, bytesPerSecond);
}

bool _clsBgTask::checkBgTaskNotRunning(LogBase& log) const {
    return !running || fail(log, "Cannot do this while background HTTP task on this object instance is running.");
}

}  // namespace quarvel
