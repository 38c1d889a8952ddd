#include "api/Task.h"

#include "api/Stream.h"
#include "core/MethodFrame.h"
#include "crypto/random/Random.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

const char* resultType(Kind kind) {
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

_clsTaskBase::_clsTaskBase() : m_taskId(int(nextUniqueId() & 0x7FFFFFFF)) {}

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

bool _clsTaskBase::refuseToRun(TextView reason) {
    log().LogError(reason);
    log().LogData("taskState", statusText(status()));
    return false;
}

bool _clsTaskBase::beginCancel(TextView tag) {
    if (get_Live()) {
        logTaskStatus(tag, status(), log());
        return true;
    }
    // A run that has just begun owns the log now.
    if (tryEnterCriticalSection()) {
        MethodFrame frame(*this, "Cancel");
        logTaskStatus(tag, status(), frame.log());
        leaveCriticalSection();
    }
    return false;
}

ClsTask::ClsTask(Ref<ClsBase> caller, const ClassBinding& callerClass, const Member& member, Arguments arguments)
    : m_caller(std::move(caller)), m_callerClass(&callerClass), m_member(&member), m_arguments(std::move(arguments)) {
    m_arguments.makeOwned();
    m_caller->keepSettings(m_settings);
    for (auto& value : m_arguments.values())
        if (auto* argument = std::get_if<Ref<ClsBase>>(&value); argument && *argument)
            (*argument)->keepSettings(m_settings);
    setStatus(TaskStatus::loaded);
}

// Of the arguments and the result. Objects among the arguments tell of themselves.
size_t ClsTask::getHeapSize() const {
    auto sizeOf = [](const Arguments::Value& value) -> size_t {
        if (auto* text = std::get_if<XString>(&value)) return text->getSizeUtf8();
        if (auto* bytes = std::get_if<DataBuffer>(&value)) return bytes->getSize();
        return 0;
    };
    size_t size = sizeOf(m_result.value);
    for (auto& value : m_arguments.values()) size += sizeOf(value);
    auto* object = std::get_if<Ref<ClsBase>>(&m_result.value);
    if (!object || !*object || !(*object)->tryEnterCriticalSection()) return size;
    size += (*object)->getHeapSize();
    (*object)->leaveCriticalSection();
    return size;
}

void ClsTask::get_ResultErrorText(XString& out) {
    CritSecExitor lock(m_textLock);
    out.copyFromX(m_resultErrorText);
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
    if (!beginCancel("currentTaskStatus")) return false;
    m_progress.abortRequested = true;
    return true;
}

void ClsTask::retire() {
    _clsTaskBase::retire();
    if (get_Live()) m_progress.abortRequested = true;
}

bool ClsTask::uses(const ClsBase& object) const {
    if (m_caller.get() == &object) return true;
    for (auto& value : m_arguments.values())
        if (auto* argument = std::get_if<Ref<ClsBase>>(&value); argument && argument->get() == &object) return true;
    return false;
}

template <class Act>
static void forEachStream(const ClassBinding& callerClass, const Member& member, const Ref<ClsBase>& caller,
                          const Arguments& arguments, Act act) {
    if (callerClass.key == &classKey<ClsStream>) act(static_cast<ClsStream&>(*caller));
    for (size_t i = 0; i < member.paramCount; ++i)
        if (member.params[i].cls == &classKey<ClsStream>)
            if (auto& stream = arguments.at<Ref<ClsBase>>(i)) act(static_cast<ClsStream&>(*stream));
}

void ClsTask::claimStreams() {
    if (status() != TaskStatus::loaded || !(m_member->flags & runsStream) || m_claimsStreams.exchange(true)) return;
    forEachStream(*m_callerClass, *m_member, m_caller, m_arguments, [](ClsStream& stream) { stream.claimRun(); });
}

void ClsTask::endClaims() {
    if (!m_claimsStreams.exchange(false)) return;
    forEachStream(*m_callerClass, *m_member, m_caller, m_arguments, [](ClsStream& stream) { stream.endClaim(); });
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
    if (status() == TaskStatus::loaded) return runTask(frame.log());
    return refuseToRun("A task can only be run when it is in the loaded state.");
}

bool ClsTask::runTask(LogBase& log) {
    CritSecExitor lock(*this);
    struct RunEnd {
        ~RunEnd() {
            task.endClaims();
            if (!task.m_inChain) task.m_settings.clear();  // a chain may run again
        }
        ClsTask& task;
    } runEnd{*this};
    m_taskSuccess = false;
    if (!m_caller || !m_member) {
        log.LogError("Internal error -- missing caller object or async function.");
        return false;
    }
    if (log.isVerbose()) log.LogInfo("About to call task function...");
    m_progress.begin();
    m_resultType = "void";
    m_result = {};
    setStatus(TaskStatus::running);
    if (isRetired()) {
        setStatus(TaskStatus::aborted);
        return false;
    }
    MethodOutcome outcome;
    KeptSettings::Use settings(m_settings);
    const bool success = callMethod(*m_member, *m_caller, m_arguments, m_result, &m_progress);
    m_taskSuccess = m_member->flags & setsSuccessItself ? outcome.success : success;
    if (!m_result.success && (m_member->result.kind == Kind::text || m_member->result.kind == Kind::object))
        m_result.value = {};
    m_resultType = resultType(m_member->result.kind);
    {
        CritSecExitor textLock(m_textLock);
        m_resultErrorText.takeUtf8Sb(outcome.errorText);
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
    if (!beginCancel("initialTaskStatus")) return false;
    Ref<ClsTask> task = m_tasks.elementAt(m_currentIndex);
    return !task || task->Cancel();
}

void ClsTaskChain::retire() {
    _clsTaskBase::retire();
    if (Ref<ClsTask> task = m_tasks.elementAt(m_currentIndex)) task->retire();
}

void ClsTaskChain::claimStreams() {
    if (status() != TaskStatus::loaded) return;
    for (int i = 0; Ref<ClsTask> task = m_tasks.elementAt(i); ++i) task->claimStreams();
}

bool ClsTaskChain::uses(const ClsBase& object) const {
    for (int i = 0; Ref<ClsTask> task = m_tasks.elementAt(i); ++i)
        if (task->uses(object)) return true;
    return false;
}

bool ClsTaskChain::RunSynchronously() {
    MethodFrame frame(*this, "RunSynchronously");
    if (status() == TaskStatus::loaded) return runTasks(frame.log());
    return refuseToRun("A task chain can only be run when it is in the loaded state.");
}

bool ClsTaskChain::runTasks(LogBase& log) {
    setStatus(TaskStatus::running);
    for (int i = 0; Ref<ClsTask> task = m_tasks.elementAt(i); ++i) {
        m_currentIndex = i;
        bool ran = !isRetired() && task->runTask(log);
        if (!ran) log.LogInfo("Task chain internal failure.");
        if (!ran || (m_stopOnFailedTask && task->resultIsFailure())) {
            while (Ref<ClsTask> next = m_tasks.elementAt(++i)) next->endClaims();
            setStatus(TaskStatus::aborted);
            return false;
        }
    }
    setStatus(TaskStatus::completed);
    return true;
}

}  // namespace quarvel
