#include "frame/Frame.h"

namespace quarvel::frame {

void setUp(v8::Local<v8::Object>, v8::Local<v8::Context>) {}

}  // namespace quarvel::frame
