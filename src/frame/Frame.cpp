#include "frame/Frame.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "core/MethodFrame.h"
#include "frame/Convert.h"
#include "frame/Description.h"
#include "frame/Host.h"
#include "frame/JsProgress.h"
#include "frame/TaskRun.h"

namespace quarvel {

// The bindings of all classes, listed by the build from the files of src/bind.
#define CLASS(binding) extern const ClassBinding binding;
#include "Classes.inc"
#undef CLASS

namespace frame {

using namespace v8;

namespace {

constexpr const ClassBinding* classes[] = {
#define CLASS(binding) &binding,
#include "Classes.inc"
#undef CLASS
};

template <void (ClsBase::*getter)(XString&)>
void textGetter(ClsBase& object, const Arguments&, Result& result, ProgressEvent*) {
    XString text;
    (object.*getter)(text);
    result.value = std::move(text);
    result.success = true;
}
template <void (ClsBase::*getter)(XString&) const>
void textGetter(ClsBase& object, const Arguments&, Result& result, ProgressEvent*) {
    XString text;
    (object.*getter)(text);
    result.value = std::move(text);
    result.success = true;
}
template <bool (ClsBase::*getter)() const>
void flagGetter(ClsBase& object, const Arguments&, Result& result, ProgressEvent*) {
    result.value = (object.*getter)();
    result.success = true;
}
template <void (ClsBase::*setter)(bool)>
void flagSetter(ClsBase& object, const Arguments& arguments, Result&, ProgressEvent*) {
    (object.*setter)(arguments.at<bool>(0));
}
void debugPathSetter(ClsBase& object, const Arguments& arguments, Result&, ProgressEvent*) {
    object.put_DebugLogFilePath(arguments.at<XString>(0));
}

constexpr Param flagParam{Kind::boolean}, textParam{Kind::text};
constexpr Member successMember = {"LastMethodSuccess",
                                  flagGetter<&ClsBase::get_LastMethodSuccess>,
                                  flagSetter<&ClsBase::put_LastMethodSuccess>,
                                  &flagParam,
                                  1,
                                  isProperty,
                                  flagParam};
constexpr Member logMembers[] = {
    {"LastErrorText", textGetter<&ClsBase::get_LastErrorText>, nullptr, nullptr, 0, isProperty, textParam},
    {"LastErrorHtml", textGetter<&ClsBase::get_LastErrorHtml>, nullptr, nullptr, 0, isProperty, textParam},
    {"LastErrorXml", textGetter<&ClsBase::get_LastErrorXml>, nullptr, nullptr, 0, isProperty, textParam},
    {"VerboseLogging", flagGetter<&ClsBase::get_VerboseLogging>, flagSetter<&ClsBase::put_VerboseLogging>, &flagParam,
     1, isProperty, flagParam},
    {"DebugLogFilePath", textGetter<&ClsBase::get_DebugLogFilePath>, debugPathSetter, &textParam, 1, isProperty,
     textParam},
    {"Version", textGetter<&ClsBase::get_Version>, nullptr, nullptr, 0, isProperty, textParam},
};

// What the host calls. It cannot pass on what C++ throws, which becomes an exception of JavaScript.
template <auto callback, class... Info>
void guarded(Info... info) {
    try {
        callback(info...);
    } catch (const std::exception&) {
        Isolate* isolate = Isolate::GetCurrent();
        isolate->ThrowException(Exception::RangeError(internalized(isolate, "Out of memory")));
    }
}

template <class Info>
MemberData& dataOf(const Info& info) {
    return *static_cast<MemberData*>(info.Data().template As<External>()->Value());
}

// One call of a method, which holds its object and its arguments for as long as it lasts.
struct MethodCall {
    explicit MethodCall(const FunctionCallbackInfo<Value>& info)
        : data(dataOf(info)),
          environment(data.environment),
          wrapper(environment.unwrap(data.binding.key, info.This())) {}

    ~MethodCall() { reuseArguments(environment, arguments); }

