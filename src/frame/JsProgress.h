#pragma once

#include "frame/Environment.h"

namespace quarvel::frame {

// Turns the progress of one synchronous call into calls of the object's event functions. A truthy answer stops
// the method; so does an exception, which is thrown again after the method has ended.
class JsProgressEvent final : public ProgressEvent {
public:
    JsProgressEvent(Environment& environment, v8::Local<v8::Object> self) : m_environment(environment), m_self(self) {}

    bool wantsPercentages() const override;
    void PercentDone(int percent, bool& abort) override;
    void AbortCheck(bool& abort) override;
    void ProgressInfo(const char* name, const char* value) override;

    bool hasThrown() const { return m_stopped; }
    // Makes the exception pending again.
    void rethrow();

private:
    bool call(EventFunction which, int count, v8::Local<v8::Value>* arguments);

    Environment& m_environment;
    v8::Local<v8::Object> m_self;
    v8::Global<v8::Value> m_exception;
    bool m_stopped = false;
};

// The accessors of the three event properties. The functions live in the JavaScript object itself, so that an
// object whose function mentions it can be collected.
void getEventFunction(v8::Local<v8::Name> name, const v8::PropertyCallbackInfo<v8::Value>& info);
void setEventFunction(v8::Local<v8::Name> name, v8::Local<v8::Value> value, const v8::PropertyCallbackInfo<void>& info);

}  // namespace quarvel::frame
