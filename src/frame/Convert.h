#pragma once

#include "frame/Environment.h"

namespace quarvel::frame {

// Reads one argument. False: an exception is pending. Bytes are borrowed from the JavaScript buffer, whose
// memory the holder keeps, whatever happens to the buffer meanwhile.
bool readArgument(Environment& environment, const Param& param, v8::Local<v8::Value> value, Arguments& arguments,
                  std::vector<std::shared_ptr<v8::BackingStore>>& holder);

// A password that is missing would protect as the text "undefined". True: an exception is pending.
bool refuseMissingSecret(v8::Isolate* isolate, v8::Local<v8::Value> value);

// Keeps the memory of a long text for the next call.
void reuseArguments(Environment& environment, Arguments& arguments);

// The JavaScript value of a result, which may be taken out of it. What is too large for the host is null, or an
// empty Buffer, and makes the result a failure with a line in the object's log.
v8::MaybeLocal<v8::Value> makeValue(Environment& environment, const Member& member, Result& result, ClsBase& object);

}  // namespace quarvel::frame
