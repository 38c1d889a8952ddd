#include "frame/TaskRun.h"

#include "frame/Environment.h"

namespace quarvel::frame {

using namespace v8;

TaskRun::TaskRun(Environment& environment, const ClassBinding& binding, Ref<_clsTaskBase> task,
                 Local<Function> callback)
    : m_environment(environment),
      m_binding(binding),
      m_task(std::move(task)),
      m_callback(environment.isolate(), callback),
      m_caller(environment.isolate()) {
    m_request.data = this;
}

void TaskRun::start(Environment& environment, const ClassBinding& binding, Ref<_clsTaskBase> task,
                    Local<Function> callback) {
    auto* run = new TaskRun(environment, binding, std::move(task), callback);
    environment.addRun(run);
    run->m_task->claimStreams();
    uv_queue_work(
        node::GetCurrentEventLoop(environment.isolate()), &run->m_request,
        [](uv_work_t* request) { static_cast<TaskRun*>(request->data)->m_task->RunSynchronously(); },
        [](uv_work_t* request, int) { static_cast<TaskRun*>(request->data)->complete(); });
}

void TaskRun::complete() {
    Environment& environment = m_environment;
    environment.removeRun(this);
    {
        std::unique_ptr<TaskRun> self(this);
        Isolate* isolate = environment.isolate();
        HandleScope scope(isolate);
        if (!environment.isClosing()) {
            Local<Function> callback = m_callback.Get(isolate);
            Context::Scope context(callback->GetCreationContextChecked());
            Local<Value> argument;
            if (environment.makeObject(m_binding.key, m_task).ToLocal(&argument))
                m_caller.call(isolate, callback, argument);
        }
    }
    environment.finishIfClosing();
}

}  // namespace quarvel::frame
