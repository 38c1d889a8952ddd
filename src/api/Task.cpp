#include "api/Task.h"

#include "core/MethodFrame.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

std::atomic<int> nextTaskId{1};

const char* kindName(const Arguments::Value& value, Kind kind) {
    if (std::holds_alternative<std::monostate>(value)) return "void";
    switch (kind) {
        case Kind::boolean:
            return "bool";
        case Kind::integer:
            return "int";
        case Kind::unsignedInteger:
            return "ulong";
        case Kind::integer64:
            return "int64";
        case Kind::text:
            return "string";
        case Kind::bytes:
            return "bytes";
        case Kind::object:
            return "object";
        default:
            return "void";
    }
}

}  // namespace

_clsTaskBase::_clsTaskBase() : m_taskId(nextTaskId++ & 0x7FFFFFFF) {}

void _clsTaskBase::SleepMs(int ms) { platform::sleepMs(ms > 0 ? uint32_t(ms) : 0); }

const char* _clsTaskBase::statusText(TaskStatus status) {
    static constexpr const char* texts[] = {"",        "empty",    "loaded",  "queued",
                                            "running", "canceled", "aborted", "completed"};
    return texts[int(status)];
}

void _clsTaskBase::logTaskStatus(TextView tag, TaskStatus status, LogBase& log) {
    StringBuffer name("TASK_STATUS_");
    name.append(statusText(status));
    name.toUpperCase();
    log.LogDataSb(tag, name);
}

bool _clsTaskBase::refuseToRun(TextView what) {
    StringBuffer text("A ");
    text.append2(what, " can only be run when it is in the loaded state.");
    log().LogError(text);
    log().LogData("taskState", statusText(status()));
    return false;
}

ClsTask::ClsTask(Ref<ClsBase> caller, const ClassBinding& callerClass, const Member& member, Arguments arguments)
    : m_caller(std::move(caller)), m_callerClass(&callerClass), m_member(&member), m_arguments(std::move(arguments)) {
    m_arguments.makeOwned();
    setStatus(TaskStatus::loaded);
}

void ClsTask::get_ResultErrorText(XString& out) {
    CritSecExitor lock(m_textLock);
    out.copyFromX(m_resultErrorText);
}

void ClsTask::get_ResultType(XString& out) {
    bool done = get_Finished();
    out.setFromUtf8(done && m_member ? kindName(m_result.value, m_member->result.kind) : "void");
}

void ClsTask::get_Status(XString& out) { out.setFromUtf8(statusText(status())); }

void ClsTask::get_UserData(XString& out) const {
    CritSecExitor lock(m_textLock);
    out.copyFromX(m_userData);
}

void ClsTask::put_UserData(const XString& text) {
    CritSecExitor lock(m_textLock);
    m_userData.copyFromX(text);
}

bool ClsTask::Cancel() {
    if (!get_Live()) return false;
    m_progress.abortRequested = true;
    return true;
}

bool ClsTask::CopyResultBytes(DataBuffer& out) {
    MethodFrame frame(*this, "CopyResultBytes");
    auto* bytes = std::get_if<DataBuffer>(&m_result.value);
    if (bytes) out.copyFrom(*bytes);
    return bytes;
}

bool ClsTask::GetResultBytes(DataBuffer& out) {
    MethodFrame frame(*this, "GetResultBytes");
    auto* bytes = std::get_if<DataBuffer>(&m_result.value);
    if (bytes) out.takeDb(*bytes);
    return bytes;
}

bool ClsTask::GetResultBool() {
    MethodFrame frame(*this, "GetResultBool");
    if (auto* truth = std::get_if<bool>(&m_result.value)) return *truth;
    if (auto* number = std::get_if<int64_t>(&m_result.value)) return *number != 0;
    if (auto* object = std::get_if<Ref<ClsBase>>(&m_result.value)) return bool(*object);
    return !std::holds_alternative<std::monostate>(m_result.value);
}

int64_t ClsTask::GetResultInt() {
    MethodFrame frame(*this, "GetResultInt");
    auto* number = std::get_if<int64_t>(&m_result.value);
    return number ? *number : 0;
}

bool ClsTask::GetResultString(XString& out) {
    MethodFrame frame(*this, "GetResultString");
    auto* text = std::get_if<XString>(&m_result.value);
    if (text) out.copyFromX(*text);
    return text;
}

