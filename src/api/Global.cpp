#include "api/Global.h"

#include <cstdio>

#include "core/MethodFrame.h"
#include "io/FileSys.h"
#include "net/names/DnsCache.h"
#include "platform/Clock.h"
#include "text/CharsetNames.h"

namespace quarvel {

int ClsGlobal::get_AnsiCodePage() const { return codepage::ansi; }

void ClsGlobal::get_ThreadPoolLogPath(XString& out) const {
    CritSecExitor lock(globalSettings().threadPoolLogLock);
    out.setFromUtf8(globalSettings().threadPoolLogPath);
}

void ClsGlobal::put_ThreadPoolLogPath(const XString& path) {
    CritSecExitor lock(globalSettings().threadPoolLogLock);
    globalSettings().threadPoolLogPath.setString(path);
    globalSettings().threadPoolLogPath.trim();
}

bool ClsGlobal::DnsClearCache() {
    dnsCacheClear();
    return true;
}

// The workers are the host's own. Programs that call this give them a moment to end what they do.
bool ClsGlobal::FinalizeThreadPool() {
    MethodFrame frame(*this, "FinalizeThreadPool");
    platform::sleepMs(100);
    return true;
}

bool ClsGlobal::ThreadPoolLogLine(const XString& text) {
    CritSecExitor lock(globalSettings().threadPoolLogLock);
    const StringBuffer& path = globalSettings().threadPoolLogPath;
    if (path.isEmpty()) return false;
    QuarvelSysTime now;
    now.getCurrentLocal();
    char time[48];
    std::snprintf(time, sizeof time, "%04d-%02d-%02dT%02d:%02d:%02d.%03d", now.year, now.month, now.day, now.hour,
                  now.minute, now.second, now.milliseconds);
    StringBuffer line(time);
    line.append(" ThreadPool: Info: ");
    line.append(text);
    line.appendChar('\n');
    LogNull none;
    return FileSys::appendToFile(path, line.getString(), line.getSize(), none);
}

}  // namespace quarvel
