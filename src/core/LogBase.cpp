#include "core/LogBase.h"

#include <cstdio>

#include "core/DataBuffer.h"

namespace quarvel {

bool LogBase::LogDataLong(TextView tag, int64_t value) { return writeData(tag, std::to_string(value)); }

bool LogBase::LogHex(TextView tag, uint32_t value) {
    char text[16];
    snprintf(text, sizeof text, "0x%x", value);
    return writeData(tag, text);
}

bool LogBase::LogDataBool(TextView tag, bool value) { return writeData(tag, value ? "True" : "False"); }

bool LogBase::LogBracketed(TextView tag, TextView value) {
    if (m_silent) return true;
    StringBuffer text;
    text.append3("[", value, "]");
    return LogData(tag, text);
}

bool LogBase::LogDataTrimmed(TextView tag, const StringBuffer& value) {
    if (m_silent) return true;
    StringBuffer text(value);
    text.trim();
    return LogData(tag, text);
}

bool LogBase::LogDataSbTrailingTrim(TextView tag, const StringBuffer& value) {
    if (tag.isNone()) return false;
    bool ragged = !value.isEmpty() && TextView(" \t\r\n").view().find(char(value.lastChar())) != std::string_view::npos;
    return ragged ? LogDataTrimmed(tag, value) : LogDataSb(tag, value);
}

bool LogBase::LogDataMax(TextView tag, TextView value, size_t maxBytes) {
    if (value.size() <= maxBytes) return writeData(tag, value);
    size_t cut = maxBytes;
    while (cut > 0 && (uint8_t(value.data()[cut]) & 0xC0) == 0x80) --cut;
    StringBuffer text;
    text.append2(TextView(value.data(), cut), "...");
    return writeData(tag, text);
}

bool LogBase::LogDataHex(TextView tag, const void* bytes, size_t count) {
    if (m_silent) return true;
    if (!bytes || count == 0) return LogData(tag, "(empty)");
    StringBuffer text;
    text.appendHexBytes(bytes, count, false);
    return LogData(tag, text);
}

bool LogBase::LogDataHexDb(TextView tag, const DataBuffer& data) {
    return LogDataHex(tag, data.getData(), data.getSize());
}

bool LogBase::LogDataHexDump(TextView tag, const void* bytes, size_t count) {
    if (m_silent) return true;
    if (!bytes || count == 0) return LogError("No binary data to log");
    StringBuffer text;
    text.appendHexDump(bytes, count);
    return LogData(tag, text);
}

bool LogBase::LogMemoryAllocFailure(int failurePoint, uint64_t numBytes) {
    LogError("Memory allocation failed.");
    LogDataLong("failurePoint", failurePoint);
    return LogDataLong("numBytes", int64_t(numBytes));
}

void LogBase::requestAbort(bool abort) {
    if (abort) ++m_abort->number;
    m_abort->open.store(abort, std::memory_order_relaxed);
}

bool LogBase::takeAbortRequest() {
    const uint32_t number = m_abort->number.load(std::memory_order_relaxed);
    if (number == m_answeredAbort) return false;
    m_answeredAbort = number;
    m_abort->open.store(false, std::memory_order_relaxed);
    return true;
}

void LogBase::forgetAbortRequest() {
    m_answeredAbort = m_abort->number.load(std::memory_order_relaxed);
    m_abort->open.store(false, std::memory_order_relaxed);
}

void LogBase::popSilent() {
    if (m_silentStack.empty()) return;
    m_silent = m_silentStack.back();
    m_silentStack.pop_back();
}

void LogBase::popVerbose() {
    if (m_verboseStack.empty()) return;
    setVerbose(m_verboseStack.back());
    m_verboseStack.pop_back();
}

void LogBase::updateLastJsonData(TextView path, TextView value) {
    m_jsonNotes.push_back({JsonNote::Kind::text, std::string(path), std::string(value)});
}
void LogBase::updateLastJsonInt(TextView path, int64_t value) {
    m_jsonNotes.push_back({JsonNote::Kind::integer, std::string(path), {}, value});
}
void LogBase::updateLastJsonBool(TextView path, bool value) {
    m_jsonNotes.push_back({JsonNote::Kind::boolean, std::string(path), {}, value});
}
void LogBase::updateLastJsonDataPrefixed(TextView prefix, TextView name, TextView value) {
    updateLastJsonData(std::string(prefix) + "." + std::string(name), value);
}
void LogBase::updateLastJsonIntPrefixed(TextView prefix, TextView name, int64_t value) {
    updateLastJsonInt(std::string(prefix) + "." + std::string(name), value);
}
void LogBase::setLastJsonI(int64_t index) { m_jsonNotes.push_back({JsonNote::Kind::indexI, {}, {}, index}); }
void LogBase::setLastJsonJ(int64_t index) { m_jsonNotes.push_back({JsonNote::Kind::indexJ, {}, {}, index}); }
void LogBase::setLastJsonK(int64_t index) { m_jsonNotes.push_back({JsonNote::Kind::indexK, {}, {}, index}); }

}  // namespace quarvel
