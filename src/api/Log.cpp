#include "api/Log.h"

namespace quarvel {

void ClsLog::Clear(const XString& initialTag) {
    CritSecExitor lock(*this);
    log().setRootTag(initialTag);
    log().ClearLog();
}

void ClsLog::EnterContext(const XString& tag) {
    CritSecExitor lock(*this);
    log().EnterContext(tag);
}

void ClsLog::LeaveContext() {
    CritSecExitor lock(*this);
    log().LeaveContext();
}

void ClsLog::LogData(const XString& tag, const XString& message) {
    CritSecExitor lock(*this);
    log().LogDataX(tag, message);
}

void ClsLog::LogDataBase64(const XString& tag, const DataBuffer& data) {
    CritSecExitor lock(*this);
    log().LogDataBase64(tag, data.getData(), data.getSize());
}

void ClsLog::LogDataHex(const XString& tag, const DataBuffer& data) {
    CritSecExitor lock(*this);
    log().LogDataHexDb(tag, data);
}

void ClsLog::LogDataMax(const XString& tag, const XString& message, int maxBytes) {
    CritSecExitor lock(*this);
    log().LogDataMax(tag, message, uint32_t(maxBytes));
}

void ClsLog::LogDateTime(const XString& tag, bool gmt) {
    CritSecExitor lock(*this);
    log().LogCurrentDateTime(tag, gmt);
}

void ClsLog::LogError(const XString& message) {
    CritSecExitor lock(*this);
    log().LogError(message);
}

void ClsLog::LogInfo(const XString& message) {
    CritSecExitor lock(*this);
    log().LogInfo(message);
}

void ClsLog::LogInt(const XString& tag, int64_t value) { LogInt64(tag, value); }

void ClsLog::LogInt64(const XString& tag, int64_t value) {
    CritSecExitor lock(*this);
    log().LogDataInt64(tag, value);
}

void ClsLog::LogTimestamp(const XString& tag) {
    CritSecExitor lock(*this);
    log().LogTimestamp(tag);
}

}  // namespace quarvel
