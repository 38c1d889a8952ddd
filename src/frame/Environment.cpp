#include "frame/Environment.h"

#include "frame/Host.h"
#include "frame/TaskRun.h"
#include "platform/NetworkSocket.h"

namespace quarvel::frame {

using namespace v8;

Local<String> internalized(Isolate* isolate, const char* text) {
    return String::NewFromUtf8(isolate, text, NewStringType::kInternalized).ToLocalChecked();
}

void throwTypeError(Isolate* isolate, const char* text) {
    isolate->ThrowException(Exception::TypeError(internalized(isolate, text)));
}

Environment& Environment::create() {
    auto* self = new Environment(Isolate::GetCurrent());
    for (int i = 0; i < eventFunctions; ++i)
        self->m_events[i].Reset(self->m_isolate,
                                Private::New(self->m_isolate, internalized(self->m_isolate, eventNames[i])));
    self->m_hook = node::AddEnvironmentCleanupHook(self->m_isolate, tearDown, self);
    return *self;
}

MemberData* Environment::keep(const ClassBinding& binding, const Member& member) {
    m_members.push_back(std::unique_ptr<MemberData>(new MemberData{*this, binding, member}));
    return m_members.back().get();
}

Wrapper* Environment::unwrap(const void* key, Local<Value> value) const {
    auto found = m_templates.find(key);
    if (found == m_templates.end() || !found->second.Get(m_isolate)->HasInstance(value)) return nullptr;
    return static_cast<Wrapper*>(nativeOf(value.As<Object>()));
}

void Environment::wrap(Local<Object> object, const ClassBinding& binding, Ref<ClsBase> native) {
    auto* wrapper = new Wrapper{this, &binding, std::move(native), {}};
    m_wrappers.insert(wrapper);
    setNative(object, wrapper);
    wrapper->handle.Reset(m_isolate, object);
    // The second pass may come after the environment is gone: it touches the wrapper alone.
    auto collected = [](const WeakCallbackInfo<Wrapper>& info) {
        Wrapper* dead = info.GetParameter();
        dead->handle.Reset();
        dead->environment->m_wrappers.erase(dead);
        info.SetSecondPassCallback([](const WeakCallbackInfo<Wrapper>& second) {
            std::unique_ptr<Wrapper> last(second.GetParameter());
            second.GetIsolate()->AdjustAmountOfExternalAllocatedMemory(-last->reportedSize);
        });
    };
    wrapper->handle.SetWeak(wrapper, collected, WeakCallbackType::kParameter);
    reportSize(*wrapper);
}

MaybeLocal<Value> Environment::makeObject(const void* key, Ref<ClsBase> native) {
    Local<Context> context = m_isolate->GetCurrentContext();
    Local<Function> constructor;
    if (!classTemplate(key)->GetFunction(context).ToLocal(&constructor)) return {};
    m_adopted = std::move(native);
    Local<Object> object;
    bool made = constructor->NewInstance(context).ToLocal(&object);
    m_adopted = nullptr;
    if (!made) return {};
    return object;
}

void Environment::reportSize(Wrapper& wrapper) {
    constexpr int64_t socketSize = 256 << 10;  // what the system holds for one, and so that a few hundred are noticed
    if (int open = platform::Socket::openCount(); open != m_reportedSockets)
        m_isolate->AdjustAmountOfExternalAllocatedMemory((open - std::exchange(m_reportedSockets, open)) * socketSize);

    ClsBase& object = *wrapper.object;
    if (!object.tryEnterCriticalSection()) return;  // a task is at work: it changes all the time
    auto size = int64_t(wrapper.binding->objectSize + object.log().getHeapSize() + object.getHeapSize());
    object.leaveCriticalSection();
    if (size == wrapper.reportedSize) return;
    m_isolate->AdjustAmountOfExternalAllocatedMemory(size - std::exchange(wrapper.reportedSize, size));
}

void Environment::stopRuns() {
    for (TaskRun* run : m_runs) run->stop();
}

void Environment::finishIfClosing() {
    if (m_closing && m_runs.empty()) finish();
}

void Environment::tearDown(void* self, void (*done)(void*), void* argument) {
    auto* environment = static_cast<Environment*>(self);
    environment->m_closing = true;
    environment->m_done = done;
    environment->m_doneArgument = argument;
    environment->stopRuns();
    environment->finishIfClosing();
}

void Environment::finish() {
    for (Wrapper* wrapper : m_wrappers) delete wrapper;
    auto* done = m_done;
    void* argument = m_doneArgument;
    auto hook = std::move(m_hook);
    delete this;
    done(argument);
}

}  // namespace quarvel::frame