    // Finds the object and reads the arguments. False: the call is over, perhaps with an exception.
    bool begin(const FunctionCallbackInfo<Value>& info) {
        if (!wrapper) return false;
        object = wrapper->object;
        object->put_LastMethodSuccess(false);
        int count = data.member.paramCount;
        if (info.Length() != count) return refuseCount(data.member, info);
        arguments.reserve(size_t(count));
        for (int i = 0; i < count; ++i)
            if (!readArgument({environment, data.member, data.member.params[i]}, info[i], arguments, memory))
                return false;
        return true;
    }

    MemberData& data;
    Environment& environment;
    Wrapper* wrapper;
    Ref<ClsBase> object;
    Arguments arguments;
    std::vector<std::shared_ptr<BackingStore>> memory;  // of Buffers
};

// Objects whose method is running, and has called JavaScript, refuse a second method.
constexpr const char* busyText = "The object is at work: an event function cannot call its methods.";

template <class Uses>
bool isBusy(const Environment& environment, Uses uses) {
    return std::any_of(environment.running.begin(), environment.running.end(), uses);
}
bool isBusy(const Environment& environment, const ClsBase& object) {
    return isBusy(environment, [&](const ClsBase* busy) { return busy == &object; });
}

// The object of a call, and those among its arguments.
template <class Act>
void forEachObject(const ClsBase& object, const Arguments& arguments, Act act) {
    act(&object);
    for (auto& value : arguments.values())
        if (auto* argument = std::get_if<Ref<ClsBase>>(&value); argument && *argument) act(argument->get());
}

// The log of a method that is running stays with that method.
void logRefusal(const Environment& environment, ClsBase& object, const char* method) {
    if (isBusy(environment, object)) {
        object.log().LogError(busyText);
        return;
    }
    MethodFrame frame(object, method);
    frame.log().LogError(busyText);
    frame.finish(false);
}

void onMethod(const FunctionCallbackInfo<Value>& info) {
    MethodCall call(info);
    if (!call.begin(info)) return;
    auto& [data, environment, wrapper, object, arguments, memory] = call;

    auto& running = environment.running;
    bool busy = false;
    if (!running.empty())
        forEachObject(*object, arguments, [&](const ClsBase* one) { busy |= isBusy(call.environment, *one); });

    Result result;
    JsProgressEvent progress(environment, info.This());
    if (busy) {
        logRefusal(environment, *object, data.member.name);
        if (data.member.flags & succeedsUnlessNegative) result.value = int64_t(-1);
    } else {
        bool listens = data.member.flags & takesProgress && data.binding.flags & withEvents;
        size_t before = running.size();
        if (listens) forEachObject(*object, arguments, [&](const ClsBase* one) { running.push_back(one); });
        bool success = callMethod(data.member, *object, arguments, result, listens ? &progress : nullptr);
        running.resize(before);
        object->put_LastMethodSuccess(success);
    }
    if (progress.hasThrown()) {
        object->put_LastMethodSuccess(false);
        return progress.rethrow();
    }
    Local<Value> value;
    if (!makeValue(environment, data.member, result, *object).ToLocal(&value)) return;
    environment.reportSize(*wrapper);
    // Objects among the arguments may have been filled.
    for (int i = 0; i < data.member.paramCount; ++i)
        if (data.member.params[i].kind == Kind::object)
            if (Wrapper* filled = environment.unwrap(data.member.params[i].cls, info[i]))
                environment.reportSize(*filled);
    info.GetReturnValue().Set(value);
}

void onAsyncMethod(const FunctionCallbackInfo<Value>& info) {
    MethodCall call(info);
    if (!call.begin(info)) return;
    auto& [data, environment, wrapper, object, arguments, memory] = call;
    auto task = makeRef<ClsTask>(object, data.binding, data.member, std::move(arguments));
    // The log of a method that is running stays with that method.
    if (!isBusy(environment, *object) && object->tryEnterCriticalSection()) {
        const bool before = object->get_LastMethodSuccess();  // of a method that has run
        object->logSuccessFailure(data.member.name, true);
        object->put_LastMethodSuccess(before);
        object->leaveCriticalSection();
    }
    Local<Value> value;
    if (environment.makeObject(&classKey<ClsTask>, std::move(task)).ToLocal(&value)) info.GetReturnValue().Set(value);
}

void onGetter(Local<Name>, const PropertyCallbackInfo<Value>& info) {
    MemberData& data = dataOf(info);
    Wrapper* wrapper = data.environment.unwrap(data.binding.key, holderOf(info));
    if (!wrapper) return;
    Ref<ClsBase> object = wrapper->object;
    Result result;
    callMethod(data.member, *object, {}, result, nullptr);
    Local<Value> value;
    if (makeValue(data.environment, data.member, result, *object).ToLocal(&value)) info.GetReturnValue().Set(value);
}

void onSetter(Local<Name>, Local<Value> value, const PropertyCallbackInfo<void>& info) {
    MemberData& data = dataOf(info);
    Wrapper* wrapper = data.environment.unwrap(data.binding.key, holderOf(info));
    if (!wrapper) return;
    const Place place{data.environment, data.member, data.member.params[0]};
    if (data.member.flags & secretValue && refuseMissingSecret(place, value)) return;
    Ref<ClsBase> object = wrapper->object;
    Arguments arguments;
    std::vector<std::shared_ptr<BackingStore>> memory;
    if (!readArgument(place, value, arguments, memory)) return;
    Result result;
    data.member.put(*object, arguments, result, nullptr);
    data.environment.reportSize(*wrapper);
}

// Of a read-only property. It keeps its value, and Object.assign copies the settings of an object to another one.
void ignoreValue(Local<Name>, Local<Value>, const PropertyCallbackInfo<void>&) {}

// Task.Run and TaskChain.Run: with a function on the worker pool, else at once.
void onRun(const FunctionCallbackInfo<Value>& info) {
    MemberData& data = dataOf(info);
    Wrapper* wrapper = data.environment.unwrap(data.binding.key, info.This());
    if (!wrapper) return;
    Ref<_clsTaskBase> task(static_cast<_clsTaskBase*>(wrapper->object.get()));
    if (info.Length() && info[0]->IsFunction()) {
        TaskRun::start(data.environment, data.binding, std::move(task), info[0].As<Function>());
        info.GetReturnValue().Set(true);
    } else if (isBusy(data.environment, [&](const ClsBase* busy) { return task->uses(*busy); })) {
        info.GetReturnValue().Set(task->refuseToRun(busyText));
    } else {
        info.GetReturnValue().Set(task->RunSynchronously());
        data.environment.reportSize(*wrapper);
    }
}

// LoadTaskCaller and LoadTaskResult: from now on the JavaScript object stands for what the task holds.
template <Ref<ClsBase> (ClsTask::*get)(const void*)>
void onLoadFromTask(const FunctionCallbackInfo<Value>& info) {
    MethodCall call(info);
    if (!call.begin(info)) return;
    auto& task = static_cast<ClsTask&>(*call.arguments.at<Ref<ClsBase>>(0));
    Ref<ClsBase> held = (task.*get)(call.data.binding.key);
    if (held) {
        call.wrapper->object = held;
        held->put_LastMethodSuccess(true);
    }
    info.GetReturnValue().Set(bool(held));
}

constexpr Param taskParam{Kind::object, false, &classKey<ClsTask>};
constexpr Member runMember = {"Run", nullptr, nullptr, nullptr, 0, plain, flagParam};
constexpr Member loadCallerMember = {"LoadTaskCaller", nullptr, nullptr, &taskParam, 1, plain, flagParam};
constexpr Member loadResultMember = {"LoadTaskResult", nullptr, nullptr, &taskParam, 1, plain, flagParam};

void onConstruct(const FunctionCallbackInfo<Value>& info) {
    MemberData& data = dataOf(info);
    if (!info.IsConstructCall()) {
        Local<Value> value;
        if (data.environment.makeObject(data.binding.key, nullptr).ToLocal(&value)) info.GetReturnValue().Set(value);
        return;
    }
    Ref<ClsBase> native = data.environment.takeAdopted();
    data.environment.wrap(info.This(), data.binding, native ? std::move(native) : data.binding.create());
}

class ClassSetup {
public:
    ClassSetup(Environment& environment, const ClassBinding& binding)
        : m_environment(environment),
          m_isolate(environment.isolate()),
          m_binding(binding),
          m_template(FunctionTemplate::New(m_isolate, guarded<onConstruct>, dataFor(successMember))),
          m_signature(Signature::New(m_isolate, m_template)) {
        m_template->SetClassName(internalized(m_isolate, binding.name));
        m_template->InstanceTemplate()->SetInternalFieldCount(1);
        environment.setClassTemplate(binding.key, m_template);
    }

