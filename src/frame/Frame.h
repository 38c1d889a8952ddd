#pragma once

#include <v8.h>

namespace quarvel::frame {

// Defines every class on the module's exports, for one environment.
void setUp(v8::Local<v8::Object> exports, v8::Local<v8::Context> context);

}  // namespace quarvel::frame
