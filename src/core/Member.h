#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "core/ClsBase.h"
#include "core/DataBuffer.h"
#include "core/ProgressEvent.h"

namespace quarvel {

// How a member of an API class is called without knowing who calls: JavaScript at once, or a task later.
// src/bind/binding.h makes a Member from a member function's signature.

enum class Kind : uint8_t { none, boolean, integer, unsignedInteger, integer64, number, text, bytes, date, object };

// The address of classKey<ClsGzip> names the class.
template <class T>
inline constexpr char classKey = 0;

struct Param {
    Kind kind = Kind::none;
    bool optional = false;  // an object that may be none
    const void* cls = nullptr;
    bool secret = false;   // a text that leaves no trace in memory
    bool inPlace = false;  // a text that is only looked at, perhaps where the caller has it
};

// A date on its way, in seconds since 1970 UTC.
struct DateValue {
    int64_t seconds;
};

// The arguments of one call, kept as values. Texts, bytes and objects are lent to the method, so that a call
// can be made again with the same ones.
class Arguments {
public:
    using Value = std::variant<std::monostate, bool, int64_t, double, XString, XBurnAfterUsing, DataBuffer, DateValue,
                               Ref<ClsBase>>;

    void reserve(size_t count) { m_values.reserve(count); }
    template <class T>
    T& add(T value) {
        return std::get<T>(m_values.emplace_back(std::in_place_type<T>, std::move(value)));
    }
    template <class T>
    const T& at(size_t index) const {
        return std::get<T>(m_values[index]);
    }
    const std::vector<Value>& values() const { return m_values; }
    template <class Act>
    void forEachText(Act act) {
        for (auto& value : m_values)
            if (auto* text = std::get_if<XString>(&value)) act(*text);
    }
    // Copies what was borrowed from the caller.
    void makeOwned() {
        for (auto& value : m_values)
            if (auto* bytes = std::get_if<DataBuffer>(&value)) bytes->store().makeOwned();
        forEachText([](XString& text) { text.getUtf8SbRw().store().makeOwned(); });
    }

private:
    std::vector<Value> m_values;
};

// What a call gave: a value and whether the method succeeded. Nothing yet, it reads as a failure.
struct Result {
    Arguments::Value value;
    bool success = false;
};

using Thunk = void (*)(ClsBase& object, const Arguments& arguments, Result& result, ProgressEvent* progress);

enum MemberFlags : uint8_t {
    plain = 0,
    withAsync = 1,               // has a form that returns a Task
    succeedsUnlessNegative = 2,  // a number below 0 is a failure
    alwaysSucceeds = 4,          // the result says nothing about success
    setsSuccessItself = 8,       // the method leaves LastMethodSuccess as its caller shall see it
    isProperty = 16,
    takesProgress = 32,
    runsStream = 64,    // works on a Stream, which other threads may feed and drain meanwhile
    secretValue = 128,  // a property that is not shown with the others, as by console.log
};

struct Member {
    const char* name;
    Thunk call;  // a method, or a property's getter
    Thunk put;   // a property's setter
    const Param* params;
    uint8_t paramCount;
    uint8_t flags;
    Param result;
};

// Calls a method and tells whether it succeeded, by the member's rule. What is thrown on the way (memory ran
// out, say) is a failure with an empty result; the method's log says so.
bool callMethod(const Member& member, ClsBase& object, const Arguments& arguments, Result& result,
                ProgressEvent* progress);

enum ClassFlags : uint8_t {
    quiet = 0,
    withEvents = 1,      // AbortCheck, PercentDone, ProgressInfo
    withoutLog = 2,      // none of the members that read and set the log
    withTaskCaller = 4,  // LoadTaskCaller
    withTaskResult = 8,  // LoadTaskResult
    runsAsTask = 16,     // Run, with an optional function that is called in the end
    forTests = 32,       // there only when QUARVEL_TEST_CLASSES is set
};

struct ClassBinding {
    const char* name;
    const void* key;
    Ref<ClsBase> (*create)();
    uint8_t flags;
    const Member* members;
    uint16_t memberCount;
    uint32_t objectSize = 0;
};

}  // namespace quarvel
