#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "core/StringBuffer.h"
#include "core/TextView.h"
#include "core/XString.h"

namespace quarvel {

class ClsBase;
class ClsJsonObject;
class DataBuffer;
class QuarvelSysTime;
template <class T>
class Ref;

// Where an operation tells what it does: nested contexts, values with a tag, lines of information and
// errors. This base records nothing; an API object's own log (Logger.h) keeps what its caller reads as
// LastErrorText. A log also carries the settings that reach down to every operation it is given to.
//
// Log calls never fail the operation that makes them. Secrets are never logged, in no form.
class LogBase {
public:
    LogBase() = default;
    virtual ~LogBase() = default;
    LogBase(const LogBase&) = delete;
    LogBase& operator=(const LogBase&) = delete;

    virtual bool LogError(TextView) { return true; }
    virtual bool LogInfo(TextView) { return true; }
    virtual bool LogXml(TextView) { return true; }
    virtual bool LogData(TextView tag, TextView value) { return ((void)tag, (void)value, true); }
    virtual bool EnterContext(TextView) { return true; }
    virtual bool LeaveContext() { return true; }
    virtual bool ClearLog() { return true; }
    virtual void LastErrorText(StringBuffer&) {}
    virtual void LastErrorHtml(StringBuffer&) {}
    virtual void LastErrorXml(StringBuffer&) {}

    // Values in their usual forms
    bool LogDataLong(TextView tag, int64_t value);
    bool LogDataUint32(TextView tag, uint32_t value) { return LogDataLong(tag, value); }
    bool LogDataInt64(TextView tag, int64_t value) { return LogDataLong(tag, value); }
    bool LogHex(TextView tag, uint32_t value);
    bool LogDataBool(TextView tag, bool value);
    bool LogDataDouble(TextView tag, double value, int decimals);
    bool LogDataSb(TextView tag, const StringBuffer& value) { return writeData(tag, value); }
    bool LogDataX(TextView tag, const XString& value) { return writeData(tag, value); }
    bool LogBracketed(TextView tag, TextView value);
    bool LogDataTrimmed(TextView tag, const StringBuffer& value);
    bool LogDataSbTrailingTrim(TextView tag, const StringBuffer& value);
    // At most this many bytes, cut between characters, and "..." for the rest.
    bool LogDataMax(TextView tag, TextView value, size_t maxBytes);
    bool LogDataSbN(TextView tag, const StringBuffer& value, size_t maxBytes) {
        return LogDataMax(tag, value, maxBytes);
    }
    bool LogDataBase64(TextView tag, const void* bytes, size_t count);
    bool LogDataHex(TextView tag, const void* bytes, size_t count);
    bool LogDataHexDb(TextView tag, const DataBuffer& data);
    bool LogDataHexDump(TextView tag, const void* bytes, size_t count);
    bool LogDataQP(TextView tag, const void* bytes, size_t count);
    bool LogDataQpStr(TextView tag, TextView text);
    bool LogDataQpSb(TextView tag, const StringBuffer& text) { return LogDataQpStr(tag, text); }
    bool LogDataHash(TextView tag, TextView hash, TextView encoding, const void* bytes, size_t count);
    bool LogDataSysTime(TextView tag, const QuarvelSysTime& time);
    bool LogCurrentDateTime(TextView tag, bool gmt);
    bool LogTimestamp(TextView tag);
    bool LogElapsedMs(TextView tag, uint32_t startTick);
    // The system's last error of this thread, in words and as its number.
    bool LogLastWindowsError();
    bool LogWindowsError(uint32_t code);
    bool LogMemoryAllocFailure(int failurePoint, uint64_t numBytes);

