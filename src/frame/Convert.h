#pragma once

#include "frame/Environment.h"

namespace quarvel::frame {

// Where a value goes: an argument of a method, or a property.
struct Place {
    Environment& environment;
    const Member& member;
    const Param& param;  // one of the member's

    // Throws a TypeError, and gives false. Programs look for the words that it begins with.
    bool refuse(const char* words) const;
};

// Reads one value. False: an exception is pending. Bytes are borrowed from the JavaScript buffer, whose memory the
// holder keeps, whatever happens to the buffer meanwhile.
bool readArgument(const Place& place, v8::Local<v8::Value> value, Arguments& arguments,
                  std::vector<std::shared_ptr<v8::BackingStore>>& holder);

// Throws a TypeError, and gives false.
bool refuseCount(const Member& member, const v8::FunctionCallbackInfo<v8::Value>& info);

// A password that is missing would protect as the text "undefined". True: an exception is pending.
bool refuseMissingSecret(const Place& place, v8::Local<v8::Value> value);

// Keeps the memory of a long text for the next call.
void reuseArguments(Environment& environment, Arguments& arguments);

// The JavaScript value of a result, which may be taken out of it. What is too large for the host is null, or an
// empty Buffer, and makes the result a failure with a line in the object's log.
v8::MaybeLocal<v8::Value> makeValue(Environment& environment, const Member& member, Result& result, ClsBase& object);

}  // namespace quarvel::frame
