#pragma once

#include <node.h>
#include <uv.h>

#include "api/Task.h"
#include "frame/Host.h"

namespace quarvel::frame {

class Environment;

// One run of a task, or a chain, on the host's worker pool, and then the call of the function that waits for it.
class TaskRun {
public:
    static void start(Environment& environment, const ClassBinding& binding, Ref<_clsTaskBase> task,
                      v8::Local<v8::Function> callback);

    // Stops the task as soon as it can; one that waits in the pool will not begin.
    void stop() { m_task->retire(); }

private:
    TaskRun(Environment& environment, const ClassBinding& binding, Ref<_clsTaskBase> task,
            v8::Local<v8::Function> callback);
    void complete();

    uv_work_t m_request;
    Environment& m_environment;
    const ClassBinding& m_binding;
    Ref<_clsTaskBase> m_task;
    v8::Global<v8::Function> m_callback;
    CallerContext m_caller;  // runs the callback where promises and AsyncLocalStorage expect it
};

}  // namespace quarvel::frame
