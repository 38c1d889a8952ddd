// What a log tells of the time and of the system's errors, and the same of a StringBuffer.

#include "core/LogBase.h"
#include "core/Logger.h"
#include "io/DateParser.h"
#include "io/FileSys.h"
#include "platform/Clock.h"
#include "platform/Error.h"

namespace quarvel {

void LogBase::LogDataSysTime(TextView tag, const QuarvelSysTime& time) {
    StringBuffer text;
    time.getRfc822String(text);
    writeData(tag, text);
}

void LogBase::LogCurrentDateTime(TextView tag, bool gmt) {
    StringBuffer text;
    gmt ? _qvDateParser::generateCurrentGmtDateRFC822(text) : _qvDateParser::generateCurrentLocalDateRFC822(text);
    writeData(tag, text);
}

void LogBase::LogTimestamp(TextView tag) {
    QuarvelSysTime now;
    now.getCurrentGmt();
    char text[32];
    snprintf(text, sizeof text, "%u:%02u:%02u.%03u", now.hour, now.minute, now.second, now.milliseconds);
    writeData(tag, text);
}

void LogBase::LogElapsedMs(TextView tag, uint32_t startTick) {
    char text[64];
    snprintf(text, sizeof text, "Elapsed time: %u millisec", platform::tickCount() - startTick);
    writeData(tag, text);
}

void LogBase::LogLastWindowsError() {
    uint32_t code = platform::lastError();
    LogWindowsError(code);
    LogHex("WindowsErrorCode", code);
}

void LogBase::LogWindowsError(uint32_t code) {
    if (code) writeData("WindowsError", platform::errorText(code));
}

void StringBuffer::appendWindowsErrorText(uint32_t code) { append(platform::errorText(code)); }
void StringBuffer::appendLastWindowsError() { appendWindowsErrorText(platform::lastError()); }

void StringBuffer::stripDirectory() {
    size_t cut = view().find_last_of("/\\");
    if (cut != std::string_view::npos) removeChunk(0, cut + 1);
}

bool _qvLogger::SaveXmlToFile(TextView path) {
    StringBuffer xml;
    LastErrorXml(xml);
    LogNull none;
    return FileSys::writeFileUtf8(path, xml.getString(), xml.getSize(), none);
}

}  // namespace quarvel
