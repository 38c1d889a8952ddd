#pragma once

#include "api/AsyncProgress.h"
#include "core/Member.h"
#include "core/PtrArray.h"

namespace quarvel {

enum class TaskStatus { empty = 1, loaded = 2, queued = 3, running = 4, canceled = 5, aborted = 6, completed = 7 };

// What a Task and a TaskChain have in common: a state that can be read while they run, and one run at a time.
// Locks are taken in the order chain, task, caller.
class _clsTaskBase : public ClsBase {
public:
    bool get_Finished() const { return status() >= TaskStatus::canceled; }
    bool get_Inert() const { return status() <= TaskStatus::loaded; }
    bool get_Live() const { return !get_Finished() && !get_Inert(); }
    int get_StatusInt() const { return int(status()); }
    int get_TaskId() const { return m_taskId; }

    virtual bool Cancel() = 0;
    // Runs on the calling thread, in the loaded state alone.
    virtual bool RunSynchronously() = 0;
    // Stops a run as soon as it can, and lets no other begin: those who wait for it are gone.
    virtual void retire() { m_retired = true; }
    // Before a run on another thread: a Stream that it will run belongs to it at once, so that what the program writes
    // meanwhile goes through it.
    virtual void claimStreams() = 0;
    // Whether a run works on this object.
    virtual bool uses(const ClsBase& object) const = 0;
    bool refuseToRun(TextView reason);

protected:
    _clsTaskBase();
    bool isRetired() const { return m_retired; }
    TaskStatus status() const { return m_status; }
    void setStatus(TaskStatus status) { m_status = status; }
    static const char* statusText(TaskStatus status);
    static void logTaskStatus(TextView tag, TaskStatus status, LogBase& log);
    // Logs the state under this tag, and tells whether there is a run to stop.
    bool beginCancel(TextView tag);

private:
    std::atomic<bool> m_retired{false};
    std::atomic<TaskStatus> m_status{TaskStatus::empty};
    const int m_taskId;
};

// One call of a member, to be made later: the object, the member, its arguments, and then what came of it. It works
// with the settings of now. What else the objects hold (a document, an archive's entries) is used as it is then.
class ClsTask final : public _clsTaskBase {
public:
    ClsTask() = default;  // an empty task, which cannot run
    ClsTask(Ref<ClsBase> caller, const ClassBinding& callerClass, const Member& member, Arguments arguments);

    size_t getHeapSize() const override;
    bool get_KeepProgressLog() const { return m_progress.keepProgressLog; }
    void put_KeepProgressLog(bool keep) { m_progress.keepProgressLog = keep; }
    int get_PercentDone() const { return m_progress.lastPercent(); }
    int get_ProgressLogSize() const { return m_progress.progressLogSize(); }
    void get_ResultErrorText(XString& out);
    void get_ResultType(XString& out) { out.setFromUtf8(m_resultType.load()); }
    void get_Status(XString& out);
    bool get_TaskSuccess() const { return m_taskSuccess; }
    void get_UserData(XString& out) const;
    void put_UserData(const XString& text);

    bool Cancel() override;
    void ClearProgressLog() { m_progress.clearProgressLog(); }
    bool CopyResultBytes(DataBuffer& out);
    bool GetResultBytes(DataBuffer& out);
    bool GetResultBool();
    int64_t GetResultInt();
    bool GetResultString(XString& out);
    bool ProgressInfoName(int index, XString& out) { return m_progress.progressInfoName(index, out); }
    bool ProgressInfoValue(int index, XString& out) { return m_progress.progressInfoValue(index, out); }
    void RemoveProgressInfo(int index) { m_progress.removeProgressInfo(index); }
    bool RunSynchronously() override;
    void retire() override;
    void claimStreams() override;
    bool uses(const ClsBase& object) const override;

    // The caller, or the object that the method gave, when it is of this class.
    Ref<ClsBase> GetCallerObject(const void* cls);
    Ref<ClsBase> GetResultObject(const void* cls);

private:
    friend class ClsTaskChain;
    bool runTask(LogBase& log);
    void endClaims();
    // False when the result says that the method failed; a plain number says nothing.
    bool resultIsFailure() const;

    Ref<ClsBase> m_caller;
    const ClassBinding* m_callerClass = nullptr;
    const Member* m_member = nullptr;
    Arguments m_arguments;
    KeptSettings m_settings;  // of the caller, and of objects among the arguments
    Result m_result;
    AsyncProgressEvent m_progress;
    std::atomic<bool> m_taskSuccess{false};
    std::atomic<const char*> m_resultType{"void"};
    bool m_inChain = false;
    std::atomic<bool> m_claimsStreams{false};
    mutable QuarvelCritSec m_textLock;  // for the texts that are read while the task runs
    XString m_resultErrorText;
    XString m_userData;
};

// Tasks that run one after the other.
class ClsTaskChain final : public _clsTaskBase {
public:
    int get_NumTasks();
    void get_Status(XString& out);
    bool get_StopOnFailedTask() const { return m_stopOnFailedTask; }
    void put_StopOnFailedTask(bool stop) { m_stopOnFailedTask = stop; }

    bool Append(ClsTask& task);
    bool Cancel() override;
    Ref<ClsTask> GetTask(int index);
    bool RunSynchronously() override;
    void retire() override;
    void claimStreams() override;
    bool uses(const ClsBase& object) const override;

private:
    bool runTasks(LogBase& log);

    ExtPtrArrayRc<ClsTask> m_tasks;
    std::atomic<int> m_currentIndex{0};
    std::atomic<bool> m_stopOnFailedTask{true};
};

}  // namespace quarvel
