#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "core/Guarded.h"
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
//
// The texts are an interface: programs look for them in LastErrorText. So they stay letter for letter, slips and all;
// new ones may come beside them.
class LogBase {
public:
    LogBase() = default;
    virtual ~LogBase() = default;
    LogBase(const LogBase&) = delete;
    LogBase& operator=(const LogBase&) = delete;

    virtual void LogError(TextView) {}
    virtual void LogInfo(TextView) {}
    virtual void LogXml(TextView) {}
    virtual void LogData(TextView /*tag*/, TextView /*value*/) {}
    virtual void EnterContext(TextView) {}
    virtual void LeaveContext() {}
    virtual void ClearLog() {}
    virtual void LastErrorText(StringBuffer&) {}
    virtual void LastErrorHtml(StringBuffer&) {}
    virtual void LastErrorXml(StringBuffer&) {}

    // Values in their usual forms
    void LogDataLong(TextView tag, int64_t value);
    void LogDataUint32(TextView tag, uint32_t value) { LogDataLong(tag, value); }
    void LogDataInt64(TextView tag, int64_t value) { LogDataLong(tag, value); }
    void LogHex(TextView tag, uint32_t value);
    void LogDataBool(TextView tag, bool value);
    void LogDataDouble(TextView tag, double value, int decimals);
    void LogDataSb(TextView tag, const StringBuffer& value) { writeData(tag, value); }
    void LogDataX(TextView tag, const XString& value) { writeData(tag, value); }
    void LogBracketed(TextView tag, TextView value);
    void LogDataTrimmed(TextView tag, const StringBuffer& value);
    void LogDataSbTrailingTrim(TextView tag, const StringBuffer& value);
    // At most this many bytes, cut between characters, and "..." for the rest.
    void LogDataMax(TextView tag, TextView value, size_t maxBytes);
    void LogDataSbN(TextView tag, const StringBuffer& value, size_t maxBytes) { LogDataMax(tag, value, maxBytes); }
    void LogDataBase64(TextView tag, const void* bytes, size_t count);
    void LogDataHex(TextView tag, const void* bytes, size_t count);
    void LogDataHexDb(TextView tag, const DataBuffer& data);
    void LogDataHexDump(TextView tag, const void* bytes, size_t count);
    void LogDataQP(TextView tag, const void* bytes, size_t count);
    void LogDataQpStr(TextView tag, TextView text);
    void LogDataQpSb(TextView tag, const StringBuffer& text) { LogDataQpStr(tag, text); }
    void LogDataHash(TextView tag, TextView hash, TextView encoding, const void* bytes, size_t count);
    void LogDataSysTime(TextView tag, const QuarvelSysTime& time);
    void LogCurrentDateTime(TextView tag, bool gmt);
    void LogTimestamp(TextView tag);
    void LogElapsedMs(TextView tag, uint32_t startTick);
    // The system's last error of this thread, in words and as its number.
    void LogLastWindowsError();
    void LogWindowsError(uint32_t code);
    void LogMemoryAllocFailure(int failurePoint, uint64_t numBytes);
    // What to tell who still uses the library after he has cleaned it up.
    void logCleanupAdvice(bool wasCleanedUp);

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
    // the numbers set here. They are kept as notes; the JSON classes make the document of them. The notes have a lock
    // of their own, since a call that ends hands them to the object while others read or write there.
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
    std::vector<JsonNote> jsonNotes() const { return m_jsonNotes.snapshot(); }
    // How many values were recorded at paths that begin and end so.
    size_t countLastJsonData(TextView pathBegins, TextView pathEnds = "") const;
    void clearLastJsonData() { shortenLastJsonData(0); }
    // Forgets what was recorded after the first so many values: for work that is tried in another way.
    void shortenLastJsonData(size_t count) {
        m_jsonNotes.change([&](auto& notes) { notes.resize(std::min(count, notes.size())); });
    }
    void takeJsonNotes(LogBase& other);
    Ref<ClsJsonObject> getLastJsonDataClone() const;

    int64_t amzClockSkew = 0;  // seconds; request signers subtract it from the clock

protected:
    void writeData(TextView tag, TextView value) {
        if (!m_silent) LogData(tag, value);
    }

private:
    void note(JsonNote note);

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
    Guarded<std::vector<JsonNote>> m_jsonNotes;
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
