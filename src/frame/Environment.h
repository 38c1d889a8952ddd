#pragma once

#include <node.h>

#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/ByteStore.h"
#include "core/Member.h"

namespace quarvel::frame {

class Environment;
class TaskRun;

// Ties a JavaScript object to its native one, which it holds one reference to.
struct Wrapper {
    Environment* environment;
    const ClassBinding* binding;
    Ref<ClsBase> object;
    v8::Global<v8::Object> handle;
    int64_t reportedSize = 0;  // what the garbage collector was told of the native object
};

// What a callback of a member needs to know.
struct MemberData {
    Environment& environment;
    const ClassBinding& binding;
    const Member& member;
};

enum EventFunction { abortCheck, percentDone, progressInfo, eventFunctions };
inline constexpr const char* eventNames[eventFunctions] = {"AbortCheck", "PercentDone", "ProgressInfo"};

// The module in one JavaScript environment: the main thread's, or a worker's. It ends with that environment,
// once the last task that it started has come back.
class Environment {
public:
    static Environment& create();

    v8::Isolate* isolate() const { return m_isolate; }

    v8::Local<v8::FunctionTemplate> classTemplate(const void* key) const { return m_templates.at(key).Get(m_isolate); }
    void setClassTemplate(const void* key, v8::Local<v8::FunctionTemplate> t) { m_templates[key].Reset(m_isolate, t); }
    bool hasClass(const void* key) const { return m_templates.contains(key); }
    MemberData* keep(const ClassBinding& binding, const Member& member);

    // The wrapper of an object of this class, or null for anything else.
    Wrapper* unwrap(const void* key, v8::Local<v8::Value> value) const;
    void wrap(v8::Local<v8::Object> object, const ClassBinding& binding, Ref<ClsBase> native);
    // A new JavaScript object for a native one that exists.
    v8::MaybeLocal<v8::Value> makeObject(const void* key, Ref<ClsBase> native);
    // The native object that the constructor under way shall adopt, if any.
    Ref<ClsBase> takeAdopted() { return std::move(m_adopted); }
    // Tells the garbage collector what it would free with this object, which is small itself, and how many sockets are
    // open: else a program that drops its objects runs out of memory, or of files, before they are collected.
    void reportSize(Wrapper& wrapper);

    v8::Local<v8::Private> eventKey(EventFunction which) const { return m_events[which].Get(m_isolate); }

    // Objects whose methods are running and may call JavaScript: these refuse a second method.
    std::vector<const ClsBase*> running;
    // The memory that the last long text argument had, for the next one: the system's fresh pages cost more than the
    // copy into them.
    ByteStore spareText;

    void addRun(TaskRun* run) { m_runs.insert(run); }
    void removeRun(TaskRun* run) { m_runs.erase(run); }
    // The end of an environment waits for its last run.
    void finishIfClosing();
    bool isClosing() const { return m_closing; }
    // Asks every task to stop, and those that wait not to begin: the process is about to end.
    void stopRuns();

private:
    explicit Environment(v8::Isolate* isolate) : m_isolate(isolate) {}
    static void tearDown(void* self, void (*done)(void*), void* argument);
    void finish();

    v8::Isolate* m_isolate;
    std::unordered_map<const void*, v8::Global<v8::FunctionTemplate>> m_templates;
    std::vector<std::unique_ptr<MemberData>> m_members;
    std::unordered_set<Wrapper*> m_wrappers;
    std::unordered_set<TaskRun*> m_runs;
    v8::Global<v8::Private> m_events[eventFunctions];
    Ref<ClsBase> m_adopted;
    int m_reportedSockets = 0;
    node::AsyncCleanupHookHandle m_hook;
    bool m_closing = false;
    void (*m_done)(void*) = nullptr;
    void* m_doneArgument = nullptr;
};

v8::Local<v8::String> internalized(v8::Isolate* isolate, const char* text);
void throwTypeError(v8::Isolate* isolate, const char* text);

}  // namespace quarvel::frame