    void addMembers() {
        addProperty(successMember);
        if (!(m_binding.flags & withoutLog))
            for (auto& member : logMembers) addProperty(member);
        for (size_t i = 0; i < m_binding.memberCount; ++i) {
            const Member& member = m_binding.members[i];
            if (member.flags & isProperty) {
                addProperty(member);
                continue;
            }
            addMethod(member.name, guarded<onMethod>, member);
            if (member.flags & withAsync)
                addMethod((std::string(member.name) + "Async").c_str(), guarded<onAsyncMethod>, member);
        }
        if (m_binding.flags & runsAsTask) addMethod("Run", guarded<onRun>, runMember);
        if (m_binding.flags & withTaskCaller)
            addMethod("LoadTaskCaller", guarded<onLoadFromTask<&ClsTask::GetCallerObject>>, loadCallerMember);
        if (m_binding.flags & withTaskResult)
            addMethod("LoadTaskResult", guarded<onLoadFromTask<&ClsTask::GetResultObject>>, loadResultMember);
        if (m_binding.flags & withEvents)
            for (auto* name : eventNames)
                m_template->InstanceTemplate()->SetNativeDataProperty(internalized(m_isolate, name), getEventFunction,
                                                                      setEventFunction,
                                                                      External::New(m_isolate, &m_environment));
    }

