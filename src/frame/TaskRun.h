#pragma once

#include <node.h>
#include <uv.h>

#include <functional>
#include <mutex>

#include "api/Task.h"
#include "frame/Host.h"

namespace quarvel::frame {

class Environment;

// One run of a task, or a chain, on the host's worker pool, and then the call of the function that waits for it.
class TaskRun {
public:
    static void start(Environment& environment, const ClassBinding& binding, Ref<_clsTaskBase> task,
                      v8::Local<v8::Function> callback);

    bool uses(const ClsBase& object) const { return m_task->uses(object); }
    // Waits until the task has ended, and works on it where all threads of the pool have something else to do. False:
    // the function said meanwhile to stop.
    bool finish(const std::function<bool()>& stops);
    // Stops the task as soon as it can; one that waits in the pool will not begin.
    void stop() { m_task->retire(); }

private:
    TaskRun(Environment& environment, const ClassBinding& binding, Ref<_clsTaskBase> task,
            v8::Local<v8::Function> callback);
    void work();
    void complete();

    uv_work_t m_request;
    Environment& m_environment;
    const ClassBinding& m_binding;
    Ref<_clsTaskBase> m_task;
    std::mutex m_running;
    std::atomic<bool> m_hasBegun{false};
    v8::Global<v8::Function> m_callback;
    CallerContext m_caller;  // runs the callback where promises and AsyncLocalStorage expect it
};

}  // namespace quarvel::frame
