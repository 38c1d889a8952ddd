#include "frame/JsProgress.h"

#include <cstring>

#include "frame/Host.h"

namespace quarvel::frame {

using namespace v8;

bool JsProgressEvent::call(EventFunction which, int count, Local<Value>* arguments) {
    if (m_stopped) return true;
    Isolate* isolate = m_environment.isolate();
    Local<Context> context = isolate->GetCurrentContext();
    Local<Value> function, answer;
    if (!m_self->GetPrivate(context, m_environment.eventKey(which)).ToLocal(&function) || !function->IsFunction())
        return false;
    TryCatch exceptions(isolate);
    if (function.As<Function>()->Call(context, context->Global(), count, arguments).ToLocal(&answer))
        return answer->BooleanValue(isolate);
    m_stopped = true;
    if (exceptions.HasTerminated())
        exceptions.ReThrow();
    else
        m_exception.Reset(isolate, exceptions.Exception());
    return true;
}

bool JsProgressEvent::wantsPercentages() const {
    Isolate* isolate = m_environment.isolate();
    HandleScope scope(isolate);
    Local<Value> function;
    return m_self->GetPrivate(isolate->GetCurrentContext(), m_environment.eventKey(percentDone)).ToLocal(&function) &&
           function->IsFunction();
}

void JsProgressEvent::PercentDone(int percent, bool& abort) {
    HandleScope scope(m_environment.isolate());
    Local<Value> argument = Integer::New(m_environment.isolate(), percent);
    abort = call(percentDone, 1, &argument);
}

void JsProgressEvent::AbortCheck(bool& abort) {
    HandleScope scope(m_environment.isolate());
    abort = call(abortCheck, 0, nullptr);
}

void JsProgressEvent::ProgressInfo(const char* name, const char* value) {
    Isolate* isolate = m_environment.isolate();
    HandleScope scope(isolate);
    Local<String> texts[2];
    if (!String::NewFromUtf8(isolate, name).ToLocal(&texts[0]) ||
        !String::NewFromUtf8(isolate, value).ToLocal(&texts[1]))
        return;
    Local<Value> arguments[] = {texts[0], texts[1]};
    call(progressInfo, 2, arguments);
    abortRequested = m_stopped;  // this event has no answer: the next question stops the method
}

void JsProgressEvent::rethrow() {
    if (!m_exception.IsEmpty()) m_environment.isolate()->ThrowException(m_exception.Get(m_environment.isolate()));
}

namespace {

EventFunction eventOf(Isolate* isolate, Local<Name> name) {
    String::Utf8Value text(isolate, name);
    int which = 0;
    while (which < eventFunctions && std::strcmp(*text, eventNames[which]) != 0) ++which;
    return EventFunction(which);
}

}  // namespace

void getEventFunction(Local<Name> name, const PropertyCallbackInfo<Value>& info) {
    auto& environment = *static_cast<Environment*>(info.Data().As<External>()->Value());
    Local<Value> function;
    Local<Private> key = environment.eventKey(eventOf(info.GetIsolate(), name));
    if (holderOf(info)->GetPrivate(info.GetIsolate()->GetCurrentContext(), key).ToLocal(&function))
        info.GetReturnValue().Set(function);
}

void setEventFunction(Local<Name> name, Local<Value> value, const PropertyCallbackInfo<void>& info) {
    if (!value->IsFunction() && !value->IsNullOrUndefined()) return;
    auto& environment = *static_cast<Environment*>(info.Data().As<External>()->Value());
    Local<Private> key = environment.eventKey(eventOf(info.GetIsolate(), name));
    (void)holderOf(info)->SetPrivate(info.GetIsolate()->GetCurrentContext(), key, value);
}

}  // namespace quarvel::frame