    Local<Function> constructor(Local<Context> context) { return m_template->GetFunction(context).ToLocalChecked(); }

private:
    Local<External> dataFor(const Member& member) {
        return External::New(m_isolate, m_environment.keep(m_binding, member));
    }
    void addProperty(const Member& member) {
        AccessorNameGetterCallback get = guarded<onGetter>;
        AccessorNameSetterCallback put = guarded<onSetter>;
        const bool isSecret = member.flags & secretValue || (member.put && member.params[0].secret);
        m_template->InstanceTemplate()->SetNativeDataProperty(internalized(m_isolate, member.name), get,
                                                              member.put ? put : ignoreValue, dataFor(member),
                                                              isSecret ? DontEnum : None);
    }
    void addMethod(const char* name, FunctionCallback callback, const Member& member) {
        auto function = FunctionTemplate::New(m_isolate, callback, dataFor(member), m_signature);
        function->SetClassName(internalized(m_isolate, name));
        m_template->PrototypeTemplate()->Set(internalized(m_isolate, name), function);
    }

    Environment& m_environment;
    Isolate* m_isolate;
    const ClassBinding& m_binding;
    Local<FunctionTemplate> m_template;
    Local<Signature> m_signature;
};

void stopTasks(const FunctionCallbackInfo<Value>& info) {
    static_cast<Environment*>(info.Data().As<External>()->Value())->stopRuns();
}

void describeMembers(const FunctionCallbackInfo<Value>& info) {
    std::string text = describe(classes);
    info.GetReturnValue().Set(String::NewFromUtf8(info.GetIsolate(), text.c_str()).ToLocalChecked());
}

}  // namespace

void setUp(Local<Object> exports, Local<Context> context) {
    Environment& environment = Environment::create();
    Isolate* isolate = environment.isolate();
    bool testing = std::getenv("QUARVEL_TEST_CLASSES");
    for (auto* binding : classes) {
        if (binding->flags & forTests && !testing) continue;
        HandleScope scope(isolate);
        ClassSetup setup(environment, *binding);
        setup.addMembers();
        exports->Set(context, internalized(isolate, binding->name), setup.constructor(context)).Check();
    }
    auto hidden = [&](const char* name, FunctionCallback callback) {
        auto function = Function::New(context, callback, External::New(isolate, &environment)).ToLocalChecked();
        exports->DefineOwnProperty(context, Symbol::For(isolate, internalized(isolate, name)), function, DontEnum)
            .Check();
    };
    hidden("quarvel.stopTasks", stopTasks);      // for index.js: a process that ends must not wait for its tasks
    hidden("quarvel.members", describeMembers);  // for scripts/declarations.js
}

}  // namespace frame
}  // namespace quarvel