    // Settings of the owning object
    bool isVerbose() const { return m_verbose.load(std::memory_order_relaxed); }
    void setVerbose(bool verbose) { m_verbose.store(verbose, std::memory_order_relaxed); }
    bool isSilent() const { return m_silent; }
    const StringBuffer& options() const { return m_options; }
    void setOptions(TextView options) { m_options.setString(options); }
    bool hasOption(TextView keyword) const { return m_options.containsNoCase(keyword); }
    // AbortCurrent: the one wish that another thread may leave. It stops every call that runs when it comes; a call
    // that starts later forgets it.
    bool abortRequested() const { return m_abort->open.load(std::memory_order_relaxed); }
    void requestAbort(bool abort);
    bool takeAbortRequest();
    void forgetAbortRequest();
    // For a log beside the object's own, which must outlive it.
    void shareAbortRequest(LogBase& owner) { m_abort = owner.m_abort; }

    // While silent, nothing is recorded. Guards: see SilentLog below.
    void pushSilent(bool silent) { (m_silentStack.push_back(m_silent), m_silent = silent); }
    void popSilent();
    void pushVerbose(bool verbose) { (m_verboseStack.push_back(isVerbose()), setVerbose(verbose)); }
    void popVerbose();

    // Structured results for LastJsonData: values at dotted paths, in which [i], [j] and [k] stand for
    // the numbers set here. They are kept as notes; the JSON classes make the document of them.
    struct JsonNote {
        enum class Kind : uint8_t { text, integer, boolean, indexI, indexJ, indexK };
        Kind kind;
        std::string path;
        std::string text;
        int64_t number = 0;
    };
    void updateLastJsonData(TextView path, TextView value);
    void updateLastJsonInt(TextView path, int64_t value);
    void updateLastJsonBool(TextView path, bool value);
    void updateLastJsonDataPrefixed(TextView prefix, TextView name, TextView value);
    void updateLastJsonIntPrefixed(TextView prefix, TextView name, int64_t value);
    void setLastJsonI(int64_t index);
    void setLastJsonJ(int64_t index);
    void setLastJsonK(int64_t index);
    const std::vector<JsonNote>& jsonNotes() const { return m_jsonNotes; }
    void clearLastJsonData() { m_jsonNotes.clear(); }
    void takeJsonNotes(LogBase& other) { m_jsonNotes.swap(other.m_jsonNotes); }
    Ref<ClsJsonObject> getLastJsonDataClone() const;

    int64_t amzClockSkew = 0;  // seconds; request signers subtract it from the clock

protected:
    bool writeData(TextView tag, TextView value) { return m_silent || LogData(tag, value); }

private:
    struct AbortWish {
        std::atomic<uint32_t> number{0};  // counts them, so that each call answers each once
        std::atomic<bool> open{false};    // nobody has answered yet
    };

    std::atomic<bool> m_verbose{false};
    AbortWish m_ownAbort;
    AbortWish* m_abort = &m_ownAbort;
    uint32_t m_answeredAbort = 0;
    bool m_silent = false;
    std::vector<bool> m_silentStack;
    std::vector<bool> m_verboseStack;
    StringBuffer m_options;
    std::vector<JsonNote> m_jsonNotes;
};

// For callers who need a log and want none.
class LogNull final : public LogBase {};

// Logs why something failed, and is that failure: return fail(log, "No such key.");
inline bool fail(LogBase& log, TextView reason) {
    log.LogError(reason);
    return false;
}

// Opens a named context for a scope. A context in which nothing is logged leaves no trace.
class LogContextExitor {
public:
    LogContextExitor(LogBase& log, TextView name, bool enabled = true) : m_log(enabled ? &log : nullptr) {
        if (m_log) m_log->EnterContext(name);
    }
    ~LogContextExitor() {
        if (m_log) m_log->LeaveContext();
    }
    LogContextExitor(const LogContextExitor&) = delete;
    LogContextExitor& operator=(const LogContextExitor&) = delete;

private:
    LogBase* m_log;
};

// Silences a log for a scope.
class SilentLog {
public:
    explicit SilentLog(LogBase& log) : m_log(log) { m_log.pushSilent(true); }
    ~SilentLog() { m_log.popSilent(); }
    SilentLog(const SilentLog&) = delete;
    SilentLog& operator=(const SilentLog&) = delete;

private:
    LogBase& m_log;
};

}  // namespace quarvel