Ref<ClsBase> ClsTask::GetCallerObject(const void* cls) {
    MethodFrame frame(*this, "GetCallerObject");
    return m_callerClass && m_callerClass->key == cls ? m_caller : nullptr;
}

Ref<ClsBase> ClsTask::GetResultObject(const void* cls) {
    MethodFrame frame(*this, "GetResultObject");
    auto* object = std::get_if<Ref<ClsBase>>(&m_result.value);
    return object && m_member->result.cls == cls ? *object : nullptr;
}

bool ClsTask::RunSynchronously() {
    MethodFrame frame(*this, "RunSynchronously");
    return status() == TaskStatus::loaded ? runTask(frame.log()) : refuseToRun("task");
}

bool ClsTask::runTask(LogBase& log) {
    CritSecExitor lock(*this);
    m_taskSuccess = false;
    if (!m_caller || !m_member) {
        log.LogError("Internal error -- missing caller object or async function.");
        return false;
    }
    if (log.isVerbose()) log.LogInfo("About to call task function...");
    m_progress.begin();
    m_result = {};
    setStatus(TaskStatus::running);
    try {
        m_member->call(*m_caller, m_arguments, m_result, &m_progress);
    } catch (const std::exception&) {
        m_result = {};  // the method's log says that it failed
    }
    if (!m_result.success && m_member->result.kind != Kind::boolean && m_member->result.kind != Kind::bytes)
        m_result.value = {};
    m_taskSuccess =
        m_member->flags & setsSuccessItself ? m_caller->get_LastMethodSuccess() : hasSucceeded(*m_member, m_result);
    XString text;
    m_caller->get_LastErrorText(text);
    {
        CritSecExitor textLock(m_textLock);
        m_resultErrorText.takeX(text);
    }
    setStatus(m_progress.abortRequested ? TaskStatus::aborted : TaskStatus::completed);
    m_progress.TaskCompleted(*this);
    return true;
}

bool ClsTask::resultIsFailure() const {
    Kind kind = m_member ? m_member->result.kind : Kind::none;
    bool plainNumber = kind == Kind::none || kind == Kind::integer || kind == Kind::unsignedInteger ||
                       kind == Kind::integer64 || kind == Kind::number;
    bool tells = !plainNumber || (m_member->flags & succeedsUnlessNegative);
    return tells && !m_taskSuccess;
}

int ClsTaskChain::get_NumTasks() {
    MethodFrame frame(*this, "NumTasks");
    return m_tasks.getSize();
}

void ClsTaskChain::get_Status(XString& out) {
    MethodFrame frame(*this, "Status");
    out.setFromUtf8(statusText(status()));
}

bool ClsTaskChain::Append(ClsTask& task) {
    MethodFrame frame(*this, "Append");
    CritSecExitor taskLock(task);
    if (task.m_inChain) {
        frame.log().LogError("Task is already contained in a task chain.");
        return false;
    }
    task.m_inChain = true;
    m_tasks.appendRefCounted(Ref<ClsTask>(task));
    setStatus(TaskStatus::loaded);
    return true;
}

Ref<ClsTask> ClsTaskChain::GetTask(int index) {
    MethodFrame frame(*this, "GetTask");
    return m_tasks.elementAt(index);
}

bool ClsTaskChain::Cancel() {
    if (!get_Live()) return false;
    Ref<ClsTask> task = m_tasks.elementAt(m_currentIndex);
    return !task || task->Cancel();
}

bool ClsTaskChain::RunSynchronously() {
    MethodFrame frame(*this, "RunSynchronously");
    return status() == TaskStatus::loaded ? runTasks(frame.log()) : refuseToRun("task chain");
}

bool ClsTaskChain::runTasks(LogBase& log) {
    setStatus(TaskStatus::running);
    for (int i = 0; Ref<ClsTask> task = m_tasks.elementAt(i); ++i) {
        m_currentIndex = i;
        bool ran = task->runTask(log);
        if (!ran) log.LogInfo("Task chain internal failure.");
        if (!ran || (m_stopOnFailedTask && task->resultIsFailure())) {
            setStatus(TaskStatus::aborted);
            return false;
        }
    }
    setStatus(TaskStatus::completed);
    return true;
}

}  // namespace quarvel
