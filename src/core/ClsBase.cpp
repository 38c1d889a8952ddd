#include "core/ClsBase.h"

#include <algorithm>

#include "core/MethodFrame.h"
#include "core/Version.h"
#include "platform/Clock.h"

namespace quarvel {

bool ClsBase::toString(XString& out) {
    out.clear();
    return false;
}

namespace {

void moveText(StringBuffer& text, XString& out) { out.takeUtf8Sb(text); }

}  // namespace

void ClsBase::SleepMs(int ms) { platform::sleepMs(ms > 0 ? uint32_t(ms) : 0); }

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
    m_options.read([&](auto& options) { out.setFromUtf8(options); });
}

void ClsBase::put_UncommonOptions(const XString& options) {
    m_options.change([&](auto& own) { own.setString(options); });
    ++m_optionsChanges;
}

void ClsBase::put_PercentDoneScale(int scale) { m_percentDoneScale = scale < 10 ? 100 : std::min(scale, 100000); }

void ClsBase::logSuccessFailure(TextView method, bool success) {
    MethodFrame frame(*this, method);
    frame.finish(success);
}

}  // namespace quarvel
