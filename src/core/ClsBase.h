#pragma once

#include "core/Guarded.h"
#include "core/Logger.h"
#include "core/Ref.h"

namespace quarvel {

class ClsJsonObject;
class DataBuffer;
class _qvCharset;

// The base of every class that JavaScript sees: a shared object with a lock, a log, and what all
// classes have in common. Its methods follow one frame, MethodFrame.h.
class ClsBase : public RefCountedObject {
public:
    // The object as text, for classes that have such a form.
    virtual bool toString(XString& out);
    // The memory that the object's content takes, so that the garbage collector knows what it would free.
    virtual size_t getHeapSize() const { return 0; }
    // The settings that a task keeps as they are when it is made. A class adds its own to those of its base.
    virtual void keepSettings(KeptSettings& kept) const { kept.keep(m_options); }

    bool get_LastMethodSuccess() const { return m_lastMethodSuccess.load(std::memory_order_relaxed); }
    void put_LastMethodSuccess(bool success) { m_lastMethodSuccess.store(success, std::memory_order_relaxed); }
    void get_LastErrorText(XString& out);
    void get_LastErrorHtml(XString& out);
    void get_LastErrorXml(XString& out);
    bool get_VerboseLogging() const { return m_log.isVerbose(); }
    void put_VerboseLogging(bool verbose) { m_log.setVerbose(verbose); }
    void get_DebugLogFilePath(XString& out) const { m_log.getDebugLogFilePath(out); }
    void put_DebugLogFilePath(const XString& path) { m_log.setDebugLogFilePath(path); }
    void get_Version(XString& out) const;
    void get_UncommonOptions(XString& out) const;
    virtual void put_UncommonOptions(const XString& options);
    int get_HeartbeatMs() const { return m_heartbeatMs; }
    void put_HeartbeatMs(int ms) { m_heartbeatMs = ms; }
    int get_PercentDoneScale() const { return m_percentDoneScale; }
    void put_PercentDoneScale(int scale);
    bool get_AbortCurrent() const { return m_log.abortRequested(); }
    void put_AbortCurrent(bool abort) { m_log.requestAbort(abort); }
    Ref<ClsJsonObject> LastJsonData();
    void SleepMs(int ms);

    _qvLogger& log() { return m_log; }
    const _qvLogger& log() const { return m_log; }

    // Makes the log say that this method succeeded or failed, and nothing else.
    void logSuccessFailure(TextView method, bool success);

    // Text to bytes and back, by a charset's name, which may begin with "bom:", "bom-" or "no-bom-".
    // Bytes are appended. A character that the charset lacks fails the conversion.
    static bool prepInputString(const _qvCharset& charset, const XString& text, DataBuffer& out, bool wantBom,
                                bool hint, LogBase& log);
    static bool convertToBytesByCharsetName(TextView charset, const XString& text, DataBuffer& out, bool hint,
                                            LogBase& log);
    static bool convertToBytesByCharsetNameBom(TextView charset, const XString& text, DataBuffer& out, LogBase& log);
    static bool convertToBytesCp(int codePage, bool preamble, const XString& text, DataBuffer& out, LogBase& log);
    static bool bytesToTextByCharsetName(TextView charset, const DataBuffer& bytes, XString& out, LogBase& log);
    static bool bytesToTextCp(int codePage, const DataBuffer& bytes, XString& out, LogBase& log);

protected:
    ClsBase() = default;
    ~ClsBase() override = default;

    std::atomic<bool> m_clearLog{true};  // while off, a method adds to the log of the one before

private:
    friend class MethodFrame;
    _qvLogger m_log;
    Guarded<StringBuffer> m_options;
    std::atomic<uint32_t> m_optionsChanges{0};
    uint32_t m_optionsInLog = 0;
    std::atomic<bool> m_lastMethodSuccess{true};
    std::atomic<int> m_heartbeatMs{0};
    std::atomic<int> m_percentDoneScale{100};
};

}  // namespace quarvel
