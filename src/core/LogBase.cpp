#include "core/LogBase.h"

#include <algorithm>
#include <cstdio>

#include "core/DataBuffer.h"

namespace quarvel {

void LogBase::LogDataLong(TextView tag, int64_t value) { writeData(tag, std::to_string(value)); }

void LogBase::LogHex(TextView tag, uint32_t value) {
    char text[16];
    snprintf(text, sizeof text, "0x%x", value);
    writeData(tag, text);
}

void LogBase::LogDataBool(TextView tag, bool value) { writeData(tag, value ? "True" : "False"); }

void LogBase::LogBracketed(TextView tag, TextView value) {
    if (m_silent) return;
    StringBuffer text;
    text.append3("[", value, "]");
    LogData(tag, text);
}

void LogBase::LogDataTrimmed(TextView tag, const StringBuffer& value) {
    if (m_silent) return;
    StringBuffer text(value);
    text.trim();
    LogData(tag, text);
}

void LogBase::LogDataSbTrailingTrim(TextView tag, const StringBuffer& value) {
    if (tag.isNone()) return;
    bool ragged = !value.isEmpty() && TextView(" \t\r\n").view().find(char(value.lastChar())) != std::string_view::npos;
    ragged ? LogDataTrimmed(tag, value) : LogDataSb(tag, value);
}

void LogBase::LogDataMax(TextView tag, TextView value, size_t maxBytes) {
    if (value.size() <= maxBytes) return writeData(tag, value);
    size_t cut = maxBytes;
    while (cut > 0 && (uint8_t(value.data()[cut]) & 0xC0) == 0x80) --cut;
    StringBuffer text;
    text.append2(TextView(value.data(), cut), "...");
    writeData(tag, text);
}

void LogBase::LogDataHex(TextView tag, const void* bytes, size_t count) {
    if (m_silent) return;
    if (!bytes || count == 0) return LogData(tag, "(empty)");
    StringBuffer text;
    text.appendHexBytes(bytes, count, false);
    LogData(tag, text);
}

void LogBase::LogDataHexDb(TextView tag, const DataBuffer& data) { LogDataHex(tag, data.getData(), data.getSize()); }

void LogBase::LogDataHexDump(TextView tag, const void* bytes, size_t count) {
    if (m_silent) return;
    if (!bytes || count == 0) return LogError("No binary data to log");
    StringBuffer text;
    text.appendHexDump(bytes, count);
    LogData(tag, text);
}

void LogBase::LogMemoryAllocFailure(int failurePoint, uint64_t numBytes) {
    LogError("Memory allocation failed.");
    LogDataLong("failurePoint", failurePoint);
    LogDataLong("numBytes", int64_t(numBytes));
}

void LogBase::logCleanupAdvice(bool wasCleanedUp) {
    if (!wasCleanedUp) return;
    LogError(
        "IMPORTANT: An application should only call QvSettings::cleanupMemory after all Quarvel objects are destructed "
        "and just before exiting.");
    LogError(
        "The cleanupMemory function is provided to help in diagnosing application memory leaks.  It is not necessary "
        "to "
        "call before exiting.");
    LogError("The above error is caused by trying to use a Quarvel object after calling cleanupMemory.");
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

void LogBase::note(JsonNote note) {
    m_jsonNotes.change([&](auto& notes) { notes.push_back(std::move(note)); });
}

void LogBase::updateLastJsonData(TextView path, TextView value) {
    note({JsonNote::Kind::text, std::string(path), std::string(value)});
}
void LogBase::updateLastJsonInt(TextView path, int64_t value) {
    note({JsonNote::Kind::integer, std::string(path), {}, value});
}
void LogBase::updateLastJsonBool(TextView path, bool value) {
    note({JsonNote::Kind::boolean, std::string(path), {}, value});
}
void LogBase::updateLastJsonDataPrefixed(TextView prefix, TextView name, TextView value) {
    updateLastJsonData(std::string(prefix) + "." + std::string(name), value);
}
void LogBase::updateLastJsonIntPrefixed(TextView prefix, TextView name, int64_t value) {
    updateLastJsonInt(std::string(prefix) + "." + std::string(name), value);
}
void LogBase::setLastJsonI(int64_t index) { note({JsonNote::Kind::indexI, {}, {}, index}); }
void LogBase::setLastJsonJ(int64_t index) { note({JsonNote::Kind::indexJ, {}, {}, index}); }
void LogBase::setLastJsonK(int64_t index) { note({JsonNote::Kind::indexK, {}, {}, index}); }

size_t LogBase::countLastJsonData(TextView pathBegins, TextView pathEnds) const {
    return m_jsonNotes.read([&](auto& notes) {
        return size_t(std::ranges::count_if(notes, [&](const JsonNote& note) {
            return note.path.starts_with(pathBegins.view()) && note.path.ends_with(pathEnds.view());
        }));
    });
}

void LogBase::takeJsonNotes(LogBase& other) {
    auto taken = other.m_jsonNotes.change([](auto& notes) { return std::exchange(notes, {}); });
    m_jsonNotes.change([&](auto& notes) { notes.swap(taken); });
}

}  // namespace quarvel
