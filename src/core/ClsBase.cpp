#include "core/ClsBase.h"

#include <algorithm>

#include "core/MethodFrame.h"
#include "core/Version.h"

namespace quarvel {

bool ClsBase::toString(XString& out) {
    out.clear();
    return false;
}

namespace {

void moveText(StringBuffer& text, XString& out) { out.takeUtf8Sb(text); }

}  // namespace

void ClsBase::get_LastErrorText(XString& out) {
    StringBuffer text;
    m_log.LastErrorText(text);
    moveText(text, out);
}

void ClsBase::get_LastErrorHtml(XString& out) {
    StringBuffer text;
    m_log.LastErrorHtml(text);
    moveText(text, out);
}

void ClsBase::get_LastErrorXml(XString& out) {
    StringBuffer text;
    m_log.LastErrorXml(text);
    moveText(text, out);
}

void ClsBase::get_Version(XString& out) const { out.setFromUtf8(libraryVersion()); }

void ClsBase::get_UncommonOptions(XString& out) const {
    CritSecExitor lock(*this);
    out.setFromUtf8(m_log.options());
}

void ClsBase::put_UncommonOptions(const XString& options) {
    CritSecExitor lock(*this);
    m_log.setOptions(options);
}

void ClsBase::put_PercentDoneScale(int scale) { m_percentDoneScale = scale < 10 ? 100 : std::min(scale, 100000); }

void ClsBase::enterContext(TextView method) {
    if (m_clearLog) m_log.ClearLog();
    enterContextInLog(method, m_log);
    m_log.clearLastJsonData();
    m_log.requestAbort(false);
}

void ClsBase::enterContextInLog(TextView method, LogBase& log) {
    log.EnterContext(method);
    log.LogData("DllDate", libraryDate());
    log.LogData("QuarvelVersion", libraryVersion());
    log.LogData("Architecture", "Little Endian; 64-bit");
    log.LogData("Language", "Node.js");
    log.LogDataLong("VerboseLogging", log.isVerbose());
}

void ClsBase::logSuccessFailureToLog(bool success, LogBase& log) {
    if (success)
        log.LogInfo("Success.");
    else
        log.LogError("Failed.");
}

void ClsBase::logSuccessFailure(TextView method, bool success) {
    MethodFrame frame(*this, method);
    frame.finish(success);
}

MethodFrame::MethodFrame(ClsBase& object, TextView method) : m_lock(object), m_object(object) {
    m_object.enterContext(method);
}

MethodFrame::~MethodFrame() {
    if (std::uncaught_exceptions() > m_exceptions) {
        m_object.log().LogError("Out of memory, or an internal error.");
        m_object.logSuccessFailureOwnLog(false);
    }
    m_object.log().LeaveContext();
}

WaitingFrame::WaitingFrame(ClsBase& object, TextView method) : m_object(object) {
    m_log.takeSettings(object.log());
    ClsBase::enterContextInLog(method, m_log);
}

WaitingFrame::~WaitingFrame() {
    if (std::uncaught_exceptions() > m_exceptions) {
        m_log.LogError("Out of memory, or an internal error.");
        ClsBase::logSuccessFailureToLog(false, m_log);
    }
    m_log.LeaveContext();
    m_object.log().takeOutcome(m_log);
}

ContextFrame::ContextFrame(ClsBase& object, TextView method) : m_lock(object), m_object(object) {
    log().ClearLog();
    log().EnterContext(method);
    log().LogData("QuarvelVersion", libraryVersion());
}

}  // namespace quarvel
